#pragma once

#include <string>
#include <string_view>

namespace nx {

inline constexpr std::string_view kHiddenPassword = "'***'";

// An SQL text as logs and messages may show it. From a word that announces a password (PASSWORDS,
// SYSTEMPASSWORD, ENCRYPT) to the end of its statement, each literal is replaced. That holds for a
// text that isn't valid SQL, and for one inside a literal, as EXECUTE IMMEDIATE has them.
std::string HidePasswords(std::string_view text);
// Whatever comes behind this beginning of a text may be a password.
bool PasswordMayFollow(std::string_view text);

}  // namespace nx
