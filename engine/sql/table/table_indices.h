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

// What planners and statements ask about the indices of a table proxy. The answers include its
// temporary indices, behind those of the table. Names are compared without regard to case.

inline constexpr std::string_view kSequentialAccessIndex = "Sequential Access Index";

struct TnxSqlIndexSegmentInfo {
  int32_t field = 0;
  bool ascending = true;
  bool text_key = false;
  bool ignore_case = false;
  TnxNullBehaviour null_behaviour = TnxNullBehaviour::nbTop;
  const TnxLocaleDescriptor* locale = nullptr;  // the one in effect, if any
  // Whether the key holds the whole value unchanged. It is then ordered by `locale` or, without
  // one, by the codes of the characters.
  bool whole = true;

  // Whether it orders text by a locale and still tells letter case apart.
  [[nodiscard]] bool IsCaseSensitiveLocaleText() const;
};

// Valid until the proxy's indices or its cursor change.
struct IndexInfo {
  std::string_view name;
  std::string_view constraint_name;
  TnxIndexDups dups = TnxIndexDups::idAll;
  bool has_filter = false;  // or mustn't be used, see TnxSqlTableProxy::Indices
  std::vector<TnxSqlIndexSegmentInfo> segments;    // none unless the key is made of fields
  const TnxIndexDescriptor* descriptor = nullptr;  // null for a temporary index

  static IndexInfo Of(const TnxIndexDescriptor& descriptor);
  // Whether it is a full-text index. A range on it takes one text at each end.
  [[nodiscard]] bool HoldsTokens() const;
};

// Null when there is none.
const IndexInfo* GetIndexInfo(const TnxSqlTableProxy& table, std::string_view name);
inline bool IndexNameExists(const TnxSqlTableProxy& table, std::string_view name) {
  return GetIndexInfo(table, name) != nullptr;
}
// Appends the first number from 0 on that gives a name which no index has.
std::string MakeUniqueIndexName(const TnxSqlTableProxy& table, std::string_view base);
// Empty for a table without indices.
std::string GetDefaultIndexName(const TnxSqlTableProxy& table);
bool HasPrimaryKey(const TnxSqlTableProxy& table);
// The index of a constraint. If there is no such constraint, returns an empty name or throws, as
// `missing_allowed` says.
std::string GetConstraintIndexName(const TnxSqlTableProxy& table, std::string_view constraint,
                                   bool missing_allowed);
// Returns "Index: ... - Constraint: ..." for the first index that begins with the column, or an
// empty text. Throws for an unknown column.
std::string FindIndexStartingWithColumn(const TnxSqlTableProxy& table, std::string_view column);

// What an index must be like to serve a search.
struct IndexWanted {
  bool ignore_case = false;
  // The search is for rows where the column is null, which the index must contain.
  bool nulls = false;
  // The index mustn't begin with case-sensitive text in a locale's order.
  bool no_locale_text = false;
};
// The indices without a filter that begin with the column, the temporary ones first.
std::vector<const IndexInfo*> GetIndexNamesForColumn(const TnxSqlFieldProxy& column,
                                                     IndexWanted wanted);
// The table's first index that has all rows and begins with the fields, in this order and with
// letter case told apart. Null if there is none.
const IndexInfo* FindIndexForFields(const TnxSqlTableProxy& table, std::span<const int32_t> fields);
// Whether a unique index without a filter has only fields that are among these. If so, no two rows
// agree in all of them.
bool HasIndexWithinFields(const TnxSqlTableProxy& table, std::span<const int32_t> fields,
                          bool also_unique_but_for_nulls);

// Returns false for more than three columns, and where an index of the table does about as well.
bool IsWorthTemporaryIndex(const TnxSqlTableProxy& table, std::span<const int32_t> fields);
// Copies the columns and the rows' reference numbers into an indexed result. The proxy then uses it
// like an index of its table, but it doesn't see later changes. Returns false when the key is too
// long.
bool AddTemporaryIndex(TnxSqlTableProxy& table, std::string_view name,
                       std::span<const int32_t> fields);

}  // namespace nx
