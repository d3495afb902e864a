#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/storage/fulltext/tokenizer.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

class TnxBaseBlobEngine;
class TnxBaseTableDescriptor;
class TnxBaseTokenIndexDescriptor;
class TnxFulltextDescriptor;
class TnxSimpleIndicesEngine;

// All full-text indices of a table, kept in step with its records. docs/design/fulltext.md tells
// how.
//
// Owned by the open table. Changes come from one transaction at a time, since they share memory for
// tokens and keys.
class TnxFulltextTableEngine {
 public:
  static void CheckValidDictionary(TnxBaseTableDescriptor& table);

  // Null for a table without full text. Makes its place in the files when it is given the
  // transaction that is creating them. Descriptor and files outlive the engine. Throws
  // kSubEngineNotSupported for a stage that is unknown here.
  static std::unique_ptr<TnxFulltextTableEngine> CreateFor(const TnxBaseTableDescriptor& table,
                                                           BlockAccessList files,
                                                           TnxBaseTransaction* creating);
  TnxFulltextTableEngine(const TnxFulltextDescriptor& descriptor, BlockAccessList files,
                         TnxBaseTransaction* creating);
  ~TnxFulltextTableEngine();

  // Where the bit arrays are and how they are found; null where there are none.
  [[nodiscard]] TnxBaseBlobEngine* BlobEngine() const { return blobs_.get(); }
  [[nodiscard]] TnxSimpleIndicesEngine* IndicesEngine() const { return indices_.get(); }
  // True if a sound table may refuse a change, because an index of tokens is unique or has several
  // sources.
  [[nodiscard]] bool MayRefuse() const { return may_refuse_; }

  // How a word stands in one of the table's own indices: as it is and, from 8-bit fields without a
  // locale, with the characters whose numbers are its bytes. Any thread may ask.
  [[nodiscard]] std::vector<std::u16string> SpellingsOf(std::u16string_view word,
                                                        std::string_view index_name) const;

  // A record before or after its change.
  struct Version {
    const std::byte* record;  // null where there is none
    BlobReader read_blob;
  };
  // Throws kKeyViolation when a token index refuses a key or turns out to be damaged. After any
  // exception the transaction's level must be rolled back.
  void UpdateIndex(TnxBaseTransaction& transaction, TnxSimpleIndicesEngine& main_indices, RefNr ref,
                   const Version& from, const Version& to);
  // The transaction or a level of it was rolled back.
  void Rollback(const TnxBaseTransaction& transaction);

 private:
  struct Pipeline;

  // `filters` are those of the hubs around the token index.
  void AddTokenIndex(Pipeline& pipeline, const TnxBaseTokenIndexDescriptor& descriptor,
                     TokenFilters filters);

  std::unique_ptr<TnxSimpleIndicesEngine> indices_;
  std::unique_ptr<TnxBaseBlobEngine> blobs_;
  std::vector<Pipeline> pipelines_;              // one for each full-text index
  std::vector<std::string> with_widened_bytes_;  // names of the table's own indices
  bool may_refuse_ = false;
  Tokens old_tokens_;
  Tokens new_tokens_;
};

}  // namespace nx
