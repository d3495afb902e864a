/*
 * Checks that a block read from a file is the one asked for and belongs to whom it should. The
 * number is in the block's header; the owner ID, in formats that have one, follows the usable
 * bytes. GetID answers without throwing, VerifyID compares with an expected owner, and
 * ValidateBlock judges a block with no expectation but its number.
 */
#include "engine/storage/file/block_format.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/storage/file/table_header.h"

namespace nx {
namespace {

// Never returns, so code after a failed check can rely on what was checked.
template <typename... Arguments>
[[noreturn]] void Corrupt(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
  throw EnxServerException(ErrorCode::kCorruptFile,
                           fmt::format(text, std::forward<Arguments>(arguments)...));
}

// The signature as printable text, even if the bytes aren't.
std::string SignatureOf(const std::byte* block) {
  std::string signature(reinterpret_cast<const char*>(block), 4);
  // Bytes from 128 up are replaced whether char is signed or not: they are either below the space
  // or above '~'.
  std::ranges::replace_if(
      signature, [](char c) { return c < ' ' || c > '~'; }, '?');
  return signature;
}

}  // namespace

int32_t BlockFormat::GetID(const std::byte* block, TnxBlockNumber number) const {
  // A block with another number has no owner that could be relied on, so kNobody is returned
  // before the ID is read.
  if (Load<uint32_t>(block + block_header::kNumber) != number) return kNobody;
  return owners && number != 0 ? Load<int32_t>(block + usable) : 0;
}

void BlockFormat::SetID(std::byte* block, int32_t id) const {
  // With 4096-byte blocks and 4 bytes reserved for encryption, usable is 4088 and the ID takes
  // bytes 4088 to 4091.
  if (owners) Store<int32_t>(block + usable, id);
}

void BlockFormat::VerifyID(const std::byte* block, TnxBlockNumber number, int32_t id) const {
  const auto stored = Load<uint32_t>(block + block_header::kNumber);
  // A stored 0 passes if no owner is expected: block 9 with number 0 is accepted for id 0, but
  // throws for id 7.
  if (stored != number && (stored != 0 || id != 0))
    Corrupt("Block {} is identified as block {} in the block header in file \"{}\"", number, stored,
            file_name);
  if (!owners || id == 0) return;
  const auto owner = Load<int32_t>(block + usable);
  if (owner != id)
    Corrupt("Expected BlockOwnerID {} but found {} in file \"{}\" for block {}", id, owner,
            file_name, stored);
}

void BlockFormat::ValidateBlock(const std::byte* block, TnxBlockNumber number) const {
  const auto stored = Load<uint32_t>(block + block_header::kNumber);
  if (stored != number)
    Corrupt("Block {} is identified as block {} in the block header in file \"{}\"", number, stored,
            file_name);
  if (!owners) return;
  const auto signature = Load<uint32_t>(block + block_header::kSignature);
  // Block 0 has no owner ID, so its signature is checked instead.
  if (number == 0) {
    if (signature != table_header::kFormat2) Corrupt("Block 0 has not the correct signature");
    return;
  }
  const auto owner = Load<int32_t>(block + usable);
  // The two special owners are handled before the range check, so they needn't lie within it. Each
  // must come with its own signature.
  if (owner == kChildHeadersOwner) {
    if (signature != BlockSignature("CHOF"))
      Corrupt(
          "Block {} in file \"{}\" has the BlockOwnerID of a child header overflow block but has a "
          "signature of \"{}\"",
          number, file_name, SignatureOf(block));
  } else if (owner == kFreeMapOwner) {
    if (signature != BlockSignature("FBMH"))
      Corrupt(
          "Block {} in file \"{}\" has the BlockOwnerID of the free block map but has a signature "
          "of \"{}\"",
          number, file_name, SignatureOf(block));
  } else if (owner < 0 || owner > max_id) {
    // With a max_id of 12, owners 0 to 12 pass and 13 throws.
    Corrupt(
        "Expected BlockOwnerID smaller or equal to {} but found {} in file \"{}\" for block {}. "
        "The "
        "header signature is \"{}\"",
        max_id, owner, file_name, number, SignatureOf(block));
  }
}

}  // namespace nx
