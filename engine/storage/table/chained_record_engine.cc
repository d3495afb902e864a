/*
 * Reads the records of a table whose data blocks form a chain linked both ways, with its two ends
 * noted in the table's section. PositionOf turns a record's ref into a place to go on from, and
 * ToNextBlock is the step between blocks that single reads, batches and record numbers share.
 * Between two reads or batches a walk keeps only a ref, so the chain may change meanwhile, and a
 * ref whose block was taken away has to be told from a damaged block. Place 0 means that a block's
 * records are still to be visited, and block 0 means outside the chain.
 */
#include "engine/storage/table/chained_record_engine.h"

#include <algorithm>
#include <vector>

#include "engine/dictionary/filter/filter_engine.h"
#include "engine/storage/file/base_file.h"

namespace nx {
namespace {

// The neighbour of a data block, or 0.
TnxBlockNumber LinkOf(Bytes block, bool forward) {
  return Load<TnxBlockNumber>(block, forward ? data_block::kNext : data_block::kPrev);
}

}  // namespace

// Read from the section, so no data block is visited.
uint32_t ChainedRecordEngine::GetRecordCount(const TnxBaseTransaction* transaction) const {
  return Load<uint32_t>(Section(transaction), record_header::kRecordCount);
}

// The new block's kNext isn't written here, so it must already be 0: that is how the walks know
// the end of the chain.
void ChainedRecordEngine::AppendToChain(TnxBaseTransaction& transaction, TnxBlockNumber number,
                                        MutableBytes block) {
  const MutableBytes section = DirtySection(transaction);
  const auto last = Load<TnxBlockNumber>(section, record_header::kLastBlock);
  // The old last block is read from the section before its place there is overwritten. In an empty
  // chain it is 0, which also marks the new block as the first.
  Store<TnxBlockNumber>(block, data_block::kPrev, last);
  Store<TnxBlockNumber>(section, record_header::kLastBlock, number);
  if (last == 0) {
    Store<TnxBlockNumber>(section, record_header::kFirstBlock, number);
  } else {
    Store<TnxBlockNumber>(DirtyDataBlock(transaction, MakeRef(last, 1)), data_block::kNext, number);
  }
}

void ChainedRecordEngine::RaiseDeleted(RefNr ref) const {
  throw EnxServerException(
      ErrorCode::kRecordDeleted,
      fmt::format("Record has been deleted, cannot read/delete/update it [{}, ref {}]",
                  file_.FileName(), ref));
}

// Without a value, nothing follows. A Position with block 0 stands outside the chain, from where
// ToNextBlock enters at the end that fits the direction.
std::optional<ChainedRecordEngine::Position> ChainedRecordEngine::PositionOf(
    const TnxBaseTransaction* transaction, RefNr ref, bool forward) const {
  if (ref == 0) return Position();
  try {
    return Position{RefBlock(ref), RefPlace(ref), ReadDataBlock(transaction, ref)};
  } catch (const EnxBaseException&) {
    // Only a block that has left the chain is forgiven; any other error goes on to the caller.
    // Forward there is nothing more to read, backward the walk goes on from the present last
    // block.
    if (!LostBlockOf(transaction, ref)) throw;
    // The block was the last one when it was taken away.
    return forward ? std::nullopt : std::optional(Position());
  }
}

// True if the ref's block no longer belongs to this chain, as opposed to one that is there but
// can't be read.
bool ChainedRecordEngine::LostBlockOf(const TnxBaseTransaction* transaction, RefNr ref) const {
  const TnxBlockNumber number = RefBlock(ref);
  if (!file_.ValidBlock(transaction, number)) return true;
  const BlockScope scope;
  const Bytes block = file_.GetBlock(transaction, number, 0);
  // The owner is looked at by hand here, since a foreign owner is one of the answers and not an
  // error.
  const int32_t owner = file_.File().Blocks().Format().GetID(block.data(), number);
  const bool is_ours = owner == GetRecoverID() && HasSignature(block, kind_.signature, number);
  // A block that still is ours was refused for some other reason, so the caller gets that error.
  if (is_ours || owner == BlockFormat::kNobody) return false;
  // If only the owner or the signature of a data block is damaged, its neighbours lead to it.
  const auto is_linked = [&](bool forward) {
    const TnxBlockNumber next = LinkOf(block, forward);
    const size_t end = forward ? record_header::kLastBlock : record_header::kFirstBlock;
    // At an end of the chain there is no neighbour to ask, so the section must name this block as
    // its last or first.
    if (next == 0) return Load<TnxBlockNumber>(Section(transaction), end) == number;
    const Bytes neighbour = file_.FindBlock(transaction, next, GetRecoverID());
    return !neighbour.empty() && HasSignature(neighbour, kind_.signature, next) &&
           LinkOf(neighbour, !forward) == number;
  };
  // One side that leads to the block is enough to call it damaged; it is lost only if neither
  // does.
  return !is_linked(/*forward=*/true) && !is_linked(/*forward=*/false);
}

// To the following data block, or from outside the chain to its first one; false at the end. A
// block whose links disagree is refused: its chain would lose records or run in a circle. So is one
// whose count is wrong.
bool ChainedRecordEngine::ToNextBlock(const TnxBaseTransaction* transaction, bool forward,
                                      Position& at, BlockScope* renewed) const {
  const size_t first = forward ? record_header::kFirstBlock : record_header::kLastBlock;
  // The link is taken before the scope is renewed, and the old block's bytes aren't read after
  // that.
  const TnxBlockNumber next = at.number != 0 ? LinkOf(at.block, forward)
                                             : Load<TnxBlockNumber>(Section(transaction), first);
  if (next == 0) return false;
  if (renewed != nullptr) {
    CheckThreadTimeout();
    renewed->Renew();
  }
  const Bytes block = ReadDataBlock(transaction, MakeRef(next, 1));
  // From outside the chain at.number is 0, so this also checks that the block at the chain's end
  // has no neighbour on that side.
  if (LinkOf(block, !forward) != at.number || !CountsRight(block))
    RaiseInvalidBlock(file_, kind_, next);
  // Place 0 lets NextPlace start at whichever end of the block the direction asks for.
  at = {next, 0, block};
  return true;
}

// One record at a time.

TnxBaseRecordEngine::Found ChainedRecordEngine::ReadNeighbour(const TnxBaseTransaction* transaction,
                                                              RefNr from, bool forward,
                                                              std::byte* buffer,
                                                              BlockScope& scope) const {
  std::optional<Position> at = PositionOf(transaction, from, forward);
  if (!at) return {};
  // Goes on through blocks without further records until one has a next place or the chain ends.
  while (at->number == 0 || (at->place = NextPlace(*at, forward)) == 0)
    if (!ToNextBlock(transaction, forward, *at, &scope)) return {};
  return {at->Ref(), RecordAt(transaction, *at, buffer)};
}

TnxBaseRecordEngine::Found ChainedRecordEngine::ReadNextRecord(
    const TnxBaseTransaction* transaction, RefNr from, std::byte* buffer) const {
  BlockScope scope;
  return ReadNeighbour(transaction, from, /*forward=*/true, buffer, scope);
}

TnxBaseRecordEngine::Found ChainedRecordEngine::ReadPrevRecord(
    const TnxBaseTransaction* transaction, RefNr from, std::byte* buffer) const {
  BlockScope scope;
  return ReadNeighbour(transaction, from, /*forward=*/false, buffer, scope);
}

// Returns the ref at which the iterator stopped, or 0 at the end of the table. The iterator gets a
// copy of the record, and the scope is closed before it runs. Each step finds its place again from
// the last ref.
RefNr ChainedRecordEngine::Walk(const TnxBaseTransaction* transaction,
                                const RecordSelection& selection,
                                TnxRecordIterator iterator) const {
  std::vector<std::byte> record(RecordLength());
  const auto copy_next = [&](RefNr from) {
    BlockScope scope;
    const Found found = ReadNeighbour(transaction, from, selection.forward, record.data(), scope);
    // The record may lie in the block itself, which the scope holds only until this lambda
    // returns.
    if (found.ref != 0 && found.record != record.data())
      std::copy_n(found.record, record.size(), record.begin());
    return found.ref;
  };
  TimeoutPace pace;
  for (RefNr ref = copy_next(selection.behind); ref != 0; ref = copy_next(ref)) {
    pace.Step();
    if (Passes(selection.filter, record.data()) &&
        iterator(ref, record.data()) == TnxRecordIteratorResult::rirStop)
      return ref;
  }
  return 0;
}

// In batches.

// Returns false at the end of the table. A batch that has records also ends at a block without any,
// since its scope would have to hold all that are passed.
bool ChainedRecordEngine::FillBatch(const TnxBaseTransaction* transaction, RefNr behind,
                                    bool forward, RecordBatch& batch) const {
  const std::optional<Position> start = PositionOf(transaction, behind, forward);
  if (!start) return false;
  Position at = *start;
  // First the records of the starting block that lie behind the ref.
  if (at.number != 0) AddToBatch(transaction, at, forward, batch);
  while (batch.Room() != 0) {
    const uint32_t count = batch.Count();
    // As long as the batch is empty nothing in it points into a block, so its scope can be renewed
    // for each block passed.
    const bool passes_blocks = count == 0 && at.number != 0;
    if (!ToNextBlock(transaction, forward, at, passes_blocks ? &batch.Scope() : nullptr))
      return false;
    if (behind != 0) file_.ExpectBlock(LinkOf(at.block, forward));
    AddToBatch(transaction, at, forward, batch);
    // The next call starts behind the last record taken, meets the empty blocks with a count of 0,
    // and can renew the scope while passing them.
    if (count != 0 && batch.Count() == count) break;
  }
  // The batch may have filled up with the table's very last record. The next call then adds
  // nothing and returns false.
  return true;
}

RefNr ChainedRecordEngine::IterateBatches(const TnxBaseTransaction* transaction,
                                          const RecordSelection& selection,
                                          RecordBatchTaker take) const {
  RefNr last = selection.behind;
  const auto fill = [&](RecordBatch& batch) {
    const bool more = FillBatch(transaction, last, selection.forward, batch);
    // Noted before any filter is applied, so the next batch goes on behind the last record read
    // even if none of this one passes.
    if (batch.Count() != 0) last = batch.Refs().back();
    return more;
  };
  return RecordBatch::Walk(RecordLength(), fill, selection.filter, take) ? last : 0;
}

// Record numbers.

// Goes through the records and tells which of them count.
class ChainedRecordEngine::Counter {
 public:
  // An inactive filter is treated like none, which allows counting whole blocks and needs no
  // buffer.
  Counter(const ChainedRecordEngine& engine, const TnxBaseTransaction* transaction,
          const TnxBaseFilterEngine* filter, bool forward)
      : engine_(engine),
        transaction_(transaction),
        filter_(IsActive(filter) ? filter : nullptr),
        forward_(forward),
        buffer_(filter_ == nullptr ? 0 : engine.RecordLength()) {}

  // Renews the scope at every block, so a long count doesn't hold the whole chain.
  bool ToNextBlock() { return engine_.ToNextBlock(transaction_, forward_, at_, &scope_); }
  // False at the end of the block.
  bool ToNextRecord() {
    pace_.Step();
    at_.place = engine_.NextPlace(at_, forward_);
    return at_.place != 0;
  }
  [[nodiscard]] const Position& At() const { return at_; }

  // True if every record counts, so that whole blocks can be counted at once.
  [[nodiscard]] bool AllCount() const { return filter_ == nullptr; }
  [[nodiscard]] bool RecordCounts() {
    return AllCount() ||
           filter_->MatchesBuffer(engine_.RecordAt(transaction_, at_, buffer_.data()));
  }

 private:
  const ChainedRecordEngine& engine_;
  const TnxBaseTransaction* const transaction_;
  const TnxBaseFilterEngine* const filter_;
  const bool forward_;
  // Must be declared after filter_, which its initializer reads.
  std::vector<std::byte> buffer_;
  BlockScope scope_;
  TimeoutPace pace_;
  Position at_;
};

// Counts from the start of the order up to the record. Without a filter, blocks of 10 and 8
// records put the third record of the second block at 10 + 3 = 13. If the record isn't found or
// doesn't count, `position` keeps the number counted so far.
ErrorCode ChainedRecordEngine::RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                                        const TnxBaseFilterEngine* filter, bool flip_order,
                                        uint32_t& position) const {
  position = 0;
  for (Counter counter(*this, transaction, filter, !flip_order); counter.ToNextBlock();) {
    const bool here = counter.At().number == RefBlock(ref);
    if (counter.AllCount() && !here) {
      // ToNextBlock has refused blocks whose count is wrong, so the stored count can replace a
      // walk through the records.
      position += RecordsIn(counter.At().block);
      continue;
    }
    while (counter.ToNextRecord()) {
      const bool counts = counter.RecordCounts();
      if (counts) ++position;
      if (counter.At().Ref() == ref)
        return counts ? ErrorCode::kSuccess : ErrorCode::kNoCurrentRecord;
    }
    // The record's block is done and the record wasn't in it, so the blocks that follow needn't be
    // searched.
    if (here) return flip_order ? ErrorCode::kEndOfTable : ErrorCode::kNoCurrentRecord;
  }
  return ErrorCode::kEndOfTable;
}

// The reverse of RecNoGet. Position 13 with blocks of 10 and 8 records passes the first block,
// leaves 3, and stops at the third record of the second. Position 0, or one past the last record,
// gives kEndOfTable and ref 0.
ErrorCode ChainedRecordEngine::RecNoSet(const TnxBaseTransaction* transaction, uint32_t position,
                                        const TnxBaseFilterEngine* filter, bool flip_order,
                                        RefNr& ref) const {
  ref = 0;
  if (position == 0) return ErrorCode::kEndOfTable;
  for (Counter counter(*this, transaction, filter, !flip_order); counter.ToNextBlock();) {
    // With a filter the number that counts isn't known beforehand. Setting it to `position` makes
    // the test below fail, so the block is walked record by record.
    const uint32_t count = counter.AllCount() ? RecordsIn(counter.At().block) : position;
    if (count < position) {
      position -= count;
      continue;
    }
    while (counter.ToNextRecord()) {
      // The order matters: only a record that counts may lower `position`.
      if (!counter.RecordCounts() || --position != 0) continue;
      ref = counter.At().Ref();
      return ErrorCode::kSuccess;
    }
  }
  return ErrorCode::kEndOfTable;
}

}  // namespace nx
