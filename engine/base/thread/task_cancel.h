#pragma once

#include <atomic>

namespace nx {

// The flag by which others call the calling thread's task off, beside that of a session that the
// thread may be in; null for none. IsThreadCancelled tells of both.
void SetTaskCancelFlag(const std::atomic<bool>* flag);

}  // namespace nx
