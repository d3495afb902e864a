/*
 * Checks that the engines of a table share: whether an engine name is known, whether a block
 * number exists and whether the block is of the expected kind. Block numbers come from the file
 * and may be damaged, so they are checked before the block is fetched, and its signature after.
 * Failures are thrown as server exceptions.
 */
#include "engine/storage/table/sub_engine.h"

#include "engine/dictionary/filter/filter_engine.h"

namespace nx {

void RaiseUnknownEngine(std::string_view kind, std::string_view name) {
  throw EnxServerException(ErrorCode::kSubEngineNotSupported,
                           fmt::format("Unknown {} engine: \"{}\"", kind, name));
}

void CheckDefaultEngine(std::string_view kind, std::string_view name) {
  if (!EqualIgnoringAsciiCase(name, kDefaultEngine)) RaiseUnknownEngine(kind, name);
}

// The error code comes from the kind, so one check serves different engines and each reports its
// own error.
void RaiseInvalidBlock(const TnxBlockAccess& file, const BlockKind& kind, TnxBlockNumber number) {
  throw EnxServerException(
      kind.invalid, fmt::format("Block just read from file is not a valid {} block [{}, block {}]",
                                kind.name, file.FileName(), number));
}

void CheckBlockNumber(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                      TnxBlockNumber number) {
  if (file.ValidBlock(transaction, number)) return;
  throw EnxServerException(
      ErrorCode::kBlockNumberOutOfRange,
      fmt::format("Block number is either < 0, or >= number of blocks in file [{}, block {}]",
                  file.FileName(), number));
}

Bytes ReadBlock(const TnxBlockAccess& file, const TnxBaseTransaction* transaction,
                TnxBlockNumber number, int32_t owner, const BlockKind& kind) {
  CheckBlockNumber(file, transaction, number);
  const Bytes block = file.GetBlock(transaction, number, owner);
  if (!HasSignature(block, kind.signature, number)) RaiseInvalidBlock(file, kind, number);
  return block;
}

MutableBytes ChangeBlock(TnxBlockAccess& file, TnxBaseTransaction& transaction,
                         TnxBlockNumber number, int32_t owner, const BlockKind& kind) {
  CheckBlockNumber(file, &transaction, number);
  const MutableBytes block = file.DirtyBlock(transaction, number, owner);
  // The block is already marked as changed when this throws, unlike in ReadBlock.
  if (!HasSignature(block, kind.signature, number)) RaiseInvalidBlock(file, kind, number);
  return block;
}

bool IsActive(const TnxBaseFilterEngine* filter) {
  return filter != nullptr && filter->GetActive();
}

// Without a filter each record passes, while IsActive says false. Whether the filter is active
// isn't asked here.
bool Passes(const TnxBaseFilterEngine* filter, const std::byte* buffer) {
  return filter == nullptr || filter->MatchesBuffer(buffer);
}

}  // namespace nx
