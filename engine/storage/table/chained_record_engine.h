#pragma once

#include <cstdint>
#include <optional>

#include "engine/storage/table/record_engine.h"

namespace nx {

// What every record engine keeps at the start of its header section.
namespace record_header {
inline constexpr size_t kRecordCount = 0;
inline constexpr size_t kFirstBlock = 4;
inline constexpr size_t kLastBlock = 8;
}  // namespace record_header

// How a data block begins, behind the common header: with the newer and the older block; 0 ends the
// chain.
namespace data_block {
inline constexpr size_t kNext = 16;
inline constexpr size_t kPrev = 20;
inline constexpr size_t kHeaderSize = 24;
}  // namespace data_block

template <typename T>
void Add(MutableBytes to, size_t offset, int64_t amount) {
  Store<T>(to, offset, static_cast<T>(Load<T>(to, offset) + amount));
}

// A record engine whose data blocks form a chain, from the oldest to the newest: everything that
// walks over records, whatever their stored form.
//
// A block never leaves the chain, so the number of a deleted record still tells a place in it. The
// deriving engine knows what a block holds. The places of records in a block count from 1, and 0
// stands outside at either end.
class ChainedRecordEngine : public TnxBaseRecordEngine {
 public:
  Found ReadNextRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final;
  Found ReadPrevRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final;
  bool LostBlockOf(const TnxBaseTransaction* transaction, RefNr ref) const final;
  uint32_t GetRecordCount(const TnxBaseTransaction* transaction) const final;
  RefNr IterateBatches(const TnxBaseTransaction* transaction, const RecordSelection& selection,
                       RecordBatchTaker take) const final;
  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                     const TnxBaseFilterEngine* filter, bool flip_order,
                     uint32_t& position) const final;
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t position,
                     const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) const final;

 protected:
  // `kind` is what a block with wrong links is refused as.
  ChainedRecordEngine(const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
                      uint16_t section, const BlockKind& kind)
      : TnxBaseRecordEngine(descriptor, files), section_(section), kind_(kind) {}

  // Where a walk stands: at a place of a data block, or with block 0 outside the chain.
  struct Position {
    TnxBlockNumber number = 0;
    uint32_t place = 0;
    Bytes block;

    [[nodiscard]] RefNr Ref() const { return MakeRef(number, place); }
  };

  // The checked block of a record.
  virtual Bytes ReadDataBlock(const TnxBaseTransaction* transaction, RefNr ref) const = 0;
  virtual MutableBytes DirtyDataBlock(TnxBaseTransaction& transaction, RefNr ref) = 0;
  [[nodiscard]] virtual uint32_t RecordsIn(Bytes block) const = 0;
  // False if the number that the block gives isn't what it holds: a walk would lose records, or
  // meet deleted ones.
  [[nodiscard]] virtual bool CountsRight(Bytes block) const = 0;
  // The place of the block's next record, or 0.
  [[nodiscard]] virtual uint32_t NextPlace(const Position& from, bool forward) const = 0;
  // The buffer as for ReadRecord.
  virtual const std::byte* RecordAt(const TnxBaseTransaction* transaction, const Position& at,
                                    std::byte* buffer) const = 0;
  // Adds the block's next records, as many as the batch has room for.
  virtual void AddToBatch(const TnxBaseTransaction* transaction, Position from, bool forward,
                          RecordBatch& batch) const = 0;

  MutableBytes DirtySection(TnxBaseTransaction& transaction) const {
    return file_.DirtyHeader(transaction).subspan(section_);
  }
  // A new block, whose links are 0, becomes the newest one.
  void AppendToChain(TnxBaseTransaction& transaction, TnxBlockNumber number, MutableBytes block);
  [[noreturn]] void RaiseDeleted(RefNr ref) const;

 private:
  class Counter;

  RefNr Walk(const TnxBaseTransaction* transaction, const RecordSelection& selection,
             TnxRecordIterator iterator) const final;

  Bytes Section(const TnxBaseTransaction* transaction) const {
    return file_.Header(transaction).subspan(section_);
  }
  // Where a walk stands that goes on from a record. Nothing if no block follows.
  std::optional<Position> PositionOf(const TnxBaseTransaction* transaction, RefNr ref,
                                     bool forward) const;
  bool ToNextBlock(const TnxBaseTransaction* transaction, bool forward, Position& at,
                   BlockScope* renewed) const;
  Found ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, bool forward,
                      std::byte* buffer, BlockScope& scope) const;
  bool FillBatch(const TnxBaseTransaction* transaction, RefNr behind, bool forward,
                 RecordBatch& batch) const;

  const uint16_t section_;  // where the header section stands in the table's header
  const BlockKind& kind_;
};

}  // namespace nx
