#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "engine/storage/cache/memory_share.h"
#include "engine/storage/file/backlog.h"
#include "engine/storage/fulltext/token_notes.h"

namespace nx {

class TnxBaseTransaction;
class TnxStaticKeyBstarTreeIndexEngine;

// The tokens that a transaction has yet to insert into one of the table's own indices. Inserted
// together and in their order, those of one word take one way through the tree and fill whole
// pages.
//
// Owned by the token index, and used by one transaction at a time. Each level holds a limited
// number; the index is one that refuses no key unless it is damaged.
class TokenBacklog final : public Backlog {
 public:
  using Index = TnxStaticKeyBstarTreeIndexEngine;

  TokenBacklog() = default;
  ~TokenBacklog() { Leave(); }
  TokenBacklog(const TokenBacklog&) = delete;
  TokenBacklog& operator=(const TokenBacklog&) = delete;

  // Notes the tokens of a record that has none in the index yet; they may repeat. May insert
  // everything that was noted. `index` must be the same object as last time while tokens are
  // waiting.
  void Add(TnxBaseTransaction& transaction, Index& index, const Tokens& tokens, RefNr ref,
           uint32_t location);

  [[nodiscard]] bool Concerns(const void* subject) const override;
  // Throws kKeyViolation when the index has one of the entries already.
  void CatchUp() override;
  void BeforeLevel() override;
  void LevelMovedOut(const TnxBaseTransactionLevel& level) noexcept override;
  void LevelRolledBack(const TnxBaseTransactionLevel& level) noexcept override;

 private:
  // How things stood before a level changed them. The notes of the levels around it are kept even
  // after it has inserted them, since its rollback makes them wait again.
  struct Mark {
    const TnxBaseTransactionLevel* level;
    size_t noted;
    size_t inserted;
    Index* index;
  };

  void MarkLevel();
  [[nodiscard]] bool LevelIsFull();
  void InsertFrom(size_t first);
  void Leave() noexcept;

  TnxBaseTransaction* transaction_ = nullptr;  // while there are marks
  Index* index_ = nullptr;
  TokenNotes notes_;
  std::optional<MemoryShare> memory_;
  size_t inserted_ = 0;      // so many of the noted records are in the index
  bool taken_back_ = false;  // a rollback has made inserted notes wait again
  std::vector<Mark> marks_;  // the outermost first
};

}  // namespace nx
