#pragma once

#include <cstdint>
#include <memory>

#include "engine/interface/cursor_types.h"

namespace nx {

class TnxAbstractTaskInfo;
class TnxServerTableCursor;

// For CursorHooks. While the task counts, its thread is in the cursor's session, whose other calls
// are refused. The result is the number of records read.
std::shared_ptr<TnxAbstractTaskInfo> StartRecordCount(TnxServerTableCursor& cursor,
                                                      TnxRecordCountOption option, uint32_t count,
                                                      bool exact);

}  // namespace nx
