#include "engine/server/mapping/record_mapper.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <map>

#include "engine/base/value/value_text.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/interface/abstract_session.h"
#include "engine/server/cursor/base_cursor.h"

namespace nx {
namespace {

const TnxFieldDescriptor& FindField(const TnxFieldsDescriptor& fields, std::string_view name,
                                    std::string_view side) {
  const int32_t number = fields.GetFieldFromName(name);
  if (number >= 0) return fields.FieldDescriptor(number);
  throw EnxBaseException(ErrorCode::kInvalidFieldName,
                         fmt::format("{} Field \"{}\" not in {} dictionary", kStandardMessageMark,
                                     BreakMarks(name), side));
}

std::string DescribePair(const TnxFieldDescriptor& source, const TnxFieldDescriptor& target) {
  return fmt::format("\r\n\r\nSource Field: {}\r\nTarget Field: {}", source.ToString(),
                     target.ToString());
}

std::string DescribeValue(TnxAbstractCursor& cursor, const std::byte* record, int32_t field) {
  try {
    return BreakMarks(nxVariantToMessage(cursor.acGetFieldValue(record, field)));
  } catch (const std::exception& error) {
    return fmt::format("[Error: {}]", error.what());
  }
}

// True if every record has a key in the index and no two records have the same key.
bool TellsRecordsApart(const TnxIndexDescriptor& index) {
  const auto* key = dynamic_cast<const TnxCompKeyDescriptor*>(&index.KeyDescriptor());
  if (index.idDups == TnxIndexDups::idAll || key == nullptr || key->Filter != nullptr) return false;
  for (int32_t number = 0; number < key->KeyFieldCount(); ++number) {
    const TnxKeyFieldDescriptor& part = key->KeyFields(number);
    if (part.kfdNullBehaviour == TnxNullBehaviour::nbFilterNull ||
        part.kfdNullBehaviour == TnxNullBehaviour::nbFilterNonNull ||
        (index.idDups == TnxIndexDups::idNull && !part.GetField()->Required()))
      return false;
  }
  return true;
}

std::string DescribeKey(const TnxBaseTableDescriptor& table, const std::byte* record) {
  const TnxMainIndicesDescriptor* indices = table.IndicesDescriptor();
  for (int32_t number = 0; indices != nullptr && number < indices->IndexCount(); ++number) {
    const TnxIndexDescriptor& index = indices->IndexDescriptor(number);
    if (!TellsRecordsApart(index)) continue;
    const auto engine = TnxBaseKeyEngine::CreateFor(index.KeyDescriptor());
    std::vector<std::byte> key(engine->KeyLength());
    if (engine->BuildKey(record, 0, key.data()) != ErrorCode::kSuccess) break;
    return fmt::format("\r\nSource Key (Index: {}): {}", index.Name(),
                       BreakMarks(engine->KeyAsString(key.data())));
  }
  return {};
}

}  // namespace

TnxRecordMapperEngine::TnxRecordMapperEngine(const TnxRecordMapperDescriptor& descriptor,
                                             TnxServerBaseCursor& source,
                                             TnxServerBaseCursor& target, uint32_t source_counter)
    : source_(source), target_(target), target_layout_(target.Fields().Layout()) {
  auto mappings = descriptor.rmdFieldMapperDescriptors;
  for (int32_t number = 0; number < target.Fields().FieldCount(); ++number) {
    mappings.emplace(target.Fields().FieldDescriptor(number).Name(),
                     TnxFieldMapperDescriptor{"", TnxDataLossAction::dlaFail,
                                              descriptor.rmdApplyDefaultForUnmapped});
  }
  std::map<int32_t, std::pair<FieldSlot, FieldSlot>> copies;  // by the target's field
  for (const auto& [name, mapping] : mappings) {
    Step step = MakeStep(name, mapping);
    if (step.target.shape.type == TnxFieldType::nxtAutoInc)
      counter_ = {step.target, mapping.bfcdApplyDefault, step.mapper ? source_counter : 0};
    if (step.default_value || (step.mapper && !step.mapper->CopiesBytes())) {
      steps_.push_back(std::move(step));
    } else if (step.mapper) {
      copies[step.target_field->Number()] = {step.source, step.target};
    }
  }
  for (const auto& [number, slots] : copies) AddCopy(slots.first, slots.second);
}

TnxRecordMapperEngine::Step TnxRecordMapperEngine::MakeStep(
    std::string_view target_name, const TnxFieldMapperDescriptor& mapping) const {
  Step step{};
  step.target_field = &FindField(target_.Fields(), target_name, "target");
  step.target = target_.Fields().SlotAt(step.target_field->Number());
  step.null_for_loss = mapping.bfcdDataLossAction == TnxDataLossAction::dlaNull;
  if (mapping.bfcdApplyDefault && step.target_field->DefaultValue() != nullptr)
    step.default_value.emplace(*step.target_field->DefaultValue(),
                               target_.asoSession()->UserName());
  if (mapping.bfcdSourceName.empty()) return step;

  step.source_field = &FindField(source_.Fields(), mapping.bfcdSourceName, "source");
  step.source = source_.Fields().SlotAt(step.source_field->Number());
  step.mapper = TnxFieldMapper::CreateMapper(*step.source_field, &source_, *step.target_field,
                                             &target_, mapping.bfcdDataLossAction);
  if (step.mapper) return step;
  throw EnxBaseException(
      ErrorCode::kInvalidFieldTransformation,
      fmt::format("{}\r\n\r\nNo valid Field Mapper available.{}", kStandardMessageMark,
                  DescribePair(*step.source_field, *step.target_field)));
}

void TnxRecordMapperEngine::AddCopy(const FieldSlot& source, const FieldSlot& target) {
  ByteRun* bytes = byte_runs_.empty() ? nullptr : &byte_runs_.back();
  if (bytes == nullptr || bytes->source + bytes->size != source.offset ||
      bytes->target + bytes->size != target.offset)
    bytes = &byte_runs_.emplace_back(ByteRun{source.offset, target.offset, 0});
  bytes->size += source.shape.length;

  const int rotation = std::countr_zero(target.null_mask) - std::countr_zero(source.null_mask);
  FlagRun* flags = flag_runs_.empty() ? nullptr : &flag_runs_.back();
  if (flags == nullptr || flags->source != source.null_byte || flags->target != target.null_byte ||
      flags->rotation != rotation)
    flags = &flag_runs_.emplace_back(FlagRun{source.null_byte, target.null_byte, 0, rotation});
  flags->mask |= source.null_mask;
}

void TnxRecordMapperEngine::MapRecord(const std::byte* source, std::byte* target) {
  target_layout_.InitRecord(target);
  for (const ByteRun& run : byte_runs_)
    std::memcpy(target + run.target, source + run.source, run.size);
  for (const FlagRun& run : flag_runs_) {
    const auto present = static_cast<uint8_t>(~Load<uint8_t>(source + run.source) & run.mask);
    target[run.target] &= ~std::byte{std::rotl(present, run.rotation)};
  }
  try {
    for (const Step& step : steps_) MapField(step, source, target);
    if (counter_) Count(target);
  } catch (const EnxBaseException& error) {
    RaiseForRecord(error, source);
  }
}

void TnxRecordMapperEngine::MapField(const Step& step, const std::byte* source,
                                     std::byte* target) const {
  const MutableBytes field = step.target.Value(target);
  if (step.mapper && !step.source.IsNull(source)) {
    const Mapped result = step.mapper->Map(source + step.source.offset, field.data());
    if (result == Mapped::kStored) return step.target.SetNull(target, false);
    if (result == Mapped::kLost && !step.null_for_loss) {
      throw EnxBaseException(
          ErrorCode::kInvalidFieldTransformation,
          fmt::format("{}{}\r\nSource Value: {}", kStandardMessageMark,
                      DescribePair(*step.source_field, *step.target_field),
                      DescribeValue(source_, source, step.source_field->Number())));
    }
    std::ranges::fill(field, std::byte{0});
  }
  if (!step.default_value) return;
  step.default_value->SetDefaultValue(field);
  step.target.SetNull(target, false);
}

void TnxRecordMapperEngine::Count(std::byte* target) {
  auto& [slot, fills_nulls, highest] = *counter_;
  if (!slot.IsNull(target)) {
    highest = std::max(highest, Load<uint32_t>(target + slot.offset));
  } else if (fills_nulls) {
    if (highest == std::numeric_limits<uint32_t>::max())
      throw EnxBaseException(ErrorCode::kMaximumCheckFailed);
    Store<uint32_t>(target + slot.offset, ++highest);
    slot.SetNull(target, false);
  }
}

std::optional<uint32_t> TnxRecordMapperEngine::HighAutoInc() const {
  return counter_ ? std::optional(counter_->highest) : std::nullopt;
}

void TnxRecordMapperEngine::RaiseForRecord(const EnxBaseException& error,
                                           const std::byte* source) const {
  std::string key;
  IgnoreFailure([&] { key = DescribeKey(source_.TableDescriptor(), source); });
  throw EnxBaseException(error.Code(),
                         fmt::format("{}\r\n\r\nSource Table: {}{}", error.ProcessedErrorString(),
                                     source_.FullName(), key));
}

}  // namespace nx
