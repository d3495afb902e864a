/*
 * Turns the validation descriptors of a table and its fields into engines and runs these against a
 * change of a record. CreateFor takes the descriptors that apply at the wanted end, MakeEngine
 * builds an engine for each, and Add keeps it with the slot of its field. Later Run finds the old
 * and the new value in the records, asks the engine for a code and throws unless it is kSuccess.
 * CHECK conditions need SqlCheckStatementClass to be set before the handler is made, because their
 * engines parse the condition while they are constructed.
 */
#include "engine/dictionary/rules/validation_engine.h"

#include <fmt/format.h>

#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/descriptor/validation_descriptor.h"
#include "engine/dictionary/key/key_field_engine.h"
#include "engine/dictionary/rules/sql_check_statement.h"

namespace nx {
namespace {

class TnxNotNullValidationEngine final : public TnxBaseValidationEngine {
 public:
  // A deletion has no new record and passes, so a record with a null in a required field can still
  // be removed.
  [[nodiscard]] ErrorCode Validate(const RecordChange& change) const override {
    return change.new_record != nullptr && change.new_value == nullptr ? ErrorCode::kFieldRequired
                                                                       : ErrorCode::kSuccess;
  }
};

// Lets a descriptor without a key field fail while the handler is being made, not at the first
// record that is checked.
const TnxKeyFieldDescriptor& KeyFieldOf(const KeyFieldValidationDescriptor& descriptor) {
  if (descriptor.KeyField() != nullptr) return *descriptor.KeyField();
  throw EnxBaseException(ErrorCode::kInvalidDescriptor);
}

class TnxMinMaxValidationEngine final : public TnxBaseValidationEngine {
 public:
  explicit TnxMinMaxValidationEngine(const TnxMinMaxValidationDescriptor& descriptor)
      : order_(KeyFieldOf(descriptor)), min_(descriptor.Min()), max_(descriptor.Max()) {}

  // Both bounds belong to the range: with -5 and 100 the values -5 and 100 pass, while -6 and 101
  // fail.
  [[nodiscard]] ErrorCode Validate(const RecordChange& change) const override {
    // A null lies within any bounds; demanding a value is left to the check for required fields.
    // Deletions leave here too, as they have no new value.
    if (change.new_value == nullptr) return ErrorCode::kSuccess;
    // The bound is compared as the bytes of a field, so it has to be laid out like the value in
    // the record.
    if (!min_.empty() && order_.CompareFieldDirect(change.new_value, min_.data()) < 0)
      return ErrorCode::kMinimumCheckFailed;
    if (!max_.empty() && order_.CompareFieldDirect(change.new_value, max_.data()) > 0)
      return ErrorCode::kMaximumCheckFailed;
    return ErrorCode::kSuccess;
  }

 private:
  TnxCompositeKeyFieldEngine order_;
  std::vector<std::byte> min_;  // empty for no bound
  std::vector<std::byte> max_;
};

// Refuses to change a value. A null may still become a value.
class TnxNoChangeValidationEngine final : public TnxBaseValidationEngine {
 public:
  explicit TnxNoChangeValidationEngine(const TnxNoChangeValidationDescriptor& descriptor)
      : order_(KeyFieldOf(descriptor)) {}

  [[nodiscard]] ErrorCode Validate(const RecordChange& change) const override {
    // An insertion passes here as well: without an old record Run gives no old value.
    if (change.new_record == nullptr || change.old_value == nullptr) return ErrorCode::kSuccess;
    // Setting the field to null counts as a change. Values that are equal in the order of the key
    // field may replace each other even if their bytes differ.
    const bool same = change.new_value != nullptr &&
                      order_.CompareFieldDirect(change.old_value, change.new_value) == 0;
    return same ? ErrorCode::kSuccess : ErrorCode::kFieldReadOnly;
  }

 private:
  TnxCompositeKeyFieldEngine order_;
};

class TnxSqlCheckValidationEngine final : public TnxBaseValidationEngine {
 public:
  TnxSqlCheckValidationEngine(const TnxSqlCheckValidationDescriptor& descriptor,
                              const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field,
                              TnxAbstractCursor* cursor)
      : error_message_(descriptor.ErrorMessage()) {
    // Without an SQL engine the handler can still be made, and it is Validate that refuses. A
    // factory that is set later doesn't reach an engine that exists already.
    if (SqlCheckStatementClass != nullptr)
      statement_ = SqlCheckStatementClass(fields, field, cursor, descriptor.Constraint());
  }

  [[nodiscard]] ErrorCode Validate(const RecordChange& change) const override {
    if (statement_ == nullptr)
      throw EnxBaseException(ErrorCode::kNotSupported,
                             "Evaluation of CHECK constraint requires an SQL engine");
    try {
      if (statement_->Evaluate(change)) return ErrorCode::kSuccess;
      // May be empty; then Run puts the mark for the standard message in its place.
      failure_text_ = error_message_;
    } catch (const EnxBaseException& e) {
      // An error that has to end the whole operation, such as a timeout, must not look like a
      // record that breaks the condition. Other errors become a failed check with their text as
      // the reason.
      if (StopsOperation(e)) throw;
      failure_text_ =
          fmt::format("{}: {}", error_message_.empty() ? kStandardMessageMark : error_message_,
                      e.ProcessedErrorString());
    }
    return ErrorCode::kExpressionCheckFailed;
  }

  // The view points into failure_text_ and holds until the next failure of this engine. After a
  // success the text of an earlier failure is still there, so it only means something right after
  // Validate has failed.
  [[nodiscard]] std::string_view FailureText() const override { return failure_text_; }

 private:
  std::string error_message_;
  // Of the last failure. If the condition couldn't be computed, tells why.
  mutable std::string failure_text_;
  std::unique_ptr<const TnxBaseSqlCheckStatement> statement_;
};

// Goes by the dynamic type of the descriptor. Only a CHECK needs the table, the field and the
// cursor. A class that isn't known here throws, so that its condition doesn't go unchecked without
// notice.
std::unique_ptr<TnxBaseValidationEngine> MakeEngine(
    const TnxBaseFieldValidationDescriptor& descriptor, const TnxFieldsDescriptor& fields,
    const TnxFieldDescriptor* field, TnxAbstractCursor* cursor) {
  if (const auto* min_max = dynamic_cast<const TnxMinMaxValidationDescriptor*>(&descriptor))
    return std::make_unique<TnxMinMaxValidationEngine>(*min_max);
  if (const auto* no_change = dynamic_cast<const TnxNoChangeValidationDescriptor*>(&descriptor))
    return std::make_unique<TnxNoChangeValidationEngine>(*no_change);
  if (const auto* check = dynamic_cast<const TnxSqlCheckValidationDescriptor*>(&descriptor))
    return std::make_unique<TnxSqlCheckValidationEngine>(*check, fields, field, cursor);
  throw EnxBaseException(
      ErrorCode::kSubEngineNotSupported,
      fmt::format("Unknown Validation engine: \"{}\"", nxEngineClassName(descriptor.ClassName())));
}

}  // namespace

std::unique_ptr<TnxValidationsHandler> TnxValidationsHandler::CreateFor(
    const TnxFieldsDescriptor& fields, TnxApplyAt apply_at, TnxAbstractCursor* cursor,
    WithoutSql without_sql) {
  // With kRefuse the SQL conditions stay in even without an SQL engine, and then checking a record
  // throws kNotSupported.
  const bool leave_out_sql =
      without_sql == WithoutSql::kAccept && SqlCheckStatementClass == nullptr;
  // std::make_unique can't reach the private constructor.
  std::unique_ptr<TnxValidationsHandler> handler(new TnxValidationsHandler(fields));
  const auto add = [&](int32_t number, const TnxFieldDescriptor* field,
                       const TnxFieldValidationsDescriptor* validations) {
    for (int32_t i = 0; validations != nullptr && i < validations->ValidationCount(); ++i) {
      const TnxBaseFieldValidationDescriptor& descriptor = validations->ValidationDescriptor(i);
      if (leave_out_sql && dynamic_cast<const TnxSqlCheckValidationDescriptor*>(&descriptor))
        continue;
      // The places to apply are bits, so one descriptor can serve more than one end.
      if ((descriptor.GetApplyAt() & apply_at) != 0)
        handler->Add(number, descriptor.Name(), MakeEngine(descriptor, fields, field, cursor));
    }
  };
  // The order of adding is the order of checking, and thus decides which failure is reported when
  // several conditions fail.
  add(-1, nullptr, fields.Validations());
  for (int32_t number = 0; number < fields.FieldCount(); ++number) {
    const TnxFieldDescriptor& field = fields.FieldDescriptor(number);
    // Goes ahead of the field's own conditions. For the client no such engine is added, so a
    // required field alone makes no handler there.
    if (field.Required() && apply_at == aaServer)
      handler->Add(number, "$required", std::make_unique<TnxNotNullValidationEngine>());
    add(number, &field, field.Validations());
  }
  // The move has to be spelled out, since a local inside a conditional expression isn't moved by
  // itself.
  return handler->validations_.empty() ? nullptr : std::move(handler);
}

void TnxValidationsHandler::Add(int32_t field, std::string_view name,
                                std::unique_ptr<TnxBaseValidationEngine> engine) {
  // A condition of the table has no field to look up. Its empty slot is never read, because Run
  // tests the number first.
  const FieldSlot slot = field < 0 ? FieldSlot() : fields_.SlotAt(field);
  validations_.push_back({field, slot, std::string(name), std::move(engine)});
}

void TnxValidationsHandler::ValidateRecord(const std::byte* old_record,
                                           const std::byte* new_record) const {
  for (const Validation& validation : validations_)
    validation.Run(fields_, {old_record, new_record});
}

void TnxValidationsHandler::ValidateField(const std::byte* old_record, const std::byte* new_record,
                                          int32_t field) const {
  for (const Validation& validation : validations_)
    if (validation.field == field) validation.Run(fields_, {old_record, new_record});
}

// `change` is a copy, in which the values of this condition's field are filled in.
void TnxValidationsHandler::Validation::Run(const TnxFieldsDescriptor& fields,
                                            RecordChange change) const {
  // Gives null for a condition of the table, for a missing record and for a null field alike.
  // Engines for which the difference matters look at the record pointers too.
  const auto value = [&](const std::byte* record) {
    const bool has_value = field >= 0 && record != nullptr && !slot.IsNull(record);
    return has_value ? record + slot.offset : nullptr;
  };
  change.old_value = value(change.old_record);
  change.new_value = value(change.new_record);
  const ErrorCode error = engine->Validate(change);
  if (error == ErrorCode::kSuccess) return;

  const std::string place = field < 0 ? fmt::format("Fields validation \"{}\"", name)
                                      : fmt::format("Field validation \"{}\" for field \"{}\"",
                                                    name, fields.FieldDescriptor(field).Name());
  const std::string_view text = engine->FailureText();
  // The text goes in as an argument and not as part of the format, so braces in a message come out
  // as they are.
  throw EnxBaseException(
      error, fmt::format("{} failed: {}", place, text.empty() ? kStandardMessageMark : text));
}

SqlCheckStatementFactory SqlCheckStatementClass = nullptr;

bool TakeOldPrefix(std::string_view& name) {
  constexpr std::string_view kPrefix = "OLD$";
  // substr takes no more than there is, so a shorter name just doesn't match. "old$A" leaves "A",
  // and "OLD$" alone leaves an empty name.
  const bool there = EqualIgnoringAsciiCase(name.substr(0, kPrefix.size()), kPrefix);
  if (there) name.remove_prefix(kPrefix.size());
  return there;
}

TnxBaseSqlCheckStatement::Column TnxBaseSqlCheckStatement::FindColumn(std::string_view name) const {
  Column column;
  // These two come before the lookup of columns, so in a field's own condition they hide columns
  // with the same names. In a condition of the table they are looked up like other names.
  if (field_ != nullptr && EqualIgnoringAsciiCase(name, "NEW")) {
    column.field = field_;
  } else if (field_ != nullptr && EqualIgnoringAsciiCase(name, "OLD")) {
    column = {field_, true};
  } else {
    column.old = TakeOldPrefix(name);
    const int32_t number = fields_.GetFieldFromName(name);
    if (number >= 0) column.field = &fields_.FieldDescriptor(number);
  }
  // BlobsReadable is virtual. Called while a constructor runs, it finds only the overrides of that
  // class and its bases, so a statement that reads BLOBs must not look up columns before the
  // constructor of the overriding class.
  if (column.field != nullptr && IsBlobType(column.field->FieldType()) && !BlobsReadable())
    column.field = nullptr;
  return column;
}

Variant TnxBaseSqlCheckStatement::ColumnValue(const RecordChange& change,
                                              const Column& column) const {
  // So the old values are null on an insertion and the new ones on a deletion, which lets a
  // condition come out as unknown.
  const std::byte* record = column.old ? change.old_record : change.new_record;
  if (record == nullptr || column.field == nullptr) return Variant::Null();
  const FieldSlot slot = fields_.SlotAt(column.field->Number());
  if (slot.IsNull(record)) return Variant::Null();
  // The record holds only a 64-bit number for a BLOB; BlobValue has to turn it into a value.
  if (IsBlobType(slot.shape.type)) return BlobValue(column, Load<int64_t>(slot.Value(record)));
  return nxFieldToVariant(slot.shape, slot.Value(record));
}

}  // namespace nx
