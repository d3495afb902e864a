/*
 * Gives a table cursor its records from one of two sources behind the same interface. For a table
 * the calls go to its record engine, and bytes that the engine returns from its own memory are
 * copied to the caller. For a light result the work is done here: record number n is row n - 1 of
 * the row store. Filtered record numbers there are found by counting through Walk, which passes
 * the filter on to RecordBatch::Walk and moves the selection along as it goes.
 */
#include "engine/server/cursor/cursor_content.h"

#include <algorithm>

#include "engine/server/cursor/table_work.h"

namespace nx {

// A table

const TnxDataDictionary& TableContent::Dictionary() const { return use->Root().Dictionary(); }

const TnxBaseTableDescriptor& TableContent::TableDescriptor() const {
  return use->Table().TableDescriptor();
}

std::shared_ptr<const TnxDataDictionary> TableContent::SharedDictionary(
    const TnxAbstractTransContext& context) const {
  return use->Root().DictionaryFor(&context);
}

std::string TableContent::FullName() const { return use->Table().FullName(); }
std::string TableContent::RootName() const { return use->Root().NameInScope(); }
std::string TableContent::Password() const { return use->Root().srtExtractPassword(); }

bool TableContent::Read(const TnxBaseTransaction* transaction, RefNr ref, std::byte* record) try {
  // Stays open until the copy below is done, as the engine may return a pointer to bytes of its
  // own instead of filling `record`.
  const BlockScope scope;
  const std::byte* stored = Records().ReadRecord(transaction, ref, record);
  if (record != nullptr && stored != record) std::memcpy(record, stored, Records().RecordLength());
  return true;
} catch (const EnxBaseException& error) {
  // A deleted record or a lost block means that the record is gone, which is an answer and not a
  // failure. Other errors go on to the caller. The block scope has ended by the time this handler
  // runs.
  if (error.Code() != ErrorCode::kRecordDeleted && !Records().LostBlockOf(transaction, ref)) throw;
  return false;
}

RefNr TableContent::ReadNeighbour(const TnxBaseTransaction* transaction, RefNr from, bool forward,
                                  std::byte* record) {
  const TnxBaseRecordEngine& records = Records();
  const BlockScope scope;
  const TnxBaseRecordEngine::Found found = forward
                                               ? records.ReadNextRecord(transaction, from, record)
                                               : records.ReadPrevRecord(transaction, from, record);
  // With number 0 there is no neighbour, and the caller's record isn't copied into here.
  if (found.ref != 0 && record != nullptr && found.record != record)
    std::memcpy(record, found.record, records.RecordLength());
  return found.ref;
}

bool TableContent::Walk(const TnxBaseTransaction* transaction, RecordSelection& selection,
                        RecordBatchTaker take) {
  const RefNr stopped = Records().IterateBatches(transaction, selection, take);
  // A number other than 0 is the record at which the taker stopped. Noting it in the selection
  // lets a later walk go on behind it.
  if (stopped != 0) selection.behind = stopped;
  return stopped == 0;
}

ErrorCode TableContent::RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                                 const TnxBaseFilterEngine* filter, bool flip_order,
                                 uint32_t& number) {
  return Records().RecNoGet(transaction, ref, filter, flip_order, number);
}

ErrorCode TableContent::RecNoSet(const TnxBaseTransaction* transaction, uint32_t number,
                                 const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) {
  return Records().RecNoSet(transaction, number, filter, flip_order, ref);
}

// A light result

const TnxDataDictionary& LightContent::Dictionary() const {
  // The result is null for a cursor on a table and after Release. The descriptor and both names
  // come through here, so they throw the same error then.
  if (result == nullptr) throw EnxServerException(ErrorCode::kInvalidHandle);
  return *result->dictionary;
}

const TnxBaseTableDescriptor& LightContent::TableDescriptor() const { return Dictionary(); }

std::shared_ptr<const TnxDataDictionary> LightContent::SharedDictionary(
    const TnxAbstractTransContext& /*context*/) const {
  return result->dictionary;
}

std::string LightContent::FullName() const { return Dictionary().BaseName(); }
std::string LightContent::RootName() const { return Dictionary().BaseName(); }

bool LightContent::Read(const TnxBaseTransaction* /*transaction*/, RefNr ref, std::byte* record) {
  // Numbers run from 1 to the count, so 0, which elsewhere means no record, is refused as well.
  if (ref < 1 || ref > result->rows.Count()) return false;
  CopyRow(ref, record);
  return true;
}

bool LightContent::Walk(const TnxBaseTransaction* /*transaction*/, RecordSelection& selection,
                        RecordBatchTaker take) {
  ResultRows& rows = *result;
  const ResultRows::Walking walking(rows);
  // A reader of the walk's own, apart from the one with which Read and ReadNeighbour copy their
  // rows.
  RowStore::Reader reader(rows.rows);
  // A reference, so that the selection itself advances with each row put into a batch and is what
  // is left when the walk stops.
  RefNr& last = selection.behind;
  const bool forward = selection.forward;
  const auto fill = [&](RecordBatch& batch) {
    const RefNr first = rows.Neighbour(last, forward);
    // Asked again for each batch, because the taker runs in between and may have made a table of
    // the result.
    if (first == 0 || rows.IsRetired()) return false;
    std::array<const std::byte*, RecordBatch::kMostRecords> records;
    // Reads rows that lie side by side, at most as many as the batch has room for. Backward from
    // record 5, a count of 3 gives the records 5, 4 and 3, starting at row 4.
    const uint32_t count = reader.Read(static_cast<uint32_t>(first - 1), forward,
                                       std::span(records).first(batch.Room()));
    for (uint32_t i = 0; i < count; ++i)
      batch.Add(last = forward ? first + i : first - i, records[i]);
    // Tells whether another batch can follow.
    return rows.Neighbour(last, forward) != 0;
  };
  // The inner walk reports that it was stopped, while this method reports that it wasn't.
  return !RecordBatch::Walk(rows.rows.RowLength(), fill, selection.filter, take);
}

ErrorCode LightContent::RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                                 const TnxBaseFilterEngine* filter, bool flip_order,
                                 uint32_t& number) {
  const RefNr count = result->rows.Count();
  if (ref < 1 || ref > count) return ErrorCode::kEndOfTable;
  // Without an active filter the number follows from the position alone: of 10 rows, record 3 is
  // number 3, or number 8 when flipped.
  if (!IsActive(filter)) {
    number = static_cast<uint32_t>(flip_order ? count + 1 - ref : ref);
    return ErrorCode::kSuccess;
  }
  uint32_t passed = 0;
  RecordSelection all{.forward = !flip_order, .filter = filter};
  const bool missed = Walk(transaction, all, [&](RecordBatch& batch) {
    // Counts before it compares, so the record itself is included. If rows 2, 5 and 7 pass the
    // filter, record 5 becomes number 2. Finding it returns false, which stops the walk.
    return std::ranges::none_of(batch.Refs(), [&](RefNr other) { return ++passed, other == ref; });
  });
  number = missed ? 0 : passed;
  // The walk came to its end, so the record exists but doesn't pass the filter.
  return missed ? ErrorCode::kNoCurrentRecord : ErrorCode::kSuccess;
}

// A number that names no record gives kEndOfTable, also at the beginning and with `flip_order`, as
// in a record engine.
ErrorCode LightContent::RecNoSet(const TnxBaseTransaction* transaction, uint32_t number,
                                 const TnxBaseFilterEngine* filter, bool flip_order, RefNr& ref) {
  const uint32_t count = result->rows.Count();
  if (number == 0 || number > count) return ErrorCode::kEndOfTable;
  // The inverse of the calculation in RecNoGet: number 8 of 10 flipped is record 3. An active
  // filter replaces this below.
  ref = flip_order ? count - number + 1 : number;
  if (!IsActive(filter)) return ErrorCode::kSuccess;
  RecordSelection all{.forward = !flip_order, .filter = filter};
  const bool missed = Walk(transaction, all, [&](RecordBatch& batch) {
    if (number <= batch.Count()) {
      ref = batch.Refs()[number - 1];
      return false;
    }
    // Skips a whole batch. For number 70 with batches of 50 and 40 records, 20 remain after the
    // first, and the second gives its entry 19.
    number -= batch.Count();
    return true;
  });
  return missed ? ErrorCode::kEndOfTable : ErrorCode::kSuccess;
}

}  // namespace nx
