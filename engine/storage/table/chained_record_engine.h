#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/thread/thread_context.h"
#include "engine/dictionary/filter_engine.h"
#include "engine/dictionary/storage_descriptors.h"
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
// Engine knows what a block holds; the places of records in it count from 1, and 0 stands outside
// at either end. It has:
//
//   kDataBlock, to refuse a damaged chain with
//   Bytes ReadDataBlock(const TnxBaseTransaction*, RefNr) const, the checked block of a record
//   MutableBytes DirtyDataBlock(TnxBaseTransaction&, RefNr)
//   template <bool kUp> class Places, made of the engine, a block and the place to go on from:
//     Next() returns the places of the records one after the other, and 0 at the end
//   uint32_t RecordsIn(Bytes block) const
//   const std::byte* RecordAt(const TnxBaseTransaction*, Bytes block, uint32_t place,
//                             std::byte* buffer) const
template <typename Engine>
class ChainedRecordEngine : public TnxBaseRecordEngine {
 public:
  Found ReadNextRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final {
    return ReadNeighbour<true>(transaction, from, buffer);
  }
  Found ReadPrevRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final {
    return ReadNeighbour<false>(transaction, from, buffer);
  }

  uint32_t GetRecordCount(const TnxBaseTransaction* transaction) const final {
    return Load<uint32_t>(Section(transaction), record_header::kRecordCount);
  }

  RefNr Iterate(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                const TnxBaseFilterEngine* filter) const final {
    return Walk<true>(transaction, iterator, OnlyActive(filter));
  }
  RefNr IterateBackward(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                        const TnxBaseFilterEngine* filter) const final {
    return Walk<false>(transaction, iterator, OnlyActive(filter));
  }

  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                     const TnxBaseFilterEngine* filter, bool flip_order,
                     uint32_t& position) const final {
    return flip_order ? PositionOf<false>(transaction, ref, OnlyActive(filter), position)
                      : PositionOf<true>(transaction, ref, OnlyActive(filter), position);
  }
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t position,
                     const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) const final {
    return flip_order ? RecordAtPosition<false>(transaction, position, OnlyActive(filter), ref)
                      : RecordAtPosition<true>(transaction, position, OnlyActive(filter), ref);
  }

 protected:
  ChainedRecordEngine(const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
                      TnxBaseTransaction* transaction, uint8_t section_size)
      : TnxBaseRecordEngine(descriptor, files),
        section_(OpenHeaderSection(file_, transaction, descriptor.HeaderSection(), section_size)) {}

  Bytes Section(const TnxBaseTransaction* transaction) const {
    return file_.Header(transaction).subspan(section_);
  }
  MutableBytes DirtySection(TnxBaseTransaction& transaction) const {
    return file_.DirtyHeader(transaction).subspan(section_);
  }

  // A new block, whose links are 0, becomes the newest one.
  void AppendToChain(TnxBaseTransaction& transaction, TnxBlockNumber number, MutableBytes block) {
    const MutableBytes section = DirtySection(transaction);
    const auto last = Load<TnxBlockNumber>(section, record_header::kLastBlock);
    Store<TnxBlockNumber>(block, data_block::kPrev, last);
    Store<TnxBlockNumber>(section, record_header::kLastBlock, number);
    SetNext(transaction, last, number);
  }

  void RemoveFromChain(TnxBaseTransaction& transaction, Bytes block) {
    const auto next = Load<TnxBlockNumber>(block, data_block::kNext);
    const auto prev = Load<TnxBlockNumber>(block, data_block::kPrev);
    SetNext(transaction, prev, next);
    if (next != 0) {
      Store<TnxBlockNumber>(Self().DirtyDataBlock(transaction, MakeRef(next, 1)), data_block::kPrev,
                            prev);
    } else {
      Store<TnxBlockNumber>(DirtySection(transaction), record_header::kLastBlock, prev);
    }
  }

  const uint16_t section_;  // where the header section stands in the table's header

 private:
  struct DataBlock {
    TnxBlockNumber number = 0;
    Bytes bytes;
  };

  Engine& Self() { return static_cast<Engine&>(*this); }
  const Engine& Self() const { return static_cast<const Engine&>(*this); }

  static const TnxBaseFilterEngine* OnlyActive(const TnxBaseFilterEngine* filter) {
    return filter != nullptr && filter->GetActive() ? filter : nullptr;
  }

  // What follows a block, or with 0 the first block of all.
  void SetNext(TnxBaseTransaction& transaction, TnxBlockNumber number, TnxBlockNumber next) {
    if (number == 0) {
      Store<TnxBlockNumber>(DirtySection(transaction), record_header::kFirstBlock, next);
    } else {
      Store<TnxBlockNumber>(Self().DirtyDataBlock(transaction, MakeRef(number, 1)),
                            data_block::kNext, next);
    }
  }

  // The neighbour of a data block, or 0.
  template <bool kUp>
  static TnxBlockNumber LinkOf(Bytes block) {
    return Load<TnxBlockNumber>(block, kUp ? data_block::kNext : data_block::kPrev);
  }

  // The following data block, or from outside the chain its first one; none at the end. A block
  // whose links disagree is refused: its chain would lose records or run in a circle.
  template <bool kUp>
  DataBlock NextBlock(const TnxBaseTransaction* transaction, const DataBlock& from,
                      BlockScope& scope) const {
    const TnxBlockNumber next =
        from.number != 0
            ? LinkOf<kUp>(from.bytes)
            : Load<TnxBlockNumber>(Section(transaction),
                                   kUp ? record_header::kFirstBlock : record_header::kLastBlock);
    if (next == 0) return {};
    CheckThreadTimeout();
    scope.Renew();
    const Bytes block = Self().ReadDataBlock(transaction, MakeRef(next, 1));
    if (LinkOf<!kUp>(block) != from.number) RaiseInvalidBlock(file_, Engine::kDataBlock, next);
    return {next, block};
  }

  template <bool kUp>
  Found ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, std::byte* buffer) const {
    BlockScope scope;
    DataBlock block = {RefBlock(from), {}};
    if (from == 0) {
      block = NextBlock<kUp>(transaction, block, scope);
    } else {
      block.bytes = Self().ReadDataBlock(transaction, from);
    }
    uint32_t place = RefPlace(from);
    for (; block.number != 0; block = NextBlock<kUp>(transaction, block, scope)) {
      place = typename Engine::template Places<kUp>(Self(), block.bytes, place).Next();
      if (place != 0)
        return {MakeRef(block.number, place),
                Self().RecordAt(transaction, block.bytes, place, buffer)};
    }
    return {};
  }

  template <bool kUp>
  RefNr Walk(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
             const TnxBaseFilterEngine* filter) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    for (DataBlock block; (block = NextBlock<kUp>(transaction, block, scope)).number != 0;) {
      file_.ExpectBlock(LinkOf<kUp>(block.bytes));
      typename Engine::template Places<kUp> places(Self(), block.bytes, 0);
      while (const uint32_t place = places.Next()) {
        const std::byte* record = Self().RecordAt(transaction, block.bytes, place, buffer.data());
        if (filter != nullptr && !filter->MatchesBuffer(record)) continue;
        const RefNr ref = MakeRef(block.number, place);
        if (iterator(ref, record) == TnxRecordIteratorResult::rirStop) return ref;
      }
    }
    return 0;
  }

  bool Accepts(const TnxBaseTransaction* transaction, const TnxBaseFilterEngine* filter,
               Bytes block, uint32_t place, std::byte* buffer) const {
    return filter == nullptr ||
           filter->MatchesBuffer(Self().RecordAt(transaction, block, place, buffer));
  }

  // Without a filter whole blocks are counted at once.
  template <bool kUp>
  ErrorCode PositionOf(const TnxBaseTransaction* transaction, RefNr ref,
                       const TnxBaseFilterEngine* filter, uint32_t& position) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    position = 0;
    for (DataBlock block; (block = NextBlock<kUp>(transaction, block, scope)).number != 0;) {
      const bool here = block.number == RefBlock(ref);
      if (filter == nullptr && !here) {
        position += Self().RecordsIn(block.bytes);
        continue;
      }
      typename Engine::template Places<kUp> places(Self(), block.bytes, 0);
      while (const uint32_t place = places.Next()) {
        const bool accepted = Accepts(transaction, filter, block.bytes, place, buffer.data());
        if (accepted) ++position;
        if (here && place == RefPlace(ref))
          return accepted ? ErrorCode::kSuccess : ErrorCode::kNoCurrentRecord;
      }
      if (here) return kUp ? ErrorCode::kNoCurrentRecord : ErrorCode::kEndOfTable;
    }
    return ErrorCode::kEndOfTable;
  }

  template <bool kUp>
  ErrorCode RecordAtPosition(const TnxBaseTransaction* transaction, uint32_t position,
                             const TnxBaseFilterEngine* filter, RefNr& ref) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    ref = 0;
    if (position == 0) return ErrorCode::kEndOfTable;
    for (DataBlock block; (block = NextBlock<kUp>(transaction, block, scope)).number != 0;) {
      const uint32_t count = filter == nullptr ? Self().RecordsIn(block.bytes) : position;
      if (count < position) {
        position -= count;
        continue;
      }
      typename Engine::template Places<kUp> places(Self(), block.bytes, 0);
      while (const uint32_t place = places.Next()) {
        if (!Accepts(transaction, filter, block.bytes, place, buffer.data()) || --position != 0)
          continue;
        ref = MakeRef(block.number, place);
        return ErrorCode::kSuccess;
      }
    }
    return ErrorCode::kEndOfTable;
  }
};

}  // namespace nx
