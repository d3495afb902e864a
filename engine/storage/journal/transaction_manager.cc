#include "engine/storage/journal/transaction_manager.h"

#include <fmt/format.h>

#include "engine/storage/journal/journal_format.h"

namespace nx {

std::unique_ptr<Tnx1xJournalEngine> TnxBaseTransactionMgr::CreateJournal(TnxLSN number,
                                                                         bool reuse) {
  const TnxJournalKind kind = Tnx1xJournalEngine::CurrentKind();
  while (std::unique_ptr<Tnx1xJournalEngine> idle = reuse ? idle_.Pop() : nullptr)
    if (idle->Kind() == kind) return idle;
  const std::string name = fmt::format("{}{}", number, journal_format::kExtension);
  return std::make_unique<Tnx1xJournalEngine>(JoinPath(folder_, name), kind);
}

}  // namespace nx
