#pragma once

namespace nx {

// The classes of this folder.
void RegisterConditionNodes();

}  // namespace nx
