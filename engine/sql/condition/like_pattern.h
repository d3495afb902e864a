#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

class CodePage;

// A pattern of LIKE, cut into the fixed pieces between its "%". Matching never goes back: each
// piece takes the first place where it fits. Characters are compared by their codes.
//
// Char is char16_t, or char for texts as they are stored in a code page.
template <typename Char>
struct LikePieces {
  using Text = std::basic_string_view<Char>;

  struct Piece {
    std::basic_string<Char> text;
    std::vector<bool> wild;  // where "_" stands; empty when it stands nowhere

    // The text must be at least as long as the piece.
    [[nodiscard]] bool Begins(Text in) const {
      for (size_t i = 0; i < text.size(); ++i) {
        if (in[i] != text[i] && (wild.empty() || !wild[i])) return false;
      }
      return true;
    }
    // Checks the deadline, since a long piece in a long text may take long.
    [[nodiscard]] size_t FindIn(Text in) const;
  };

  // Whether a text that begins with these characters can match.
  [[nodiscard]] bool MayBegin(Text characters) const {
    const Piece& first = pieces.front();
    return characters.size() >= first.text.size() && first.Begins(characters);
  }

  [[nodiscard]] bool Match(Text text) const {
    const Piece& first = pieces.front();
    if (!MayBegin(text)) return false;
    if (pieces.size() == 1) return text.size() == first.text.size();
    // Among the patterns with "%", only "%" itself matches the empty text.
    if (text.empty() && pieces.size() > 2) return false;
    text.remove_prefix(first.text.size());

    const Piece& last = pieces.back();
    if (text.size() < last.text.size()) return false;
    const size_t last_start = text.size() - last.text.size();
    if (!last.Begins(text.substr(last_start))) return false;
    text = text.substr(0, last_start);

    for (size_t i = 1; i + 1 < pieces.size(); ++i) {
      const size_t at = pieces[i].FindIn(text);
      if (at == Text::npos) return false;
      text.remove_prefix(at + pieces[i].text.size());
    }
    return true;
  }

  // One piece more than there are "%". The first one must stand at the beginning of the text and
  // the last one at its end; both may be empty.
  std::vector<Piece> pieces;
};

class TnxSqlLikePattern {
 public:
  // The character behind `escape` stands for itself.
  TnxSqlLikePattern(std::u16string_view pattern, bool ignore_case, std::optional<char16_t> escape);

  [[nodiscard]] bool Matches(std::u16string_view text) const;

  // The pattern for texts that are stored in the code page. Null where their bytes alone can't tell
  // whether they match. Lasts until it is asked for another code page.
  const LikePieces<char>* ForBytesOf(const CodePage& code_page);

 private:
  LikePieces<char16_t> pieces_;
  bool ignore_case_;
  const CodePage* code_page_ = nullptr;
  std::optional<LikePieces<char>> bytes_;
};

}  // namespace nx
