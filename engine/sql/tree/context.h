#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/text.h"
#include "engine/base/value/field_types.h"
#include "engine/base/value/variant.h"
#include "engine/sql/tree/statement_log.h"

namespace nx {

class TnxLocaleDescriptor;
class TnxSqlDatabaseProxy;
class TnxSqlNode;

// A value with its declared type: a parameter of a statement, an argument of a call, a variable.
struct TypedValue {
  Variant value = Variant::Null();
  TnxFieldType type = TnxFieldType::nxtBoolean;
  int32_t size = 0;
  int32_t decimals = 0;
  const TnxLocaleDescriptor* locale = nullptr;  // of a text; outlives the run
};

// A local variable, a cursor, or a parameter of the running routine.
struct SqlVariable : TypedValue {
  TnxSqlNode* definition = nullptr;  // null for a variable that the engine made
};

// The record to which a filter, a CHECK or a calculated column belongs. A name that no table has
// may be a column of it.
class OuterRow {
 public:
  struct Column {
    int32_t index;  // for Value
    TnxFieldType type;
    int32_t size;
    int32_t decimals;
    const TnxLocaleDescriptor* locale;
  };
  [[nodiscard]] virtual std::optional<Column> Find(std::string_view name) = 0;
  [[nodiscard]] virtual Variant Value(int32_t index) const = 0;

 protected:
  ~OuterRow() = default;
};

// What the statements of a text, or of one call of a routine, share while they run.
//
// It stays with its tree from one execution to the next. Its variables keep their numbers, so that
// nodes may store these. Only the thread that runs the tree uses it.
class TnxSqlContext {
 public:
  // Without a database, only expressions can be evaluated that need no tables and no stored
  // routines.
  TnxSqlContext(TnxSqlDatabaseProxy* database, const TnxLocaleDescriptor* locale);
  TnxSqlContext(const TnxSqlContext&) = delete;
  TnxSqlContext& operator=(const TnxSqlContext&) = delete;

  [[nodiscard]] bool HasDatabase() const { return database_ != nullptr; }
  // Throws when there is no database.
  [[nodiscard]] TnxSqlDatabaseProxy& Database() const {
    if (database_ == nullptr) RaiseNoDatabase();
    return *database_;
  }
  // The client's default locale, or the one under which a procedure was made. May be null.
  [[nodiscard]] const TnxLocaleDescriptor* Locale() const { return locale_; }
  [[nodiscard]] StatementLog& Log() const { return *log_; }
  void UseLog(StatementLog& log) { log_ = &log; }

  // A run is one execution of one statement, or one test of a loop's condition. Parameters,
  // variables and the statement time don't change during it. What depends on nothing else may be
  // kept together with the number of the run. Each run has a number of its own, and none has 0.
  [[nodiscard]] uint64_t Run() const { return run_; }
  void BeginRun() {
    ++run_;
    statement_time_.reset();
    kept_for_run_.clear();
  }
  // Keeps memory that only this run needs, and frees it when the run ends.
  void KeepForRun(std::shared_ptr<void> thing) { kept_for_run_.push_back(std::move(thing)); }
  // Must be called when a statement has ended. What is evaluated afterwards belongs to another run.
  void EndRun() { BeginRun(); }
  // The same during a whole run. The clock is read at the first call.
  VariantDate StatementTime();

  // How many calls of stored routines this thread has begun. Tells whether one may have changed
  // variables or the session, which a rollback doesn't undo.
  [[nodiscard]] static uint64_t RoutineCalls();
  static void CountRoutineCall();

  // To be called by work that can take long without reading rows, such as simplifying a huge
  // condition. A step stands for a few nanoseconds. Now and then it checks the deadline, and throws
  // if that has passed or the work was cancelled.
  void CountSteps(size_t steps) {
    if ((steps_ += steps) >= kStepsBetweenChecks) CheckDeadline();
  }

  // Adds a variable and returns its number. If there is one of that name, returns the number of
  // that one and leaves it as it is.
  size_t AddVariable(std::string_view name, const SqlVariable& variable);
  [[nodiscard]] std::optional<size_t> FindVariable(std::string_view name) const;
  [[nodiscard]] SqlVariable& Variable(size_t number) { return variables_[number]; }
  [[nodiscard]] std::span<SqlVariable> Variables() { return variables_; }

  // The variables "$SQL$NO_HASH_JOIN" and "$SQL$NO_MERGE_JOIN", which every context has.
  [[nodiscard]] bool NoHashJoin() const { return IsSet(0); }
  [[nodiscard]] bool NoMergeJoin() const { return IsSet(1); }

  // The values of the text's parameter markers, or none when the client gave no values. Whoever
  // changes the type of a parameter must clear the binding of the tree.
  std::vector<TypedValue> parameters;
  OuterRow* outer_row = nullptr;
  // What is being done to the outer row of a CHECK, for INSERTING, UPDATING and DELETING.
  enum class RowAction : uint8_t { kNone, kInsert, kUpdate, kDelete };
  RowAction row_action = RowAction::kNone;

  // The switches #I and #B of the statement under way.
  bool optimize = true;
  bool copy_blobs = false;

  // true while the types of a call's arguments are determined: NULL may be an operand then
  bool typing = false;

  // About the last statement that ran.
  int64_t last_records_read = 0;
  int64_t last_rows_affected = 0;
  // Of the last FETCH: 0 when it found a row, 1 outside the result, -1 when the cursor is closed.
  int32_t fetch_status = -1;
  // The message of the last error that a TRY caught.
  std::u16string error_message;

  // Where the run continues. Anything but kNext makes blocks end early, until the loop or the
  // routine for which it is meant sets it back to kNext.
  enum class Flow : uint8_t { kNext, kBreak, kContinue, kReturn };
  Flow flow = Flow::kNext;

 private:
  static constexpr size_t kStepsBetweenChecks = 1 << 15;

  [[noreturn]] static void RaiseNoDatabase();
  void CheckDeadline();
  [[nodiscard]] bool IsSet(size_t variable) const;

  TnxSqlDatabaseProxy* database_;
  const TnxLocaleDescriptor* locale_;
  StatementLog no_log_;
  StatementLog* log_ = &no_log_;
  uint64_t run_;
  size_t steps_ = 0;
  std::optional<VariantDate> statement_time_;
  std::vector<std::shared_ptr<void>> kept_for_run_;
  std::vector<SqlVariable> variables_;
  std::map<std::string, size_t, LessIgnoringAsciiCase> variable_numbers_;
};

}  // namespace nx
