#pragma once

namespace nx {

// The classes of this folder.
void RegisterChangeNodes();

}  // namespace nx
