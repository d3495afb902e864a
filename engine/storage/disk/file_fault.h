#pragma once

#include <string_view>

#include "engine/storage/disk/file_system.h"

namespace nx {

// What the reason for a failed call, an errno, says about the file.
enum class FileFault {
  kAbsent,         // there is no such file
  kReadOnly,       // it can't be written, or its folder
  kInUse,          // somebody keeps it to himself
  kNoDescriptors,  // too many files are open
  kSystem,         // nothing: the next try may go well
};
FileFault FaultOf(int error);
inline FileFault FaultOf(const EnxBaseException& failure) {
  return FaultOf(static_cast<int>(failure.OSError()));
}

// The message names the file and the system's reason.
EnxBaseFileException FileError(ErrorCode code, std::string_view failure, std::string_view path,
                               int error);

}  // namespace nx
