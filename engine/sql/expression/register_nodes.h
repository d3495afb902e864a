#pragma once

namespace nx {

// The classes of this folder.
void RegisterExpressionNodes();

}  // namespace nx
