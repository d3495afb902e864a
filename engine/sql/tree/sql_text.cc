#include "engine/sql/tree/sql_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "engine/sql/text/token_code.h"
#include "engine/sql/tree/node.h"

namespace nx {
namespace {

// Whether a name, a word of the language or a number can contain the character.
bool InWord(char c) {
  return (AsciiUpper(c) >= 'A' && AsciiUpper(c) <= 'Z') || (c >= '0' && c <= '9') || c == '_' ||
         c == '@' || c == '#' || c == '$' || static_cast<unsigned char>(c) >= 0x80;
}

// Whether the name can be written without quotes.
bool IsPlainName(std::string_view name) {
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  const auto plain = [&](char c) {
    return (AsciiUpper(c) >= 'A' && AsciiUpper(c) <= 'Z') || c == '_' || c == '@' || is_digit(c);
  };
  return name.empty() || (std::all_of(name.begin(), name.end(), plain) && !is_digit(name[0]) &&
                          !IsReservedWord(name));
}

}  // namespace

SqlText& SqlText::operator<<(std::string_view text) {
  if (!text_.empty() && !text.empty() && InWord(text_.back()) && InWord(text.front())) text_ += ' ';
  text_ += text;
  return *this;
}

SqlText& SqlText::operator<<(const WrittenText& name) {
  const std::string& text = name.Text();
  return IsPlainName(text) ? *this << text : *this << fmt::format("\"{}\"", text);
}

SqlText& SqlText::Qualified(const WrittenText& qualifier, const WrittenText& name) {
  if (!qualifier.Empty()) *this << qualifier << ".";
  return *this << name;
}

SqlText& SqlText::Literal(std::string_view text) {
  text_ += '\'';
  for (const char c : text) text_.append(c == '\'' ? 2 : 1, c);
  text_ += '\'';
  return *this;
}

SqlText& SqlText::operator<<(const ChildPlace& child) {
  if (child) child.Get()->Print(*this);
  return *this;
}

}  // namespace nx
