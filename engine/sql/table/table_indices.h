#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/dictionary/descriptor/index_descriptor.h"

namespace nx {

class TnxSqlFieldProxy;
class TnxSqlTableProxy;

// What planners and statements ask about the indices of a table proxy. Its temporary indices count
// too, behind those of the table. Names are compared without regard to case.

inline constexpr std::string_view kSequentialAccessIndex = "Sequential Access Index";

struct TnxSqlIndexSegmentInfo {
  int32_t field = 0;
  bool ascending = true;
  bool text_key = false;
  bool ignore_case = false;
  TnxNullBehaviour null_behaviour = TnxNullBehaviour::nbTop;
  const TnxLocaleDescriptor* locale = nullptr;  // the one in effect, if any
  // The key holds all of the field, unchanged, and orders it by that locale or else by codes.
  bool whole = true;

  // Its order is not that of the characters' codes, and yet case counts.
  [[nodiscard]] bool IsCaseSensitiveLocaleText() const;
};

// Valid until the proxy's indices or its cursor change.
struct IndexInfo {
  std::string_view name;
  std::string_view constraint_name;
  TnxIndexDups dups = TnxIndexDups::idAll;
  bool has_filter = false;
  std::vector<TnxSqlIndexSegmentInfo> segments;  // none unless the key is made of fields
  const TnxIndexDescriptor* descriptor = nullptr;

  static IndexInfo Of(const TnxIndexDescriptor& descriptor);
  // It is a full-text index: a range on it takes one text at each end.
  [[nodiscard]] bool HoldsTokens() const;
};

// Null when there is none.
const IndexInfo* GetIndexInfo(const TnxSqlTableProxy& table, std::string_view name);
inline bool IndexNameExists(const TnxSqlTableProxy& table, std::string_view name) {
  return GetIndexInfo(table, name) != nullptr;
}
// The base with the first number from 0 on that makes a name which no index has.
std::string MakeUniqueIndexName(const TnxSqlTableProxy& table, std::string_view base);
// Empty for a table without indices.
std::string GetDefaultIndexName(const TnxSqlTableProxy& table);
bool HasPrimaryKey(const TnxSqlTableProxy& table);
// The index that stands for a constraint. Without one: empty if that is allowed, else it throws.
std::string GetConstraintIndexName(const TnxSqlTableProxy& table, std::string_view constraint,
                                   bool missing_allowed);
// "Index: ... - Constraint: ..." for the first one; empty when there is none. Throws for an unknown
// column.
std::string FindIndexStartingWithColumn(const TnxSqlTableProxy& table, std::string_view column);

// What an index must be like to serve a search.
struct IndexWanted {
  bool ignore_case = false;
  bool nulls = false;           // it holds the rows with nulls; else those with values
  bool no_locale_text = false;  // it doesn't begin with case-sensitive text in a locale's order
};
// The unfiltered indices that begin with the column, the temporary ones first.
std::vector<const IndexInfo*> GetIndexNamesForColumn(const TnxSqlFieldProxy& column,
                                                     IndexWanted wanted);
// The table's first index that has all rows and begins with the fields in their order, minding
// their case; or null.
const IndexInfo* FindIndexForFields(const TnxSqlTableProxy& table, std::span<const int32_t> fields);
// An unfiltered unique index has no other fields than these, so that rows differ in them.
bool HasIndexWithinFields(const TnxSqlTableProxy& table, std::span<const int32_t> fields,
                          bool also_unique_but_for_nulls);

// False for more than three columns, and where an index of the table does about as well.
bool IsWorthTemporaryIndex(const TnxSqlTableProxy& table, std::span<const int32_t> fields);
// Copies the columns with the rows' reference numbers into an indexed result, which then serves
// the proxy like an index of its table, as the table was at that moment. False when the key is
// too long.
bool AddTemporaryIndex(TnxSqlTableProxy& table, std::string_view name,
                       std::span<const int32_t> fields);

}  // namespace nx
