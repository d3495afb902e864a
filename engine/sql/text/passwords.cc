#include "engine/sql/text/passwords.h"

#include <algorithm>
#include <array>

#include "engine/base/text.h"
#include "engine/sql/text/tokenizer.h"

namespace nx {
namespace {

constexpr std::array<std::string_view, 3> kAnnouncing = {"PASSWORDS", "SYSTEMPASSWORD", "ENCRYPT"};

bool Announces(std::string_view word) {
  return std::ranges::any_of(kAnnouncing,
                             [&](auto one) { return EqualIgnoringAsciiCase(word, one); });
}

bool HasAnnouncingWord(std::string_view text) {
  while (!text.empty()) {
    const auto size =
        static_cast<size_t>(std::ranges::find_if_not(text, IsAsciiLetter) - text.begin());
    if (Announces(text.substr(0, size))) return true;
    text.remove_prefix(std::min(size + 1, text.size()));
  }
  return false;
}

// Reads a text piece by piece and tells which pieces may be passwords.
class Watch {
 public:
  // Whether the piece has to be hidden.
  bool Sees(std::string_view piece) {
    if (piece == ";") secret_ = dynamic_ = false;
    if (piece == "(" && !dynamic_) secret_ = false;  // the columns of an encrypted table
    dynamic_ |= EqualIgnoringAsciiCase(piece, "IMMEDIATE");
    const bool quoted = piece[0] == '\'' || piece[0] == '"';
    const bool may_be_sql = dynamic_ || piece.find("''", 1) != std::string_view::npos;
    secret_ |= quoted ? may_be_sql && HasAnnouncingWord(piece) : Announces(piece);
    return quoted && secret_;
  }
  [[nodiscard]] bool Secret() const { return secret_; }

 private:
  bool secret_ = false;
  bool dynamic_ = false;
};

}  // namespace

std::string HidePasswords(std::string_view text) {
  std::string shown;
  for (Watch watch; !text.empty();) {
    const std::string_view piece = TakePiece(text);
    shown += watch.Sees(piece) ? kHiddenPassword : piece;
  }
  return shown;
}

bool PasswordMayFollow(std::string_view text) {
  Watch watch;
  while (!text.empty()) watch.Sees(TakePiece(text));
  return watch.Secret();
}

}  // namespace nx
