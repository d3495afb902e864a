#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "engine/base/function_ref.h"
#include "engine/base/text.h"
#include "engine/sql/table/foreign_key_description.h"

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlTableProxy;

// A change of one table that its masters and its triggers must follow.
//
// The disk exchanges one table at a time, so the step that makes, changes, renames or deletes the
// table itself decides. Masters gain references before that step. Whatever leads to a table or an
// index that isn't there, a master's reference or a trigger, goes after it; that ends a change that
// was made, and it undoes one that has failed. Meanwhile an empty table, the mark, tells which
// tables are involved. Whoever finds a mark that nobody has open does that last part, so a power
// cut leaves the old schema or the new one.
//
// Used inside the session of its database.
class LinkedChange {
 public:
  using Tables = std::map<std::string, std::unique_ptr<TnxSqlTableProxy>, LessIgnoringAsciiCase>;

  // Takes over the masters, which are open exclusively. A table without masters and triggers needs
  // no mark, and this does nothing. Throws while another session changes the same table.
  LinkedChange(TnxSqlDatabaseProxy& database, std::string_view table, Tables masters,
               std::string_view new_name = {});
  // Removes what leads nowhere. A failure of that isn't one of the change, which was made or undone
  // before: the mark stays, and a later statement goes on with it.
  ~LinkedChange();
  LinkedChange(const LinkedChange&) = delete;
  LinkedChange& operator=(const LinkedChange&) = delete;

  // Builds each master anew.
  void ChangeMasters(FunctionRef<void(const std::string& name, TnxDataDictionary&)> change);
  // Called when the change is complete and left nothing to remove.
  void Keep();

  // Finishes all changes that a crash or a failure has interrupted, as far as possible.
  static void FinishInterrupted(TnxSqlDatabaseProxy& database) noexcept;
  // Like FinishInterrupted, but only if a change has failed in this process. Called before each
  // statement.
  static void FinishFailed(TnxSqlDatabaseProxy& database) noexcept;

 private:
  LinkedChange(TnxSqlDatabaseProxy& database, std::unique_ptr<TnxSqlTableProxy> mark);
  void InsistOn(FunctionRef<void()> step) const;
  void WriteMark();
  void TidyUp();
  void TidyMaster(const std::string& name, ReferenceTest leads_nowhere);

  TnxSqlDatabaseProxy& database_;
  std::string table_;
  std::string new_name_;  // empty unless the table gets one
  Tables masters_;        // null once they are closed
  std::unique_ptr<TnxSqlTableProxy> mark_;
  // In milliseconds, for tables that are in use. None for a change that was found by chance.
  uint32_t patience_ = 10'000;
};

}  // namespace nx
