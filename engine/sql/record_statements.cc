#include "engine/sql/record_statements.h"

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/base/scope_exit.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/rules/sql_check_statement.h"
#include "engine/interface/abstract_cursor.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/sql_engine.h"
#include "engine/sql/tree/parse.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

OuterRow::Column ColumnOf(const InxFieldDescriptor& field, int32_t index) {
  return {index, field.FieldType(), field.Units(), field.DecPl(), field.UsedLocaleDescriptor()};
}

// A condition whose names are the columns of an outer row.
class OuterRowCondition {
 public:
  // The cursor may be null.
  OuterRowCondition(std::string_view text, OuterRow& row, TnxAbstractCursor* cursor)
      : OuterRowCondition(
            text, row, cursor ? dynamic_cast<TnxServerDatabase*>(&cursor->Database()) : nullptr) {}

  [[nodiscard]] TnxSqlContext& Context() { return context_; }

  // Asks the condition something, as a run of its own.
  template <typename Question>
  auto Ask(Question question) {
    // Closes the tables that the condition has opened. Otherwise nobody could change their
    // structure.
    const ScopeExit unbind([&] {
      if (uses_tables_) condition_->ClearBinding();
    });
    context_.BeginRun();
    return question(*condition_, context_);
  }

 private:
  OuterRowCondition(std::string_view text, OuterRow& row, TnxServerDatabase* database)
      : context_(database ? &ProxyOf(*database) : nullptr,
                 database ? database->ServerSession().ClientDefaultLocale() : nullptr) {
    std::unique_ptr<TnxSqlNode> tree = ParseSqlCondition(text);
    condition_ = TakeAs<TnxSqlCondExp>(tree);
    context_.outer_row = &row;
    condition_->ForEach<TnxSqlRootNode>([&](TnxSqlRootNode&) { uses_tables_ = true; });
    condition_->ForEach<TnxSqlFieldRef>(
        [&](TnxSqlFieldRef& name) {
          uses_tables_ = uses_tables_ || name.Resolve(context_, /*raise=*/false) ==
                                             TnxSqlFieldRef::Meaning::kStored;
        },
        false);
  }

  TnxSqlContext context_;
  std::unique_ptr<TnxSqlCondExp> condition_;
  bool uses_tables_ = false;
};

TnxSqlTriState Test(TnxSqlCondExp& condition, TnxSqlContext& context) {
  return condition.Test(context);
}

// A condition over the fields of one record.
class RecordCondition final : private OuterRow {
 public:
  // The source must outlive this object. If it is a cursor of this process, the text may use the
  // tables and functions of the cursor's database. Throws for a text that is no condition, for
  // unknown names, and for conditions that only a query can answer.
  RecordCondition(std::string_view text, const InxFieldsSource& source)
      : source_(source), condition_(text, *this, source.SourceCursor()) {
    const bool valid = condition_.Ask([](TnxSqlCondExp& condition, TnxSqlContext& context) {
      condition.GetType(context);
      condition.BindTypes(context);
      return condition.AllTermsValid(context);
    });
    if (!valid) RaiseNoStandAloneCondition(text);
  }

  bool IsTrue(const std::byte* record) {
    record_ = record;
    return condition_.Ask(Test) == TnxSqlTriState::kTrue;
  }

 private:
  std::optional<Column> Find(std::string_view name) override {
    const int32_t number = source_.GetFieldFromName(name);
    if (number < 0) return std::nullopt;
    const InxFieldDescriptor& field = source_.FieldDescriptorAt(number);
    if (IsBlobType(field.FieldType()) && !source_.CanReadBlobs()) return std::nullopt;
    return ColumnOf(field, number);
  }
  [[nodiscard]] Variant Value(int32_t index) const override {
    return source_.FieldByIndexAsVariant(record_, index);
  }

  const InxFieldsSource& source_;
  const std::byte* record_ = nullptr;
  OuterRowCondition condition_;
};

// Accepts records for which the condition is true. Threads may share the filter of an index. So
// each evaluation takes a condition of its own from a pool.
class TnxSqlFilterStatement final : public TnxBaseSqlFilterStatement {
 public:
  TnxSqlFilterStatement(const InxFieldsSource& source, std::string_view text)
      : TnxBaseSqlFilterStatement(source), text_(text) {
    idle_.push_back(std::make_unique<RecordCondition>(text, source));
  }

  [[nodiscard]] bool Evaluate(const std::byte* buffer) const override {
    std::unique_ptr<RecordCondition> condition = TakeIdle();
    if (!condition) condition = std::make_unique<RecordCondition>(text_, source_);
    const bool passes = condition->IsTrue(buffer);
    const std::lock_guard lock(mutex_);
    idle_.push_back(std::move(condition));
    return passes;
  }

 private:
  std::unique_ptr<RecordCondition> TakeIdle() const {
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return nullptr;
    std::unique_ptr<RecordCondition> condition = std::move(idle_.back());
    idle_.pop_back();
    return condition;
  }

  const std::string text_;
  mutable std::mutex mutex_;
  mutable std::vector<std::unique_ptr<RecordCondition>> idle_;  // guarded by mutex_
};

// Refuses records for which the condition is false. Belongs to one cursor, or to the code that
// validates without a cursor.
class TnxSqlCheckStatement final : public TnxBaseSqlCheckStatement, private OuterRow {
 public:
  TnxSqlCheckStatement(const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field,
                       TnxAbstractCursor* cursor, std::string_view text)
      : TnxBaseSqlCheckStatement(fields, field), cursor_(cursor), condition_(text, *this, cursor) {}

  [[nodiscard]] bool Evaluate(const RecordChange& change) const override {
    using RowAction = TnxSqlContext::RowAction;
    change_ = &change;
    condition_.Context().row_action = change.old_record ? RowAction::kUpdate : RowAction::kInsert;
    return condition_.Ask(Test) != TnxSqlTriState::kFalse;
  }

 private:
  using RecordColumn = TnxBaseSqlCheckStatement::Column;

  std::optional<OuterRow::Column> Find(std::string_view name) override {
    const RecordColumn column = FindColumn(name);
    if (column.field == nullptr) return std::nullopt;
    size_t index = 0;
    while (index < columns_.size() &&
           (columns_[index].field != column.field || columns_[index].old != column.old))
      ++index;
    if (index == columns_.size()) columns_.push_back(column);
    return ColumnOf(*column.field, static_cast<int32_t>(index));
  }
  [[nodiscard]] Variant Value(int32_t index) const override {
    return ColumnValue(*change_, columns_[static_cast<size_t>(index)]);
  }

  [[nodiscard]] bool BlobsReadable() const override { return cursor_ != nullptr; }
  [[nodiscard]] Variant BlobValue(const RecordColumn& column, int64_t /*blob*/) const override {
    return cursor_->acGetFieldValue(column.old ? change_->old_record : change_->new_record,
                                    column.field->Number());
  }

  TnxAbstractCursor* cursor_;
  std::vector<RecordColumn> columns_;  // that the condition names
  mutable const RecordChange* change_ = nullptr;
  mutable OuterRowCondition condition_;
};

}  // namespace

void InstallRecordStatements() {
  SqlFilterStatementClass =
      [](const InxFieldsSource& source,
         std::string_view text) -> std::unique_ptr<TnxBaseSqlFilterStatement> {
    return std::make_unique<TnxSqlFilterStatement>(source, text);
  };
  SqlCheckStatementClass = [](const TnxFieldsDescriptor& fields, const TnxFieldDescriptor* field,
                              TnxAbstractCursor* cursor,
                              std::string_view text) -> std::unique_ptr<TnxBaseSqlCheckStatement> {
    return std::make_unique<TnxSqlCheckStatement>(fields, field, cursor, text);
  };
}

}  // namespace nx
