#pragma once

#include "engine/server/folder/open_folders.h"
#include "engine/server/session/server_engine.h"
#include "engine/storage/disk/file_fault.h"

namespace nx {

// Runs work that opens files, with no name in hand. Where it finds too many of them open, all
// tables that nobody uses are closed, and it runs once more.
template <typename Work>
auto WithDescriptors(const TnxServerEngine& engine, Work work) {
  try {
    return work();
  } catch (const EnxBaseException& failure) {
    if (FaultOf(failure) != FileFault::kNoDescriptors ||
        engine.Folders().CloseInactiveTables() != ErrorCode::kSuccess)
      throw;
  }
  return work();
}

}  // namespace nx
