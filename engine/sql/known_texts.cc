#include "engine/sql/known_texts.h"

#include "engine/interface/abstract_statement.h"
#include "engine/server/session/server_database.h"
#include "engine/server/session/server_session.h"

namespace nx {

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
  if (StaysKnown(text)) texts_.emplace(text, prepared);
}

std::shared_ptr<PreparedText> KnownTexts::Find(std::string_view text) {
  // Extenders may have other passwords for a table now.
  if (database_.ServerSession().ExtendersWant(TnxEngineAction::eaBuildPasswords)) return nullptr;
  for (auto [known, end] = texts_.equal_range(text); known != end; ++known) {
    auto prepared = known->second.lock();
    if (prepared != nullptr && !prepared->Runs()) return prepared;
  }
  return nullptr;
}

}  // namespace nx
