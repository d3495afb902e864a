#include "engine/storage/disk/file_system.h"

#include <fmt/format.h>

namespace nx {

std::string JoinPath(std::string_view folder, std::string_view name) {
  const bool needs_separator = !folder.empty() && !folder.ends_with('/');
  return fmt::format("{}{}{}", folder, needs_separator ? "/" : "", name);
}

std::string FolderOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1); }

void ReadFileExactAt(File& file, std::string_view name, uint64_t offset, MutableBytes to) {
  if (file.ReadAt(offset, to) != to.size())
    throw EnxBaseFileException(
        ErrorCode::kReadFailure,
        fmt::format("INTERNAL: Could not read exact number of bytes from file [{}, {} bytes]", name,
                    to.size()));
}

}  // namespace nx
