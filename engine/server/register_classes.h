#pragma once

namespace nx {

// Makes every class of this layer, and of those below it, known to whoever makes it. Called when
// the process starts, before any engine; further calls do nothing.
void RegisterServerClasses();

}  // namespace nx
