#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "engine/base/bytes.h"

namespace nx {

// The sections in which sub-engines keep a few bytes each in a table's header block. The directory
// lies at table_header::kSections: for each section the length of its name, the name and the
// 2-byte offset of the section; a zero byte ends it. Sections are laid out downwards from
// kSectionsEnd, so each one ends where the one before it begins.
//
// Names ignore case. Throw kCorruptHeader where the directory contradicts itself or a section has
// another size than the one given.
std::optional<uint16_t> FindSection(Bytes header, std::string_view name, uint8_t size);
// The name must be new. Throws kOutOfMemory "File header is full".
uint16_t AddSection(MutableBytes header, std::string_view name, uint8_t size);

// Format 1 has sections at fixed places instead.
std::optional<uint16_t> FindFormat1Section(std::string_view name);

}  // namespace nx
