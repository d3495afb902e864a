#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/storage/fulltext/tokenizer.h"

namespace nx {

class TnxBaseBlobEngine;
class TnxBaseTransaction;
class TnxBitArrayTokenIndexDescriptor;
class TnxMainIndexTokenIndexDescriptor;
class TnxSimpleIndicesEngine;
class TokenKeyEngine;

// One token index: makes keys of the tokens that a record had and has, and stores the difference.
//
// Owned by the table's full-text engine, and used by one transaction at a time.
class TokenIndex {
 public:
  // A record before or after its change.
  struct Version {
    const std::byte* record;           // null where there is none
    std::optional<uint32_t> location;  // nothing for a null
    const Tokens& tokens;
  };
  struct Change {
    TnxBaseTransaction& transaction;
    TnxSimpleIndicesEngine& main_indices;
    RefNr ref;
    Version from;
    Version to;
  };

  // Both need the descriptor no longer. The first puts insertions off unless the index may refuse
  // them. The second gives null for an index that keeps nothing; its engines outlive it, and may be
  // missing where the descriptor has no index.
  static std::unique_ptr<TokenIndex> For(const TnxMainIndexTokenIndexDescriptor& descriptor,
                                         TokenFilters filters, bool may_refuse);
  static std::unique_ptr<TokenIndex> For(const TnxBitArrayTokenIndexDescriptor& descriptor,
                                         TokenFilters filters, TnxSimpleIndicesEngine* indices,
                                         TnxBaseBlobEngine* blobs);
  virtual ~TokenIndex() = default;

  // Opens its scopes itself. Throws kKeyViolation when the index lacks what should go or has what
  // should come, and is half changed then. Of an insertion that is put off, that shows later.
  void Update(const Change& change);

 protected:
  explicit TokenIndex(TokenFilters filters) : filters_(std::move(filters)) {}

  // Called first for each change. Returns the engine of the keys that follow.
  virtual const TokenKeyEngine& Prepare(const Change& change) = 0;
  // What stands for the record in the index beside its reference number; nothing for one that has
  // no place in it.
  [[nodiscard]] virtual std::optional<uint32_t> PlaceOf(const Version& version) const = 0;
  // For a record that has no keys so far. False: they are to be stored at once.
  virtual bool PutOff(const Change& /*change*/, uint32_t /*place*/) { return false; }
  // Builds each key of the token in a NewKey.
  virtual void BuildKeys(std::u16string_view token, int16_t field, uint32_t place) = 0;
  virtual void ProcessToken(const Change& change, const std::byte* key, uint32_t place,
                            bool add) = 0;

  // As this index stores them; good until the next call.
  const Tokens& Filtered(const Tokens& tokens);
  std::byte* NewKey();

 private:
  // The different keys of one version, in their order.
  struct Keys {
    std::vector<std::byte> bytes;
    std::vector<const std::byte*> sorted;
  };
  void Collect(const Tokens& tokens, std::optional<uint32_t> place, Keys& keys);

  const TokenFilters filters_;
  const TokenKeyEngine* key_engine_ = nullptr;
  Tokens filtered_;
  Tokens spare_;
  std::vector<std::byte> built_;
  Keys old_keys_;
  Keys new_keys_;
};

}  // namespace nx
