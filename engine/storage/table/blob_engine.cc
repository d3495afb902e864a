/*
 * Opens the BLOB engine that a descriptor names, and does the part of reading that all engines
 * share. CreateEngine adds the header section, if the class has one, and hands over to OpenEngine.
 * A read first asks FindElsewhere: without an answer the bytes come from the table through
 * ReadStored, else from a file on the disk or, through the caller's link handler, from another
 * table. An unreadable file or too long a chain of links comes back as a code, damage in the table
 * as an exception.
 */
#include "engine/storage/table/blob_engine.h"

#include <algorithm>
#include <array>

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/storage/disk/file_system.h"
#include "engine/storage/file/base_file.h"

namespace nx {
namespace {

const BlobEngineClass& ClassOf(const TnxBaseBlobDescriptor& descriptor) {
  return FindSubEngine(BlobEngines(), "BLOB", descriptor.BlobEngine());
}

// Runs work that follows a link to a BLOB of another table. That BLOB may be a link itself. A chain
// of more than kMostLinks links is an error.
ErrorCode ThroughLink(FunctionRef<ErrorCode()> work) {
  constexpr int kMostLinks = 16;
  // Kept per thread and not in the engine, since the nested calls of a chain may come from the
  // engines of several tables. The first 16 find 0 to 15 here and go on; the 17th finds 16 and is
  // refused.
  thread_local int links = 0;
  if (links == kMostLinks) return ErrorCode::kGeneralBlobError;
  // The destructor takes the link off again even where work throws; a count left behind would
  // shorten the chains that later reads on this thread may follow.
  struct Inside {
    Inside() { ++links; }
    ~Inside() { --links; }
  } const inside;
  return work();
}

// Does something with the file that a BLOB stands for. Its absence is the BLOB's state, not a fault
// of the table, and is told by a code.
ErrorCode WithFile(const TnxBlockAccess& table, std::string_view name,
                   FunctionRef<void(File& file)> work) {
  try {
    const std::unique_ptr<File> file = FileSystem::Instance().Open(
        table.File().ExpandRelativeFileName(name),
        {.mode = TnxOpenMode::omReadOnly, .share = TnxShareMode::smShared});
    work(*file);
    // Closed here and not left to the destructor, so that a failure to close is met inside the try
    // and becomes kFileBlobCloseFailed.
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

// Each piece goes to the stream as soon as it is read, so a failure on the way leaves the earlier
// ones there. The length may reach behind the file's end: of 70,000 bytes, full reads give 65,536
// and 4,464, then 0 ends the loop.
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
    TnxBaseTransaction& transaction) {
  if (const uint8_t size = ClassOf(descriptor).section_size)
    FileAt(files, descriptor.FileNumber())
        .AddHeaderSection(transaction, descriptor.HeaderSection(), size);
  // The new section isn't committed yet, so it has to be looked up in the same transaction.
  return OpenEngine(descriptor, files, &transaction);
}

std::unique_ptr<TnxBaseBlobEngine> TnxBaseBlobEngine::OpenEngine(
    const TnxBaseBlobDescriptor& descriptor, BlockAccessList files,
    const TnxBaseTransaction* transaction) {
  const BlobEngineClass& engine = ClassOf(descriptor);
  uint16_t section = 0;
  if (engine.section_size != 0)
    section = FileAt(files, descriptor.FileNumber())
                  .FindHeaderSection(transaction, descriptor.HeaderSection(), engine.section_size);
  return engine.open(descriptor, files, section);
}

void TnxBaseBlobEngine::CheckValidDescriptor(const TnxBaseBlobDescriptor& descriptor) {
  ClassOf(descriptor).check_valid(descriptor);
}

void TnxBaseBlobEngine::CheckOffset(RefNr blob, uint32_t offset, uint32_t length) const {
  if (offset > length)
    RaiseBehindEnd(ErrorCode::kInvalidBlobOffset,
                   "Offset value is greater than the length of the BLOB", blob, offset, length);
}

void TnxBaseBlobEngine::CheckNewLength(RefNr blob, uint32_t new_length, uint32_t length) const {
  if (new_length > length)
    RaiseBehindEnd(ErrorCode::kInvalidBlobLength, "Truncate length is greater than length of BLOB",
                   blob, new_length, length);
}

void TnxBaseBlobEngine::RaiseBehindEnd(ErrorCode code, std::string_view message, RefNr blob,
                                       uint32_t offset, uint32_t length) const {
  throw EnxServerException(code, fmt::format("{} [{}, ({}), offset {}, length {}]", message,
                                             file_.FileName(), blob, offset, length));
}

uint32_t TnxBaseBlobEngine::PossibleLength(const TnxBaseTransaction* transaction,
                                           RefNr blob) const {
  const uint32_t length = GetStoredLength(transaction, blob);
  // Rounds up: 5,000 bytes in blocks of 4,092 need 1 + 4,999 / 4,092 = 2 blocks. What a block
  // spends on its own structure isn't counted, so only lengths that can't be true are refused. For
  // a length of 0 the subtraction wraps, but the next line returns before the result matters.
  const uint32_t blocks = 1 + (length - 1) / file_.UsableBlockSize();  // without the file's header
  if (length == 0 || file_.ValidBlock(transaction, blocks)) return length;
  throw EnxServerException(ErrorCode::kGeneralBlobError,
                           fmt::format("BLOB is longer than its file [{}, ({}), length {}]",
                                       file_.FileName(), blob, length));
}

AnsiText TnxBaseBlobEngine::AnsiName(std::string_view name) {
  AnsiText stored = ToAnsi(name);
  // A letter that the code page lacks comes back changed, and the stored name would then lead to
  // some other file or table.
  if (FromAnsi(stored) != name) throw EnxServerException(ErrorCode::kInvalidParameter);
  return stored;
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
    length = PossibleLength(transaction, blob);
    return ErrorCode::kSuccess;
  }
  if (elsewhere->is_link)
    return ThroughLink(
        [&] { return links.BlobLinkGetLength(elsewhere->name, elsewhere->blob, length); });
  return WithFile(file_, elsewhere->name, [&](File& file) {
    // Lengths have 32 bits. A plain cast would make 1 GiB of a file of 5 GiB; it is given as
    // UINT32_MAX instead.
    length = static_cast<uint32_t>(std::min<uint64_t>(file.Size(), UINT32_MAX));
  });
}

ErrorCode TnxBaseBlobEngine::Read(const TnxBaseTransaction* transaction, RefNr blob,
                                  uint32_t offset, uint32_t length, TnxBaseBlobLinkHandler& links,
                                  TnxStream& stream) const {
  std::optional<BlockScope> scope(std::in_place);
  const std::optional<Elsewhere> elsewhere = FindElsewhere(transaction, blob);
  if (!elsewhere) {
    ReadStored(transaction, blob, offset, length, stream, *scope);
    return ErrorCode::kSuccess;
  }
  // The name is in a string of its own by now, so no pointer into a block is needed, and the
  // blocks needn't be held while a file or another table is read.
  scope.reset();
  if (elsewhere->is_link)
    return ThroughLink([&] {
      return links.BlobLinkRead(elsewhere->name, elsewhere->blob, offset, length, stream);
    });
  return WithFile(file_, elsewhere->name,
                  [&](File& file) { AppendFromFile(file, offset, length, stream); });
}

bool TnxBaseBlobEngine::ReadShort(const TnxBaseTransaction& transaction, RefNr blob, uint32_t most,
                                  TnxStream& stream) const {
  BlockScope scope;
  // Both checks come before the first byte is written, so false leaves the stream as it was. A
  // length that the file can't hold throws here and doesn't give false.
  if (FindElsewhere(&transaction, blob) || PossibleLength(&transaction, blob) > most) return false;
  ReadStored(&transaction, blob, 0, most, stream, scope);
  return true;
}

}  // namespace nx
