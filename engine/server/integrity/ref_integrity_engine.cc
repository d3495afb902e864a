#include "engine/server/integrity/ref_integrity_engine.h"

#include <vector>

#include "engine/base/service/error_conversion.h"
#include "engine/server/integrity/reference_engine.h"

namespace nx {
namespace {

// Each change that another one sets off takes some of the thread's stack, and records may refer to
// each other in chains of any length.
class CascadeStep {
 public:
  CascadeStep() {
    if (depth_ == kDeepest)
      throw EnxBaseException(ErrorCode::kNotSupported, "References cascade too deeply");
    ++depth_;
  }
  ~CascadeStep() { --depth_; }
  CascadeStep(const CascadeStep&) = delete;
  CascadeStep& operator=(const CascadeStep&) = delete;

 private:
  static constexpr int kDeepest = 256;
  static inline thread_local int depth_ = 0;
};

// The level in which the caller asked for the change. A change usually has a level of its own, and
// the caller's is the level around that.
TnxBaseTransactionLevel& CallersLevel(const TnxBaseTransaction& transaction) {
  TnxBaseTransactionLevel& level = transaction.TransLevel();
  TnxBaseTransactionLevel* enclosing = level.Enclosing();
  return enclosing != nullptr && level.Level() == enclosing->Level() + 1 ? *enclosing : level;
}

class TnxRefIntegrityEngine final : public TnxBaseRefIntegrityEngine {
 public:
  TnxRefIntegrityEngine(const TnxRefIntegrityDescriptor& descriptor, TnxServerTableCursor& cursor)
      : cursor_(cursor) {
    for (int32_t number = descriptor.ReferenceCount() - 1; number >= 0; --number)
      references_.emplace_back(descriptor.Reference(number), cursor);
  }

  ErrorCode Notify(const RecordEvent& event, bool before) override {
    const CascadeStep step;
    try {
      for (TnxReferenceEngine& reference : references_) reference.Notify(event, before);
      return ErrorCode::kSuccess;
    } catch (const ReferenceViolation&) {
      if (!before) CallersLevel(*cursor_.ServerDatabase().Transaction()).MarkCorrupted();
      return nxConvertException();
    }
  }

  std::vector<std::byte> FollowOwnKey(RecordEvent event) override {
    std::vector<std::byte> record;
    for (TnxReferenceEngine& reference : references_) {
      std::vector<std::byte> followed = reference.FollowOwnKey(event);
      if (followed.empty()) continue;
      record = std::move(followed);
      event.new_record = record.data();
    }
    return record;
  }

 private:
  TnxServerTableCursor& cursor_;
  std::vector<TnxReferenceEngine> references_;  // the last one first
};

}  // namespace

std::unique_ptr<TnxBaseRefIntegrityEngine> CreateRefIntegrityEngine(TnxServerTableCursor& cursor) {
  const TnxRefIntegrityDescriptor* descriptor =
      nxFindRefIntegrityDescriptor(cursor.TableDescriptor());
  if (descriptor == nullptr) return nullptr;
  return std::make_unique<TnxRefIntegrityEngine>(*descriptor, cursor);
}

}  // namespace nx
