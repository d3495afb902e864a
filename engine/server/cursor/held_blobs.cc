#include "engine/server/cursor/held_blobs.h"

#include "engine/server/cursor/table_cursor.h"
#include "engine/server/cursor/table_work.h"
#include "engine/storage/file/buffer_manager.h"

namespace nx {

HeldBlobs::HeldBlobs(TnxServerTableCursor& cursor, const std::byte* record)
    : cursor_(cursor), level_(cursor.ServerDatabase().Transaction()) {
  const TnxServerBaseTable& table = cursor.Table();
  for (const int32_t field : table.BlobFields())
    if (const RefNr blob = BlobOf(table, record, field)) blobs_.emplace(blob, 0);
  if (blobs_.empty()) return;
  changes_ = table.Former();
  if (changes_ != nullptr) {
    changes_->AddWatcher(*this);
  } else {
    for (const auto& [blob, copy] : blobs_) Copy(blob);
  }
  cursor.Blobs().Hold(this);
}

HeldBlobs::~HeldBlobs() {
  if (blobs_.empty()) return;
  cursor_.Blobs().Hold(nullptr);
  if (changes_ != nullptr) changes_->RemoveWatcher(*this);
}

RefNr HeldBlobs::Find(RefNr blob) const {
  const auto held = blobs_.find(blob);
  return held == blobs_.end() ? 0 : held->second;
}

void HeldBlobs::Copy(RefNr blob) {
  const auto held = blobs_.find(blob);
  if (held == blobs_.end() || held->second != 0) return;
  if (!copies_) copies_.emplace(cursor_.ServerDatabase().BufferManager().Cache());
  const RefNr copy = copies_->Add();
  CopyBlobContent(
      [&](uint32_t offset, uint32_t length, TnxStream& stream) {
        return cursor_.Blobs().sbcBlobRead(blob, offset, length, stream);
      },
      kWholeBlob,
      [&](uint32_t offset, Bytes bytes) { (void)copies_->Append(copy, offset, bytes); });
  held->second = copy;
}

}  // namespace nx
