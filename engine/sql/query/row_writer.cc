#include "engine/sql/query/row_writer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "engine/sql/expression/simple_expression.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/row_portions.h"
#include "engine/sql/value/letters.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// True if a column of this type stores the cells of this form unchanged.
bool StoresCells(TnxFieldType type, ValueForm form) {
  return (type == nxtInt64 && form == ValueForm::kInt64) ||
         (type == nxtCurrency && form == ValueForm::kCurrency) ||
         (type == nxtDouble && form == ValueForm::kDouble);
}

// Stores the values in records that stand one behind the other.
void StoreValues(const Values& values, RowSet rows, const TnxSqlFieldProxy& target,
                 std::byte* record) {
  const FieldSlot slot = target.Slot();
  const size_t length = target.Table().RecordLength();
  const bool as_they_are = StoresCells(slot.shape.type, values.form);
  for (const RowNumber row : rows) {
    if (!as_they_are) {
      target.SetValueIn(record, values.At(row));
    } else if (!values.null[row]) {
      std::memcpy(record + slot.offset, &values.cells[row], sizeof(Values::Cell));
      slot.SetNull(record, false);
    }
    record += length;
  }
}

}  // namespace

ColumnSource ColumnSource::Of(TnxSqlContext& context, TnxSqlExprNode& expression) {
  TnxSqlFieldProxy* field = expression.GetFieldProxy(context);
  return {field, field != nullptr ? nullptr : &expression};
}

TnxSqlColumnDef ColumnSource::Define(TnxSqlContext& context, std::string name) const {
  if (field != nullptr) return ColumnLike(*field, std::move(name));
  if (auto* whole = dynamic_cast<TnxSqlSimpleExpression*>(expression);
      whole && whole->IsNullLiteral())
    throw EnxInternalSQLException("NULL must be cast to a specific type in this context");
  const TnxFieldType type = expression->GetType(context);
  const bool text = IsCharacterFieldType(type);
  TnxSqlColumnDef column{std::move(name),
                         type == nxtAutoInc || type == nxtRecRev ? nxtWord32 : type,
                         expression->GetSize(context), expression->GetDecimals(context),
                         LocaleDef::Of(text ? expression->GetLocale(context) : nullptr)};
  if (text && !expression->HasOnlyLettersOf(context, column.Page()))
    column.type = WideTextType(type);
  return column;
}

void RowWriter::Add(ColumnSource source, int32_t column) {
  const TnxSqlFieldProxy& target = result_.GetField(column);
  if (source.field != nullptr) return copier_.AddField(*source.field, target);
  computed_.push_back({source.expression, &target});
}

void RowWriter::Write(TnxSqlContext& context, const RowBatch& batch, RowSet rows) {
  while (!rows.empty()) {
    const RowSet some = TakePortion(result_, rows);
    MakeRecords(context, batch, some);
    result_.InsertNewRows(some.size());
  }
}

void RowWriter::Write(TnxSqlContext& context, const RowBatch& batch, RowSet rows,
                      FunctionRef<bool(const std::byte*)> wanted) {
  const size_t length = result_.RecordLength();
  while (!rows.empty()) {
    const RowSet some = TakePortion(result_, rows);
    std::byte* const records = MakeRecords(context, batch, some);
    size_t count = 0;
    for (size_t i = 0; i < some.size(); ++i) {
      const std::byte* record = records + i * length;
      if (!wanted(record)) continue;
      if (count != i) std::memcpy(records + count * length, record, length);
      ++count;
    }
    result_.InsertNewRows(count);
  }
}

std::byte* RowWriter::MakeRecords(TnxSqlContext& context, const RowBatch& batch, RowSet rows) {
  std::byte* const records = result_.NewRows(rows.size());
  copier_.CopyRows(batch, rows, records);
  for (const auto& [expression, target] : computed_) {
    if (rows.size() == 1) {
      batch.StandOn(rows[0]);
      target->SetValueIn(records, expression->GetValue(context));
      continue;
    }
    if (!values_) values_ = std::make_unique<Values>();
    expression->Evaluate(context, batch, rows, *values_);
    StoreValues(*values_, rows, *target, records);
  }
  return records;
}

}  // namespace nx
