#include "engine/sql/text/tokenizer.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace nx {
namespace {

enum Class : uint8_t {
  kDigit = 1,
  kHexDigit = 2,
  kWord = 4,        // starts a word and goes on with it, as do all characters beyond ASCII
  kQuotedName = 8,  // may stand in a name between double quotes
  kBlank = 16,
};

constexpr auto kClasses = [] {
  std::array<uint8_t, 256> classes = {};
  const auto add = [&](std::string_view characters, uint8_t kind) {
    for (const char c : characters) classes[static_cast<unsigned char>(c)] |= kind;
  };
  constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
  constexpr std::string_view kDigits = "0123456789";
  add(kDigits, kDigit | kHexDigit | kQuotedName);
  add("ABCDEFabcdef", kHexDigit);
  add(kLetters, kWord | kQuotedName);
  add("!#$@\\^_`{}~\x7F", kWord);
  add(" !#$%&()+-.:@[\\]^_{}~", kQuotedName);
  add("\t\n\r ", kBlank);
  for (size_t c = 0x80; c < classes.size(); ++c) classes[c] = kWord;
  return classes;
}();

bool Is(char c, int kind) { return (kClasses[static_cast<unsigned char>(c)] & kind) != 0; }

// Signs of one character.
constexpr auto kSigns = [] {
  std::array<TokenCode, 128> signs = {};
  for (const std::string_view name : SqlTokenNames) {
    if (name.size() == 1) signs[static_cast<size_t>(name[0])] = FindToken(name);
  }
  return signs;
}();

constexpr TokenCode kNoToken{std::size(SqlTokenNames)};

class TnxSQLTokenizer {
 public:
  explicit TnxSQLTokenizer(TTokenList& tokens) : tokens_(tokens), text_(tokens.Text()) {}

  bool Tokenize() {
    for (;;) {
      SkipBlanksAndComments();
      const size_t start = position_;
      const TokenCode code = ReadToken();
      if (code == kNoToken || !tokens_.AddToken(code, start, position_)) {
        position_ = start;
        return false;
      }
      if (code == Token("<eof>")) return true;
    }
  }

  bool TokenizeAnything() {
    bool is_sql = true;
    for (; !Tokenize() && position_ < text_.size(); is_sql = false) {
      std::string_view rest = text_.substr(position_);
      position_ += TakePiece(rest).size();
    }
    return is_sql;
  }

 private:
  // The character that many places ahead. The end of the text reads as NUL, which ends it too.
  char Peek(size_t ahead = 0) const {
    return ahead < text_.size() - position_ ? text_[position_ + ahead] : '\0';
  }

  bool Skip(char c) {
    if (Peek() != c) return false;
    ++position_;
    return true;
  }

  void SkipAll(int kind) {
    while (position_ < text_.size() && Is(text_[position_], kind)) ++position_;
  }

  void SkipBlanksAndComments() {
    for (;;) {
      SkipAll(kBlank);
      const char c = Peek();
      if ((c == '-' || c == '/') && Peek(1) == c) {
        position_ = std::min(text_.find_first_of("\r\n", position_), text_.size());
      } else if (c != '/' || Peek(1) != '*' || !SkipBracketedComment()) {
        return;
      }
    }
  }

  // Without a "*/" there is no comment. Then none of the later "/*" begins a comment either, and
  // searching again for each would take quadratic time.
  bool SkipBracketedComment() {
    if (unclosed_comment_) return false;
    const size_t end = text_.find("*/", position_ + 2);
    unclosed_comment_ = end == std::string_view::npos;
    if (!unclosed_comment_) position_ = end + 2;
    return !unclosed_comment_;
  }

  TokenCode ReadToken() {
    const char c = Peek();
    if (Is(c, kWord)) return ReadWord();
    if (Is(c, kDigit) || (c == '.' && Is(Peek(1), kDigit))) return ReadNumber();
    switch (c) {
      case '\0':
        return Token("<eof>");
      case '\'':
        return ReadString();
      case '"':
        return ReadQuotedName();
      case '[':
        return ReadBinaryString();
      default:
        return ReadSign();
    }
  }

  TokenCode ReadWord() {
    const size_t start = position_;
    SkipAll(kWord | kDigit);
    return FindWord(text_.substr(start, position_ - start));
  }

  TokenCode ReadNumber() {
    TokenCode code = Token("<unsigned_integer_literal>");
    SkipAll(kDigit);
    if (Skip('.')) {
      SkipAll(kDigit);
      code = Token("<float_literal>");
    }
    if (Peek() == 'e' || Peek() == 'E') {
      const size_t sign = Peek(1) == '+' || Peek(1) == '-' ? 1 : 0;
      if (Is(Peek(1 + sign), kDigit)) {
        position_ += 1 + sign;
        SkipAll(kDigit);
        code = Token("<float_literal>");
      }
    }
    return code;
  }

  // Two quotes in a row stand for one and don't end the string.
  TokenCode ReadString() {
    do {
      const size_t end = text_.find('\'', position_ + 1);
      if (end == std::string_view::npos) return kNoToken;
      position_ = end + 1;
    } while (Peek() == '\'');
    return Token("<character_string_literal>");
  }

  TokenCode ReadQuotedName() {
    ++position_;
    const bool temporary = Skip('<');
    const size_t start = position_;
    SkipAll(kQuotedName);
    if (position_ == start || (temporary && !Skip('>')) || !Skip('"')) return kNoToken;
    return temporary ? Token("<quoted_temp_name>") : Token("<quoted_name>");
  }

  TokenCode ReadBinaryString() {
    const size_t start = ++position_;
    SkipAll(kHexDigit);
    const size_t digits = position_ - start;
    if (digits == 0 || digits % 2 != 0 || !Skip(']')) return kNoToken;
    return Token("<bracketed_binary_string_literal>");
  }

  TokenCode ReadSign() {
    const char c = Peek();
    ++position_;
    switch (c) {
      case '%':
        return Skip('%') ? Token("%%") : Token("%");
      case ':':
        return Skip(':') ? Token("::") : Token(":");
      case '<':
        return Skip('=') ? Token("<=") : Skip('>') ? Token("<>") : Token("<");
      case '>':
        return Skip('=') ? Token(">=") : Token(">");
      case '|':
        return Skip('|') ? Token("||") : kNoToken;
      default: {
        const TokenCode sign = kSigns[static_cast<size_t>(c)];
        return sign == TokenCode{} ? kNoToken : sign;
      }
    }
  }

  TTokenList& tokens_;
  const std::string_view text_;
  size_t position_ = 0;
  bool unclosed_comment_ = false;
};

// " at line 1, pos 8"
std::string PositionText(std::string_view text, std::string_view::iterator at) {
  const auto position = static_cast<size_t>(at - text.begin());
  TTokenList place(text);
  return place.AddToken(Token("<eof>"), position, position) ? TokenPosText(place.GetTokenRecord(0))
                                                            : "";
}

// For a text without an end. If a text before it goes on beyond its line, that one may have lost
// its quote, and all quotes behind it have changed their roles:
//
//   INSERT INTO t VALUES ('Jana);
//   INSERT INTO t VALUES ('Petr');
std::string MissingQuote(const TTokenList& tokens, std::string_view::iterator last_text) {
  for (size_t i = 0; i < tokens.Count(); ++i) {
    const std::string_view token = tokens.GetTokenText(i);
    if (tokens.GetTokenType(i) == Token("<character_string_literal>") &&
        token.find('\n') != token.npos)
      return "A closing quote is missing, maybe that of the text that begins" +
             PositionText(tokens.Text(), token.begin());
  }
  return fmt::format("The text that begins{} has no closing quote",
                     PositionText(tokens.Text(), last_text));
}

// The first piece that is no token. Empty if the whole text is too long.
std::string_view InvalidPiece(const TTokenList& tokens) {
  std::string_view rest = tokens.Text();
  if (tokens.Count() > 0) rest = {tokens.GetTokenText(tokens.Count() - 1).end(), rest.end()};
  while (!rest.empty()) {
    const std::string_view piece = TakePiece(rest);
    const bool comment =
        piece.starts_with("--") || piece.starts_with("//") || piece.starts_with("/*");
    if (!comment && !Is(piece[0], kBlank)) return piece;
  }
  return rest;
}

std::string DescribeInvalidToken(const TTokenList& tokens) {
  const std::string_view piece = InvalidPiece(tokens);
  if (piece.empty()) return "The statement is too long";
  const bool closed = std::ranges::count(piece, piece[0]) % 2 == 0;
  if (piece[0] == '\'' && !closed) return MissingQuote(tokens, piece.begin());
  const std::string position = PositionText(tokens.Text(), piece.begin());
  switch (piece[0]) {
    case '\'':
      return fmt::format("The text{} is too long", position);
    case '"':
      return fmt::format("The name{} {}", position,
                         closed ? "has a character that can't stand between double quotes"
                                : "has no closing quote");
    case '[':
      return fmt::format(
          "The bracket{} doesn't hold bytes in hexadecimal digits. A name needs double quotes",
          position);
    default:
      return fmt::format("The character{} has no meaning", position);
  }
}

}  // namespace

bool IsInWord(char c) { return Is(c, kWord | kDigit); }

bool Tokenize(TTokenList& tokens) { return TnxSQLTokenizer(tokens).Tokenize(); }

bool TokenizeAnything(TTokenList& tokens) { return TnxSQLTokenizer(tokens).TokenizeAnything(); }

std::string InvalidTokenText(const TTokenList& tokens) {
  const bool first = tokens.Count() == 0;
  const TTokenRecord last = first ? TTokenRecord() : tokens.GetTokenRecord(tokens.Count() - 1);
  return fmt::format("Invalid token: error at line {} pos {}. {}", first ? 1 : TokenEndLine(last),
                     first ? 1 : TokenEndPos(last), DescribeInvalidToken(tokens));
}

std::string_view TakePiece(std::string_view& text) {
  const auto behind = [&](std::string_view end, size_t from) {
    const size_t found = text.find(end, from);
    return found == std::string_view::npos ? text.size() : found + end.size();
  };
  size_t size = 1;
  if (IsAsciiLetter(text[0])) {
    size = static_cast<size_t>(std::ranges::find_if_not(text, IsAsciiLetter) - text.begin());
  } else if (text[0] == '\'' || text[0] == '"') {
    for (size = 0; size < text.size() && text[size] == text[0];)
      size = behind(text.substr(0, 1), size + 1);
  } else if (text.starts_with("--") || text.starts_with("//")) {
    size = std::min(text.find_first_of("\r\n"), text.size());
  } else if (text.starts_with("/*")) {
    size = behind("*/", 2);
  }
  const std::string_view piece = text.substr(0, size);
  text.remove_prefix(size);
  return piece;
}

}  // namespace nx
