/*
 * Checks names of engine objects and table paths, and mends names that break the rules. The table
 * checks split a name at its colons and pass the pieces to nxCheckIdentifier. A refusal returns
 * the caller's code and leaves the reason as the thread's message, so the caller should raise its
 * exception before another one uses that message up.
 */
#include "engine/base/identifiers.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cstdint>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

using std::string_view_literals::operator""sv;

// Only ASCII characters can be allowed. The space is among them, since it is refused just at the
// ends of a name.
constexpr auto kIsAllowed = [] {
  std::array<bool, 128> allowed{};
  for (char c = '0'; c <= '9'; ++c) allowed[c] = true;
  for (char c = 'A'; c <= 'Z'; ++c) allowed[c] = allowed[c + ('a' - 'A')] = true;
  for (const char c : " !#$%&()+-.@[]^_{}~"sv) allowed[c] = true;
  return allowed;
}();

bool IsIdentifierCharacter(char16_t c) { return c < kIsAllowed.size() && kIsAllowed[c]; }

ErrorCode Refuse(ErrorCode error, std::string_view reason) {
  // The mark is replaced by the code's standard message when the exception is made, which gives
  // "Invalid table name. Empty string is not allowed."
  return nxSetMessage(error, fmt::format("{} {}", kStandardMessageMark, reason));
}

// For a name that is too long or has a character that isn't allowed.
ErrorCode RefuseCharacters(std::string_view name, ErrorCode error) {
  const std::u16string characters = ToUtf16(name);
  if (characters.size() > kLongestIdentifier)
    return Refuse(error, "Maximum length of 128 characters has been exceeded.");
  const auto wrong = std::ranges::find_if_not(characters, IsIdentifierCharacter);
  // A character beyond 16 bits is a surrogate pair, and both halves are needed to show it: 0xD83D
  // & 0xFC00 is 0xD800, so two units are taken.
  const size_t size = wrong + 1 != characters.end() && (*wrong & 0xFC00) == 0xD800 ? 2 : 1;
  return Refuse(error, fmt::format("\"{}\" is not a valid character.",
                                   ToUtf8({std::to_address(wrong), size})));
}

}  // namespace

ErrorCode nxCheckIdentifier(std::string_view name, ErrorCode error, EmptyNames empty_names,
                            SystemNames system_names) {
  if (name.empty() && empty_names == EmptyNames::kAllow) return ErrorCode::kSuccess;
  // This must come before the next check, as front() and back() need a character.
  if (name.empty()) return Refuse(error, "Empty string is not allowed.");
  if (name.front() == ' ' || name.back() == ' ')
    return Refuse(error, "Leading/trailing spaces are not allowed.");
  const auto is_allowed = [](char c) { return IsIdentifierCharacter(static_cast<uint8_t>(c)); };
  // Bytes suffice here: in UTF-8, characters beyond ASCII consist of bytes from 0x80 up, which
  // aren't allowed. A name of more than 128 bytes but at most 128 UTF-16 units must contain such a
  // character, so RefuseCharacters finds one to name.
  if (name.size() > kLongestIdentifier || !std::ranges::all_of(name, is_allowed))
    return RefuseCharacters(name, error);
  if (name.front() == '$' && system_names == SystemNames::kRefuse)
    return Refuse(error, "Reserved Identifier not allowed.");
  return ErrorCode::kSuccess;
}

ErrorCode CheckTableName(std::string_view name, Existence existence, SystemNames system_names) {
  const size_t colon = std::min(name.find(':'), name.size());
  // Only a wholly empty name can count as a missing table. In ":A" the first part is empty too,
  // but that is an invalid name.
  const ErrorCode result = CheckTableNamePart(
      name.substr(0, colon), name.empty() ? existence : Existence::kOptional, system_names);
  if (result != ErrorCode::kSuccess || colon == name.size()) return result;
  return CheckTableNamePath(name.substr(colon + 1));
}

ErrorCode CheckTableNamePart(std::string_view name, Existence existence, SystemNames system_names) {
  if (existence == Existence::kRequired && name.empty()) return ErrorCode::kTableDoesNotExist;
  // A colon in the last place isn't found here; nxCheckIdentifier then refuses it as a character.
  if (name.substr(0, name.size() - 1).find(':') != name.npos) {
    return nxSetMessage(
        ErrorCode::kInvalidTableName,
        fmt::format("{} Child name separators \":\" are not allowed.", kStandardMessageMark));
  }
  // "<>" keeps its brackets and is refused because of them.
  if (name.size() > 2 && name.starts_with('<') && name.ends_with('>'))
    name = name.substr(1, name.size() - 2);
  return nxCheckIdentifier(name, ErrorCode::kInvalidTableName, EmptyNames::kRefuse, system_names);
}

ErrorCode CheckTableNamePath(std::string_view path) {
  ErrorCode result = ErrorCode::kSuccess;
  while (!path.empty() && result == ErrorCode::kSuccess) {
    const std::string_view step = path.substr(0, path.find(':'));
    // The colon goes with its step. For "B:$C" this removes two characters, then the remaining
    // two. In ":B" the first step is empty and is refused, while a colon at the very end starts no
    // further step.
    path.remove_prefix(std::min(step.size() + 1, path.size()));
    if (step != "." && step != "..")
      result = nxCheckIdentifier(step, ErrorCode::kInvalidTableName, EmptyNames::kRefuse,
                                 SystemNames::kAllow);
  }
  return result;
}

std::string nxMakeValidIdentifier(std::string_view name) {
  // Cutting comes first, so that a space which becomes the last character is replaced as well. An
  // empty name stays empty.
  std::u16string characters = ToUtf16(name).substr(0, kLongestIdentifier);
  const size_t first = std::min(characters.find_first_not_of(u' '), characters.size());
  const size_t last = characters.find_last_not_of(u' ');
  // In "  a:b c " first is 2 and last is 6, which gives "__a_b c_". If there are only spaces,
  // first is the length and all of them are replaced.
  for (size_t i = 0; i < characters.size(); ++i)
    if (i < first || i > last || !IsIdentifierCharacter(characters[i])) characters[i] = u'_';
  return ToUtf8(characters);
}

bool nxIsValidNamePart(std::string_view name) {
  // The sv suffix keeps the zero in the set; as a plain C string the set would end before it.
  return !name.empty() && name.find_first_of("\"*./:<>?\\|\0"sv) == name.npos;
}

}  // namespace nx
