#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/stream/stream.h"
#include "engine/base/text.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

// Byte streams with a name inside a table's main file. The table's description is the one named
// "DICT", in any case; clients may keep others. Each stream is a chain of blocks:
//
//    0  16  block header, "NXSH"
//   16   4  next block, kNoBlock in the last one
//   20   4  "DICT" for the description, "SMAP" for the stream map, "USER" for any other
//   24   4  length of the stream; 0 in all blocks but the first
//   28   4  first block of the stream
//   32      data
//
// All of that is checked while a stream is read or replaced, so a damaged chain throws and never
// leads into another stream or round in circles.
class TnxSimpleStreamEngine final : public TnxBaseSubEngine {
 public:
  static void CheckValidDescriptor(const TnxBaseStreamDescriptor& descriptor);

  static std::unique_ptr<TnxSimpleStreamEngine> CreateEngine(
      const TnxBaseStreamDescriptor& descriptor, TnxBlockAccess& file,
      TnxBaseTransaction& transaction);
  // The engine is opened before its descriptor is known, since that is in one of the streams. Until
  // Initialize is called, nobody checks who owns the blocks.
  static std::unique_ptr<TnxSimpleStreamEngine> OpenEngine(TnxBlockAccess& file);
  // For CreateEngine and OpenEngine.
  TnxSimpleStreamEngine(int32_t id, TnxBlockAccess& file, uint16_t section)
      : TnxBaseSubEngine(id, file.TableVersion()), file_(file), header_section_(section) {}
  void Initialize(const TnxBaseStreamDescriptor& descriptor) { SetID(descriptor.ID()); }

  // Both return kObjectNotFound when no stream has the name.
  ErrorCode ReadNamedStream(const TnxBaseTransaction* transaction, std::string_view name,
                            TnxMemoryStream& content) const;
  ErrorCode DeleteNamedStream(TnxBaseTransaction& transaction, std::string_view name);
  // Replaces what is there. Throws kInvalidName for a name that can't be stored.
  void WriteNamedStream(TnxBaseTransaction& transaction, std::string_view name, Bytes content);

  // The names in order, the description last.
  std::vector<std::string> GetNamedStreamList(const TnxBaseTransaction* transaction) const;
  // Doesn't count the description.
  size_t GetNamedStreamCount(const TnxBaseTransaction* transaction) const;

 private:
  // The first blocks of the streams, by name.
  using StreamMap = std::map<std::string, TnxBlockNumber, LessIgnoringAsciiCase>;

  // The two words of the header section: the first block of the description, and that of the stream
  // map, which is itself a stream. 0: there is none.
  enum Root : uint16_t { kDictionary = 0, kMap = 4 };
  [[nodiscard]] TnxBlockNumber GetRoot(const TnxBaseTransaction* transaction, Root root) const;
  void WriteRoot(TnxBaseTransaction& transaction, Root root, uint32_t signature, Bytes content);
  bool DeleteRoot(TnxBaseTransaction& transaction, Root root);

  StreamMap ReadStreamMap(const TnxBaseTransaction* transaction) const;
  void WriteStreamMap(TnxBaseTransaction& transaction, const StreamMap& map);

  Bytes GetStreamBlock(const TnxBaseTransaction* transaction, TnxBlockNumber stream,
                       TnxBlockNumber number) const;
  void ReadStream(const TnxBaseTransaction* transaction, TnxBlockNumber stream,
                  TnxMemoryStream& content) const;
  // Returns the first block: a new one for stream 0, else that of the stream that is replaced.
  TnxBlockNumber WriteStream(TnxBaseTransaction& transaction, TnxBlockNumber stream,
                             uint32_t signature, Bytes content);
  // From this block of the stream on.
  void FreeStreamChain(TnxBaseTransaction& transaction, TnxBlockNumber stream,
                       TnxBlockNumber number);

  TnxBlockAccess& file_;
  uint16_t header_section_;
};

}  // namespace nx
