/*
 * Stores named byte streams as chains of blocks in a table file and finds them again through two
 * block numbers in the file's header. One leads to the description, the other to a map from names
 * to first blocks, which is itself kept as a stream. Access by name thus goes from the header to
 * the map and then along the chain. A replaced stream keeps its first block, so the map and the
 * header change only when a stream is added or removed. Nothing here undoes the steps already
 * taken when a call throws; that is left to the caller's transaction.
 */
#include "engine/storage/table/stream_engine.h"

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/storage/file/base_file.h"

namespace nx {
namespace {

constexpr std::string_view kDictionaryName = "DICT";
// Two block numbers of 4 bytes each, at the offsets that Root gives them.
constexpr uint8_t kHeaderSectionSize = 8;

constexpr BlockKind kStreamBlock = {BlockSignature("NXSH"), ErrorCode::kNotAStreamBlock, "stream"};

constexpr size_t kNext = 16;
constexpr size_t kStreamSignature = 20;
constexpr size_t kLength = 24;  // of the whole stream, in its first block only
constexpr size_t kFirst = 28;
// Also what each block loses to its headers: block.size() - kData bytes are left for content.
constexpr size_t kData = 32;

bool IsDictionary(std::string_view name) { return EqualIgnoringAsciiCase(name, kDictionaryName); }

}  // namespace

void TnxSimpleStreamEngine::CheckValidDescriptor(const TnxBaseStreamDescriptor& descriptor) {
  CheckDefaultEngine("stream", descriptor.StreamEngine());
}

std::unique_ptr<TnxSimpleStreamEngine> TnxSimpleStreamEngine::CreateEngine(
    const TnxBaseStreamDescriptor& descriptor, TnxBlockAccess& file,
    TnxBaseTransaction& transaction) {
  return std::make_unique<TnxSimpleStreamEngine>(
      descriptor.ID(), file,
      file.AddHeaderSection(transaction, descriptor.HeaderSection(), kHeaderSectionSize));
}

std::unique_ptr<TnxSimpleStreamEngine> TnxSimpleStreamEngine::OpenEngine(TnxBlockAccess& file) {
  // A file that names another engine is refused before its header section is looked up.
  CheckDefaultEngine("stream", file.File().StreamEngineName());
  return std::make_unique<TnxSimpleStreamEngine>(
      0, file, file.FindHeaderSection(nullptr, "Stream", kHeaderSectionSize));
}

// The description is found from the header alone, other names through the map. When there is no
// such stream, content is left as it was.
ErrorCode TnxSimpleStreamEngine::ReadNamedStream(const TnxBaseTransaction* transaction,
                                                 std::string_view name,
                                                 TnxMemoryStream& content) const {
  TnxBlockNumber stream = 0;
  if (IsDictionary(name)) {
    stream = GetRoot(transaction, kDictionary);
  } else {
    const StreamMap map = ReadStreamMap(transaction);
    const auto found = map.find(name);
    if (found != map.end()) stream = found->second;
  }
  if (stream == 0) return ErrorCode::kObjectNotFound;
  ReadStream(transaction, stream, content);
  return ErrorCode::kSuccess;
}

void TnxSimpleStreamEngine::WriteNamedStream(TnxBaseTransaction& transaction, std::string_view name,
                                             Bytes content) {
  if (IsDictionary(name)) {
    WriteRoot(transaction, kDictionary, BlockSignature("DICT"), content);
    return;
  }
  const AnsiText stored = ToAnsi(name);
  // The map keeps the length of a name in one byte, so 255 is the limit. A name that the
  // conversion to 8-bit text changes would come back as a different one, hence the comparison.
  // Both are checked before anything in the file changes.
  if (stored.Size() > UINT8_MAX || FromAnsi(stored) != name)
    throw EnxServerException(ErrorCode::kInvalidName);
  StreamMap map = ReadStreamMap(&transaction);
  // An existing entry keeps its spelling and its block. A new one starts with 0, which makes
  // WriteStream take a new first block.
  const auto [place, added] = map.emplace(name, 0);
  place->second = WriteStream(transaction, place->second, BlockSignature("USER"), content);
  // For a name that was already there, WriteStream returned the same first block, so the stored
  // map still holds.
  if (added) WriteStreamMap(transaction, map);
}

ErrorCode TnxSimpleStreamEngine::DeleteNamedStream(TnxBaseTransaction& transaction,
                                                   std::string_view name) {
  if (IsDictionary(name))
    return DeleteRoot(transaction, kDictionary) ? ErrorCode::kSuccess : ErrorCode::kObjectNotFound;
  StreamMap map = ReadStreamMap(&transaction);
  const auto found = map.find(name);
  if (found == map.end()) return ErrorCode::kObjectNotFound;
  FreeStreamChain(transaction, found->second, found->second);
  map.erase(found);
  WriteStreamMap(transaction, map);
  return ErrorCode::kSuccess;
}

std::vector<std::string> TnxSimpleStreamEngine::GetNamedStreamList(
    const TnxBaseTransaction* transaction) const {
  std::vector<std::string> names;
  for (const auto& [name, stream] : ReadStreamMap(transaction)) names.push_back(name);
  if (GetRoot(transaction, kDictionary) != 0) names.emplace_back(kDictionaryName);
  return names;
}

size_t TnxSimpleStreamEngine::GetNamedStreamCount(const TnxBaseTransaction* transaction) const {
  return ReadStreamMap(transaction).size();
}

TnxBlockNumber TnxSimpleStreamEngine::GetRoot(const TnxBaseTransaction* transaction,
                                              Root root) const {
  return Load<TnxBlockNumber>(file_.Header(transaction), header_section_ + root);
}

void TnxSimpleStreamEngine::WriteRoot(TnxBaseTransaction& transaction, Root root,
                                      uint32_t signature, Bytes content) {
  const TnxBlockNumber old_stream = GetRoot(&transaction, root);
  const TnxBlockNumber stream = WriteStream(transaction, old_stream, signature, content);
  // The number differs only when there was no stream before, so replacing one leaves the header
  // alone.
  if (stream != old_stream)
    Store<TnxBlockNumber>(file_.DirtyHeader(transaction), header_section_ + root, stream);
}

bool TnxSimpleStreamEngine::DeleteRoot(TnxBaseTransaction& transaction, Root root) {
  const TnxBlockNumber stream = GetRoot(&transaction, root);
  if (stream == 0) return false;
  FreeStreamChain(transaction, stream, stream);
  // Left in place, the number would go on pointing to a freed block.
  Store<TnxBlockNumber>(file_.DirtyHeader(transaction), header_section_ + root, 0);
  return true;
}

// The map holds the number of its entries, then for each one the length of the name in a byte, the
// name as 8-bit text and the first block.
TnxSimpleStreamEngine::StreamMap TnxSimpleStreamEngine::ReadStreamMap(
    const TnxBaseTransaction* transaction) const {
  StreamMap map;
  const TnxBlockNumber stream = GetRoot(transaction, kMap);
  if (stream == 0) return map;
  TnxMemoryStream content;
  ReadStream(transaction, stream, content);
  Bytes rest = content.Memory();
  // Cuts the next count bytes off rest. Counts and name lengths come from the file, so one that
  // runs past the end must throw here.
  const auto take = [&](size_t count) {
    if (count > rest.size())
      throw EnxServerException(
          ErrorCode::kCorruptFile,
          fmt::format("The stream map is damaged [{}, block {}]", file_.FileName(), stream));
    const Bytes taken = rest.first(count);
    rest = rest.subspan(count);
    return taken;
  };
  // A map with only "a" at block 5 takes 4 + 1 + 1 + 4 = 10 bytes. Of two names that differ only
  // in ASCII case, emplace keeps the first.
  for (auto count = Load<uint32_t>(take(4)); count > 0; --count) {
    const Bytes name = take(Load<uint8_t>(take(1)));
    map.emplace(FromAnsi(AnsiText(name)), Load<TnxBlockNumber>(take(4)));
  }
  return map;
}

void TnxSimpleStreamEngine::WriteStreamMap(TnxBaseTransaction& transaction, const StreamMap& map) {
  // An empty map has no stream at all: its root becomes 0, which ReadStreamMap takes for no
  // entries.
  if (map.empty()) {
    DeleteRoot(transaction, kMap);
    return;
  }
  std::vector<std::byte> content(4);
  Store<uint32_t>(content, 0, static_cast<uint32_t>(map.size()));
  for (const auto& [name, stream] : map) {
    const AnsiText stored = ToAnsi(name);
    // Fits in a byte, since WriteNamedStream refuses longer names.
    content.push_back(static_cast<std::byte>(stored.Size()));
    content.insert(content.end(), stored.Content().begin(), stored.Content().end());
    content.resize(content.size() + 4);
    Store<TnxBlockNumber>(content, content.size() - 4, stream);
  }
  WriteRoot(transaction, kMap, BlockSignature("SMAP"), content);
}

// Besides number, owner and signature, this compares the first block that the block names with the
// stream being followed. A link from stream 1 to block 4 of stream 4 is refused that way.
Bytes TnxSimpleStreamEngine::GetStreamBlock(const TnxBaseTransaction* transaction,
                                            TnxBlockNumber stream, TnxBlockNumber number) const {
  const Bytes block = ReadBlock(file_, transaction, number, ID(), kStreamBlock);
  // A first block of 0 names no stream.
  const auto first = Load<TnxBlockNumber>(block, kFirst);
  if (first != stream && first != 0) RaiseInvalidBlock(file_, kStreamBlock, number);
  return block;
}

void TnxSimpleStreamEngine::ReadStream(const TnxBaseTransaction* transaction, TnxBlockNumber stream,
                                       TnxMemoryStream& content) const {
  Bytes block = GetStreamBlock(transaction, stream, stream);
  // Each block holds less than block.size() bytes of data, so the stream needs at least 1 + length
  // / block.size() blocks. Block 0 is the header, so an undamaged file has a block with that
  // number.
  const auto length = Load<uint32_t>(block, kLength);
  // The file must have as many blocks before memory is taken for them.
  CheckBlockNumber(file_, transaction, 1 + length / static_cast<uint32_t>(block.size()));
  content.SetSize(length);
  // Each round takes a full block of data off rest or empties it, so the length limits the number
  // of rounds. A length of 0 still goes through the first block, whose link must be kNoBlock.
  for (MutableBytes rest = content.Memory();;) {
    const Bytes data = block.subspan(kData, std::min(rest.size(), block.size() - kData));
    std::ranges::copy(data, rest.begin());
    rest = rest.subspan(data.size());
    const auto next = Load<TnxBlockNumber>(block, kNext);
    // A chain that doesn't end with the last byte is damaged, and may lead round in a circle.
    if (rest.empty() && next != kNoBlock) RaiseInvalidBlock(file_, kStreamBlock, next);
    if (rest.empty()) break;
    // If the chain ends while bytes are still due, next is kNoBlock, and the check of the block
    // number throws.
    block = GetStreamBlock(transaction, stream, next);
  }
  content.Seek(0, TnxStream::Origin::kStart);
}

TnxBlockNumber TnxSimpleStreamEngine::WriteStream(TnxBaseTransaction& transaction,
                                                  TnxBlockNumber stream, uint32_t signature,
                                                  Bytes content) {
  // The length is stored in 4 bytes. This comes before the old chain is touched.
  if (content.size() > UINT32_MAX) throw EnxServerException(ErrorCode::kBlobTooLarge);
  MutableBytes block;
  if (stream != 0) {
    // Only the blocks after the first are freed, so the number that the map or the header holds
    // stays right. For a stream of one block the link is kNoBlock and nothing is freed.
    FreeStreamChain(transaction, stream,
                    Load<TnxBlockNumber>(GetStreamBlock(&transaction, stream, stream), kNext));
    block = file_.DirtyBlock(transaction, stream, ID());
  } else {
    const auto first = file_.GetNewBlock(transaction, ID(), kStreamBlock.signature);
    stream = first.number;
    block = first.bytes;
  }
  // Runs at least once, so empty content still gets a block. Content one byte larger than the room
  // in a block takes two: the first has the whole length, the second one byte of data and length
  // 0.
  for (auto length = static_cast<uint32_t>(content.size());; length = 0) {
    Store<uint32_t>(block, kStreamSignature, signature);
    Store<uint32_t>(block, kLength, length);
    Store<TnxBlockNumber>(block, kFirst, stream);
    const Bytes data = content.first(std::min(content.size(), block.size() - kData));
    std::ranges::copy(data, block.begin() + kData);
    // A first block that is kept may still hold bytes of the old stream beyond the new data.
    std::ranges::fill(block.subspan(kData + data.size()), std::byte{0});
    content = content.subspan(data.size());
    if (content.empty()) break;
    const auto next = file_.GetNewBlock(transaction, ID(), kStreamBlock.signature);
    Store<TnxBlockNumber>(block, kNext, next.number);
    block = next.bytes;
  }
  // The other blocks got their links when their successors were made. In a first block that is
  // kept, this overwrites a link to a freed block.
  Store<TnxBlockNumber>(block, kNext, kNoBlock);
  return stream;
}

void TnxSimpleStreamEngine::FreeStreamChain(TnxBaseTransaction& transaction, TnxBlockNumber stream,
                                            TnxBlockNumber number) {
  while (number != kNoBlock) {
    // The link must be read before its block is deleted. If a later block proves damaged, this
    // throws with the earlier ones already deleted.
    const auto next = Load<TnxBlockNumber>(GetStreamBlock(&transaction, stream, number), kNext);
    file_.DeleteBlock(transaction, number);
    number = next;
  }
}

}  // namespace nx
