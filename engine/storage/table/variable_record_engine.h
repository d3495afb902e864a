#pragma once

#include "engine/storage/table/record_engine.h"

namespace nx {

// Records that take only the space their content needs.
extern const RecordEngineClass kVariableRecordEngine;

}  // namespace nx
