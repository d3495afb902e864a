#pragma once

namespace nx {

// Lets this process call objects of others, and serve its own. Called before any transport starts;
// further calls do nothing.
void RegisterRemoting();

}  // namespace nx
