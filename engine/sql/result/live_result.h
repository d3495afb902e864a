#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/sql/table/field_def_list.h"

namespace nx {

class TnxServerBaseCursor;
class TnxSqlTableProxy;

// A column of a live result: the table's column of that name, or one that is calculated.
struct LiveColumn {
  TnxSqlColumnDef definition;   // but for its name, only calculated columns need it
  std::string expression = {};  // SQL over the table's columns; empty for one of these
};

// A cursor that shows the table's rows through the columns and writes through to the table. It has
// the proxy's index and range and, unless the text is empty, an SQL condition as its filter. Key
// fields that aren't among the columns are added, hidden from clients.
//
// The proxy's cursor is handed over. Throws when a text can't be compiled.
std::shared_ptr<TnxServerBaseCursor> CreateLiveMapping(TnxSqlTableProxy& table,
                                                       std::string_view filter,
                                                       std::vector<LiveColumn> columns);

}  // namespace nx
