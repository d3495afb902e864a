/*
 * Implements keys that consist of nothing but a record's reference number, stored as a signed
 * 64-bit integer. Building a key looks at the record only to apply filters, and comparing records
 * uses just their reference numbers. One constant shape gives the key length, the key part and the
 * description of the single field, so these agree with each other.
 */
#include "engine/dictionary/key/ref_key_engine.h"

namespace nx {
namespace {

constexpr std::string_view kRefName = "RefNr";
constexpr FieldShape kRefShape = {TnxFieldType::nxtInt64, 0, 0, 0, sizeof(int64_t)};

class RefField final : public InxFieldDescriptor {
 public:
  [[nodiscard]] std::string_view Name() const override { return kRefName; }
  [[nodiscard]] TnxFieldType FieldType() const override { return kRefShape.type; }
  [[nodiscard]] int32_t Units() const override { return kRefShape.units; }
  [[nodiscard]] int32_t DecPl() const override { return kRefShape.decimals; }
  [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override { return nullptr; }
  [[nodiscard]] uint16_t UsedStorageCodePage() const override { return kRefShape.code_page; }
};

std::unique_ptr<TnxBaseKeyEngine> Make(const TnxBaseKeyDescriptor& descriptor) {
  return std::make_unique<TnxRefKeyEngine>(descriptor);
}

}  // namespace

// Constant initialization makes this usable from other static initializers, whatever their order.
// The last entry accepts every descriptor, as it does nothing.
constinit const TnxBaseKeyEngine::Class TnxRefKeyEngine::kClass = {
    "TnxRefKeyEngine", Make, [](const TnxBaseKeyDescriptor&) {}};

TnxRefKeyEngine::TnxRefKeyEngine(const TnxBaseKeyDescriptor& descriptor)
    : TnxBaseKeyEngine(descriptor, kRefShape.length),
      part_(MakeSegmentOrder(kRefShape), {kRefShape}, 0, true) {
  // Points into this object, so a memberwise copy of the engine would still refer to the part of
  // the original.
  first_part_ = &part_;
}

void TnxRefKeyEngine::ClearKey(std::byte* key) const { Store<int64_t>(key, 0); }

ErrorCode TnxRefKeyEngine::BuildKey(const std::byte* record, int64_t ref, std::byte* key,
                                    bool ignore_filters) const {
  // A record that is filtered out leaves `key` unwritten. With ignore_filters the record isn't
  // looked at.
  if (!ignore_filters && FilteredOut(record)) return kNotIndexed;
  Store<int64_t>(key, ref);
  return ErrorCode::kSuccess;
}

int TnxRefKeyEngine::CompareKey(const std::byte* a, const std::byte* b, uint32_t /*field_count*/,
                                uint32_t /*partial_length*/) const {
  // The number is compared whole, so the count and the partial length have no effect. The
  // two-argument overload comes from the base class through the using-declaration in the header.
  return CompareKey(a, b);
}

int TnxRefKeyEngine::CompareRecord(const std::byte* /*record_a*/, int64_t ref_a,
                                   const std::byte* /*record_b*/, int64_t ref_b,
                                   uint32_t /*field_count*/, uint32_t /*partial_length*/) const {
  return CompareNumbers(ref_a, ref_b);
}

Variant TnxRefKeyEngine::KeyAsVariant(const std::byte* key, int32_t field) const {
  // Both -1 and 0 read the same eight bytes; -2 or 1 throws.
  if (field < -1 || field > 0) throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber);
  return Variant(Load<int64_t>(key));
}

int32_t TnxRefKeyEngine::GetFieldFromName(std::string_view name) const {
  return EqualIgnoringAsciiCase(name, kRefName) ? 0 : -1;
}

FieldSlot TnxRefKeyEngine::SlotAt(int32_t /*field*/) const { return {kRefShape}; }

const InxFieldDescriptor& TnxRefKeyEngine::FieldDescriptorAt(int32_t /*field*/) const {
  // Created once, on the first call, and shared by all engines, so the reference stays valid after
  // an engine is gone.
  static const RefField field;
  return field;
}

}  // namespace nx
