#include "engine/sql/query/live_result.h"

#include <utility>

#include "engine/base/identifiers.h"
#include "engine/server/cursor/mapping_cursor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/condition/predicate.h"
#include "engine/sql/expression/builtin_functions.h"
#include "engine/sql/expression/factors.h"
#include "engine/sql/expression/parameter.h"
#include "engine/sql/query/query_node.h"
#include "engine/sql/result/result_operations.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_indices.h"
#include "engine/sql/table/table_proxy.h"

namespace nx {
namespace {

// The record at which a live result looks, with the expressions that are evaluated for it. It is
// the root of their trees and tells them the table's columns. Exists as long as the cursor, for
// which the run never ends.
class LiveRow final : public TnxSqlNode {
 public:
  LiveRow(TnxSqlContext& run, std::unique_ptr<TnxSqlTableProxy> table)
      : context_(&table->Database(), run.Locale()), table_(std::move(table)) {
    context_.parameters = run.parameters;
    context_.error_message = run.error_message;
    (void)context_.StatementTime();  // fixes the statement's time from now on
  }

  [[nodiscard]] std::string_view ClassName() const override { return "LiveRow"; }
  NodeMembers Members() override { return {}; }
  void Print(SqlText& /*sql*/) const override {}

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }

  TnxSqlExprNode& Add(TnxSqlContext& run, std::unique_ptr<TnxSqlExprNode> expression) {
    TnxSqlExprNode& added = expressions_.Add(std::move(expression));
    added.ForEach<TnxSqlTerm>([&](TnxSqlTerm& term) { KeepSessionValues(run, term); });
    BindAll(context_, added);
    added.GetType(context_);
    added.ForEach<TnxSqlCP>([&](TnxSqlCP& predicate) {
      predicate.BindTypes(context_);
      if (!predicate.IsValidCondition(context_)) RaiseNoStandAloneCondition(added.GetSqlText());
    });
    return added;
  }
  TnxSqlExprNode& AddCondition(TnxSqlContext& run, std::unique_ptr<TnxSqlExprNode> condition) {
    TnxSqlExprNode& added = Add(run, std::move(condition));
    added.CheckResultType(context_, TnxFieldType::nxtBoolean);
    return added;
  }

  // Returns the context for evaluating the expressions.
  TnxSqlContext& StandOn(const std::byte* record) {
    table_->record = record;
    return context_;
  }

 private:
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override {
    TnxSqlFieldProxy* column = table_->FieldByName(question.column);
    return column != nullptr ? column : TnxSqlNode::ResolveColumn(context, question);
  }

  // Functions like LASTAUTOINC tell what the session has done before the run. They become
  // parameters with their present values, so that they don't follow what the session does later.
  void KeepSessionValues(TnxSqlContext& run, TnxSqlTerm& term) {
    for (size_t i = 0; i < term.factors.Count(); ++i) {
      auto* factor = dynamic_cast<TnxSqlFacColumn*>(&term.factors[i]);
      if (factor == nullptr) continue;
      const TnxSqlBuiltinFunc* function = factor->operand->CalledBuiltin();
      if (function == nullptr || !function->Is(TnxSqlBuiltinFunc::kVolatile)) continue;
      auto value = std::make_unique<TnxSqlFacParm>();
      value->operation = factor->operation;
      value->negated = factor->negated;
      value->number = static_cast<int32_t>(context_.parameters.size());
      context_.parameters.push_back(
          {.value = factor->operand->GetValue(run), .type = factor->operand->GetType(run)});
      term.factors.Place(i) = std::move(value);
    }
  }

  TnxSqlContext context_;
  Children<TnxSqlExprNode> expressions_{this};
  // Must be destroyed first. Its cursor has a filter that uses one of the expressions.
  const std::unique_ptr<TnxSqlTableProxy> table_;
};

// The WHERE of a live result. An error is thrown. The filters of clients count an error as "no",
// but here nobody would notice that rows are missing.
class LiveFilterEngine final : public TnxBaseFilterEngine {
 public:
  LiveFilterEngine(TnxSqlContext& run, LiveRow& row, std::unique_ptr<TnxSqlExprNode> condition)
      : TnxBaseFilterEngine(row.Table().Cursor()),
        row_(row),
        condition_(row.AddCondition(run, std::move(condition))) {}

  [[nodiscard]] bool MatchesBuffer(const std::byte* record) const override {
    return record == nullptr || condition_.Test(row_.StandOn(record)) == TnxSqlTriState::kTrue;
  }
  [[nodiscard]] std::unique_ptr<TnxBaseFilterDescriptor> CreateDescriptor() const override {
    throw EnxBaseException(ErrorCode::kNotSupported,
                           "CreateDescriptor is not supported by LiveFilterEngine");
  }
  void FillExceptionData(InxExceptionDataContainer& container) const override {
    TnxBaseFilterEngine::FillExceptionData(container);
    container.AddString("Expression", condition_.GetSqlText());
  }

 private:
  LiveRow& row_;
  TnxSqlExprNode& condition_;
};

// Shows some fields of a table as they are stored, BLOBs by their numbers, and calculates others.
class TnxSqlLiveCursorMappingHandler final : public TnxBaseMappingHandler {
 public:
  explicit TnxSqlLiveCursorMappingHandler(std::unique_ptr<LiveRow> row)
      : row_(std::move(row)), shown_as_(row_->Table().Fields().size(), -1) {}

  void Show(const TnxSqlFieldProxy& column, std::string_view name, bool hidden) {
    const TnxFieldDescriptor& source = column.Descriptor();
    TnxFieldDescriptor& field = mhDictionary->FieldsDescriptor().AddField(
        name, source.fdDesc,
        {source.FieldType(), source.Units(), source.DecPl(), source.Required()});
    field.Assign(source);
    field.fdNoClientAccess = hidden;
    if (const auto locale = LocaleDef::Of(source.UsedLocaleDescriptor())) locale->AddTo(field);
    shown_as_[static_cast<size_t>(column.Number())] = field.Number();
    copies_.push_back({field.Number(), column.Slot()});
  }

  void Calculate(TnxSqlContext& run, TnxSqlColumnDef column,
                 std::unique_ptr<TnxSqlExprNode> expression) {
    column.name = nxMakeValidIdentifier(column.name);
    const int32_t number = AddColumnTo(mhDictionary->FieldsDescriptor(), column).Number();
    calculations_.push_back({number, row_->Add(run, std::move(expression))});
  }

  void SetMappingCursor(TnxServerMappingCursor& /*cursor*/) override {
    layout_ = mhDictionary->FieldsDescriptor().Layout();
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
    TnxSqlContext& context = row_->StandOn(source_record);
    for (const Calculation& calculation : calculations_) {
      StoreValue(context.Database().Format(), Slot(calculation.field),
                 calculation.expression.GetValue(context), record);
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
    TnxSqlExprNode& expression;
  };

  [[nodiscard]] const FieldSlot& Slot(int32_t field) const {
    return layout_[static_cast<size_t>(field)];
  }

  const std::unique_ptr<LiveRow> row_;
  std::vector<int32_t> shown_as_;  // by the source's field
  std::vector<Copy> copies_;
  std::vector<Calculation> calculations_;
  RecordLayout layout_;
};

}  // namespace

std::shared_ptr<TnxServerBaseCursor> CreateLiveMapping(TnxSqlContext& run,
                                                       std::unique_ptr<TnxSqlTableProxy> table,
                                                       std::unique_ptr<TnxSqlExprNode> condition,
                                                       std::vector<LiveColumn> columns) {
  const TnxSqlTableProxy& rows = *table;
  const auto cursor =
      std::static_pointer_cast<TnxServerTableCursor>(rows.Cursor().shared_from_this());
  auto row = std::make_unique<LiveRow>(run, std::move(table));
  if (condition != nullptr) {
    auto filter = std::make_unique<LiveFilterEngine>(run, *row, std::move(condition));
    nxCheckErrorCode(filter->ActivateFilter(0));
    cursor->sbcFilterAddCustom(std::move(filter));
  }
  auto handler = std::make_unique<TnxSqlLiveCursorMappingHandler>(std::move(row));
  for (LiveColumn& column : columns) {
    if (column.expression != nullptr) {
      handler->Calculate(run, std::move(column.definition), std::move(column.expression));
    } else {
      const TnxSqlFieldProxy& field = rows.GetField(column.field);
      handler->Show(field, nxMakeValidIdentifier(column.definition.name),
                    field.GetNoClientAccess());
    }
  }
  if (const IndexInfo* index = rows.ActiveIndex()) {
    for (const TnxSqlIndexSegmentInfo& segment : index->segments) {
      if (handler->MapFieldFromSource(segment.field) < 0)
        handler->Show(rows.GetField(segment.field), rows.GetField(segment.field).GetName(), true);
    }
  }
  return TnxAbstractServerObject::Make<TnxServerMappingCursor>(cursor, std::move(handler));
}

}  // namespace nx
