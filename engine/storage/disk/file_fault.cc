#include "engine/storage/disk/file_fault.h"

#include <fmt/format.h>

#include <cerrno>
#include <system_error>

namespace nx {

EnxBaseFileException FileError(ErrorCode code, std::string_view failure, std::string_view path,
                               int error) {
  return {code, fmt::format("INTERNAL: {} [{}, error {}, {}]{}", failure, path, error,
                            std::generic_category().message(error),
                            nxMakeCustomInfo("OSError", std::to_string(error)))};
}

FileFault FaultOf(int error) {
  switch (error) {
    case ENOENT:
    case ENOTDIR:
      return FileFault::kAbsent;
    case EACCES:
    case EPERM:
    case EROFS:
      return FileFault::kReadOnly;
    case EBUSY:
    case ETXTBSY:
      return FileFault::kInUse;
    case EMFILE:
    case ENFILE:
      return FileFault::kNoDescriptors;
    default:
      return FileFault::kSystem;
  }
}

}  // namespace nx
