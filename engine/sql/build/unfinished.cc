// Builders whose statements are still being written. Each goes when its own file lands.

#include "engine/sql/build/build.h"
#include "engine/sql/tree/root_node.h"

namespace nx {
namespace {

[[noreturn]] void Raise() { RaiseStatementError("Method not implemented:"); }

}  // namespace

BuiltStatement BuildUpdate(ScriptReader&) { Raise(); }
BuiltStatement BuildDelete(ScriptReader&) { Raise(); }

}  // namespace nx
