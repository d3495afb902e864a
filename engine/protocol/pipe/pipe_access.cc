/*
 * Turns a security descriptor into a list of entries and judges clients by it. The constructor
 * cuts the text at the parentheses, ReadEntry splits one entry at its semicolons, and ReadAccount
 * settles whom it is for. Whatever they don't understand makes the constructor throw, so that no
 * part of a descriptor is silently ignored. Allows then walks the entries in the order of the
 * text, which therefore has to be kept.
 */
#include "engine/protocol/pipe/pipe_access.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <charconv>

#include "engine/base/error.h"

namespace nx {
namespace {

constexpr uint8_t kRead = 1;
constexpr uint8_t kWrite = 2;

// 0 for a text that isn't a list of rights.
uint8_t ReadRights(std::string_view text) {
  // Rights are codes of two letters without a separator: "GRGW" gives 1 | 2 = 3. In "GAG" the
  // leftover "G" matches nothing, which voids the whole text.
  uint8_t rights = 0;
  for (; !text.empty(); text.remove_prefix(std::min<size_t>(text.size(), 2))) {
    const std::string_view right = text.substr(0, 2);
    if (right == "GA" || right == "FA") {
      rights |= kRead | kWrite;
    } else if (right == "GR" || right == "FR") {
      rights |= kRead;
    } else if (right == "GW" || right == "FW") {
      rights |= kWrite;
    } else {
      return 0;
    }
  }
  return rights;
}

// Removes the text up to the mark, and the mark, from the front. Returns false if there is no mark.
bool TakeUntil(std::string_view& text, char mark, std::string_view& taken) {
  // Without a mark, both text and taken are left as they were.
  const size_t end = text.find(mark);
  if (end == text.npos) return false;
  taken = text.substr(0, end);
  text.remove_prefix(end + 1);
  return true;
}

bool ReadNumber(std::string_view text, std::string_view start, uint32_t& number) {
  if (!text.starts_with(start)) return false;
  const char* const end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data() + start.size(), end, number);
  // The number has to reach the end of the text and fit 32 bits. For "1x" number is already set to
  // 1 when false is returned, so callers must not use it then.
  return error == std::errc() && stop == end;
}

}  // namespace

PipeAccess::PipeAccess(std::string_view descriptor) {
  if (descriptor.empty()) descriptor = "D:(A;;GA;;;WD)";
  const auto refuse = [] { nxRaiseLastOSError(EINVAL, "TnxNamedPipeTransport"); };
  if (!descriptor.starts_with("D:")) refuse();
  descriptor.remove_prefix(2);
  // With "D:" alone the loop doesn't run, and a list without entries lets nobody in.
  while (!descriptor.empty()) {
    std::string_view text;
    if (descriptor[0] != '(' || !TakeUntil(descriptor, ')', text)) refuse();
    // TakeUntil has removed the closing parenthesis but left the opening one.
    const std::optional<Entry> entry = ReadEntry(text.substr(1));
    if (!entry) refuse();
    entries_.push_back(*entry);
  }
}

// "A;;GA;;;WD". The empty fields are for folders and their like.
auto PipeAccess::ReadEntry(std::string_view text) -> std::optional<Entry> {
  std::array<std::string_view, 5> fields;
  // "A;;GA;;;WD" gives "A", "", "GA", "" and "", and leaves "WD" in text as the account. A further
  // semicolon would stay in the account and make it unknown.
  for (std::string_view& field : fields)
    if (!TakeUntil(text, ';', field)) return std::nullopt;
  const auto& [type, flags, rights, object, inherited] = fields;
  Entry entry{type == "A", ReadRights(rights), Who::kEverybody, 0};
  if ((type != "A" && type != "D") || !flags.empty() || entry.rights == 0 || !object.empty() ||
      !inherited.empty() || !ReadAccount(text, entry))
    return std::nullopt;
  return entry;
}

bool PipeAccess::ReadAccount(std::string_view account, Entry& entry) {
  if (account == "WD" || account == "AU") return true;
  entry.who = Who::kUser;
  // The number is still the 0 that ReadEntry put in, which is root's user id.
  if (account == "SY" || account == "BA") return true;
  if (account == "CO") {
    // Looked up while the descriptor is read, so a later change of the effective user has no
    // effect on the entry.
    entry.number = geteuid();
    return true;
  }
  if (ReadNumber(account, "S-1-22-1-", entry.number)) return true;
  entry.who = Who::kGroup;
  return ReadNumber(account, "S-1-22-2-", entry.number);
}

bool PipeAccess::Concerns(const Entry& entry, const PipeClient& client) {
  switch (entry.who) {
    case Who::kEverybody:
      return true;
    case Who::kUser:
      return entry.number == client.user;
    case Who::kGroup:
      return std::ranges::count(client.groups, entry.number) > 0;
  }
  return false;
}

bool PipeAccess::Allows(const PipeClient& client) const {
  // Holds the rights not yet decided. With "(A;;GR;;;AU)(A;;FW;;;S-1-22-2-50)" a member of group
  // 50 goes from 3 to 2 to 0 and is let in; anybody else stops at 2 and is not.
  uint8_t wanted = kRead | kWrite;
  for (const Entry& entry : entries_) {
    // Rights already granted are no longer in wanted, so a later denial of them is passed over.
    if ((entry.rights & wanted) == 0 || !Concerns(entry, client)) continue;
    // Both rights are needed, so losing one that is still open settles the matter.
    if (!entry.allows) return false;
    wanted &= static_cast<uint8_t>(~entry.rights);
  }
  return wanted == 0;
}

}  // namespace nx
