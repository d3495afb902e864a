#include "engine/sql/result/live_result.h"

#include <algorithm>

#include "engine/base/identifiers.h"
#include "engine/server/cursor/mapping_cursor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/tree/record_condition.h"
#include "engine/sql/tree/sql_error.h"

namespace nx {
namespace {

// Shows some fields of a table as they are stored, BLOBs by their numbers, and calculates others.
class TnxSqlLiveCursorMappingHandler final : public TnxBaseMappingHandler {
 public:
  explicit TnxSqlLiveCursorMappingHandler(const TnxSqlTableProxy& table)
      : format_(table.Database().Format()), shown_as_(table.Fields().size(), -1) {}

  void Show(const TnxSqlFieldProxy& column, bool hidden) {
    const TnxFieldDescriptor& source = column.Descriptor();
    TnxFieldDescriptor& field = mhDictionary.FieldsDescriptor().AddField(
        source.Name(), source.fdDesc,
        {source.FieldType(), source.Units(), source.DecPl(), source.Required()});
    field.Assign(source);
    field.fdNoClientAccess = hidden;
    if (const auto locale = LocaleDef::Of(source.UsedLocaleDescriptor())) locale->AddTo(field);
    shown_as_[static_cast<size_t>(column.Number())] = field.Number();
    copies_.push_back({field.Number(), column.Slot()});
  }

  void Calculate(TnxSqlColumnDef column, std::unique_ptr<RecordCondition> calculator) {
    column.name = nxMakeValidIdentifier(column.name);
    const int32_t number = AddColumnTo(mhDictionary.FieldsDescriptor(), column).Number();
    calculations_.push_back({number, std::move(calculator)});
  }

  void SetMappingCursor(TnxServerMappingCursor& /*cursor*/) override {
    layout_ = mhDictionary.FieldsDescriptor().Layout();
  }

  [[nodiscard]] int32_t MapFieldFromSource(int32_t source_field) const override {
    return shown_as_[static_cast<size_t>(source_field)];
  }

  ErrorCode MapRecordToSource(const std::byte* record, std::byte* source_record) override {
    for (const Copy& copy : copies_)
      CopyValue(Slot(copy.field), record, copy.source, source_record);
    return ErrorCode::kSuccess;
  }

  ErrorCode MapRecordFromSource(const std::byte* source_record, std::byte* record) override {
    layout_.InitRecord(record);
    for (const Copy& copy : copies_)
      CopyValue(copy.source, source_record, Slot(copy.field), record);
    for (const Calculation& calculation : calculations_) {
      const Variant value = calculation.calculator->Value(source_record);
      if (value.IsEmptyOrNull()) continue;
      const FieldSlot& slot = Slot(calculation.field);
      nxVariantToFieldFmt(format_, slot.shape, false, value, slot.Value(record));
      slot.SetNull(record, false);
    }
    return ErrorCode::kSuccess;
  }

 private:
  struct Copy {
    int32_t field;
    FieldSlot source;
  };
  struct Calculation {
    int32_t field;
    std::unique_ptr<RecordCondition> calculator;
  };

  [[nodiscard]] const FieldSlot& Slot(int32_t field) const {
    return layout_[static_cast<size_t>(field)];
  }

  const FormatSettings& format_;
  std::vector<int32_t> shown_as_;  // by the source's field
  std::vector<Copy> copies_;
  std::vector<Calculation> calculations_;
  RecordLayout layout_;
};

}  // namespace

std::shared_ptr<TnxServerBaseCursor> CreateLiveMapping(TnxSqlTableProxy& table,
                                                       std::string_view filter,
                                                       std::vector<LiveColumn> columns) {
  TnxServerTableCursor& cursor = table.Cursor();
  auto handler = std::make_unique<TnxSqlLiveCursorMappingHandler>(table);
  for (LiveColumn& column : columns) {
    if (!column.expression.empty()) {
      handler->Calculate(std::move(column.definition),
                         std::make_unique<RecordCondition>(column.expression, cursor));
    } else if (const TnxSqlFieldProxy* field = table.FieldByName(column.definition.name)) {
      handler->Show(*field, field->GetNoClientAccess());
    } else {
      RaiseUnknownColumn(column.definition.name);
    }
  }
  if (const IndexInfo* index = table.ActiveIndex()) {
    for (const TnxSqlIndexSegmentInfo& segment : index->segments) {
      if (handler->MapFieldFromSource(segment.field) < 0)
        handler->Show(table.GetField(segment.field), true);
    }
  }
  if (!filter.empty()) {
    auto engine =
        TnxBaseFilterEngine::CreateFor(TnxSqlFilterDescriptor(std::string(filter)), cursor);
    nxCheckErrorCode(engine->ActivateFilter(0));
    cursor.sbcFilterAddCustom(std::move(engine));
  }
  return TnxAbstractServerObject::Make<TnxServerMappingCursor>(
      std::static_pointer_cast<TnxServerTableCursor>(table.HandOverCursor()), std::move(handler));
}

}  // namespace nx
