#include "engine/sql/host/embedded_engine.h"

#include "engine/storage/journal/journal.h"

namespace nx {

EmbeddedEngine::EmbeddedEngine(FunctionRef<void(TnxServerEngine&, TnxSqlEngine&)> configure) {
  server_.SetSqlEngine(&sql_);
  server_.SetOptions(server_.Options() | seoForceFailSafe);
  // With this kind of journal a commit waits for one sync, not four.
  Tnx1xJournalEngine::SetJournalEngineClass("Tnx1xCommitJournalEngine");
  configure(server_, sql_);
  server_.Open();
}

}  // namespace nx
