#pragma once

#include <string_view>

#include "engine/server/session/database_services.h"

namespace nx {

class TnxDataDictionary;
struct TnxTableMapperDescriptor;

// The long operations on whole tables, for DatabaseServices.
const InxTableTasks& TableTasks();

// Gives a table a new description, in the calling thread, which is in the database's session.
// Nobody else may use the table, nor the caller's own cursors or transaction. When it throws, the
// table is as it was, unless the message says that it has been replaced.
void RestructureTable(TnxServerDatabase& database, std::string_view table,
                      const TnxDataDictionary& dictionary, const TnxTableMapperDescriptor& mapper);

}  // namespace nx
