#include "engine/dictionary/descriptor/engine_descriptor.h"

#include "engine/dictionary/descriptor/file_descriptor.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {

void EngineDescriptor::SetEngine(std::string_view name) {
  CheckReadOnly();
  engine_ = name;
}

bool EngineDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         EqualIgnoringAsciiCase(engine_, static_cast<const EngineDescriptor&>(other).engine_);
}

// Stream part, record compression part and block heap part: item part, Int 1, Str engine.
void EngineDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteString(engine_);
}

void EngineDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  engine_ = reader.ReadString();
}

EngineInFileDescriptor::EngineInFileDescriptor(TnxDictionaryItem& parent,
                                               std::string_view header_section,
                                               ItemReference::Refuse refuse)
    : EngineDescriptor(parent),
      header_section_(header_section),
      file_(&Files()->FileReferences(), refuse) {}

void EngineInFileDescriptor::SetFileNumber(int32_t number) {
  CheckReadOnly();
  CheckFileNumber(*this, number);
  file_.Set(number);
}

void EngineInFileDescriptor::CheckValid(bool /*for_build*/) {
  CheckFileNumber(*this, FileNumber());
}

bool EngineInFileDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return EngineDescriptor::IsEqual(other) &&
         FileNumber() == static_cast<const EngineInFileDescriptor&>(other).FileNumber();
}

// Record part and BLOB part:
//   item part
//   Int      2, or 1 for the oldest peers
//   Str      engine
//   Int      file   from 2 on
void EngineInFileDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  const bool with_file = client_version >= kPeerWithItemIds;
  writer.WriteInteger(with_file ? 2 : 1);
  writer.WriteString(engine_);
  if (with_file) writer.WriteInteger(FileNumber());
}

void EngineInFileDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  const int32_t version = ReadPartVersion(reader, 2);
  engine_ = reader.ReadString();
  if (version >= 2) file_.Set(reader.ReadInteger());
}

}  // namespace nx
