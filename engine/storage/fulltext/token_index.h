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

  // Neither function keeps the descriptor. The first makes an index that puts insertions off,
  // unless the index may refuse them. The second returns null for an index that keeps nothing. Its
  // engines must outlive the result, and may be null where the descriptor has no index.
  static std::unique_ptr<TokenIndex> For(const TnxMainIndexTokenIndexDescriptor& descriptor,
                                         TokenFilters filters, bool may_refuse);
  static std::unique_ptr<TokenIndex> For(const TnxBitArrayTokenIndexDescriptor& descriptor,
                                         TokenFilters filters, TnxSimpleIndicesEngine* indices,
                                         TnxBaseBlobEngine* blobs);
  virtual ~TokenIndex() = default;

  // Opens its scopes itself. Throws kKeyViolation when a key to be removed is missing or a key to
  // be added exists; the index is then half changed. For an insertion that is put off, that happens
  // later.
  void Update(const Change& change);

 protected:
  explicit TokenIndex(TokenFilters filters) : filters_(std::move(filters)) {}

  // Called first for each change. Returns the engine of the keys that follow.
  virtual const TokenKeyEngine& Prepare(const Change& change) = 0;
  // The number that stands for the record in the index beside its reference number. Nothing if the
  // index can't hold the record.
  [[nodiscard]] virtual std::optional<uint32_t> PlaceOf(const Version& version) const = 0;
  // Puts off storing the keys of a new record. Returns false if they must be stored at once.
  virtual bool PutOff(const Change& /*change*/, uint32_t /*place*/) { return false; }
  // Builds each key of the token in a NewKey.
  virtual void BuildKeys(std::u16string_view token, int16_t field, uint32_t place) = 0;
  virtual void ProcessToken(const Change& change, const std::byte* key, uint32_t place,
                            bool add) = 0;

  // The tokens as this index stores them; valid until the next call.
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
