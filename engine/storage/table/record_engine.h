#pragma once

#include <cstdint>
#include <memory>

#include "engine/base/function_ref.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxBaseFilterEngine;
class TnxBaseRecordDescriptor;
class TnxBaseTableDescriptor;

enum class TnxRecordIteratorResult { rirContinue, rirStop };

// Gets each record in place or decoded; the pointer is good for the call.
using TnxRecordIterator = FunctionRef<TnxRecordIteratorResult(RefNr, const std::byte* record)>;

// The store of a table's records: buffers of one length, each found again by the number it got.
//
// A record keeps its number as long as it exists. The order in which walks meet the records is
// their physical order. Filters that are not active count as none. All operations run in the
// caller's transaction and BlockScope; a stored record that can't be found or read throws. A change
// that throws may have done half of its work: the level has to be rolled back then.
class TnxBaseRecordEngine : public TnxBaseSubEngine {
 public:
  // Makes the engine that the descriptor names. With a transaction the table is being created and
  // the engine makes its place in the file; without one it opens what is there.
  static std::unique_ptr<TnxBaseRecordEngine> CreateEngine(
      const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
      TnxBaseTransaction* transaction);
  // May raise the block size of the data file. Throws kRecordTooLong when no size is enough.
  static void CheckValidDictionary(TnxBaseTableDescriptor& table);

  virtual RefNr AddRecord(TnxBaseTransaction& transaction, const std::byte* record) = 0;
  virtual void DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) = 0;
  // `old_record`, when given, receives what was stored.
  virtual void UpdateRecord(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                            std::byte* old_record = nullptr) = 0;

  // The record where it is stored, or decoded into the buffer of one record length; valid as long
  // as both the BlockScope and the buffer.
  virtual const std::byte* ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                      std::byte* buffer) const = 0;

  struct Found {
    RefNr ref = 0;  // 0: there is none
    const std::byte* record = nullptr;
  };
  // The neighbour in physical order; from 0 the first and the last record. The given number may be
  // that of a deleted record.
  virtual Found ReadNextRecord(const TnxBaseTransaction* transaction, RefNr from,
                               std::byte* buffer) const = 0;
  virtual Found ReadPrevRecord(const TnxBaseTransaction* transaction, RefNr from,
                               std::byte* buffer) const = 0;

  [[nodiscard]] virtual uint32_t GetRecordCount(const TnxBaseTransaction* transaction) const = 0;

  // Calls the iterator for every record that passes the filter. Returns the record on which it was
  // stopped, 0 after a full walk. Called without a BlockScope, a walk gives up the blocks behind it
  // as it goes, which is what walks over large tables want.
  virtual RefNr Iterate(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                        const TnxBaseFilterEngine* filter = nullptr) const = 0;
  virtual RefNr IterateBackward(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                                const TnxBaseFilterEngine* filter = nullptr) const = 0;

  // Between a record and its 1-based position among those that pass the filter, counted from the
  // end with `flip_order`. Returns kEndOfTable for a position or record that isn't there,
  // kNoCurrentRecord for a record that the filter refuses.
  virtual ErrorCode RecNoGet(const TnxBaseTransaction* transaction, RefNr ref,
                             const TnxBaseFilterEngine* filter, bool flip_order,
                             uint32_t& position) const = 0;
  virtual ErrorCode RecNoSet(const TnxBaseTransaction* transaction, uint32_t position,
                             const TnxBaseFilterEngine* filter, bool flip_order,
                             RefNr& ref) const = 0;

  // For recovery, which reads raw blocks of damaged files: the owner of the engine's record blocks
  // (0 when the file names no owners), and the records of one such block, each with number 0.
  // Whatever stands in the block, nothing is thrown and nothing read outside it.
  [[nodiscard]] virtual int32_t GetRecoverID() const = 0;
  virtual TnxRecordIteratorResult RecoverIterate(Bytes block, TnxBlockNumber number,
                                                 TnxRecordIterator iterator) const = 0;

  // Rewrites every record in place. An engine that can't throws kNotSupported.
  virtual void ReplaceAllRecords(TnxBaseTransaction& transaction,
                                 FunctionRef<ErrorCode(std::byte* record)> callback) = 0;

  // The transaction or a level of it was rolled back: what the engine remembers of it is void.
  virtual void Rollback(const TnxBaseTransaction& transaction) = 0;

  [[nodiscard]] uint32_t RecordLength() const { return record_length_; }

 protected:
  TnxBaseRecordEngine(const TnxBaseRecordDescriptor& descriptor, BlockAccessList files);

  // Raises the block size of the records' file until a block has so many usable bytes.
  static void EnsureBlockSize(TnxBaseTableDescriptor& table, uint32_t usable_bytes);

  TnxBlockAccess& file_;
  uint32_t record_length_;
};

struct RecordEngineClass {
  std::string_view name;
  std::unique_ptr<TnxBaseRecordEngine> (*create)(const TnxBaseRecordDescriptor&, BlockAccessList,
                                                 TnxBaseTransaction*);
  void (*check_valid)(TnxBaseTableDescriptor&);
};
ClassRegistry<RecordEngineClass>& RecordEngines();

}  // namespace nx
