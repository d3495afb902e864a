#pragma once

#include "engine/server/folder/open_folders.h"
#include "engine/server/session/server_engine.h"
#include "engine/storage/disk/file_fault.h"

namespace nx {

// Runs work that opens files. When the process has no file descriptors left, closes all tables that
// nobody uses and runs the work once more. The caller mustn't have locked the name of a table or
// folder.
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
