#include "engine/dictionary/descriptor/file_descriptor.h"

#include <algorithm>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/descriptor/item_stream.h"

namespace nx {
namespace {

[[noreturn]] void RaiseDuplicate(std::string_view extension) {
  throw EnxBaseException(ErrorCode::kNameNotUnique,
                         fmt::format("Duplicated file extension: \"{}\"", extension));
}

// The first file has none, every other one an identifier.
bool IsValidExtension(std::string_view extension, bool first) {
  if (first) return extension.empty();
  return nxCheckIdentifier(extension, ErrorCode::kInvalidFileExtension, EmptyNames::kRefuse,
                           SystemNames::kAllow) == ErrorCode::kSuccess;
}

void CheckExtension(std::string_view extension, bool first) {
  if (IsValidExtension(extension, first)) return;
  throw EnxBaseException(ErrorCode::kInvalidFileExtension,
                         fmt::format("Invalid file extension: \"{}\"", extension));
}

}  // namespace

TnxFileDescriptor::TnxFileDescriptor(TnxFilesDescriptor& parent, std::string_view extension)
    : TnxDictionaryItem(&parent), extension_(extension) {}

void TnxFileDescriptor::SetBlockSize(TnxBlockSize size) {
  if (size == block_size_) return;
  CheckReadOnly();
  block_size_ = size;
}

void TnxFileDescriptor::SetBlockSizeBytes(int64_t bytes) {
  for (uint8_t code = 0; code < kFileBlockSizes; ++code) {
    const TnxBlockSize size{code};
    if (BlockSizeBytes(size) == bytes) return SetBlockSize(size);
  }
  throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                         fmt::format("{} is not a valid BlockSize", bytes));
}

uint32_t TnxFileDescriptor::GetUsableBlockSize() const {
  return Dictionary()->UsableBlockSize(block_size_);
}

void TnxFileDescriptor::CheckValid(bool /*for_build*/) {
  if (!IsValidExtension(extension_, Number() == 0))
    throw EnxBaseException(ErrorCode::kInvalidFileExtension);
}

bool TnxFileDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  if (!TnxDictionaryItem::IsEqual(other)) return false;
  const auto& file = static_cast<const TnxFileDescriptor&>(other);
  return extension_ == file.extension_ && fdDesc == file.fdDesc &&
         block_size_ == file.block_size_ && fdInitialSize == file.fdInitialSize &&
         fdGrowSize == file.fdGrowSize;
}

// File part:
//   item part
//   Int      1
//   Str      description
//   Int x3   block size in bytes; blocks in a new file, blocks by which it grows
void TnxFileDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  writer.WriteInteger(1);
  writer.WriteString(fdDesc);
  writer.WriteInteger(GetBlockSizeBytes());
  writer.WriteInteger(fdInitialSize);
  writer.WriteInteger(fdGrowSize);
}

void TnxFileDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  fdDesc = reader.ReadString();
  SetBlockSizeBytes(reader.ReadInt64());
  fdInitialSize = std::max(reader.ReadInteger(), 1);
  fdGrowSize = std::max(reader.ReadInteger(), 1);
}

TnxFilesDescriptor::TnxFilesDescriptor(TnxDataDictionary& parent) : TnxDictionaryItem(&parent) {}

TnxFileDescriptor& TnxFilesDescriptor::InsertFileAt(int32_t number, std::string_view extension,
                                                    TnxBlockSize block_size,
                                                    std::string_view desc) {
  CheckReadOnly();
  CheckPlace(number, std::min(FileCount(), 1), FileCount());
  CheckExtension(extension, FileCount() == 0);
  if (GetFileFromExt(extension) >= 0) RaiseDuplicate(extension);
  auto file = std::make_unique<TnxFileDescriptor>(*this, extension);
  file->fdDesc = desc;
  file->block_size_ = block_size;
  return files_.Insert(number, std::move(file));
}

void TnxFilesDescriptor::MoveFile(int32_t from, int32_t to) {
  CheckReadOnly();
  CheckPlace(from, 1, FileCount() - 1);
  CheckPlace(to, 1, FileCount() - 1);
  files_.Move(from, to);
}

void TnxFilesDescriptor::RemoveFile(int32_t number) {
  CheckReadOnly();
  if (number == 0) {
    throw EnxBaseException(ErrorCode::kObjectInUse, "Cannot remove the base file descriptor");
  }
  if (files_.Has(number)) files_.Remove(number);
}

void TnxFilesDescriptor::RenameFile(int32_t number, std::string_view extension) {
  CheckReadOnly();
  CheckPlace(number, 1, FileCount() - 1);
  CheckExtension(extension, /*first=*/false);
  const int32_t known = GetFileFromExt(extension);
  if (known >= 0 && known != number) RaiseDuplicate(extension);
  files_[number].extension_ = extension;
}

void TnxFilesDescriptor::Clear() {
  CheckReadOnly();
  files_.Clear();
}

void TnxFilesDescriptor::CheckValid(bool for_build) {
  if (FileCount() == 0) {
    throw EnxBaseException(ErrorCode::kInvalidRecordStructure,
                           "FilesDescriptor requires a minimum of one file");
  }
  files_.CheckValid(for_build, RaiseDuplicate);
}

bool TnxFilesDescriptor::IsEqual(const TnxDictionaryItem& other) const {
  return TnxDictionaryItem::IsEqual(other) &&
         files_.IsEqual(static_cast<const TnxFilesDescriptor&>(other).files_);
}

// Files part: item part, Int 1, list of named items; a file's name is its extension.
void TnxFilesDescriptor::SaveToWriter(TnxWriter& writer, int32_t client_version) const {
  TnxDictionaryItem::SaveToWriter(writer, client_version);
  RefuseOldPeer(client_version < kPeerWithItemIds);
  writer.WriteInteger(1);
  files_.Save(writer, client_version);
}

void TnxFilesDescriptor::LoadFromReader(TnxReader& reader) {
  TnxDictionaryItem::LoadFromReader(reader);
  ReadPartVersion(reader);
  LoadFiles(reader, [](int32_t) {});
}

void TnxFilesDescriptor::LoadFiles(TnxReader& reader,
                                   FunctionRef<void(int32_t number)> before_part) {
  files_.Load(reader, [&] {
    ReadClassName(reader, "FileDescriptor", {"TnxFileDescriptor"});
    std::string extension = reader.ReadString();
    if (FileCount() == 0) extension.clear();
    before_part(FileCount());
    return std::make_unique<TnxFileDescriptor>(*this, extension);
  });
}

}  // namespace nx
