#pragma once

namespace nx {

// Makes the classes of SQL known by their names, with those of the layers below. Called before any
// SQL is parsed or loaded; further calls do nothing.
void RegisterSqlClasses();

}  // namespace nx
