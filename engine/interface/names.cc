#include "engine/interface/names.h"

#include "engine/base/error.h"

namespace nx {
namespace {

// True if the name begins with exactly `count` hashes and has something behind them.
bool BeginsWithHashes(std::string_view name, size_t count) {
  return name.find_first_not_of('#') == count;
}

}  // namespace

ErrorCode CheckAliasName(std::string_view name, Existence existence) {
  const bool missing = existence == Existence::kRequired && name.empty();
  return nxCheckIdentifier(name,
                           missing ? ErrorCode::kUnknownDatabase : ErrorCode::kInvalidAliasName,
                           EmptyNames::kRefuse, SystemNames::kAllow);
}

bool IsTemporaryTableName(std::string_view name) { return BeginsWithHashes(name, 1); }

bool IsDatabaseTemporaryTableName(std::string_view name) { return BeginsWithHashes(name, 2); }

bool IsGlobalTemporaryTableName(std::string_view name) {
  return BeginsWithHashes(name, 3) ||
         (name.size() >= 3 && name.starts_with('<') && name.ends_with('>'));
}

std::pair<std::string_view, std::string_view> SplitAtFirst(std::string_view text, char separator) {
  const size_t at = text.find(separator);
  if (at == std::string_view::npos) return {text, {}};
  return {text.substr(0, at), text.substr(at + 1)};
}

}  // namespace nx
