#pragma once

#include "engine/storage/table/blob_engine.h"

namespace nx {

// BLOBs in whole blocks.
extern const BlobEngineClass kSimpleBlobEngine;

}  // namespace nx
