#pragma once

#include <memory>

#include "engine/dictionary/filter/filter_engine.h"

namespace nx {

// What a cursor has of filters: nothing, one filter, or a hub of several.
using FilterSlot = std::unique_ptr<TnxBaseFilterEngine>;

void AddFilter(FilterSlot& slot, FilterSlot filter);

}  // namespace nx
