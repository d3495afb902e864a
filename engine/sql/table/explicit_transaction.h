#pragma once

#include <algorithm>
#include <cstdint>

namespace nx {

class TnxServerDatabase;

// The transaction that SQL has begun, for a database and for all others that its statements name.
// There is one at a time, and its owner ends it:
//
//   kText    START TRANSACTION began it. COMMIT and ROLLBACK end it, also in a later text; so do a
//            refused UPDATE or DELETE, even inside a TRY, and an error that ends its text.
//   kBlock   An ATOMIC block began it, and nothing else ends it. A statement that fails there is
//            undone alone if a TRY in the block catches the error, else with the whole block.
//
// It is a level of the database's transaction, so a client may end it without SQL, together with
// the levels around it.
class ExplicitTransaction {
 public:
  enum class Owner : uint8_t { kText, kBlock };

  // The database outlives it.
  explicit ExplicitTransaction(TnxServerDatabase& database) : database_(database) {}

  [[nodiscard]] bool IsOpen();
  [[nodiscard]] bool IsOpenFor(Owner owner) { return IsOpen() && owner_ == owner; }

  // Must be called only while none is open.
  void Start(Owner owner, bool snapshot = false);
  // Both end all levels inside it, too. The commit throws kNoTransaction when none is open; the
  // rollback does nothing unless the owner has one.
  void Commit();
  void RollBack(Owner owner);
  // Ends the transaction after a refused change. If an enclosing statement still works in the
  // transaction, or a routine to which it is lent may catch the error, marks it so that it can only
  // be rolled back.
  void GiveUp();

  // Lives during the call of a routine. If the routine catches the error of a refused change, it
  // goes on, and must do so in its caller's transaction: otherwise its next changes would be
  // committed one by one. So GiveUp then leaves the transaction open. A stored routine catches
  // errors only in a TRY, which has a level of its own. A host's function may catch all.
  class Lending {
   public:
    Lending(ExplicitTransaction& transaction, bool to_host)
        : transaction_(transaction), before_(transaction.caught_from_) {
      if (transaction.IsOpen())
        transaction.caught_from_ = std::min(before_, transaction.Depth() + (to_host ? 0 : 1));
    }
    ~Lending() { transaction_.caught_from_ = before_; }
    Lending(const Lending&) = delete;
    Lending& operator=(const Lending&) = delete;

   private:
    ExplicitTransaction& transaction_;
    const int32_t before_;
  };

 private:
  static constexpr int32_t kNowhere = INT32_MAX;

  [[nodiscard]] int32_t Depth() const;

  TnxServerDatabase& database_;
  Owner owner_ = Owner::kText;
  int64_t transaction_ = 0;         // the LSN of the database's
  int32_t depth_ = 0;               // of its level, from 1; 0 for none
  int32_t caught_from_ = kNowhere;  // the least depth at which a routine may catch an error
};

// For a routine or statement that would end without a transaction that began inside it.
[[noreturn]] void RaiseOpenTransaction();

}  // namespace nx
