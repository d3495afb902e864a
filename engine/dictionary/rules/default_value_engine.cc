/*
 * Puts default values into records when they are inserted or modified. CreateFor collects the
 * fields whose rules fit the occasion and gives each an engine. Constants and the user name are
 * turned into stored bytes once, when the engine is made, while times and GUIDs come from a
 * function that runs for each fill. Fill applies the rules to a whole record; SetDefaultValue
 * fills one field on demand.
 */
#include "engine/dictionary/rules/default_value_engine.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/base/guid.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/locale/format_settings.h"
#include "engine/base/value/date_time.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"

namespace nx {
namespace {

using Default = TnxBaseDefaultValueDescriptor;

void StoreNow(TnxFieldType type, MutableBytes field) {
  // The clock is read once, so that day and milliseconds belong to the same moment. Fields of
  // other types than the three below stay as they are.
  const TimeStamp now = ToTimeStamp(Now());
  if (type == TnxFieldType::nxtDate) {
    Store<int32_t>(field, 0, now.day);
  } else if (type == TnxFieldType::nxtTime) {
    Store<int32_t>(field, 0, now.milliseconds);
  } else if (type == TnxFieldType::nxtDateTime) {
    // The factor 1.0 makes the product a double. As 32-bit integers it would overflow: day 700000
    // times 86400000 is about 6 * 10^13.
    Store<double>(field, 0, 1.0 * now.day * kMillisecondsPerDay + now.milliseconds);
  }
}

void StoreNewGuid(TnxFieldType type, MutableBytes field) {
  if (type == TnxFieldType::nxtGuid) std::ranges::copy(nxNewGuid().bytes, field.begin());
}

// Cuts a user name to what the field can hold, so that a long name keeps nobody from opening the
// table. In some code pages a character takes several bytes.
std::u16string CutToFit(std::string_view user_name, const FieldShape& shape) {
  const std::u16string name = ToUtf16(user_name).substr(0, static_cast<size_t>(shape.units));
  if (shape.type != TnxFieldType::nxtShortString && shape.type != TnxFieldType::nxtNullString)
    return name;
  const CodePage& page = CodePage::For(shape.code_page);
  // One byte of the field goes to the length or the terminator. With a length of 5 the room is 4
  // bytes, enough for two characters of two bytes each.
  std::vector<std::byte> room(shape.length - 1);
  room.resize(page.Encode(name, room).size);
  // Decoding what did fit gives a name that can be encoded into the field again without running
  // out of room.
  return page.Decode(room);
}

}  // namespace

TnxBaseDefaultValueEngine::TnxBaseDefaultValueEngine(const Default& descriptor,
                                                     std::string_view user_name)
    : type_(descriptor.OwningField().FieldType()) {
  const FieldShape shape = descriptor.OwningField().Shape();
  const std::string_view name = descriptor.ClassName();
  // Leaves zero bytes in the size of the field, which is already the value for kEmpty; the
  // branches below have nothing to add for it.
  value_.resize(shape.length);
  // Constants are known by their C++ type, the other kinds by their class name. An unknown name
  // throws while the handler is being made, before a record is touched.
  if (const auto* constant = dynamic_cast<const TnxConstDefaultValueDescriptor*>(&descriptor)) {
    value_ = constant->Value();
  } else if (name == Default::kCurrentUser.name) {
    nxVariantToFieldFmt(nxLocaleFormatSettings(0), shape, true, Variant(CutToFit(user_name, shape)),
                        value_);
  } else if (name == Default::kCurrentDateTime.name) {
    make_value_ = StoreNow;
  } else if (name == Default::kAutoGuid.name) {
    make_value_ = StoreNewGuid;
  } else if (name != Default::kEmpty.name) {
    throw EnxBaseException(
        ErrorCode::kSubEngineNotSupported,
        fmt::format("Unknown DefaultValue engine: \"{}\"", nxEngineClassName(name)));
  }
}

void TnxBaseDefaultValueEngine::SetDefaultValue(MutableBytes field) const {
  if (make_value_ != nullptr) return make_value_(type_, field);
  // Copies no more than both sides have; a field longer than the value keeps its remaining bytes.
  std::ranges::copy(Bytes(value_).first(std::min(value_.size(), field.size())), field.begin());
}

std::unique_ptr<TnxDefaultValueHandler> TnxDefaultValueHandler::CreateFor(
    const TnxFieldsDescriptor& fields, TnxApplyAt apply_at, std::string_view user_name) {
  auto handler = std::make_unique<TnxDefaultValueHandler>();
  for (int32_t number = 0; number < fields.FieldCount(); ++number) {
    const Default* value = fields.FieldDescriptor(number).DefaultValue();
    // `apply_at` is a set of bits, and one common bit is enough for the field to be kept.
    if (value == nullptr || (value->GetRules().ApplyAt & apply_at) == 0) continue;
    handler->fields_.push_back({number, fields.SlotAt(number), value->GetRules(),
                                TnxBaseDefaultValueEngine(*value, user_name)});
  }
  // Callers get null when no field has a fitting default, so they must test the pointer before
  // they fill records.
  return handler->fields_.empty() ? nullptr : std::move(handler);
}

void TnxDefaultValueHandler::Field::Fill(std::byte* record) const {
  engine.SetDefaultValue(slot.Value(record));
  // Without this the field would still read as null, whatever its bytes hold.
  slot.SetNull(record, false);
}

void TnxDefaultValueHandler::Fill(std::byte* record, bool Default::Rules::*applies) const {
  // Fields that are filled only when null come first, those that replace existing values second.
  // Each field belongs to just one of the passes, and within a pass they go by field number.
  for (const bool overwrite : {false, true}) {
    for (const Field& field : fields_) {
      if (!(field.rules.*applies) || field.rules.OverwriteNonNull != overwrite) continue;
      if (overwrite || field.slot.IsNull(record)) field.Fill(record);
    }
  }
}

void TnxDefaultValueHandler::SetDefaultValuesInsert(std::byte* record) const {
  Fill(record, &Default::Rules::ApplyOnInsert);
}
void TnxDefaultValueHandler::SetDefaultValuesModify(std::byte* record) const {
  Fill(record, &Default::Rules::ApplyOnModify);
}

// The rules for insert and modify and the present value are ignored here. Only fields that
// CreateFor kept are found; for others the record stays unchanged and the result is false.
bool TnxDefaultValueHandler::SetDefaultValue(std::byte* record, int32_t field) const {
  const auto found = std::ranges::find(fields_, field, &Field::number);
  if (found == fields_.end()) return false;
  found->Fill(record);
  return true;
}

}  // namespace nx
