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

}  // namespace nx
