#pragma once

#include "engine/storage/table/record_engine.h"

namespace nx {

// Every record in a slot of its own: the usual record engine.
extern const RecordEngineClass kStaticRecordEngine;

}  // namespace nx
