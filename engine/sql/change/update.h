#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "engine/sql/change/insert.h"
#include "engine/sql/condition/condition.h"
#include "engine/sql/plan/row_builder.h"
#include "engine/sql/query/row_writer.h"
#include "engine/sql/query/table_ref.h"
#include "engine/storage/rows/scratch_memory.h"

namespace nx {

// UPDATE or DELETE: finds all its rows first, and then changes one after the other, so that it
// never meets what it has done. A row that is gone by then is passed over.
class SearchedChange : public ChangeStatement {
 public:
  TnxSqlFieldProxy* ResolveColumn(TnxSqlContext& context, ColumnQuestion& question) override;
  void ClearBinding() override;
  [[nodiscard]] Target ChangedTable() const override {
    return {target->database.Text(), target->table.Text()};
  }

  Child<TnxSqlTableRef> target{this};
  OptionalChild<TnxSqlCondExp> where{this};

 protected:
  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] bool IsTargetName(std::string_view qualifier) const;

 private:
  TnxSqlTableProxy& Bind(TnxSqlContext& context) final;
  void Change(TnxSqlContext& context, StatementResult& result) final;

  // Binds the new values, once the table is open.
  virtual void BindValues(TnxSqlContext& /*context*/) {}
  // Called in each run before the first row.
  virtual void CheckValues(TnxSqlContext& /*context*/) {}
  // Called for all rows that were found, before the first one changes.
  virtual void PrepareRows(TnxSqlContext& /*context*/, const RowBatch& /*batch*/, RowSet /*rows*/) {
  }
  // Called at the end of each run.
  virtual void EndRun() {}
  // Called for each row that was found, even if it is gone.
  virtual void BeginRow() {}
  [[nodiscard]] virtual bool DeletesRows() const { return false; }
  // Counts the row, unless it is gone.
  virtual void ChangeRow(TnxSqlContext& context, RefNr row, int64_t& count) = 0;

  TnxSqlTableProxy* table_ = nullptr;  // belongs to `target`
  std::optional<TnxSqlRowBuilder> rows_;
  std::optional<ScratchArray<RefNr>> found_;  // empty between two runs
};

class TnxSqlDELETE final : public SearchedChange {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlDELETE"; }
  NodeMembers Members() override { return {target, where}; }
  void Print(SqlText& sql) const override {
    sql << "DELETE FROM " << target << (where ? "  WHERE " : " ") << where;
  }
  bool ReferencesField(std::string_view table, std::string_view field) override;

 private:
  [[nodiscard]] bool DeletesRows() const override { return true; }
  void ChangeRow(TnxSqlContext& context, RefNr row, int64_t& count) override;
};

class TnxSqlUpdateItem final : public GivenValue {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUpdateItem"; }
  NodeMembers Members() override { return {name, is_default, expression}; }
  void Print(SqlText& sql) const override { GivenValue::Print(sql << name << " = "); }

  WrittenText name;
};

class TnxSqlUpdateList final : public NodeList<TnxSqlUpdateItem> {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUpdateList"; }
};

// All new values are computed from the row as it was. A subquery in SET sees the rows that are
// done, as in this numbering:
//
//   UPDATE seats SET n = (SELECT MAX(n) + 1 FROM seats s WHERE s.room = seats.room)
//
// Most subqueries read nothing that changes. They are asked for all rows before the first one
// changes, since after each change they would have to read their tables anew:
//
//   UPDATE pupils SET place = (SELECT COUNT(*) FROM pupils p WHERE p.points >= pupils.points)
class TnxSqlUPDATE final : public SearchedChange {
 public:
  [[nodiscard]] std::string_view ClassName() const override { return "TnxSqlUPDATE"; }
  NodeMembers Members() override { return {target, assignments, where}; }
  void Print(SqlText& sql) const override {
    sql << "UPDATE " << target << " SET " << assignments << (where ? " WHERE " : "") << where;
  }

  Child<TnxSqlUpdateList> assignments{this};

 private:
  struct Bound {
    const TnxSqlUpdateItem* item;
    const TnxSqlFieldProxy* column;
    Variant value;                               // for the row at hand
    const TnxSqlFieldProxy* prepared = nullptr;  // the column of `prepared_` with the new values
    std::optional<int64_t> copy = {};            // of another column's BLOB, in place of `value`
  };

  void BindValues(TnxSqlContext& context) override;
  void BindPreparedValues(TnxSqlContext& context);
  [[nodiscard]] bool MayReadChangedValues(TnxSqlContext& context);
  void CheckValues(TnxSqlContext& context) override;
  void PrepareRows(TnxSqlContext& context, const RowBatch& batch, RowSet rows) override;
  void EndRun() override;
  void BeginRow() override;
  void ChangeRow(TnxSqlContext& context, RefNr row, int64_t& count) override;
  static void FindValue(TnxSqlContext& context, Bound& one);
  void FindDefaults();

  std::vector<Bound> bound_;
  bool has_defaults_ = false;
  bool values_checked_ = false;

  std::unique_ptr<TnxSqlTableProxy> prepared_;  // a row for each row that changes; may be null
  std::optional<RowWriter> writer_;
  bool reads_prepared_ = false;  // stands on a row of `prepared_`
};

}  // namespace nx
