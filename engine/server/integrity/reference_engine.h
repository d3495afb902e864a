#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "engine/dictionary/record/record_layout.h"
#include "engine/dictionary/rules/ref_integrity_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/mapping/field_mapper.h"

namespace nx {

// A temporary detail ends with its session and can't tell its masters. Another table of that name,
// in this session or a later one, need not have its index.
bool LeadsToTemporaryDetail(const TnxReferenceDescriptor& reference);

// Carries out the actions of one reference for one cursor, which owns it.
//
// The related records are found with a cursor on the target, whose range is set to the values of
// the sources. That cursor is opened when it is first needed, and kept until somebody wants the
// target for itself. Changes through it set off the target's own references in turn.
class TnxReferenceEngine {
 public:
  TnxReferenceEngine(const TnxReferenceDescriptor& descriptor, TnxServerTableCursor& cursor);

  // An action's failure comes as a code, whose message names both tables. Throws when the reference
  // doesn't fit its target.
  ErrorCode Notify(const RecordEvent& event, bool before);

 private:
  using Action = TnxBaseActionDescriptor;

  // A source and its key field.
  struct Link {
    const TnxFieldSourceDescriptor* descriptor;
    FieldSlot source;
    const TnxFieldDescriptor* target_field;
    FieldSlot target;
    std::optional<TnxFieldMapper> mapper;
  };
  // Each one says more than the one before it.
  enum class Nulls { kNone, kSome, kSwitchOff };

  Owned<TnxServerTableCursor> OpenTarget();
  void Prepare(TnxServerTableCursor& target);
  ErrorCode RunActions(TnxServerTableCursor& target, const RecordEvent& event, bool before);
  ErrorCode Execute(TnxServerTableCursor& target, const Action::Class& action,
                    const RecordEvent& event);
  ErrorCode UpdateRange(TnxServerTableCursor& target, Action::Effect effect,
                        const std::byte* new_record);

  // Writes the sources' values into a record of the target.
  Nulls SetValues(const std::byte* record, std::vector<std::byte>& to) const;
  [[nodiscard]] KeyValue KeyOf(const std::vector<std::byte>& record) const;
  [[nodiscard]] bool KeysDiffer(TnxServerTableCursor& target) const;
  void SetRange(TnxServerTableCursor& target) const;
  ErrorCode ExtendErrorMessage(ErrorCode code) const;

  const TnxReferenceDescriptor& descriptor_;
  TnxServerTableCursor& cursor_;
  KeptCursor<TnxServerTableCursor> kept_;

  // These belong to the cursor that was opened last.
  std::vector<Link> links_;
  std::vector<std::byte> range_;  // records of the target
  std::vector<std::byte> other_;
};

}  // namespace nx
