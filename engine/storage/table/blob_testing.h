#pragma once

#include "engine/storage/table/blob_engine.h"

namespace nx {

// For tables whose BLOBs link to no other table.
class NoLinks final : public TnxBaseBlobLinkHandler {
 public:
  ErrorCode BlobLinkGetLength(std::string_view, RefNr, uint32_t&) override {
    return ErrorCode::kTableDoesNotExist;
  }
  ErrorCode BlobLinkRead(std::string_view, RefNr, uint32_t, uint32_t, TnxStream&) override {
    return ErrorCode::kTableDoesNotExist;
  }
};

}  // namespace nx
