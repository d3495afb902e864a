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

// Such a value may fail to fit a field although a value of that field becomes equal to it.
bool IsApproximate(TnxFieldType type) {
  using enum TnxFieldType;
  return type == nxtSingle || type == nxtDouble || type == nxtExtended;
}

void Clear(const FieldSlot& slot, std::byte* record) {
  std::ranges::fill(slot.Value(record), std::byte{0});
  slot.SetNull(record, true);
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
         std::ranges::none_of(reference.Actions(), [](const auto& action) {
           return action->GetClass().effect == kRequire;
         });
}

TnxReferenceEngine::TnxReferenceEngine(const TnxReferenceDescriptor& descriptor,
                                       TnxServerTableCursor& cursor)
    : descriptor_(descriptor), cursor_(cursor) {
  for (const auto& action : descriptor.Actions()) {
    if (&action->GetClass() != &Action::kBlockDelete) cursor.RequestNestedTransactions();
  }
}

ErrorCode TnxReferenceEngine::Notify(const RecordEvent& event, bool before) {
  const auto applies = [&](const auto& action) { return Applies(*action, event.action, before); };
  if (std::ranges::none_of(descriptor_.Actions(), applies)) return ErrorCode::kSuccess;
  Owned<TnxServerTableCursor> target = kept_.Take();
  if (!target || target->Ended()) {
    const bool may_be_gone = LeadsToTemporaryDetail(descriptor_);
    const Target& place = descriptor_.TargetCursor();
    if (may_be_gone && !cursor_.ServerDatabase().sdTableExists(place.TableName(), place.Password()))
      return ErrorCode::kSuccess;
    target = OpenTarget();
    if (may_be_gone && target->TableDescriptor().GetIndexFromName(descriptor_.TargetIndex) < 0)
      return ErrorCode::kSuccess;
    Prepare(*target);
  }
  const ErrorCode result = RunActions(*target, event, before);
  TableUse& use = target->Use();
  kept_.Keep(std::move(target), use);
  return result;
}

// Never a duplicate of the cursor, whose filters would hide related records.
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
    if (!same_files) nxCheckErrorCode(CheckTableName(name, true, false));
    return TnxServerTableCursor::OpenTable(
        cursor_.ServerDatabase(),
        {.table = name,
         .password = same_files ? cursor_.sbcExtractPassword() : target.Password(),
         .ignore_exclusive = same_files},
        cursor_.Timeout());
  } catch (const EnxBaseException&) {
    throw EnxBaseException(ExtendErrorMessage(nxConvertException()));
  }
}

void TnxReferenceEngine::Prepare(TnxServerTableCursor& target) {
  const int32_t index = target.TableDescriptor().GetIndexFromName(descriptor_.TargetIndex);
  const TnxCompKeyDescriptor& key = TargetKey(target.TableDescriptor(), index);
  if (key.KeyFieldCount() < descriptor_.Sources().Count()) {
    throw EnxBaseException(ErrorCode::kInvalidDescriptor,
                           "The reference descriptor has more fields than the target index.");
  }
  nxCheckErrorCode(target.sbcSwitchToIndex({}, index, false));
  for (const auto& source : descriptor_.Sources()) {
    const TnxFieldDescriptor& field = *key.KeyFields(source->Number()).GetField();
    links_.push_back({source.get(), cursor_.SlotAt(source->FieldNumber()), &field,
                      target.SlotAt(field.Number()),
                      TnxFieldMapper::CreateMapper(source->Field(), &cursor_, field, &target)});
  }
  range_.resize(target.RecordLength());
  target.Fields().InitRecord(range_.data());
  other_ = range_;
}

ErrorCode TnxReferenceEngine::RunActions(TnxServerTableCursor& target, const RecordEvent& event,
                                         bool before) {
  // The target's fields may be narrower than the sources. Nothing refers to what they can't hold.
  const auto too_large = [&](const std::byte* record) {
    return std::ranges::any_of(links_, [&](const Link& link) {
      return link.mapper && !link.source.IsNull(record) && !IsApproximate(link.source.shape.type) &&
             link.mapper->Map(record + link.source.offset, &other_[link.target.offset]) ==
                 Mapped::kLost;
    });
  };
  const bool unreferenced = event.action != eaRecordInsert && too_large(event.old_record);
  if (event.action == eaRecordModify && !unreferenced && !too_large(event.new_record)) {
    SetValues(event.old_record, range_);
    SetValues(event.new_record, other_);
    if (!KeysDiffer(target)) return ErrorCode::kSuccess;
  }
  for (const auto& action : descriptor_.Actions()) {
    if (!Applies(*action, event.action, before)) continue;
    const bool wants_new = action->GetClass().effect == kRequire;
    if (unreferenced && !wants_new) continue;
    const Nulls nulls = SetValues(wants_new ? event.new_record : event.old_record, range_);
    if (nulls == Nulls::kSwitchOff || (nulls == Nulls::kSome && action->SkipOnNull())) continue;
    SetRange(target);
    const ErrorCode result = Execute(target, action->GetClass(), event);
    if (result != ErrorCode::kSuccess) return ExtendErrorMessage(result);
  }
  return ErrorCode::kSuccess;
}

ErrorCode TnxReferenceEngine::Execute(TnxServerTableCursor& target, const Action::Class& action,
                                      const RecordEvent& event) {
  if (&action == &Action::kCascadeDelete) return target.sbcDeleteRecords();
  if (action.effect != kBlock && action.effect != kRequire)
    return UpdateRange(target, action.effect, event.new_record);
  const ErrorCode read = target.sbcRecordGetNext(nxltNoLock, nullptr);
  if (read != ErrorCode::kSuccess && read != ErrorCode::kEndOfTable) return read;
  const bool found = read == ErrorCode::kSuccess;
  if (found == (action.effect == kRequire)) return ErrorCode::kSuccess;
  return nxSetMessage(found ? ErrorCode::kMasterHasDetails : ErrorCode::kMasterMissing, {});
}

ErrorCode TnxReferenceEngine::UpdateRange(TnxServerTableCursor& target, Action::Effect effect,
                                          const std::byte* new_record) {
  const TnxDefaultValueHandler* defaults =
      effect == kSetDefault ? target.DefaultValueHandler() : nullptr;
  ErrorCode result;
  while ((result = target.sbcRecordGetNext(nxltWriteLock, other_.data())) == ErrorCode::kSuccess) {
    for (const Link& link : links_) {
      Clear(link.target, other_.data());
      if (defaults != nullptr)
        defaults->SetDefaultValue(other_.data(), link.target_field->Number());
    }
    if (effect == kCascade) SetValues(new_record, other_);
    result = target.sbcRecordModify(other_.data(), true);
    if (result != ErrorCode::kSuccess) {
      std::ignore = target.sbcRecordLockRelease(false);
      return result;
    }
  }
  return result == ErrorCode::kEndOfTable ? ErrorCode::kSuccess : result;
}

TnxReferenceEngine::Nulls TnxReferenceEngine::SetValues(const std::byte* record,
                                                        std::vector<std::byte>& to) const {
  Nulls nulls = Nulls::kNone;
  for (const Link& link : links_) {
    Clear(link.target, to.data());
    if (link.source.IsNull(record)) {
      nulls = std::max(nulls, link.descriptor->SkipOnNull() ? Nulls::kSwitchOff : Nulls::kSome);
      continue;
    }
    const Mapped mapped =
        link.mapper ? link.mapper->Map(record + link.source.offset, &to[link.target.offset])
                    : Mapped::kLost;
    if (mapped == Mapped::kLost) throw EnxBaseException(ErrorCode::kInvalidFieldTransformation);
    link.target.SetNull(to.data(), mapped == Mapped::kNoValue);
  }
  return nulls;
}

KeyValue TnxReferenceEngine::KeyOf(const std::vector<std::byte>& record) const {
  return {.data = record, .field_count = static_cast<uint32_t>(links_.size())};
}

bool TnxReferenceEngine::KeysDiffer(TnxServerTableCursor& target) const {
  int order = 0;
  nxCheckErrorCode(target.sbcCompareKeys(KeyOf(range_), KeyOf(other_), order));
  return order != 0;
}

void TnxReferenceEngine::SetRange(TnxServerTableCursor& target) const {
  nxCheckErrorCode(target.sbcRangeSet({KeyOf(range_)}, {KeyOf(range_)}));
}

ErrorCode TnxReferenceEngine::ExtendErrorMessage(ErrorCode code) const {
  const ConvertedException& last = GetLastConvertedException();
  const std::string reason(last.code == code && !last.message.empty() ? last.message
                                                                      : kStandardMessageMark);
  std::vector<std::string_view> sources, targets;
  for (const auto& source : descriptor_.Sources()) sources.push_back(source->Field().Name());
  for (const Link& link : links_) targets.push_back(link.target_field->Name());
  return nxSetMessage(
      code, fmt::format("Referential Integrity Violation. {}({}) -> {}({}): {}", cursor_.FullName(),
                        fmt::join(sources, ", "), descriptor_.TargetCursor().ReferencedTableName(),
                        fmt::join(targets, ", "), reason));
}

}  // namespace nx
