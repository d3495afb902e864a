#pragma once

namespace nx {

// The classes of this folder.
void RegisterRoutineNodes();

}  // namespace nx
