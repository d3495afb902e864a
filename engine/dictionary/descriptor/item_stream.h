#pragma once

#include <fmt/format.h>

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "engine/base/error.h"
#include "engine/base/service/registry.h"
#include "engine/base/stream/value_stream.h"
#include "engine/base/text.h"
#include "engine/dictionary/descriptor/dictionary_item.h"

namespace nx {

// A dictionary is stored as the parts of its items, one inside the other, made of tagged values.
// Each part is drawn above its writer. It begins with the part of its base class and a version that
// its reader checks. Int, Bool, Str, WStr, Ident and Guid are the values of those names; besides:
//
//   raw     bytes without a tag
//   Opt     an item that may be missing: Bool, and if it is true Str class and the item's part
//   list of named items
//           Int count, and for each item Str class, Str name and the item's part

// Peers below these versions know only older forms of some parts.
inline constexpr int32_t kPeerWithItemIds = 20000;
inline constexpr int32_t kPeerWithNullDups = 20400;
inline constexpr int32_t kPeerWithSortVersions = 30900;

inline void RefuseOldPeer(bool refused) {
  if (refused) throw EnxBaseException(ErrorCode::kIncompatibleVersion);
}

// The version that a part begins with, from 1 to the newest that is known.
inline int32_t ReadPartVersion(TnxReader& reader, int32_t newest = 1) {
  const int32_t version = reader.ReadInteger();
  if (version < 1 || version > newest) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  return version;
}

// IDs name the owners of blocks, and new IDs count on from the highest one. An ID close to the
// limit is refused, since the count could then wrap around.
inline int32_t ReadItemID(TnxReader& reader) {
  constexpr int32_t kHighest = INT32_MAX - (1 << 24);
  const int32_t id = reader.ReadInteger();
  if (id < 0 || id > kHighest) throw EnxBaseException(ErrorCode::kIncompatibleStream);
  return id;
}

inline void ReadKnownIdent(TnxReader& reader, std::string_view ident) {
  if (reader.ReadIdent() != ident) throw EnxBaseException(ErrorCode::kIncompatibleStream);
}

// Reads a number of bytes that follow, or of elements that take at least one byte each. Throws for
// more than the stream has left.
inline int32_t ReadCount(TnxReader& reader) {
  const int32_t count = reader.ReadInteger();
  if (count < 0 || count > reader.BytesLeft())
    throw EnxBaseException(ErrorCode::kIncompatibleStream);
  return count;
}

[[noreturn]] inline void RaiseUnknownClass(std::string_view kind, std::string_view name) {
  throw EnxBaseException(ErrorCode::kUnsupportedDescriptor,
                         fmt::format("{} class is not supported: {}", kind, name));
}

// Reads the class of the item that follows, where several are possible.
template <typename Class>
const Class& ReadClass(TnxReader& reader, const ClassRegistry<Class>& classes,
                       std::string_view kind) {
  const std::string name = reader.ReadString();
  if (const Class* found = classes.Find(name)) return *found;
  RaiseUnknownClass(kind, name);
}

// Reads a class name where only one class is possible, which may be stored under several names.
inline void ReadClassName(TnxReader& reader, std::string_view kind,
                          std::initializer_list<std::string_view> known) {
  const std::string name = reader.ReadString();
  for (const std::string_view candidate : known) {
    if (EqualIgnoringAsciiCase(name, candidate)) return;
  }
  RaiseUnknownClass(kind, name);
}

// Writes an item that may be missing, with its class.
inline void WriteOptional(TnxWriter& writer, const TnxDictionaryItem* item,
                          int32_t client_version) {
  writer.WriteBoolean(item != nullptr);
  if (item == nullptr) return;
  writer.WriteString(item->ClassName());
  item->SaveToWriter(writer, client_version);
}

}  // namespace nx
