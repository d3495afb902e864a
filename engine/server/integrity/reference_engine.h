#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "engine/dictionary/record/record_layout.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/integrity/master_key_field.h"
#include "engine/server/mapping/field_mapper.h"

namespace nx {

// A temporary detail ends with its session and can't tell its masters. Another table of that name,
// in this session or a later one, need not have its index.
bool LeadsToTemporaryDetail(const TnxReferenceDescriptor& reference);

// What a reference refuses, or what its target refuses to one of its actions. The message names
// both tables.
class ReferenceViolation final : public EnxServerException {
 public:
  using EnxServerException::EnxServerException;
};

// Carries out the actions of one reference for one cursor, which owns it.
//
// The related records are found with a cursor on the target, whose range is set to the values of
// the sources. That cursor is opened when it is first needed, and kept until somebody wants the
// target for itself. Changes through it set off the target's own references in turn.
class TnxReferenceEngine {
 public:
  TnxReferenceEngine(const TnxReferenceDescriptor& descriptor, TnxServerTableCursor& cursor);

  // Throws a ReferenceViolation when an action is refused, and another exception when the reference
  // doesn't fit its target.
  void Notify(const RecordEvent& event, bool before);
  // As in TnxBaseRefIntegrityEngine, for this reference.
  std::vector<std::byte> FollowOwnKey(const RecordEvent& event);

 private:
  using Action = TnxBaseActionDescriptor;
  using Details = MasterKeyField::Details;

  // A source and its key field.
  struct Link {
    const TnxFieldSourceDescriptor* descriptor;
    FieldSlot source;
    const TnxFieldDescriptor* target_field;
    FieldSlot target;
    std::optional<TnxFieldMapper> mapper;
    std::optional<MasterKeyField> key;  // see GoesByMasterKey
  };

  void WithTarget(FunctionRef<void(TnxServerTableCursor&)> work);
  Owned<TnxServerTableCursor> OpenTarget();
  void Prepare(TnxServerTableCursor& target);
  [[nodiscard]] const TnxCompKeyDescriptor* FindMasterKey(
      const TnxBaseTableDescriptor& details, const TnxCompKeyDescriptor& detail_key) const;

  // True if the target's records are details that demand a master. Other records of the target are
  // related to a record when they have its values in the target's index.
  [[nodiscard]] bool GoesByMasterKey() const { return !links_.empty() && links_.front().key; }

  void RunActions(TnxServerTableCursor& target, const RecordEvent& event, bool before);
  [[nodiscard]] bool SkipsNulls(const Action& action, const std::byte* record) const;
  [[nodiscard]] bool IsSameKey(TnxServerTableCursor& target, const RecordEvent& event);
  void RequireMaster(TnxServerTableCursor& target, const std::byte* detail);
  void ChangeDetails(TnxServerTableCursor& target, const Action::Class& type,
                     const RecordEvent& event);
  Details FindDetails(TnxServerTableCursor& target, const std::byte* master);
  [[nodiscard]] bool NextDetail(TnxServerTableCursor& target, const std::byte* master, bool all_are,
                                TnxLockType lock);
  void SetReferences(TnxServerTableCursor& target, Action::Effect effect, const RecordEvent& event);
  [[nodiscard]] bool RefersToItself(TnxServerTableCursor& target, const std::byte* record);

  // Writes the sources' values into a record of the target. False when it can't hold them.
  [[nodiscard]] bool SetValues(const std::byte* record, std::vector<std::byte>& to) const;
  // The record's first fields as a key, or all fields that have a source.
  [[nodiscard]] KeyValue KeyOf(const std::vector<std::byte>& record,
                               uint32_t fields = UINT32_MAX) const;

  // Throws a ReferenceViolation for what the target has answered, unless that is success.
  void Check(ErrorCode answer) const;
  [[noreturn]] void Refuse(ErrorCode code) const;
  // The reason, behind a text that names both tables.
  [[nodiscard]] std::string Explain(std::string_view reason) const;

  const TnxReferenceDescriptor& descriptor_;
  TnxServerTableCursor& cursor_;
  KeptCursor<TnxServerTableCursor> kept_;

  // These belong to the cursor that was opened last.
  std::vector<Link> links_;
  std::vector<std::byte> first_;  // records of the target: the ends of a range, and a detail
  std::vector<std::byte> last_;
  std::vector<std::byte> other_;
};

}  // namespace nx
