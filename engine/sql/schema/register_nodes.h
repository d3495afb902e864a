#pragma once

namespace nx {

// The classes of this folder.
void RegisterSchemaNodes();

}  // namespace nx
