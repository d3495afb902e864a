/*
 * Gives a table its view of the blocks of one file: calls go on to FileBlocks, the free block
 * functions or the header sections, with usable size, owner and header block filled in. The main
 * table's header is block 0, while a nested table looks its own up by ID. HeaderBlock does this
 * for Header and DirtyHeader, on which the section methods and CurrentLSN build. Changes are made
 * in the caller's transaction and vanish with its rollback.
 */
#include "engine/storage/file/block_access.h"

#include "engine/storage/file/base_file.h"
#include "engine/storage/file/child_headers.h"
#include "engine/storage/file/free_blocks.h"
#include "engine/storage/file/header_sections.h"
#include "engine/storage/file/table_header.h"

namespace nx {

Bytes TnxBlockAccess::GetBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                               int32_t owner) const {
  return {file_.Blocks().GetBlock(transaction, number, owner), UsableBlockSize()};
}

Bytes TnxBlockAccess::FindBlock(const TnxBaseTransaction* transaction, TnxBlockNumber number,
                                int32_t owner) const {
  // Must come first: GetBlock is only for numbers that exist.
  if (!ValidBlock(transaction, number)) return {};
  // Owner 0 keeps GetBlock from throwing for another owner's block; the comparison below turns
  // that case into an empty result. A file without owner IDs can't tell, so there any valid number
  // gives its block.
  const Bytes block = GetBlock(transaction, number, 0);
  const BlockFormat& format = file_.Blocks().Format();
  return !format.owners || format.GetID(block.data(), number) == owner ? block : Bytes();
}

void TnxBlockAccess::ExpectBlock(TnxBlockNumber number) const {
  constexpr size_t kMost = 4096;  // more would push out what is being read
  ExpectBytes(number, 0, kMost);
}

void TnxBlockAccess::ExpectBytes(TnxBlockNumber number, size_t offset, size_t size) const {
  file_.Blocks().ExpectBytes(number, offset, size);
}

void TnxBlockAccess::ExpectPlace(TnxBlockNumber number) const {
  file_.Blocks().ExpectPlace(number);
}

MutableBytes TnxBlockAccess::DirtyBlock(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                        int32_t owner) {
  return {file_.Blocks().DirtyBlock(transaction, number, owner), UsableBlockSize()};
}

TnxBlockAccess::NewBlock TnxBlockAccess::GetNewBlock(TnxBaseTransaction& transaction, int32_t owner,
                                                     uint32_t signature) {
  // Without `nx::` the name would find this member instead of the free function.
  const TnxBlockNumber number = nx::GetNewBlock(file_, transaction, owner);
  const MutableBytes bytes = DirtyBlock(transaction, number, owner);
  Store<uint32_t>(bytes, block_header::kSignature, signature);
  return {number, bytes};
}

void TnxBlockAccess::DeleteBlock(TnxBaseTransaction& transaction, TnxBlockNumber number) {
  nx::DeleteBlock(file_, transaction, number);
}

bool TnxBlockAccess::ValidBlock(const TnxBaseTransaction* transaction,
                                TnxBlockNumber number) const {
  // The limit depends on the view: a block that a transaction has just added at the end is valid
  // for it, but not yet without a transaction.
  return number != 0 && number < file_.Blocks().UsedBlocks(transaction);
}

// Remembers the number once the nested table is committed. Before that, a rollback could take the
// header block away.
TnxBlockNumber TnxBlockAccess::HeaderBlock(const TnxBaseTransaction* transaction) const {
  if (main_ == nullptr) return 0;
  // Atomic, as cursors share this object and may look the number up at the same time.
  TnxBlockNumber number = header_block_;
  if (number != kNoBlock) return number;
  const bool committed = file_.Blocks().UsedBlocks(nullptr) > 0;  // else the file is being created
  // Searches the committed state, and only this result is remembered. The search with the
  // transaction below may find a header block that a rollback still takes away, so its result is
  // returned without being stored.
  if (committed) number = FindChildHeader(*main_, nullptr, id_);
  if (number == kNoBlock) return FindChildHeader(*main_, transaction, id_);
  header_block_ = number;
  return number;
}

Bytes TnxBlockAccess::Header(const TnxBaseTransaction* transaction) const {
  const TnxBlockNumber number = HeaderBlock(transaction);
  if (number == kNoBlock) throw EnxServerException(ErrorCode::kCorruptHeader);
  // For a nested table id_ is also the owner of the header block, so a wrong block is noticed. For
  // the main table it is 0, which skips that check.
  return GetBlock(transaction, number, id_);
}

MutableBytes TnxBlockAccess::DirtyHeader(TnxBaseTransaction& transaction) {
  TnxBlockNumber number = HeaderBlock(&transaction);
  // Only a nested table gets here, since HeaderBlock returns 0 for the main one; so main_ is set.
  // The new number isn't stored: until the commit, later calls find it through the transaction.
  if (number == kNoBlock) number = AddChildHeader(*main_, transaction, id_);
  return DirtyBlock(transaction, number, id_);
}

uint16_t TnxBlockAccess::FindHeaderSection(const TnxBaseTransaction* transaction,
                                           std::string_view name, uint8_t size) const {
  // In format 1 the name alone decides; the size isn't compared and the header block isn't read.
  const auto found = file_.HeaderSignature() == table_header::kFormat1
                         ? FindFormat1Section(name)
                         : FindSection(Header(transaction), name, size);
  if (!found) throw EnxServerException(ErrorCode::kObjectNotFound);
  return *found;
}

uint16_t TnxBlockAccess::AddHeaderSection(TnxBaseTransaction& transaction, std::string_view name,
                                          uint8_t size, bool reuse) {
  if (file_.HeaderSignature() == table_header::kFormat1) {
    // Returned even without `reuse`, because in format 1 sections can't be added, only found.
    if (const auto found = FindFormat1Section(name)) return *found;
    throw EnxServerException(ErrorCode::kNotSupported,
                             "Custom HeaderSections are not supported in a v1 header");
  }
  // Taken for change before the search, as a new section goes into these same bytes. A nested
  // table without a header block gets one here, and the block counts as changed even if the
  // section exists.
  const MutableBytes header = DirtyHeader(transaction);
  const auto found = FindSection(header, name, size);
  if (!found) return AddSection(header, name, size);
  if (!reuse) throw EnxServerException(ErrorCode::kNameNotUnique);
  return *found;
}

TnxLSN TnxBlockAccess::CurrentLSN(const TnxBaseTransaction* transaction) const {
  return Load<TnxLSN>(Header(transaction), block_header::kLsn);
}

uint32_t TnxBlockAccess::AvailableBlocks(const TnxBaseTransaction* transaction) const {
  // Block 0 also for a nested table: free blocks belong to the file, not to a table.
  return Load<uint32_t>(GetBlock(transaction, 0, 0), table_header::kFreeCount);
}

void TnxBlockAccess::ChangePassword(TnxBaseTransaction& transaction,
                                    std::string_view new_password) {
  // Always throws, so each check below ends the method, and the engine is known to exist when it
  // is used.
  const auto refuse = [](const char* reason) {
    throw EnxServerException(ErrorCode::kNotSupported, reason);
  };
  if (main_ != nullptr) refuse("ChangePassword is only allowed for the root table");
  if (file_.EncryptionEngine() == nullptr)
    refuse("ChangePassword is only supported for tables with an encryption engine");
  if (file_.HeaderSignature() == table_header::kFormat1)
    refuse("ChangePassword not supported by Tnx1xFileHeaderAccess");
  // The password goes into the transaction's copy of block 0, so a rollback discards it with the
  // other changes.
  const MutableBytes header{file_.Blocks().DirtyBlock(transaction, 0, 0), UsableBlockSize()};
  file_.EncryptionEngine()->ChangePassword(EncryptionArea(header), new_password);
}

uint32_t TnxBlockAccess::UsableBlockSize() const { return file_.Blocks().Format().usable; }
std::string TnxBlockAccess::FileName() const { return file_.FileName(); }
int32_t TnxBlockAccess::TableVersion() const { return file_.Version(); }

}  // namespace nx
