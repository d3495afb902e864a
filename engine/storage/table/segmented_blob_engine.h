#pragma once

#include "engine/storage/table/blob_engine.h"

namespace nx {

// BLOBs in pieces that share blocks: the usual BLOB engine.
extern const BlobEngineClass kSegmentedBlobEngine;

}  // namespace nx
