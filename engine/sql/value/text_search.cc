#include "engine/sql/value/text_search.h"

#include <vector>

namespace nx {
namespace {

// The method of Knuth, Morris and Pratt: never looks at a character of the text twice.
template <typename Text>
size_t FindInOnePass(Text text, Text piece) {
  // For each end of a start of the piece: the longest shorter start that ends there too.
  std::vector<uint32_t> shorter(piece.size() + 1);
  size_t matched = 0;
  const auto extend = [&](auto next) {
    while (matched > 0 && piece[matched] != next) matched = shorter[matched];
    if (piece[matched] == next) ++matched;
  };
  for (size_t i = 1; i < piece.size(); ++i) {
    extend(piece[i]);
    shorter[i + 1] = static_cast<uint32_t>(matched);
  }
  matched = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    extend(text[i]);
    if (matched == piece.size()) return i + 1 - matched;
  }
  return Text::npos;
}

// Most texts tell soon that the piece isn't there. Where many places begin as the piece does, as
// with "aaab" in "aaaaaaaa", the plain search gives up.
template <typename Text>
size_t Find(Text text, Text piece) {
  if (piece.empty()) return 0;
  size_t compared = 0;
  for (size_t at = 0; at + piece.size() <= text.size(); ++at) {
    at = text.find(piece[0], at);
    if (at == Text::npos || at + piece.size() > text.size()) break;
    size_t same = 1;
    while (same < piece.size() && text[at + same] == piece[same]) ++same;
    if (same == piece.size()) return at;
    if ((compared += same) <= 8 * (at + piece.size())) continue;
    const size_t found = FindInOnePass(text.substr(at), piece);
    return found == Text::npos ? found : at + found;
  }
  return Text::npos;
}

}  // namespace

size_t FindText(std::string_view text, std::string_view piece) { return Find(text, piece); }
size_t FindText(std::u16string_view text, std::u16string_view piece) { return Find(text, piece); }

}  // namespace nx
