#pragma once

#include <optional>
#include <vector>

#include "engine/sql/plan/access/key_bounds.h"
#include "engine/sql/plan/access/row_filter.h"

namespace nx {

// For an OR that is read in the order of one index: the part of the index in which the rows of all
// terms lie. The page behind the last name of the previous page begins at that name:
//
//   SELECT TOP 20 ... WHERE name > ? OR (name = ? AND id > ?) ORDER BY name, id
class CommonRange {
 public:
  // Nothing if some term says too little about the first column of the index. The terms outlive the
  // object.
  static std::optional<CommonRange> Find(TnxSqlContext& context, const TnxSqlTableProxy& table,
                                         const IndexInfo& index, const std::vector<Factors>& terms);

  // Narrows the table's active index, as the arguments' present values allow.
  void Set(TnxSqlContext& context, TnxSqlTableProxy& table);

 private:
  std::vector<std::vector<KeyBounds>> bounds_;  // of each term
};

}  // namespace nx
