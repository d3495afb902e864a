#pragma once

namespace nx {

// Makes every engine of this layer that dictionaries name known to the registry of its kind. Called
// when the process starts, before any table is opened; further calls do nothing.
void RegisterStorageClasses();

}  // namespace nx
