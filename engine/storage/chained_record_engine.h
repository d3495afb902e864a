#pragma once

#include <cstdint>
#include <vector>

#include "engine/base/dictionary/filter_engine.h"
#include "engine/base/dictionary/storage_descriptors.h"
#include "engine/base/thread_context.h"
#include "engine/storage/record_engine.h"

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
// walks over records, whatever their stored form. A walk gives up the blocks behind it unless its
// caller has a BlockScope open.
//
// Engine knows what a block holds; the places of records in it count from 1, and 0 stands outside
// at either end. It has:
//
//   Exception and kDataBlock, to refuse a damaged chain with
//   Bytes ReadDataBlock(const TnxBaseTransaction*, RefNr) const, the checked block of a record
//   MutableBytes DirtyDataBlock(TnxBaseTransaction&, RefNr)
//   uint32_t NextPlace(Bytes block, uint32_t place) const, and PrevPlace
//   uint32_t RecordsIn(Bytes block) const
//   const std::byte* RecordAt(const TnxBaseTransaction*, Bytes block, uint32_t place,
//                             std::byte* buffer) const
template <typename Engine>
class ChainedRecordEngine : public TnxBaseRecordEngine {
 public:
  Found ReadNextRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final {
    return ReadNeighbour<kForward>(transaction, from, buffer);
  }
  Found ReadPrevRecord(const TnxBaseTransaction* transaction, RefNr from,
                       std::byte* buffer) const final {
    return ReadNeighbour<kBackward>(transaction, from, buffer);
  }

  uint32_t GetRecordCount(const TnxBaseTransaction* transaction) const final {
    return Load<uint32_t>(Section(transaction), record_header::kRecordCount);
  }

  RefNr Iterate(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                const TnxBaseFilterEngine* filter) const final {
    return Walk<kForward>(transaction, iterator, OnlyActive(filter));
  }
  RefNr IterateBackward(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                        const TnxBaseFilterEngine* filter) const final {
    return Walk<kBackward>(transaction, iterator, OnlyActive(filter));
  }

  ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                     const TnxBaseFilterEngine* filter, bool flip_order,
                     uint32_t& position) const final {
    return flip_order ? PositionOf<kBackward>(transaction, ref, OnlyActive(filter), position)
                      : PositionOf<kForward>(transaction, ref, OnlyActive(filter), position);
  }
  ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t position,
                     const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) const final {
    return flip_order ? RecordAtPosition<kBackward>(transaction, position, OnlyActive(filter), ref)
                      : RecordAtPosition<kForward>(transaction, position, OnlyActive(filter), ref);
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
  enum Direction { kForward, kBackward };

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

  // The following data block, or from outside the chain its first one; none at the end. A block
  // whose links disagree is refused: its chain would lose records or run in a circle.
  template <Direction kDirection>
  DataBlock NextBlock(const TnxBaseTransaction* transaction, const DataBlock& from,
                      BlockScope& scope) const {
    constexpr bool kUp = kDirection == kForward;
    const auto next =
        from.number == 0
            ? Load<TnxBlockNumber>(Section(transaction),
                                   kUp ? record_header::kFirstBlock : record_header::kLastBlock)
            : Load<TnxBlockNumber>(from.bytes, kUp ? data_block::kNext : data_block::kPrev);
    if (next == 0) return {};
    CheckThreadTimeout();
    scope.Renew();
    const Bytes block = Self().ReadDataBlock(transaction, MakeRef(next, 1));
    if (Load<TnxBlockNumber>(block, kUp ? data_block::kPrev : data_block::kNext) != from.number)
      RaiseInvalidBlock<typename Engine::Exception>(file_, Engine::kDataBlock, next);
    return {next, block};
  }

  template <Direction kDirection>
  uint32_t NextPlace(Bytes block, uint32_t place) const {
    return kDirection == kForward ? Self().NextPlace(block, place) : Self().PrevPlace(block, place);
  }

  template <Direction kDirection>
  Found ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, std::byte* buffer) const {
    BlockScope scope;
    DataBlock block = {RefBlock(from), {}};
    if (from == 0) {
      block = NextBlock<kDirection>(transaction, block, scope);
    } else {
      block.bytes = Self().ReadDataBlock(transaction, from);
    }
    uint32_t place = RefPlace(from);
    for (; block.number != 0; block = NextBlock<kDirection>(transaction, block, scope)) {
      place = NextPlace<kDirection>(block.bytes, place);
      if (place != 0)
        return {MakeRef(block.number, place),
                Self().RecordAt(transaction, block.bytes, place, buffer)};
    }
    return {};
  }

  template <Direction kDirection>
  RefNr Walk(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
             const TnxBaseFilterEngine* filter) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    for (DataBlock block; (block = NextBlock<kDirection>(transaction, block, scope)).number != 0;) {
      uint32_t place = 0;
      while ((place = NextPlace<kDirection>(block.bytes, place)) != 0) {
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
  template <Direction kDirection>
  ErrorCode PositionOf(const TnxBaseTransaction* transaction, RefNr ref,
                       const TnxBaseFilterEngine* filter, uint32_t& position) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    position = 0;
    for (DataBlock block; (block = NextBlock<kDirection>(transaction, block, scope)).number != 0;) {
      const bool here = block.number == RefBlock(ref);
      if (filter == nullptr && !here) {
        position += Self().RecordsIn(block.bytes);
        continue;
      }
      uint32_t place = 0;
      while ((place = NextPlace<kDirection>(block.bytes, place)) != 0) {
        const bool accepted = Accepts(transaction, filter, block.bytes, place, buffer.data());
        if (accepted) ++position;
        if (here && place == RefPlace(ref))
          return accepted ? ErrorCode::kSuccess : ErrorCode::kNoCurrentRecord;
      }
      if (here)
        return kDirection == kForward ? ErrorCode::kNoCurrentRecord : ErrorCode::kEndOfTable;
    }
    return ErrorCode::kEndOfTable;
  }

  template <Direction kDirection>
  ErrorCode RecordAtPosition(const TnxBaseTransaction* transaction, uint32_t position,
                             const TnxBaseFilterEngine* filter, RefNr& ref) const {
    BlockScope scope;
    std::vector<std::byte> buffer(RecordLength());
    ref = 0;
    if (position == 0) return ErrorCode::kEndOfTable;
    for (DataBlock block; (block = NextBlock<kDirection>(transaction, block, scope)).number != 0;) {
      const uint32_t count = filter == nullptr ? Self().RecordsIn(block.bytes) : position;
      if (count < position) {
        position -= count;
        continue;
      }
      uint32_t place = 0;
      while ((place = NextPlace<kDirection>(block.bytes, place)) != 0) {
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
