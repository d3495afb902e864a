#include "engine/server/integrity/reference_engine.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/service/error_conversion.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/interface/names.h"

namespace nx {
namespace {

using Target = TnxBaseTargetCursorDescriptor;
using enum TnxBaseActionDescriptor::Effect;
using enum TnxBaseActionDescriptor::Event;
using enum TnxEngineAction;
using enum TnxLockType;

bool Applies(const TnxBaseActionDescriptor& descriptor, TnxEngineAction change, bool before) {
  const TnxBaseActionDescriptor::Class& action = descriptor.GetClass();
  if (before != (&action == &TnxBaseActionDescriptor::kBlockDelete)) return false;
  if (change == eaRecordInsert) return action.event == kInsertOrModify;
  return (change == eaRecordDelete) == (action.event == kDelete);
}

// The key begins with the sources of the reference.
bool HasFields(const TnxCompKeyDescriptor& key, const TnxReferenceDescriptor& reference) {
  return std::ranges::all_of(reference.Sources(), [&](const auto& source) {
    return source->Number() < key.KeyFieldCount() &&
           key.KeyFields(source->Number()).FieldNumber() == source->FieldNumber();
  });
}

bool HaveSameValue(const FieldSlot& slot, const std::byte* a, const std::byte* b) {
  return slot.IsNull(a) == slot.IsNull(b) && std::ranges::equal(slot.Value(a), slot.Value(b));
}

void Clear(const FieldSlot& slot, std::byte* record) {
  std::ranges::fill(slot.Value(record), std::byte{0});
  slot.SetNull(record, true);
}

// The text that came with an answer.
std::string ReasonOf(ErrorCode answer) {
  const ConvertedException& last = GetLastConvertedException();
  return last.code == answer && !last.message.empty() ? last.message
                                                      : std::string(kStandardMessageMark);
}

const TnxCompKeyDescriptor& TargetKey(const TnxBaseTableDescriptor& table, int32_t index) {
  if (index < 0) throw EnxBaseException(ErrorCode::kIndexDoesNotExist);
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(
      &table.IndicesDescriptor()->IndexDescriptor(index).KeyDescriptor());
  if (key != nullptr) return *key;
  throw EnxBaseException(ErrorCode::kInvalidIndexDescriptor, "A composite index is required");
}

}  // namespace

bool LeadsToTemporaryDetail(const TnxReferenceDescriptor& reference) {
  const std::string& name = reference.TargetCursor().TableName();
  return (IsDatabaseTemporaryTableName(name) || IsGlobalTemporaryTableName(name)) &&
         !reference.DemandsMaster();
}

TnxReferenceEngine::TnxReferenceEngine(const TnxReferenceDescriptor& descriptor,
                                       TnxServerTableCursor& cursor)
    : descriptor_(descriptor), cursor_(cursor) {
  for (const auto& action : descriptor.Actions()) {
    if (&action->GetClass() != &Action::kBlockDelete) cursor.RequestNestedTransactions();
  }
}

void TnxReferenceEngine::Notify(const RecordEvent& event, bool before) {
  const auto applies = [&](const auto& action) { return Applies(*action, event.action, before); };
  if (std::ranges::none_of(descriptor_.Actions(), applies)) return;
  const auto stays = [&](const auto& source) {
    return HaveSameValue(cursor_.SlotAt(source->FieldNumber()), event.old_record, event.new_record);
  };
  // Others may keep the target from being opened, which isn't needed then.
  if (event.action == eaRecordModify && std::ranges::all_of(descriptor_.Sources(), stays)) return;
  WithTarget([&](TnxServerTableCursor& target) { RunActions(target, event, before); });
}

std::vector<std::byte> TnxReferenceEngine::FollowOwnKey(const RecordEvent& event) {
  std::vector<std::byte> followed;
  if (!descriptor_.TargetCursor().Is(Target::kClone)) return followed;
  const auto stays = [&](const FieldSlot& slot) {
    return HaveSameValue(slot, event.old_record, event.new_record);
  };
  const auto rule = std::ranges::find_if(descriptor_.Actions(), [](const auto& action) {
    return action->GetClass().event == kModify && action->GetClass().effect != kBlock;
  });
  const bool has_new_key = std::ranges::any_of(descriptor_.Sources(), [&](const auto& source) {
    return !stays(cursor_.SlotAt(source->FieldNumber()));
  });
  if (rule == descriptor_.Actions().end() || !has_new_key) return followed;
  WithTarget([&](TnxServerTableCursor& target) {
    const Action::Effect effect = (*rule)->GetClass().effect;
    if (!std::ranges::all_of(links_, stays, &Link::target) ||
        SkipsNulls(**rule, event.old_record) || !RefersToItself(target, event.old_record) ||
        (effect != kCascade && IsSameKey(target, event)))
      return;
    other_.assign(event.new_record, event.new_record + other_.size());
    SetReferences(target, effect, event);
    followed = other_;
  });
  return followed;
}

// Opens the target if that is needed. Does nothing if it is a temporary detail that has ended.
void TnxReferenceEngine::WithTarget(FunctionRef<void(TnxServerTableCursor&)> work) {
  Owned<TnxServerTableCursor> target = kept_.Take();
  if (!target || target->Ended()) {
    const bool may_be_gone = LeadsToTemporaryDetail(descriptor_);
    const Target& place = descriptor_.TargetCursor();
    if (may_be_gone && !cursor_.ServerDatabase().sdTableExists(place.TableName(), place.Password()))
      return;
    target = OpenTarget();
    if (may_be_gone && target->TableDescriptor().GetIndexFromName(descriptor_.TargetIndex) < 0)
      return;
    Prepare(*target);
  }
  const auto keep = [&] {
    TableUse& use = target->Use();
    kept_.Keep(std::move(target), use);
  };
  try {
    work(*target);
  } catch (const ReferenceViolation&) {
    keep();
    throw;
  }
  keep();
}

// Opens the table anew, even if it is the cursor's own. A duplicate of the cursor would have its
// filters, which could hide related records.
Owned<TnxServerTableCursor> TnxReferenceEngine::OpenTarget() {
  links_.clear();
  const Target& target = descriptor_.TargetCursor();
  const bool same_files = !target.Is(Target::kTable);
  std::string name = target.TableName();
  if (same_files) {
    const bool from_here = target.Is(Target::kClone) || name.starts_with('.');
    name = fmt::format("{}:{}", from_here ? cursor_.FullName() : cursor_.RootName(), name);
  }
  try {
    if (!same_files)
      nxCheckErrorCode(CheckTableName(name, Existence::kRequired, SystemNames::kRefuse));
    return TnxServerTableCursor::OpenTable(
        cursor_.ServerDatabase(),
        {.table = name,
         .password = same_files ? cursor_.sbcExtractPassword() : target.Password(),
         .ignore_exclusive = same_files},
        cursor_.Timeout());
  } catch (const EnxBaseException&) {
    const ErrorCode code = nxConvertException();
    throw EnxBaseException(code, Explain(ReasonOf(code)));
  }
}

void TnxReferenceEngine::Prepare(TnxServerTableCursor& target) {
  const int32_t index = target.TableDescriptor().GetIndexFromName(descriptor_.TargetIndex);
  const TnxCompKeyDescriptor& key = TargetKey(target.TableDescriptor(), index);
  if (key.KeyFieldCount() < descriptor_.Sources().Count()) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                           "The reference descriptor has more fields than the target index.");
  }
  nxCheckErrorCode(target.sbcSwitchToIndex({}, index, /*stay_on_record=*/false));
  const TnxCompKeyDescriptor* const master_key = FindMasterKey(target.TableDescriptor(), key);
  for (const auto& source : descriptor_.Sources()) {
    const TnxKeyFieldDescriptor& key_field = key.KeyFields(source->Number());
    const TnxFieldDescriptor& field = *key_field.GetField();
    Link& link = links_.emplace_back(
        source.get(), cursor_.SlotAt(source->FieldNumber()), &field, target.SlotAt(field.Number()),
        TnxFieldMapper::CreateMapper(source->Field(), &cursor_, field, &target));
    if (master_key != nullptr)
      link.key.emplace(master_key->KeyFields(source->Number()), link.source, key_field,
                       link.target);
  }
  first_.resize(target.RecordLength());
  target.Fields().InitRecord(first_.data());
  last_ = other_ = first_;
}

// If the target's records are details that demand a master in the cursor's table: the master's key.
// Compares the fields and not the table's name, since the details of a renamed master may still
// have its old name.
const TnxCompKeyDescriptor* TnxReferenceEngine::FindMasterKey(
    const TnxBaseTableDescriptor& details, const TnxCompKeyDescriptor& detail_key) const {
  const TnxBaseTableDescriptor& masters = cursor_.TableDescriptor();
  const TnxRefIntegrityDescriptor* references = nxFindRefIntegrityDescriptor(details);
  for (int32_t i = 0; references != nullptr && i < references->ReferenceCount(); ++i) {
    const TnxReferenceDescriptor& reference = references->Reference(i);
    const int32_t index = masters.GetIndexFromName(reference.TargetIndex);
    if (index < 0 || !reference.DemandsMaster()) continue;
    const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(
        &masters.IndicesDescriptor()->IndexDescriptor(index).KeyDescriptor());
    if (key != nullptr && HasFields(*key, descriptor_) && HasFields(detail_key, reference))
      return key;
  }
  return nullptr;
}

void TnxReferenceEngine::RunActions(TnxServerTableCursor& target, const RecordEvent& event,
                                    bool before) {
  const bool same_key = event.action == eaRecordModify && IsSameKey(target, event);
  for (const auto& action : descriptor_.Actions()) {
    if (!Applies(*action, event.action, before)) continue;
    const Action::Class& type = action->GetClass();
    // The old and the new value are equal in the target's index, as 'abc' and 'ABC' are where it
    // ignores case. Only a cascade must follow such a change.
    if (same_key && type.effect != kCascade) continue;
    const std::byte* const record = type.effect == kRequire ? event.new_record : event.old_record;
    if (SkipsNulls(*action, record)) continue;
    type.effect == kRequire ? RequireMaster(target, record) : ChangeDetails(target, type, event);
  }
}

bool TnxReferenceEngine::SkipsNulls(const Action& action, const std::byte* record) const {
  bool any = false;
  for (const Link& link : links_) {
    if (!link.source.IsNull(record)) continue;
    if (link.descriptor->SkipOnNull()) return true;
    any = true;
  }
  return any && action.SkipOnNull();
}

bool TnxReferenceEngine::IsSameKey(TnxServerTableCursor& target, const RecordEvent& event) {
  if (GoesByMasterKey()) {
    return std::ranges::all_of(links_, [&](const Link& link) {
      return link.key->IsSame(event.old_record, event.new_record);
    });
  }
  if (!SetValues(event.old_record, first_) || !SetValues(event.new_record, last_)) return false;
  int order = 0;
  nxCheckErrorCode(target.sbcCompareKeys(KeyOf(first_), KeyOf(last_), order));
  return order == 0;
}

void TnxReferenceEngine::RequireMaster(TnxServerTableCursor& target, const std::byte* detail) {
  if (!SetValues(detail, first_)) Refuse(ErrorCode::kInvalidFieldTransformation);
  nxCheckErrorCode(target.sbcRangeSet({KeyOf(first_)}, {KeyOf(first_)}));
  const ErrorCode read = target.sbcRecordGetNext(nxltNoLock, nullptr);
  if (read == ErrorCode::kEndOfTable) Refuse(ErrorCode::kMasterMissing);
  Check(read);
}

void TnxReferenceEngine::ChangeDetails(TnxServerTableCursor& target, const Action::Class& type,
                                       const RecordEvent& event) {
  const std::byte* const master = event.old_record;
  const Details details = FindDetails(target, master);
  if (details == Details::kNone) return;
  const bool alone = details == Details::kAlone;
  const bool deletes = &type == &Action::kCascadeDelete;
  if (alone && deletes) return Check(target.sbcDeleteRecords());
  const TnxLockType lock = type.effect == kBlock ? nxltNoLock : nxltWriteLock;
  std::vector<std::byte> place(target.sbcGetBookmarkSize());
  std::vector<std::byte> before;
  while (NextDetail(target, master, alone, lock)) {
    if (type.effect == kBlock) {
      // A record that refers to itself doesn't keep itself from being deleted.
      if (type.event == kDelete && &target.Table() == &cursor_.Table() &&
          target.IndexPath().RefNr() == event.ref)
        continue;
      Refuse(ErrorCode::kMasterHasDetails);
    }
    try {
      if (!alone) before = other_;
      if (!deletes) SetReferences(target, type.effect, event);
      // A new key that the master takes for the old one may stand ahead. Such a detail comes again.
      if (!alone && !deletes && other_ == before) {
        std::ignore = target.sbcRecordLockRelease(/*all_locks=*/false);
        continue;
      }
      if (!alone) nxCheckErrorCode(target.sbcGetBookmark(place));
      Check(deletes ? target.sbcRecordDelete(nullptr)
                    : target.sbcRecordModify(other_.data(), /*release_lock=*/true));
      // The range has other records too, so the cursor may have followed the detail past some that
      // are still to come.
      if (!alone) nxCheckErrorCode(target.sbcSetToBookmark(place));
    } catch (const ReferenceViolation&) {
      std::ignore = target.sbcRecordLockRelease(/*all_locks=*/false);
      throw;
    }
  }
}

// Sets the target's range so that it includes all details of this master.
TnxReferenceEngine::Details TnxReferenceEngine::FindDetails(TnxServerTableCursor& target,
                                                            const std::byte* master) {
  if (!GoesByMasterKey()) {
    if (!SetValues(master, first_)) return Details::kNone;
    nxCheckErrorCode(target.sbcRangeSet({KeyOf(first_)}, {KeyOf(first_)}));
    return Details::kAlone;
  }
  Details found = Details::kAlone;
  uint32_t bounded = 0;  // how many leading fields of the range have values
  for (const Link& link : links_) {
    const Details these = link.key->FindDetails(master, first_.data(), last_.data());
    if (these == Details::kNone) return these;
    found = std::max(found, these);
    if (these == Details::kScattered) break;
    ++bounded;
  }
  if (bounded > 0) {
    nxCheckErrorCode(target.sbcRangeSet({KeyOf(first_, bounded)}, {KeyOf(last_, bounded)}));
  } else {
    target.sbcRangeReset();
    target.sbcSetToBegin();
  }
  return found;
}

// Moves to the next detail of the master and reads it into `other_`. With `all_are`, every record
// of the range is a detail. Otherwise each record is checked first, so that only details are
// locked. Returns false when there is no other detail.
bool TnxReferenceEngine::NextDetail(TnxServerTableCursor& target, const std::byte* master,
                                    bool all_are, TnxLockType lock) {
  const auto refers = [&] {
    return std::ranges::all_of(
        links_, [&](Link& link) { return link.key->IsReferredTo(master, other_.data()); });
  };
  for (;;) {
    const ErrorCode read = target.sbcRecordGetNext(all_are ? lock : nxltNoLock, other_.data());
    if (read == ErrorCode::kEndOfTable) return false;
    Check(read);
    if (all_are) return true;
    if (!refers()) continue;
    if (lock == nxltNoLock) return true;
    Check(target.sbcRecordGet(lock, other_.data()));
    if (refers()) return true;
    std::ignore = target.sbcRecordLockRelease(/*all_locks=*/false);
  }
}

bool TnxReferenceEngine::RefersToItself(TnxServerTableCursor& target, const std::byte* record) {
  if (GoesByMasterKey()) {
    return std::ranges::all_of(links_,
                               [&](Link& link) { return link.key->IsReferredTo(record, record); });
  }
  int order = 1;
  other_.assign(record, record + other_.size());
  if (SetValues(record, first_))
    nxCheckErrorCode(target.sbcCompareKeys(KeyOf(first_), KeyOf(other_), order));
  return order == 0;
}

// Changes the detail in `other_`, but doesn't store it.
void TnxReferenceEngine::SetReferences(TnxServerTableCursor& target, Action::Effect effect,
                                       const RecordEvent& event) {
  const TnxDefaultValueHandler* defaults =
      effect == kSetDefault ? target.DefaultValueHandler() : nullptr;
  for (const Link& link : links_) {
    Clear(link.target, other_.data());
    if (defaults != nullptr) defaults->SetDefaultValue(other_.data(), link.target_field->Number());
  }
  const auto is_detail = [&](Link& link) {
    return link.key->IsReferredTo(event.new_record, other_.data());
  };
  if (effect == kCascade && (!SetValues(event.new_record, other_) ||
                             (GoesByMasterKey() && !std::ranges::all_of(links_, is_detail))))
    Refuse(ErrorCode::kInvalidFieldTransformation);
  // After SET DEFAULT a detail may still refer to the old master, if its value was the default
  // already. It doesn't change then, so its own reference doesn't notice that the master is gone.
  const auto is_former_master = [&](Link& link) {
    return link.key->IsReferredTo(event.old_record, other_.data());
  };
  if (defaults != nullptr && GoesByMasterKey() && std::ranges::all_of(links_, is_former_master))
    Refuse(ErrorCode::kMasterHasDetails);
}

bool TnxReferenceEngine::SetValues(const std::byte* record, std::vector<std::byte>& to) const {
  for (const Link& link : links_) {
    Clear(link.target, to.data());
    if (link.source.IsNull(record)) continue;
    const Mapped mapped =
        link.mapper ? link.mapper->Map(record + link.source.offset, &to[link.target.offset])
                    : Mapped::kLost;
    if (mapped == Mapped::kLost) return false;
    link.target.SetNull(to.data(), mapped == Mapped::kNoValue);
  }
  return true;
}

KeyValue TnxReferenceEngine::KeyOf(const std::vector<std::byte>& record, uint32_t fields) const {
  return {.data = record, .field_count = std::min(fields, static_cast<uint32_t>(links_.size()))};
}

void TnxReferenceEngine::Check(ErrorCode answer) const {
  if (answer != ErrorCode::kSuccess) throw ReferenceViolation(answer, Explain(ReasonOf(answer)));
}

void TnxReferenceEngine::Refuse(ErrorCode code) const {
  throw ReferenceViolation(code, Explain(kStandardMessageMark));
}

std::string TnxReferenceEngine::Explain(std::string_view reason) const {
  std::vector<std::string_view> sources, targets;
  for (const auto& source : descriptor_.Sources()) sources.push_back(source->Field().Name());
  for (const Link& link : links_) targets.push_back(link.target_field->Name());
  return fmt::format("Referential Integrity Violation. {}({}) -> {}({}): {}", cursor_.FullName(),
                     fmt::join(sources, ", "), descriptor_.TargetCursor().ReferencedTableName(),
                     fmt::join(targets, ", "), reason);
}

}  // namespace nx
