#include "engine/sql/known_texts.h"

#include <utility>

#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"

namespace nx {
namespace {

bool MayBeShared(std::string_view text, const TnxSqlBlock& block) {
  using enum TnxSqlRootNode::DataAccess;
  constexpr size_t kLongest = 4096;
  if (text.size() > kLongest || text.find('#') != text.npos || block.statements.Count() != 1)
    return false;
  const TnxSqlRootNode& statement = block.statements[0];
  const auto access = statement.OwnDataAccess();
  return !statement.InvalidatesBindings() && (access == kReads || access == kModifies);
}

}  // namespace

void PreparedText::BringValuesOf(const TnxSqlStatement& statement) {
  const bool by_owner = &statement == owner;
  if (by_owner != owner_values.has_value()) return;
  if (!by_owner) {
    owner_values = context->parameters;
    return;
  }
  context->parameters = *std::exchange(owner_values, std::nullopt);
  tables.Outdate();  // the types may be others
}

KnownTexts::KnownTexts(TnxServerDatabase& database)
    : TnxBaseEngineExtender(nullptr, database, ActionSet(TnxEngineAction::eaDestroy)),
      database_(database) {}

KnownTexts& KnownTexts::Of(TnxServerDatabase& database) {
  auto texts = database.GetExtenderOfType<KnownTexts>();
  if (texts == nullptr) {
    texts = std::make_shared<KnownTexts>(database);
    database.AttachExtender(texts);
  }
  return *texts;
}

void KnownTexts::Add(std::string_view text, const std::shared_ptr<PreparedText>& prepared) {
  std::erase_if(texts_, [](const auto& known) { return known.second.expired(); });
  if (MayBeShared(text, *prepared->block)) texts_.emplace(text, prepared);
}

std::shared_ptr<PreparedText> KnownTexts::Find(std::string_view text) {
  // Extenders may have other passwords for a table now.
  if (database_.ServerSession().ExtendersWant(TnxEngineAction::eaBuildPasswords)) return nullptr;
  for (auto [known, end] = texts_.equal_range(text); known != end; ++known) {
    auto prepared = known->second.lock();
    if (prepared != nullptr && !prepared->runs) return prepared;
  }
  return nullptr;
}

}  // namespace nx
