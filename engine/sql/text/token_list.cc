#include "engine/sql/text/token_list.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "engine/base/error.h"
#include "engine/base/text.h"

namespace nx {
namespace {

constexpr size_t kLongestText = 0x7FFFFFFF;
constexpr size_t kLongestToken = 0x3FFFFF;  // in UTF-16 units

// The text up to the start or the end of a token.
std::string_view Before(TTokenRecord token) {
  const std::string_view text = token.list->Text();
  return text.substr(0, static_cast<size_t>(TokenText(token).data() - text.data()));
}
std::string_view UpToEndOf(TTokenRecord token) {
  return token.list->Text().substr(0, Before(token).size() + TokenText(token).size());
}

int Line(std::string_view text) {
  return 1 + static_cast<int>(std::count(text.begin(), text.end(), '\n'));
}

int LengthOfLastLine(std::string_view text) {
  return static_cast<int>(Utf16Length(text.substr(text.rfind('\n') + 1)));
}

template <typename Integer>
Integer Value(TTokenRecord token) {
  const std::string_view digits = TokenText(token);
  Integer value = 0;
  const auto result = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (result.ec != std::errc()) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  return value;
}

}  // namespace

TTokenList::TTokenList(std::string_view text) : text_(text) {
  entries_.reserve(text.size() / 3 + 1);  // seldom too few
}

bool TTokenList::AddToken(TokenCode code, size_t start, size_t end) {
  const size_t length = end - start;
  if (end > kLongestText) return false;
  if (length > kLongestToken && Utf16Length(text_.substr(start, length)) > kLongestToken)
    return false;
  entries_.push_back({start | length << 31 | static_cast<uint64_t>(code) << 55});
  return true;
}

std::string_view TTokenList::GetTokenRangeText(size_t first, size_t last) const {
  const size_t start = entries_[first].Start();
  return text_.substr(start, entries_[last].Start() + entries_[last].Length() - start);
}

std::string_view TokenText(TTokenRecord token) {
  return token.list == nullptr ? std::string_view() : token.list->GetTokenText(token.index);
}

std::string_view TokenUnquotedText(TTokenRecord token) {
  const std::string_view text = TokenText(token);
  const bool quoted = text.size() >= 2 && text.front() == text.back() &&
                      (text.front() == '\'' || text.front() == '"');
  return quoted ? text.substr(1, text.size() - 2) : text;
}

int32_t TokenInteger(TTokenRecord token) { return Value<int32_t>(token); }

int64_t TokenInt64(TTokenRecord token, bool negative) {
  if (!negative) return Value<int64_t>(token);
  const auto amount = Value<uint64_t>(token);
  if (amount > uint64_t{1} << 63) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  return static_cast<int64_t>(0 - amount);
}

bool TokensEqual(TTokenRecord a, TTokenRecord b) {
  return a.list != nullptr && b.list != nullptr && TokenText(a) == TokenText(b);
}

int TokenStartLine(TTokenRecord token) { return Line(Before(token)); }
int TokenStartPos(TTokenRecord token) { return LengthOfLastLine(Before(token)) + 1; }
int TokenEndLine(TTokenRecord token) { return Line(UpToEndOf(token)); }
int TokenEndPos(TTokenRecord token) {
  const bool one_line = TokenText(token).find('\n') == std::string_view::npos;
  return LengthOfLastLine(UpToEndOf(token)) + (one_line ? 2 : 3);
}

std::string TokenPosText(TTokenRecord token) {
  if (token.list == nullptr) return {};
  return fmt::format(" at line {}, pos {}", TokenStartLine(token), TokenStartPos(token));
}

}  // namespace nx
