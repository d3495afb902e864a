#pragma once

namespace nx {

// Lets the components of the client's end, transports among them, be made by the names of their
// classes. Further calls do nothing.
void RegisterClientClasses();

}  // namespace nx
