#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <tuple>

#include "engine/base/function_ref.h"
#include "engine/base/text.h"

namespace nx {

class TnxSqlDatabaseProxy;
class TnxSqlNode;
enum class RoutineKind : uint8_t;

// Finds out whether a tree may change stored tables when it runs. Follows the names of routines and
// views, so nothing needs to be bound:
//
//   CREATE FUNCTION enrol(course INT) RETURNS BOOLEAN MODIFIES SQL DATA BEGIN UPDATE ...; END
//   CREATE VIEW enrolled AS SELECT pupil FROM wishes WHERE enrol(course)
//   SELECT COUNT(*) FROM enrolled
//
// Serves one question to a tree, and is used by the nodes that name a routine, a view or a table.
class RoutineSearch {
 public:
  using Tables = std::set<std::string, LessIgnoringAsciiCase>;

  // The tree runs in this database. With `tables`, only changes of these count.
  explicit RoutineSearch(TnxSqlDatabaseProxy& database, const Tables* tables = nullptr)
      : database_(&database), tables_(tables) {}

  // True if a change of the table counts. The name is empty if it isn't known yet.
  [[nodiscard]] bool IsAbout(std::string_view table) const {
    return !table.starts_with('#') && (tables_ == nullptr || tables_->contains(table));
  }

  // True if the routine or view of that name may change stored tables. False if there is none, or
  // if the search has been there before.
  bool MayChangeTables(
      RoutineKind kind, std::string_view database, std::string_view name,
      FunctionRef<bool(const TnxSqlNode&)> is_meant = [](const TnxSqlNode&) { return true; });

 private:
  TnxSqlDatabaseProxy* database_;
  const Tables* tables_;
  std::set<std::tuple<const TnxSqlDatabaseProxy*, RoutineKind, std::string>> seen_;
};

}  // namespace nx
