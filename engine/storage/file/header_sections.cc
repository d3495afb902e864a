#include "engine/storage/file/header_sections.h"

#include <algorithm>

#include "engine/base/text.h"
#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

// Steps through the directory.
class Directory {
 public:
  explicit Directory(Bytes header)
      : header_(header), lowest_(Load<uint16_t>(header, table_header::kSectionsEnd)) {
    if (lowest_ < position_ || lowest_ > header.size()) Corrupt();
  }

  bool Next() {
    if (position_ == lowest_) return false;  // full to the last byte
    const size_t length = Load<uint8_t>(header_, position_);
    if (length == 0) return false;
    if (!Fits(position_, 1 + length + 2, lowest_)) Corrupt();
    name_ = {reinterpret_cast<const char*>(header_.data()) + position_ + 1, length};
    position_ += 1 + length + 2;
    const auto offset = Load<uint16_t>(header_, position_ - 2);
    if (offset < position_ || offset >= lowest_) Corrupt();
    size_ = lowest_ - offset;
    lowest_ = offset;
    return true;
  }

  [[nodiscard]] std::string_view Name() const { return name_; }
  [[nodiscard]] uint16_t Offset() const { return lowest_; }
  [[nodiscard]] size_t Size() const { return size_; }
  // Where the next entry goes.
  [[nodiscard]] size_t Position() const { return position_; }

  [[noreturn]] static void Corrupt() { throw EnxServerException(ErrorCode::kCorruptHeader); }

 private:
  Bytes header_;
  size_t position_ = table_header::kSections;
  uint16_t lowest_;
  std::string_view name_;
  size_t size_ = 0;
};

}  // namespace

std::optional<uint16_t> FindSection(Bytes header, std::string_view name, uint8_t size) {
  Directory directory(header);
  while (directory.Next()) {
    if (!EqualIgnoringAsciiCase(directory.Name(), name)) continue;
    if (directory.Size() != size) Directory::Corrupt();
    return directory.Offset();
  }
  return std::nullopt;
}

uint16_t AddSection(MutableBytes header, std::string_view name, uint8_t size) {
  Directory directory(header);
  while (directory.Next()) {
  }
  const size_t position = directory.Position();
  if (directory.Offset() - position < size + name.size() + 3)
    throw EnxServerException(ErrorCode::kOutOfMemory, "File header is full");
  const auto offset = static_cast<uint16_t>(directory.Offset() - size);
  Store<uint8_t>(header, position, static_cast<uint8_t>(name.size()));
  std::ranges::copy(std::as_bytes(std::span(name)), header.begin() + position + 1);
  Store<uint16_t>(header, position + 1 + name.size(), offset);
  // What lies between the directory and the sections is zero, so its end is marked already.
  return offset;
}

std::optional<uint16_t> FindFormat1Section(std::string_view name) {
  constexpr std::string_view kNames[] = {"Encryption", "Stream", "AutoInc",
                                         "Record",     "Blob",   "Indices"};
  for (size_t i = 0; i < std::size(kNames); ++i)
    if (EqualIgnoringAsciiCase(kNames[i], name)) return static_cast<uint16_t>(256 * (i + 1));
  return std::nullopt;
}

}  // namespace nx
