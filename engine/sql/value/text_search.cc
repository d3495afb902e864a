#include "engine/sql/value/text_search.h"

#include <algorithm>
#include <functional>

namespace nx {
namespace {

template <typename Text>
size_t Find(Text text, Text piece) {
  // Up to here the plain search costs less, at its worst, than making tables for a better one.
  constexpr size_t kShortPiece = 16;
  constexpr size_t kShortText = 1024;
  if (piece.size() <= kShortPiece || text.size() <= kShortText) return text.find(piece);
  const auto found =
      std::search(text.begin(), text.end(), std::boyer_moore_searcher(piece.begin(), piece.end()));
  return found == text.end() ? Text::npos : static_cast<size_t>(found - text.begin());
}

}  // namespace

size_t FindText(std::string_view text, std::string_view piece) { return Find(text, piece); }
size_t FindText(std::u16string_view text, std::u16string_view piece) { return Find(text, piece); }

}  // namespace nx
