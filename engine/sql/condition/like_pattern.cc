#include "engine/sql/condition/like_pattern.h"

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/letter_case.h"
#include "engine/base/thread/thread_context.h"
#include "engine/sql/value/text_search.h"

namespace nx {
namespace {

// The pattern in the bytes of the code page; nothing if one of its characters isn't in the code
// page.
std::optional<LikePieces<char>> Encoded(const LikePieces<char16_t>& pattern,
                                        const CodePage& code_page) {
  LikePieces<char> bytes;
  for (const auto& [text, wild] : pattern.pieces) {
    std::string encoded(text.size(), '\0');
    if (code_page.Encode(text, std::as_writable_bytes(std::span(encoded))).fit !=
        CodePage::Fit::kWhole)
      return std::nullopt;
    bytes.pieces.push_back({std::move(encoded), wild});
  }
  return bytes;
}

}  // namespace

template <typename Char>
size_t LikePieces<Char>::Piece::FindIn(Text in) const {
  constexpr size_t kCharactersBetweenChecks = 1 << 16;
  if (wild.empty()) return FindText(in, Text(text));
  size_t compared = 0;
  for (size_t at = 0; at + text.size() <= in.size(); ++at) {
    if (Begins(in.substr(at))) return at;
    if ((compared += text.size()) < kCharactersBetweenChecks) continue;
    compared = 0;
    CheckThreadTimeout();
  }
  return Text::npos;
}

template struct LikePieces<char>;
template struct LikePieces<char16_t>;

TnxSqlLikePattern::TnxSqlLikePattern(std::u16string_view pattern, bool ignore_case,
                                     std::optional<char16_t> escape)
    : ignore_case_(ignore_case) {
  auto* piece = &pieces_.pieces.emplace_back();
  for (size_t i = 0; i < pattern.size(); ++i) {
    const bool escaped = pattern[i] == escape && i + 1 < pattern.size();
    if (escaped) ++i;
    if (!escaped && pattern[i] == u'%') {
      piece = &pieces_.pieces.emplace_back();
    } else {
      piece->text += pattern[i];
      piece->wild.push_back(!escaped && pattern[i] == u'_');
    }
  }
  for (auto& [text, wild] : pieces_.pieces) {
    if (ignore_case) text = UpperCase(text);
    if (std::find(wild.begin(), wild.end(), true) == wild.end()) wild.clear();
  }
}

bool TnxSqlLikePattern::Matches(std::u16string_view text) const {
  return ignore_case_ ? pieces_.Match(UpperCase(text)) : pieces_.Match(text);
}

const LikePieces<char>* TnxSqlLikePattern::ForBytesOf(const CodePage& code_page) {
  if (ignore_case_ || code_page.MaxCharacterSize() != 1) return nullptr;
  if (code_page_ != &code_page) {
    bytes_ = Encoded(pieces_, code_page);
    code_page_ = &code_page;
  }
  return bytes_ ? &*bytes_ : nullptr;
}

}  // namespace nx
