#include "engine/dictionary/descriptor/storage_descriptors.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

template <typename T, typename Base>
std::unique_ptr<Base> Make(TnxDictionaryItem& parent, std::string_view header_section) {
  return std::make_unique<T>(parent, header_section);
}

[[noreturn]] void RefuseRemoval(int32_t number, std::string_view user) {
  throw EnxBaseException(
      ErrorCode::kObjectInUse,
      fmt::format("Cannot remove file {} because it is still referenced by {}", number, user));
}

}  // namespace

constinit const TnxBaseRecordDescriptor::Class TnxBaseRecordDescriptor::kClass = {
    "TnxBaseRecordDescriptor", Make<TnxBaseRecordDescriptor>};
constinit const TnxBaseRecordDescriptor::Class TnxHeapRecordDescriptor::kClass = {
    "TnxHeapRecordDescriptor", Make<TnxHeapRecordDescriptor>};
constinit const TnxBaseBlobDescriptor::Class TnxBaseBlobDescriptor::kClass = {
    "TnxBaseBlobDescriptor", Make<TnxBaseBlobDescriptor>};
constinit const TnxBaseBlobDescriptor::Class TnxHeapBlobDescriptor::kClass = {
    "TnxHeapBlobDescriptor", Make<TnxHeapBlobDescriptor>};
constinit const TnxBaseAutoIncDescriptor::Class TnxBaseAutoIncDescriptor::kClass = {
    "TnxBaseAutoIncDescriptor", Make<TnxBaseAutoIncDescriptor>};
constinit const TnxBaseAutoIncDescriptor::Class TnxAdvAutoIncDescriptor::kClass = {
    "TnxAdvAutoIncDescriptor", Make<TnxAdvAutoIncDescriptor>};

ClassRegistry<TnxBaseRecordDescriptor::Class>& TnxBaseRecordDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}
ClassRegistry<TnxBaseBlobDescriptor::Class>& TnxBaseBlobDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}
ClassRegistry<TnxBaseAutoIncDescriptor::Class>& TnxBaseAutoIncDescriptor::Classes() {
  static ClassRegistry<Class> classes;
  return classes;
}

TnxBaseRecordDescriptor::TnxBaseRecordDescriptor(TnxDictionaryItem& parent,
                                                 std::string_view header_section)
    : EngineInFileDescriptor(parent, header_section, [](int32_t file, std::string_view) {
        RefuseRemoval(file, "a record engine");
      }) {}

void TnxHeapRecordDescriptor::CheckValid(bool for_build) {
  TnxBaseRecordDescriptor::CheckValid(for_build);
  if (heap_ == nullptr) AddHeapDescriptor();
  heap_->CheckValid(for_build);
  if (compression_ != nullptr) compression_->CheckValid(for_build);
}

bool TnxHeapRecordDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxBaseRecordDescriptor::IsEqual(other)) return false;
  const auto& record = static_cast<const TnxHeapRecordDescriptor&>(other);
  return SameParts(HeapDescriptor(), record.HeapDescriptor()) &&
         SameParts(RecordCompressionDescriptor(), record.RecordCompressionDescriptor());
}

// Heap record part:
//   record part
//   Int      3, or 1 for the oldest peers
//   Opt      heap, which is there in 1 even if it isn't stored
//   Opt      record compression   from 3 on
void TnxHeapRecordDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseRecordDescriptor::SaveToWriter(writer, client_version);
  const bool oldest = client_version < kPeerWithItemIds;
  writer.WriteInteger(oldest ? 1 : 3);
  WriteOptional(writer, heap_.get(), client_version);
  if (!oldest) WriteOptional(writer, compression_.get(), client_version);
}

void TnxHeapRecordDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseRecordDescriptor::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 3);
  heap_ = TnxBaseHeapDescriptor::LoadOptional(reader, version, *this);
  RemoveRecordCompressionDescriptor();
  if (version >= 3 && reader.ReadBoolean()) {
    ReadClassName(reader, "RecordCompressionDescriptor", {"TnxBaseRecordCompressionDescriptor"});
    AddRecordCompressionDescriptor().LoadFromReader(reader);
  }
}

TnxBaseBlobDescriptor::TnxBaseBlobDescriptor(TnxDictionaryItem& parent,
                                             std::string_view header_section)
    : EngineInFileDescriptor(parent, header_section, [](int32_t file, std::string_view) {
        RefuseRemoval(file, "a blob engine");
      }) {}

void TnxHeapBlobDescriptor::CheckValid(bool for_build) {
  TnxBaseBlobDescriptor::CheckValid(for_build);
  if (heap_ == nullptr) AddHeapDescriptor();
  heap_->CheckValid(for_build);
}

bool TnxHeapBlobDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxBaseBlobDescriptor::IsEqual(other) &&
         SameParts(HeapDescriptor(),
                   static_cast<const TnxHeapBlobDescriptor&>(other).HeapDescriptor());
}

// Heap BLOB part:
//   BLOB part
//   Int      2, or 1 for the oldest peers
//   Opt      heap, which is there in 1 even if it isn't stored
void TnxHeapBlobDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseBlobDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(client_version < kPeerWithItemIds ? 1 : 2);
  WriteOptional(writer, heap_.get(), client_version);
}

void TnxHeapBlobDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseBlobDescriptor::LoadFromReader(reader);
  heap_ = TnxBaseHeapDescriptor::LoadOptional(reader, ReadPartVersion(reader, 2), *this);
}

TnxBaseAutoIncDescriptor::TnxBaseAutoIncDescriptor(TnxDictionaryItem& parent,
                                                   std::string_view header_section)
    : EngineInFileDescriptor(parent, header_section, [](int32_t file, std::string_view) {
        RefuseRemoval(file, "an autoinc engine");
      }) {}

// Auto-increment part: item part, Int 1, Str engine, Int file.
void TnxBaseAutoIncDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  EngineDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(FileNumber());
}

void TnxBaseAutoIncDescriptor::LoadFromReader(TnxReader& reader) {
  EngineDescriptor::LoadFromReader(reader);
  file_.Set(reader.ReadInteger());
}

void TnxAdvAutoIncDescriptor::SetInitialValue(uint32_t value) {
  CheckReadOnly();
  initial_value_ = value;
}

void TnxAdvAutoIncDescriptor::SetStep(uint32_t step) {
  CheckReadOnly();
  step_ = std::max(step, uint32_t{1});
}

bool TnxAdvAutoIncDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxBaseAutoIncDescriptor::IsEqual(other)) return false;
  const auto& auto_inc = static_cast<const TnxAdvAutoIncDescriptor&>(other);
  return initial_value_ == auto_inc.initial_value_ && step_ == auto_inc.step_;
}

// Advanced auto-increment part:
//   auto-increment part
//   Int      2
//   Int x2   initial value, step; in version 1 what precedes the initial value, step
void TnxAdvAutoIncDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxBaseAutoIncDescriptor::SaveToWriter(writer, client_version);
  writer.WriteInteger(2);
  writer.WriteInteger(static_cast<int32_t>(initial_value_));
  writer.WriteInteger(static_cast<int32_t>(step_));
}

void TnxAdvAutoIncDescriptor::LoadFromReader(TnxReader& reader) {
  TnxBaseAutoIncDescriptor::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  initial_value_ = static_cast<uint32_t>(reader.ReadInteger());
  SetStep(static_cast<uint32_t>(reader.ReadInteger()));
  if (version == 1) initial_value_ += step_;
}

}  // namespace nx
