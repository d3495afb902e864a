#include "engine/storage/table/blob_engine.h"

#include <algorithm>
#include <array>

#include "engine/dictionary/table_descriptor.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/file/base_file.h"

namespace nx {
namespace {

// Does something with the file that a BLOB stands for. Its absence is the BLOB's state, not a fault
// of the table, and is told by a code.
ErrorCode WithFile(const TnxBlockAccess& table, std::string_view name,
                   FunctionRef<void(File& file)> work) {
  try {
    const std::unique_ptr<File> file = FileSystem::Instance().Open(
        table.File().ExpandRelativeFileName(name),
        {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShared});
    work(*file);
    file->Close();
    return ErrorCode::kSuccess;
  } catch (const EnxBaseFileException& error) {
    switch (error.Code()) {
      case ErrorCode::kCannotAccessFile:
        return ErrorCode::kFileBlobOpenFailed;
      case ErrorCode::kReadFailure:
        return ErrorCode::kFileBlobReadFailed;
      case ErrorCode::kFileNotClosed:
        return ErrorCode::kFileBlobCloseFailed;
      default:
        throw;
    }
  }
}

void AppendFromFile(File& file, uint64_t offset, uint64_t length, TnxStream& stream) {
  std::array<std::byte, 65536> buffer;
  while (length > 0) {
    const MutableBytes wanted =
        MutableBytes(buffer).first(std::min<uint64_t>(length, buffer.size()));
    const size_t count = file.ReadAt(offset, wanted);
    if (count == 0) break;
    stream.Write(wanted.first(count));
    offset += count;
    length -= count;
  }
}

}  // namespace

ClassRegistry<BlobEngineClass>& BlobEngines() {
  static ClassRegistry<BlobEngineClass> engines;
  return engines;
}

TnxBaseBlobEngine::TnxBaseBlobEngine(const TnxBaseBlobDescriptor& descriptor, BlockAccessList files)
    : TnxBaseSubEngine(descriptor.ID(), FileAt(files, descriptor.FileNumber()).TableVersion()),
      file_(FileAt(files, descriptor.FileNumber())) {}

std::unique_ptr<TnxBaseBlobEngine> TnxBaseBlobEngine::CreateEngine(
    const TnxBaseBlobDescriptor& descriptor, BlockAccessList files,
    TnxBaseTransaction* transaction) {
  return FindSubEngine(BlobEngines(), "BLOB", descriptor.BlobEngine())
      .create(descriptor, files, transaction);
}

void TnxBaseBlobEngine::CheckValidDictionary(TnxBaseTableDescriptor& table) {
  const TnxBaseBlobDescriptor* descriptor = table.BlobDescriptor();
  if (descriptor == nullptr) return;
  FindSubEngine(BlobEngines(), "BLOB", descriptor->BlobEngine()).check_valid(*descriptor);
}

std::optional<std::string> TnxBaseBlobEngine::IsFileBlob(const TnxBaseTransaction* transaction,
                                                         RefNr blob) const {
  std::optional<Elsewhere> found = FindElsewhere(transaction, blob);
  if (!found || found->is_link) return std::nullopt;
  return std::move(found->name);
}

std::optional<TnxBaseBlobEngine::BlobLink> TnxBaseBlobEngine::IsBlobLink(
    const TnxBaseTransaction* transaction, RefNr blob) const {
  std::optional<Elsewhere> found = FindElsewhere(transaction, blob);
  if (!found || !found->is_link) return std::nullopt;
  return BlobLink{std::move(found->name), found->blob};
}

ErrorCode TnxBaseBlobEngine::GetBlobLength(const TnxBaseTransaction* transaction, RefNr blob,
                                           TnxBaseBlobLinkHandler& links, uint32_t& length) const {
  const std::optional<Elsewhere> elsewhere = FindElsewhere(transaction, blob);
  if (!elsewhere) {
    length = GetStoredLength(transaction, blob);
    return ErrorCode::kSuccess;
  }
  if (elsewhere->is_link) return links.BlobLinkGetLength(elsewhere->name, elsewhere->blob, length);
  return WithFile(file_, elsewhere->name, [&](File& file) {
    length = static_cast<uint32_t>(std::min<uint64_t>(file.Size(), UINT32_MAX));
  });
}

ErrorCode TnxBaseBlobEngine::Read(const TnxBaseTransaction* transaction, RefNr blob,
                                  uint32_t offset, uint32_t length, TnxBaseBlobLinkHandler& links,
                                  TnxStream& stream) const {
  const std::optional<Elsewhere> elsewhere = FindElsewhere(transaction, blob);
  if (!elsewhere) {
    ReadStored(transaction, blob, offset, length, stream);
    return ErrorCode::kSuccess;
  }
  if (elsewhere->is_link)
    return links.BlobLinkRead(elsewhere->name, elsewhere->blob, offset, length, stream);
  return WithFile(file_, elsewhere->name,
                  [&](File& file) { AppendFromFile(file, offset, length, stream); });
}

}  // namespace nx
