#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/interface/statement_reply.h"
#include "engine/sql/routine/procedure.h"
#include "engine/sql/routine/script.h"
#include "engine/sql/table/statement_tables.h"

namespace nx {

// A text or a stored procedure that is ready to run, with its open tables and its plan. It decides
// by the values of each run whether what it keeps still serves, or has to be bound anew.
//
// Belongs to the statement that has prepared it, and to those that have found it in KnownTexts. The
// values are theirs. Used inside the session.
class PreparedText {
 public:
  PreparedText(TnxSqlDatabaseProxy& database, std::unique_ptr<TnxSqlBlock> text);
  PreparedText(TnxSqlDatabaseProxy& database, std::string_view procedure);

  // Runs the text for `runner`, whose options hold. Needs a value for each parameter, and leaves
  // there what the parameters of a procedure give back. Refused while the text runs.
  //
  // An exception other than a Refusal also ends the explicit transaction and drops the "#" tables.
  // While another statement runs, both are left to that one.
  void Run(TnxExtendableServerObject& runner, std::vector<TypedValue>& values,
           StatementResult& result);
  [[nodiscard]] bool Runs() const { return runs_; }

  [[nodiscard]] TnxSqlDatabaseProxy& Database() const { return context_.Database(); }
  [[nodiscard]] bool IsProcedure() const { return text_ == nullptr; }
  [[nodiscard]] size_t ParameterCount() const { return parameter_count_; }
  [[nodiscard]] std::string ParameterName(size_t number) const;
  // Of the last run.
  [[nodiscard]] StatementLog& Log() const { return context_.Log(); }

  ResultDictionary last_dictionary;

 private:
  void RunText(TnxExtendableServerObject& runner, std::vector<TypedValue>& values,
               StatementResult& result);
  void RunProcedure(std::vector<TypedValue>& values, StatementResult& result);
  // Gives each value the type and size with which it is bound. Returns false if one needs others
  // than the last time.
  [[nodiscard]] bool Fit(std::vector<TypedValue>& values) const;
  void NoteBoundTypes();

  StatementTables tables_;  // ends last, since it knows the tables of the tree
  TnxSqlContext context_;
  const std::unique_ptr<TnxSqlBlock> text_;  // null for a procedure
  const std::string procedure_name_;
  std::unique_ptr<TnxSqlCREATEPROC> procedure_;  // loaded again after a routine has changed
  size_t parameter_count_ = 0;
  // What the text is bound for: a value of each parameter in the last run that succeeded.
  struct Bound {
    TnxFieldType type;
    int32_t size;
    bool null_fits = true;  // whatever its type is
  };
  std::vector<Bound> bound_;
  bool runs_ = false;
};

}  // namespace nx
