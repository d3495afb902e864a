#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace nx {

class CodePage;

// A pattern of LIKE, cut into the fixed pieces between its "%". Matches without going back: each
// piece takes the first place that it fits. Knows no locale.
//
// Char is char16_t, or char for texts as they are stored in a code page.
template <typename Char>
struct LikePieces {
  using Text = std::basic_string_view<Char>;

  struct Piece {
    std::basic_string<Char> text;
    std::vector<bool> wild;  // where "_" stands; empty when it stands nowhere

    // The text is long enough.
    [[nodiscard]] bool Begins(Text in) const {
      for (size_t i = 0; i < text.size(); ++i) {
        if (in[i] != text[i] && (wild.empty() || !wild[i])) return false;
      }
      return true;
    }
    // A long piece in a long text may take long, and so this looks at the deadline.
    [[nodiscard]] size_t FindIn(Text in) const;
  };

  // Whether a text may match that begins as these characters do, whatever lies behind its end.
  [[nodiscard]] bool MayBegin(Text characters) const {
    const Piece& first = pieces.front();
    return characters.size() >= first.text.size() && first.Begins(characters);
  }

  [[nodiscard]] bool Match(Text text) const {
    const Piece& first = pieces.front();
    if (!MayBegin(text)) return false;
    if (pieces.size() == 1) return text.size() == first.text.size();
    // Of the patterns with "%", the empty text fits only "%" itself.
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

  // One more than there are "%": the first and the last one are anchored, and may be empty.
  std::vector<Piece> pieces;
};

class TnxSqlLikePattern {
 public:
  // The character behind `escape` stands for itself.
  TnxSqlLikePattern(std::u16string_view pattern, bool ignore_case, std::optional<char16_t> escape);

  [[nodiscard]] bool Matches(std::u16string_view text) const;

  // The same for texts that are stored in the code page, or null where their bytes can't tell.
  // Lasts until it is asked for another code page.
  const LikePieces<char>* ForBytesOf(const CodePage& code_page);

 private:
  LikePieces<char16_t> pieces_;
  bool ignore_case_;
  const CodePage* code_page_ = nullptr;
  std::optional<LikePieces<char>> bytes_;
};

}  // namespace nx
