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

// A value and what it is a value of: a parameter of a statement, an argument of a call, a variable.
struct TypedValue {
  Variant value = Variant::Null();
  TnxFieldType type = TnxFieldType::nxtBoolean;
  int32_t size = 0;
  int32_t decimals = 0;
  const TnxLocaleDescriptor* locale = nullptr;  // of a text; outlives the run
};

// A local variable, a cursor, or a parameter of the running routine. Its type is the declared one.
struct SqlVariable : TypedValue {
  TnxSqlNode* definition = nullptr;  // null for the engine's own
};

// The record that a filter, a CHECK or a calculated column is about. Names that no table has are
// looked for here.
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
// Stays with its tree from one execution to the next, and so do the numbers of its variables: a
// node may keep them. Used by the thread that runs the tree.
class TnxSqlContext {
 public:
  // Without a database only what needs no tables and no stored routines can be evaluated.
  TnxSqlContext(TnxSqlDatabaseProxy* database, const TnxLocaleDescriptor* locale);
  TnxSqlContext(const TnxSqlContext&) = delete;
  TnxSqlContext& operator=(const TnxSqlContext&) = delete;

  [[nodiscard]] bool HasDatabase() const { return database_ != nullptr; }
  // Throws when there is none.
  [[nodiscard]] TnxSqlDatabaseProxy& Database() const {
    if (database_ == nullptr) RaiseNoDatabase();
    return *database_;
  }
  // The client's default one, or that under which a procedure was made; may be null.
  [[nodiscard]] const TnxLocaleDescriptor* Locale() const { return locale_; }
  [[nodiscard]] StatementLog& Log() const { return *log_; }
  void UseLog(StatementLog& log) { log_ = &log; }

  // A run is one execution of one statement, or one test of a loop's condition. Parameters,
  // variables and the statement time stand still during it, so whatever follows from them alone may
  // be kept under its number, which no other run has, and is never 0.
  [[nodiscard]] uint64_t Run() const { return run_; }
  void BeginRun() {
    ++run_;
    statement_time_.reset();
    kept_for_run_.clear();
  }
  // For memory that is of use during this run only, and that a resting statement mustn't hold.
  void KeepForRun(std::shared_ptr<void> thing) { kept_for_run_.push_back(std::move(thing)); }
  // Whatever is evaluated afterwards belongs to another one.
  void EndRun() { BeginRun(); }
  // The same all through a run. The clock is read when somebody first asks.
  VariantDate StatementTime();

  // How many calls of stored routines this thread has begun. What a routine does to variables and
  // to the session outlives a rollback.
  [[nodiscard]] static uint64_t RoutineCalls();
  static void CountRoutineCall();

  // For work that no loop over rows bounds, such as that of a huge condition. A step is what takes
  // a few nanoseconds; after many of them it throws if the deadline has passed or the work was
  // called off.
  void CountSteps(size_t steps) {
    if ((steps_ += steps) >= kStepsBetweenChecks) CheckDeadline();
  }

  // A new variable, which is NULL; the one that has the name already, if any, stays as it is.
  size_t AddVariable(std::string_view name, const SqlVariable& variable);
  [[nodiscard]] std::optional<size_t> FindVariable(std::string_view name) const;
  [[nodiscard]] SqlVariable& Variable(size_t number) { return variables_[number]; }
  [[nodiscard]] std::span<SqlVariable> Variables() { return variables_; }

  // The variables "$SQL$NO_HASH_JOIN" and "$SQL$NO_MERGE_JOIN", which every context has.
  [[nodiscard]] bool NoHashJoin() const { return IsSet(0); }
  [[nodiscard]] bool NoMergeJoin() const { return IsSet(1); }

  // One for each marker of the text, or none when the client gave no values. Whoever changes the
  // type of one clears the binding of the tree.
  std::vector<TypedValue> parameters;
  OuterRow* outer_row = nullptr;
  // What happens to the outer row of a CHECK; INSERTING, UPDATING and DELETING tell it.
  enum class RowAction : uint8_t { kNone, kInsert, kUpdate, kDelete };
  RowAction row_action = RowAction::kNone;

  // The switches #I and #B of the statement under way.
  bool optimize = true;
  bool copy_blobs = false;

  bool typing = false;      // the arguments of a call are being typed: NULL may be an operand
  bool resimplify = false;  // set by a Prepare that wants the text simplified once more

  // Of the last statement that ran.
  int64_t last_records_read = 0;
  int64_t last_rows_affected = 0;
  // 0 on a row, 1 outside the result, -1 closed.
  int32_t fetch_status = -1;
  // Of the last error that a TRY caught.
  std::u16string error_message;

  // Where the run goes on. Blocks end early unless it is the next statement; the loop or the
  // routine that is meant takes the mark back.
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
