#include "engine/server/cursor/result_rows.h"

#include <algorithm>
#include <cstring>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/server/cursor/table_work.h"
#include "engine/server/table/server_root_table.h"
#include "engine/server/table/server_transaction.h"

namespace nx {

RefNr ResultBlobs::Add() {
  blobs_.Append({.start = size_});
  return Count();
}

RefNr ResultBlobs::AddLink(std::string_view table, RefNr blob) {
  auto known = std::ranges::find(tables_, table);
  if (known == tables_.end()) known = tables_.emplace(known, table);
  blobs_.Append({.start = static_cast<uint64_t>(blob),
                 .table = static_cast<int32_t>(known - tables_.begin())});
  return Count();
}

ResultBlobs::Blob ResultBlobs::At(RefNr blob) const {
  if (blob < 1 || blob > Count()) throw EnxServerException(ErrorCode::kInvalidBlobHandle);
  return blobs_.Get(static_cast<uint64_t>(blob - 1));
}

bool ResultBlobs::Append(RefNr blob, uint32_t offset, Bytes bytes) {
  Blob last = At(blob);
  if (last.table >= 0 || blob != Count() || offset != last.length) return false;
  if (!Fits(offset, bytes.size(), INT32_MAX)) throw EnxServerException(ErrorCode::kBlobTooLarge);
  while (!bytes.empty()) {
    const size_t used = size_ % kPieceSize;
    if (used == 0)
      last_piece_ = static_cast<std::byte*>(std::memset(pieces_.Append(), 0, kPieceSize));
    const size_t count = std::min(bytes.size(), kPieceSize - used);
    std::memcpy(last_piece_ + used, bytes.data(), count);
    bytes = bytes.subspan(count);
    size_ += count;
    last.length += static_cast<uint32_t>(count);
    blobs_.Set(blobs_.Count() - 1, last);
  }
  return true;
}

std::optional<TnxBaseBlobEngine::BlobLink> ResultBlobs::Link(RefNr blob) const {
  const Blob link = At(blob);
  if (link.table < 0) return std::nullopt;
  return {{tables_[static_cast<size_t>(link.table)], static_cast<RefNr>(link.start)}};
}

void ResultBlobs::Read(RefNr blob, uint32_t offset, uint32_t length, TnxStream& stream) {
  const Blob stored = At(blob);
  const uint64_t end = stored.start + std::min<uint64_t>(uint64_t{offset} + length, stored.length);
  for (uint64_t at = stored.start + offset; at < end;) {
    const size_t skipped = at % kPieceSize;
    const size_t count = std::min<uint64_t>(end - at, kPieceSize - skipped);
    stream.Write({reader_.Row(static_cast<uint32_t>(at / kPieceSize)) + skipped, count});
    at += count;
  }
}

// The numbers that rows and BLOBs got in the table, in the order of their old numbers.
struct ResultRows::Moved {
  class Numbers {
   public:
    explicit Numbers(BlockCache& cache) : numbers_(cache, sizeof(RefNr)), reader_(numbers_) {}

    void Add(RefNr number) { Store<RefNr>(numbers_.Append(), number); }
    RefNr Find(RefNr old) {
      if (old < 1 || old > numbers_.Count()) return old;
      return Load<RefNr>(reader_.Row(static_cast<uint32_t>(old - 1)));
    }

   private:
    RowStore numbers_;
    RowStore::Reader reader_;
  };

  explicit Moved(BlockCache& cache) : rows(cache), blobs(cache) {}

  Numbers rows;
  Numbers blobs;
};

ResultRows::ResultRows(BlockCache& cache, std::shared_ptr<const TnxDataDictionary> description)
    : dictionary(std::move(description)),
      rows(cache, dictionary->FieldsDescriptor().RecordLength()) {}

ResultBlobs& ResultRows::Blobs() {
  if (blobs_ != nullptr) return *blobs_;
  if (dictionary->FieldsDescriptor().HasBlobFields().empty()) RefuseBlobs();
  blobs_ = std::make_unique<ResultBlobs>(rows.Cache());
  return *blobs_;
}

const LinkedBlobs* ResultRows::Linked(std::string_view table) const {
  const auto found = std::ranges::find(linked, table, &std::pair<std::string, LinkedBlobs>::first);
  return found == linked.end() ? nullptr : &found->second;
}

void ResultRows::Retire() noexcept {
  retired_ = true;
  if (walks_ == 0) Clear();
}

void ResultRows::Clear() noexcept {
  rows.Clear();
  blobs_.reset();
}

void ResultRows::CopyInto(TnxServerBaseTable& table) {
  moved_ = std::make_shared<Moved>(rows.Cache());
  if (rows.Count() == 0 && blobs_ == nullptr) return;
  TnxServerTransaction transaction(table.Root().BufferManager(), {});
  transaction.Link(table.Root(), true);
  if (blobs_ != nullptr && table.BlobEngine() != nullptr) CopyBlobs(table, transaction);
  CopyRows(table, transaction);
  transaction.Commit();
}

void ResultRows::CopyBlobs(TnxServerBaseTable& table, TnxBaseTransaction& transaction) {
  TnxBaseBlobEngine& engine = *table.BlobEngine();
  TimeoutPace pace;
  for (RefNr blob = 1; blob <= blobs_->Count(); ++blob, pace.Step()) {
    const auto link = blobs_->Link(blob);
    const RefNr copy = InScope([&] {
      return link ? engine.AddBlobLink(transaction, link->table_name, link->blob)
                  : engine.AddBlob(transaction);
    });
    CopyBlobContent(
        [&](uint32_t offset, uint32_t length, TnxStream& stream) {
          blobs_->Read(blob, offset, length, stream);
          return ErrorCode::kSuccess;
        },
        engine, transaction, copy);
    moved_->blobs.Add(copy);
  }
}

// Sets the table's counter to the highest value of any row, so that the next insert gets a higher
// one.
void ResultRows::CopyRows(TnxServerBaseTable& table, TnxBaseTransaction& transaction) {
  std::vector<std::byte> record(rows.RowLength());
  RowStore::Reader reader(rows);
  uint32_t highest = 0;
  BlockScope scope;
  TimeoutPace pace;
  for (uint32_t row = 0; row < rows.Count(); ++row, pace.Step(), scope.Renew()) {
    std::memcpy(record.data(), reader.Row(row), record.size());
    RenumberBlobs(table, record.data());
    moved_->rows.Add(table.RecordEngine().AddRecord(transaction, record.data()));
    highest = std::max(highest, AutoIncOf(table, record.data()));
  }
  if (highest > 0) table.AutoIncEngine()->SetAutoIncValue(transaction, highest);
}

RefNr ResultRows::MovedRow(RefNr ref) const { return moved_->rows.Find(ref); }

RefNr ResultRows::MovedBlob(RefNr blob) const { return moved_->blobs.Find(blob); }

void ResultRows::RenumberBlobs(const TnxServerBaseTable& table, std::byte* record) const {
  for (const int32_t field : table.BlobFields()) {
    const FieldSlot slot = dictionary->FieldsDescriptor().SlotAt(field);
    if (!slot.IsNull(record))
      Store<RefNr>(record + slot.offset, MovedBlob(Load<RefNr>(record + slot.offset)));
  }
}

}  // namespace nx
