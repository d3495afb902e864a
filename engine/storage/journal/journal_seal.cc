#include "engine/storage/journal/journal_seal.h"

#include <xxhash.h>
#ifdef __x86_64__
#include <xxh_x86dispatch.h>  // makes it use the widest vectors that the processor has
#endif

#include <charconv>
#include <memory>
#include <new>

#include "engine/storage/disk/file_system.h"

namespace nx {

using namespace journal_format;

namespace {

constexpr size_t kJournal = kSeal;
constexpr size_t kDurableBefore = kJournal + 8;
constexpr size_t kSize = kDurableBefore + 8;
constexpr size_t kChecksum = kSize + 8;
static_assert(kChecksum + 8 == kRecordSize);

// The first piece begins with the seal's record.
uint64_t Checksum(std::span<const Bytes> pieces) {
  const std::unique_ptr<XXH3_state_t, decltype(&XXH3_freeState)> state(XXH3_createState(),
                                                                       XXH3_freeState);
  if (state == nullptr) throw std::bad_alloc();
  XXH3_64bits_reset(state.get());
  const auto add = [&](Bytes bytes) {
    XXH3_64bits_update(state.get(), bytes.data(), bytes.size());
  };
  add(pieces.front().first(kChecksum));
  add(pieces.front().subspan(kRecordSize));
  for (const Bytes piece : pieces.subspan(1)) add(piece);
  return XXH3_64bits_digest(state.get());
}

}  // namespace

std::optional<JournalSeal> JournalSeal::In(Bytes record) {
  if (Load<uint32_t>(record) != kRecordSignature ||
      (Load<uint16_t>(record, kMarks) & kHasSeal) == 0)
    return std::nullopt;
  return JournalSeal{.number = Load<uint64_t>(record, kJournal),
                     .durable_before = Load<uint64_t>(record, kDurableBefore),
                     .size = Load<uint64_t>(record, kSize),
                     .checksum = Load<uint64_t>(record, kChecksum)};
}

void JournalSeal::WriteTo(MutableBytes record, std::span<const Bytes> pieces, uint64_t number,
                          uint64_t durable_before) {
  uint64_t size = 0;
  for (const Bytes piece : pieces) size += piece.size();
  Store<uint16_t>(record, kMarks, Load<uint16_t>(record, kMarks) | kHasSeal);
  Store<uint64_t>(record, kJournal, number);
  Store<uint64_t>(record, kDurableBefore, durable_before);
  Store<uint64_t>(record, kSize, size);
  Store<uint64_t>(record, kChecksum, Checksum(pieces));
}

bool JournalSeal::Holds(Bytes records) const {
  return records.size() == size && size >= kRecordSize && Checksum({&records, 1}) == checksum;
}

uint64_t JournalSeal::NumberOf(std::string_view path) {
  const std::string_view name = NameOf(path);
  uint64_t number = 0;
  std::from_chars(name.data(), name.data() + name.size(), number);
  return number;
}

}  // namespace nx
