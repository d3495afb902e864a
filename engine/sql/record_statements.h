#pragma once

namespace nx {

// Lets filters and CHECK constraints of dictionaries be written in SQL.
void InstallRecordStatements();

}  // namespace nx
