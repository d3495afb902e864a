#pragma once

#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>

#include "engine/base/text.h"
#include "engine/server/session/server_trans_context.h"
#include "engine/sql/routine/statement_block.h"
#include "engine/sql/routine/variables.h"
#include "engine/sql/table/explicit_transaction.h"
#include "engine/sql/table/routine_dictionary.h"

namespace nx {

// What the definitions of functions, procedures and triggers share. Each of them is the statement
// that stores the routine and, when it is loaded again, the routine itself.
//
// A caller has a copy of its own, so that none is entered again while it runs. The copy keeps its
// variables and its binding from one call to the next, and with that its copies of those it calls,
// up to a limit for all that lie below one outermost call.
class Routine {
 public:
  using DataAccess = TnxSqlRootNode::DataAccess;
  enum class NullCall { kNotGiven, kReturnsNull, kCalled, kLast = kCalled };

  virtual ~Routine();

  // Throws for a name that an earlier parameter has.
  void CheckParameterNames() const;

  DatabaseName database;
  WrittenText name;
  WrittenText description;
  WrittenText source;  // the whole statement
  Children<TnxSqlParmDef> parameters;
  OptionalChild<TnxSqlStatementBlock> body;
  NullCall null_call = NullCall::kNotGiven;
  DataAccess data_access = DataAccess::kContainsSql;
  bool clr = false;  // LANGUAGE CLR
  bool deterministic = false;

 protected:
  explicit Routine(TnxSqlNode* node) : parameters(node), body(node), node_(*node) {}

  // Lives during one call of the routine. At its beginning, the parameters get the arguments'
  // values and the other variables their defaults. At its end, a database that was chosen by USE is
  // forgotten.
  class Call {
   public:
    Call(Routine& routine, TnxSqlDatabaseProxy& database, const TnxLocaleDescriptor* locale,
         std::span<const TypedValue> arguments);
    ~Call();
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    [[nodiscard]] TnxSqlContext& Context() const { return context_; }
    // The variables of the parameters come behind the engine's own.
    [[nodiscard]] const Variant& Parameter(size_t number) const;

   private:
    Routine& routine_;
    const WorkInView work_;
    const ExplicitTransaction::Lending lending_;
    TnxSqlContext& context_;
    const VariableScope variables_;
    std::string database_name_;
  };

  // True if a call may change any table, also a "#" table.
  [[nodiscard]] bool MayChangeTables(TnxSqlDatabaseProxy& target);
  // For looking at the routine's statements without a call.
  TnxSqlContext& ContextFor(TnxSqlDatabaseProxy& target, const TnxLocaleDescriptor* locale);
  // Throws unless the routine has declared what its statements do.
  void CheckDataAccess() const;
  // Throws when a function or a procedure has the name.
  void CheckNameIsFree(TnxSqlDatabaseProxy& target) const;
  void Store(TnxSqlDatabaseProxy& target, RoutineKind kind, std::string_view table = {}) const;
  // Stores the version of the engine that wrote the routine. No reader uses it.
  static void StreamEngineVersion(RoutineStream& stream);

 private:
  // What the routine reads may decide about a call that changes tables. So these are also the
  // changes of all routines and views that it names, whatever they have declared.
  struct StoredChanges {
    bool possible = false;   // what dynamic SQL does isn't known yet
    bool temporary = false;  // "#" tables change
    std::set<std::string, LessIgnoringAsciiCase> tables;
  };
  using SeenNames = std::set<std::pair<RoutineKind, std::string>>;
  static void FindChanges(TnxSqlDatabaseProxy& database, TnxSqlNode& tree, StoredChanges& changes,
                          SeenNames& seen);
  // True if a query that calls the routine needs a transaction for it.
  [[nodiscard]] bool MayChangeStoredTables(TnxSqlDatabaseProxy& target);
  // In such a transaction, the first call takes the tables that will change before it reads any.
  // Otherwise two queries would each keep the other one from writing.
  void TakeChangedTables(TnxSqlDatabaseProxy& target);
  // Adds variables that the routine neither declares nor has as parameters, such as the result of a
  // function.
  virtual void AddOwnVariables(TnxSqlContext& /*context*/) {}

  TnxSqlNode& node_;
  std::optional<StoredChanges> changes_;       // once somebody has asked
  TnxServerTransaction::LinkEpoch has_taken_;  // when it took their tables
  std::unique_ptr<TnxSqlContext> context_;
  size_t first_parameter_ = 0;
  uint64_t copies_below_ = 0;  // that have been started while this one was the outermost
  bool keeps_binding_ = true;
};

}  // namespace nx
