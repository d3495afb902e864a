#pragma once

namespace nx {

// Makes every class of this layer known to the registry of its family. Called when the process
// starts, before any dictionary is read; further calls do nothing.
void RegisterDictionaryClasses();

}  // namespace nx
