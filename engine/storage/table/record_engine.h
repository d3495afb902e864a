#pragma once

#include <cstdint>
#include <memory>

#include "engine/base/function_ref.h"
#include "engine/storage/table/record_batch.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxBaseRecordDescriptor;
class TnxBaseTableDescriptor;

enum class TnxRecordIteratorResult { rirContinue, rirStop };

// The pointer is good for the call.
using TnxRecordIterator = FunctionRef<TnxRecordIteratorResult(RefNr, const std::byte* record)>;

// The records that a walk in physical order meets.
struct RecordSelection {
  bool forward = true;
  RefNr behind = 0;  // the walk goes on from this record, which may be deleted; 0: from the end
  const TnxBaseFilterEngine* filter = nullptr;
};

// The store of a table's records: buffers of one length, each found again by the number it got.
//
// A record keeps its number as long as it exists. The order in which walks meet the records is
// their physical order. Filters that are not active count as none. All operations run in the
// caller's transaction and BlockScope; a record that can't be found or read throws, with
// kRecordDeleted when it is gone. A change that throws may have done half of its work: the level
// has to be rolled back then.
class TnxBaseRecordEngine : public TnxBaseSubEngine {
 public:
  // The engine that the descriptor names.
  static std::unique_ptr<TnxBaseRecordEngine> CreateEngine(
      const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
      TnxBaseTransaction& transaction);
  static std::unique_ptr<TnxBaseRecordEngine> OpenEngine(
      const TnxBaseRecordDescriptor& descriptor, BlockAccessList files,
      const TnxBaseTransaction* transaction = nullptr);
  // May raise the block size of the data file. Throws kRecordTooLong when no size is enough.
  static void CheckValidDictionary(TnxBaseTableDescriptor& table);

  virtual RefNr AddRecord(TnxBaseTransaction& transaction, const std::byte* record) = 0;
  virtual void DeleteRecord(TnxBaseTransaction& transaction, RefNr ref) = 0;
  // `old_record`, when given, receives what was stored.
  virtual void UpdateRecord(TnxBaseTransaction& transaction, RefNr ref, const std::byte* record,
                            std::byte* old_record = nullptr) = 0;

  // The record where it is stored, or decoded into the buffer of one record length; valid as long
  // as both the BlockScope and the buffer. Without a buffer the question is only whether the record
  // exists, and the result may be null.
  virtual const std::byte* ReadRecord(const TnxBaseTransaction* transaction, RefNr ref,
                                      std::byte* buffer) const = 0;
  // Always into the buffer, and within a scope of its own.
  void CopyRecord(const TnxBaseTransaction* transaction, RefNr ref, std::byte* buffer) const;
  // Finds all records of a batch that has only their numbers so far.
  virtual void ReadRecords(const TnxBaseTransaction* transaction, RecordBatch& batch) const = 0;

  struct Found {
    RefNr ref = 0;  // 0: there is none
    const std::byte* record = nullptr;
  };
  // The neighbour in physical order; from 0 the first and the last record. The given number may be
  // that of a deleted record, also of one whose block is lost. The buffer as above.
  virtual Found ReadNextRecord(const TnxBaseTransaction* transaction, RefNr from,
                               std::byte* buffer) const = 0;
  virtual Found ReadPrevRecord(const TnxBaseTransaction* transaction, RefNr from,
                               std::byte* buffer) const = 0;

  // True if the block of a record that once existed was taken away by a rollback. By now the block
  // may be free or belong to another engine. Asked when reading has failed: a block that is damaged
  // isn't lost.
  [[nodiscard]] virtual bool LostBlockOf(const TnxBaseTransaction* transaction,
                                         RefNr ref) const = 0;

  [[nodiscard]] virtual uint32_t GetRecordCount(const TnxBaseTransaction* transaction) const = 0;

  // Walks open their scopes themselves. Within one of the caller's, all that they pass stays in
  // memory.

  // The quick way through many records. Returns the last one that was read when the taker stopped
  // the walk, 0 after a full walk.
  virtual RefNr IterateBatches(const TnxBaseTransaction* transaction,
                               const RecordSelection& selection, RecordBatchTaker take) const = 0;
  // Record by record, each as it is when its turn comes. The iterator gets a copy and runs outside
  // the walk's scope, so it may read and change what it likes. Returns the record on which it
  // stopped the walk, or 0.
  RefNr Iterate(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                const TnxBaseFilterEngine* filter = nullptr) const {
    return Walk(transaction, {.filter = filter}, iterator);
  }
  RefNr IterateBackward(const TnxBaseTransaction* transaction, TnxRecordIterator iterator,
                        const TnxBaseFilterEngine* filter = nullptr) const {
    return Walk(transaction, {.forward = false, .filter = filter}, iterator);
  }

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

 private:
  virtual RefNr Walk(const TnxBaseTransaction* transaction, const RecordSelection& selection,
                     TnxRecordIterator iterator) const = 0;

  uint32_t record_length_;
};

struct RecordEngineClass {
  std::string_view name;
  uint8_t section_size;  // of its section in the table's header
  std::unique_ptr<TnxBaseRecordEngine> (*open)(const TnxBaseRecordDescriptor&, BlockAccessList,
                                               uint16_t section);
  void (*check_valid)(TnxBaseTableDescriptor&);
};
ClassRegistry<RecordEngineClass>& RecordEngines();

}  // namespace nx
