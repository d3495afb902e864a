#pragma once

#include <vector>

#include "engine/base/service/component.h"

namespace nx {

// The settings of several components as one value stream: a version, and then for each component
// its name, a length, and as many bytes of its own. Components without a name are left out.
void SaveComponentSettings(const std::vector<TnxComponent*>& components, TnxWriter& writer);
// What is there for other names is skipped. An older form can't do that: there such a name throws
// kIncompatibleStream, after the settings before it were loaded.
void LoadComponentSettings(const std::vector<TnxComponent*>& components, TnxReader& reader);

}  // namespace nx
