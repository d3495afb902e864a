/*
 * Finds the engine for a key descriptor by name in a registry, and supplies what key engines have
 * in common. Construction also makes and activates the index's filter, which descendants ask
 * through FilteredOut. Records are compared by building both keys and comparing those, unless a
 * descendant overrides this. Texts and exception data come from KeyAsVariant, by which a
 * descendant describes its keys; when it throws an engine exception, they are left empty.
 */
#include "engine/dictionary/key/key_engine.h"

#include <fmt/format.h>

#include <vector>

#include "engine/base/value/value_text.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/key_descriptor.h"
#include "engine/dictionary/filter/filter_engine.h"

namespace nx {
namespace {

const TnxBaseKeyEngine::Class& FindClass(const TnxBaseKeyDescriptor& descriptor) {
  // Creating and checking both come through here, so an unknown name gives the same error in
  // either case.
  const std::string name = nxEngineClassName(descriptor.ClassName());
  if (const auto* found = TnxBaseKeyEngine::Classes().Find(name)) return *found;
  throw EnxBaseException(ErrorCode::kSubEngineNotSupported,
                         fmt::format("Unknown Key engine: \"{}\"", name));
}

}  // namespace

ClassRegistry<TnxBaseKeyEngine::Class>& TnxBaseKeyEngine::Classes() {
  // Made on the first call, so it is ready whenever classes are registered, even from static
  // initialisers.
  static ClassRegistry<Class> classes;
  return classes;
}

std::unique_ptr<TnxBaseKeyEngine> TnxBaseKeyEngine::CreateFor(
    const TnxBaseKeyDescriptor& descriptor) {
  return FindClass(descriptor).create(descriptor);
}

void TnxBaseKeyEngine::CheckValidBaseFromDescriptor(const TnxBaseKeyDescriptor& descriptor) {
  FindClass(descriptor).check(descriptor);
}

TnxBaseKeyEngine::TnxBaseKeyEngine(const TnxBaseKeyDescriptor& descriptor, uint32_t key_length)
    : descriptor_(descriptor), key_length_(key_length) {
  if (descriptor.Filter == nullptr) return;
  // Only a filter needs Fields() here, so a key with neither filter nor table gets past this
  // constructor.
  filter_ = TnxBaseFilterEngine::CreateFor(*descriptor.Filter, Fields());
  nxCheckErrorCode(filter_->ActivateFilter(0));
}

// Defined here because the header only declares TnxBaseFilterEngine, and unique_ptr needs the
// complete type to delete it.
TnxBaseKeyEngine::~TnxBaseKeyEngine() = default;

const TnxFieldsDescriptor& TnxBaseKeyEngine::Fields() const {
  if (const TnxFieldsDescriptor* fields = descriptor_.Fields()) return *fields;
  throw EnxBaseException(ErrorCode::kObjectNotFound, "The key belongs to no table");
}

bool TnxBaseKeyEngine::FilteredOut(const std::byte* record) const {
  return filter_ != nullptr && !filter_->MatchesBuffer(record);
}

int TnxBaseKeyEngine::CompareRecord(const std::byte* record_a, int64_t ref_a,
                                    const std::byte* record_b, int64_t ref_b, uint32_t field_count,
                                    uint32_t partial_length) const {
  // One buffer holds both keys: with a length of 13 the second starts at byte 13. size_t keeps the
  // doubling from overflowing 32 bits.
  std::vector<std::byte> keys(2 * size_t{key_length_});
  std::byte* key_a = keys.data();
  std::byte* key_b = key_a + key_length_;
  const auto build = [&](const std::byte* record, int64_t ref, std::byte* key) {
    // Filters are ignored, so that records which the index leaves out can be compared as well.
    const ErrorCode error = BuildKey(record, ref, key, /*ignore_filters=*/true);
    if (error != ErrorCode::kSuccess) throw EnxBaseException(error);
  };
  build(record_a, ref_a, key_a);
  build(record_b, ref_b, key_b);
  return CompareKey(key_a, key_b, field_count, partial_length);
}

int32_t TnxBaseKeyEngine::GetFieldForFilter(int32_t number, std::string_view name) const {
  // A name that isn't found gives -1; the number is not tried instead.
  if (!name.empty()) return GetFieldFromName(name);
  return number >= 0 && number < MaxFieldCount() ? number : -1;
}

std::string TnxBaseKeyEngine::KeyAsString(const std::byte* key) const {
  try {
    const Variant value = KeyAsVariant(key, -1);
    if (value.GetKind() != Variant::Kind::kArray) return nxVariantToMessage(value);
    std::string text;
    for (const Variant& element : value.Elements())
      text += (text.empty() ? "" : ", ") + nxVariantToMessage(element);
    return text;
  } catch (const EnxBaseException&) {
    return {};
  }
}

void TnxBaseKeyEngine::FillExceptionData(InxExceptionDataContainer& container) const {
  container.AddInteger("KeyLength", key_length_);
  if (MaxFieldCount() > 0) {
    InxExceptionDataContainer& fields = container.AddContainer("Fields");
    for (int32_t i = 0; i < MaxFieldCount(); ++i) {
      const InxFieldDescriptor& field = FieldDescriptorAt(i);
      fields.AddString(field.Name(), nxFieldTypeName(field.FieldType()));
    }
  }
  if (filter_ != nullptr) container.AddObject("Filter", *filter_);
}

void TnxBaseKeyEngine::KeyAsExceptionData(const std::byte* key,
                                          InxExceptionDataContainer& container) const {
  try {
    const Variant value = KeyAsVariant(key, -1);
    const bool several = value.GetKind() == Variant::Kind::kArray;
    // A single value is treated as a list of one. The span only refers to value, which must live
    // until the loop ends.
    const std::span<const Variant> fields = several ? value.Elements() : std::span(&value, 1);
    for (int32_t i = 0; i < static_cast<int32_t>(fields.size()); ++i)
      container.AddVariant(i < MaxFieldCount() ? std::string(FieldDescriptorAt(i).Name())
                                               : fmt::format("Field{}", i),
                           fields[static_cast<size_t>(i)]);
  } catch (const EnxBaseException&) {
    // A key that can't be described is left out of the exception's data.
  }
}

}  // namespace nx
