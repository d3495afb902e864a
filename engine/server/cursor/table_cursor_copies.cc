// How the records of one table cursor get into the table of another.

#include <algorithm>
#include <cstring>

#include "engine/server/cursor/record_changer.h"

namespace nx {

// One call of sbcCopyRecords. Records keep their values: nothing is filled in and nothing locked.
class RecordCopy {
 public:
  RecordCopy(TnxServerTableCursor& source, TnxServerTableCursor& target, TnxBlobCopyMode blobs,
             bool validate)
      : source_(source), target_(target), blobs_(blobs), validate_(validate) {}

  ErrorCode Run(int32_t max_blocks) {
    TableChange change(target_);
    ErrorCode error = change.CheckAllowed();
    if (!IsError(error)) error = change.Guard();
    if (IsError(error)) return error;
    RecordChanger changer(change);
    Begin(change);
    const TnxServerTableCursor::Reading reading(source_);
    source_.sbcSetToBegin();
    std::vector<std::byte> record(source_.RecordLength());
    for (TimeoutPace pace; source_.stcRecordGetNextUntimed(record.data()); pace.Step()) {
      error = Copy(changer, record.data());
      if (IsError(error)) return error;
      if (max_blocks > 0 &&
          change.Transaction().TransLevel().Blocks().size() > static_cast<size_t>(max_blocks)) {
        Commit(change);
        change.PassPointOfNoReturn();
        Begin(change);
      }
    }
    Commit(change);
    return ErrorCode::kSuccess;
  }

 private:
  void Begin(TableChange& change) {
    change.Begin(/*own_level=*/true);
    highest_ = target_.sbcAutoIncGet();
  }

  void Commit(TableChange& change) {
    if (highest_ > target_.sbcAutoIncGet())
      InScope([&] {
        target_.Table().AutoIncEngine()->SetAutoIncValue(change.Transaction(), highest_);
      });
    change.Commit();
  }

  ErrorCode Copy(RecordChanger& changer, std::byte* record) {
    const TnxServerBaseTable& table = target_.Table();
    for (const int32_t field : table.BlobFields())
      SetBlob(table, record, field, CopyBlob(BlobOf(table, record, field)));
    if (validate_)
      if (const auto* validations = target_.ValidationsHandler())
        validations->ValidateRecord(nullptr, record);
    highest_ = std::max(highest_, AutoIncOf(table, record));
    return changer.InsertCopy(record);
  }

  RefNr CopyBlob(RefNr blob) {
    if (blob == 0 || blobs_ == TnxBlobCopyMode::nxbcmNoCopy) return 0;
    return blobs_ == TnxBlobCopyMode::nxbcmCopyFull
               ? target_.Blobs().sbcBlobCopyPrim(source_.Blobs(), blob)
               : target_.Blobs().CreateLinkOrCopy(source_.Blobs(), blob);
  }

  TnxServerTableCursor& source_;
  TnxServerTableCursor& target_;
  const TnxBlobCopyMode blobs_;
  const bool validate_;
  uint32_t highest_ = 0;  // of the target's counter and the values that were copied
};

ErrorCode TnxServerTableCursor::sbcCopyRecords(TnxAbstractCursor& target, TnxBlobCopyMode blobs,
                                               int32_t max_trans_size, bool validate) {
  auto* other = dynamic_cast<TnxServerTableCursor*>(&target);
  if (other == nullptr || other->Ended()) return ErrorCode::kInvalidHandle;
  if (&other->Lock() != &Lock()) return ErrorCode::kDifferentSessions;
  if (other->identity_ == identity_) return ErrorCode::kSameTable;
  if (!Fields().HasSameFields(other->Fields()) || RecordLength() != other->RecordLength())
    return ErrorCode::kIncompatibleDictionaries;

  TnxBaseIndexPath position = Position().path;
  ErrorCode error;
  try {
    error = RecordCopy(*this, *other, blobs, validate).Run(max_trans_size);
  } catch (...) {
    error = asoConvertException();
  }
  position_.path = std::move(position);
  return error;
}

}  // namespace nx
