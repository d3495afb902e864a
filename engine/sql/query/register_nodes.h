#pragma once

namespace nx {

// The classes of this folder.
void RegisterQueryNodes();

}  // namespace nx
