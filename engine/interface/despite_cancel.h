#pragma once

#include "engine/base/error_code.h"
#include "engine/base/function_ref.h"

namespace nx {

class TnxAbstractSession;

// Takes a short step in a session that no cancel should refuse: closing an object, or looking at
// what the call before has made. The cancel refuses the session's next call in place of this one.
//
// The step returns or throws kTimeout only if it was cancelled, and is taken again then.
ErrorCode DespiteCancel(TnxAbstractSession* session, FunctionRef<ErrorCode()> step);

}  // namespace nx
