#pragma once

#include "engine/base/error_code.h"
#include "engine/storage/disk/block_types.h"

namespace nx {

class TnxAbstractSession;
class TnxServerRootTable;

// The error of somebody who can't have a table because it is in use. Tells who has it: another
// session before the one that asks, which may be unknown. Called without locks.
EnxServerException TableInUse(ErrorCode code, TnxServerRootTable& table,
                              const TnxAbstractSession* asking = nullptr);

// For a session that has opened the table exclusively and is about to change its structure. Throws
// kTableOpen if another session has the table in its transaction: the change would wait for the end
// of that transaction, and nobody could open the table meanwhile.
void CheckNoOtherTransaction(TnxServerRootTable& table, const TnxAbstractSession* session);

// For somebody who is about to put another file in place of the table's. Throws kTableOpen while a
// snapshot needs the table as it is or was.
void CheckNoSnapshot(TnxServerRootTable& table);

}  // namespace nx
