#pragma once

#include "engine/storage/table/record_engine.h"

namespace nx {

// The number that recovery gives to a record that isn't whole. Fields that can't be read are null.
inline constexpr RefNr kCutShort = 1;

// Records that take only the space their content needs.
extern const RecordEngineClass kVariableRecordEngine;

}  // namespace nx
