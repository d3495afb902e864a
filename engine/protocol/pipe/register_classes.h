#pragma once

namespace nx {

// Lets transports be made by the names of their classes. Further calls do nothing.
void RegisterTransportClasses();

}  // namespace nx
