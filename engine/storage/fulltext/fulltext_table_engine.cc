/*
 * Builds a pipeline for each full-text index of a table: a tokenizer and the token indices that
 * its tree of hubs leads to. UpdateIndex tokenizes a record as it was and as it will be, and hands
 * both token lists to every token index of the pipeline. Those store their tokens either in one of
 * the table's own indices or in bit arrays, for which this engine keeps the BLOBs and the indices
 * that find them. While building, it also notes which indices may refuse a key and which hold
 * widened bytes, for MayRefuse and SpellingsOf.
 */
#include "engine/storage/fulltext/fulltext_table_engine.h"

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/storage/fulltext/token_index.h"
#include "engine/storage/index/indices_engine.h"
#include "engine/storage/table/blob_engine.h"

namespace nx {
namespace {

// How many token indices below the hub store their tokens in this index of the table.
int CountUsers(const TnxTokenIndexHubDescriptor& hub, int32_t main_index) {
  // Hubs can be nested, so the count descends into each inner one.
  int users = 0;
  for (const auto& stage : hub.Stages()) {
    if (const auto* inner = dynamic_cast<const TnxTokenIndexHubDescriptor*>(&*stage))
      users += CountUsers(*inner, main_index);
    if (const auto* own = dynamic_cast<const TnxMainIndexTokenIndexDescriptor*>(&*stage))
      users += own->MainIndexNumber() == main_index ? 1 : 0;
  }
  return users;
}

// True if the index may refuse a key although the table is sound. It may be unique, and another
// record has the same word. Or several token indices fill it, and another one has added the word
// for this record.
bool MayRefuseKeys(const TnxMainIndexTokenIndexDescriptor& descriptor) {
  // The count runs over all full-text indices of the table and includes the descriptor itself, so
  // that 1 means no other source.
  int users = 0;
  for (const auto& index : descriptor.FindParentOfType<TnxFulltextDescriptor>()->FulltextIndices())
    users += CountUsers(index->TokenIndexHub(), descriptor.MainIndexNumber());
  return users > 1 || descriptor.MainIndex().idDups != TnxIndexDups::idAll;
}

}  // namespace

// The tokenizer runs once for each version of a record, however many token indices share its
// tokens.
struct TnxFulltextTableEngine::Pipeline {
  [[nodiscard]] TokenIndex::Version Read(const Version& version, Tokens& tokens) {
    tokenizer.Tokenize(version.record, version.read_blob, tokens);
    // The test for a missing record comes first, since location can be looked up in an existing
    // one alone. Both cases yield a version without a location.
    if (version.record == nullptr || location.IsNull(version.record))
      return {version.record, std::nullopt, tokens};
    return {version.record, Load<uint32_t>(version.record + location.offset), tokens};
  }

  Tokenizer tokenizer;
  FieldSlot location;
  std::vector<std::unique_ptr<TokenIndex>> indices;
};

void TnxFulltextTableEngine::CheckValidDictionary(TnxBaseTableDescriptor& table) {
  TnxFulltextDescriptor* const fulltext = FindFulltextDescriptor(table);
  if (fulltext == nullptr) return;
  if (const TnxBaseBlobDescriptor* blobs = fulltext->BlobDescriptor())
    TnxBaseBlobEngine::CheckValidDescriptor(*blobs);
  if (TnxTokenIndicesDescriptor* indices = fulltext->IndicesDescriptor())
    TnxSimpleIndicesEngine::CheckValidDescriptor(*indices);
}

std::unique_ptr<TnxFulltextTableEngine> TnxFulltextTableEngine::CreateFor(
    const TnxBaseTableDescriptor& table, BlockAccessList files, TnxBaseTransaction* creating) {
  const TnxFulltextDescriptor* const fulltext = FindFulltextDescriptor(table);
  if (fulltext == nullptr) return nullptr;
  return std::make_unique<TnxFulltextTableEngine>(*fulltext, files, creating);
}

TnxFulltextTableEngine::TnxFulltextTableEngine(const TnxFulltextDescriptor& descriptor,
                                               BlockAccessList files, TnxBaseTransaction* creating)
    : indices_(MakeEngine<TnxSimpleIndicesEngine>(descriptor.IndicesDescriptor(), creating, files,
                                                  nullptr)),
      blobs_(MakeEngine<TnxBaseBlobEngine>(descriptor.BlobDescriptor(), creating, files)) {
  for (const auto& index : descriptor.FulltextIndices()) {
    Pipeline pipeline{Tokenizer(*index), index->Fields()->SlotAt(index->LocationField()), {}};
    AddTokenIndex(pipeline, index->TokenIndexHub(), {});
    // An index without any token index is dropped, which saves tokenizing its text at every
    // change.
    if (!pipeline.indices.empty()) pipelines_.push_back(std::move(pipeline));
  }
}

// Defined here because Pipeline and the two engines are incomplete types in the header.
TnxFulltextTableEngine::~TnxFulltextTableEngine() = default;

void TnxFulltextTableEngine::AddTokenIndex(Pipeline& pipeline,
                                           const TnxBaseTokenIndexDescriptor& descriptor,
                                           TokenFilters filters) {
  // The filters are passed by value: what a hub appends reaches everything below it but not its
  // siblings. Under a hub with filter A, a stage with filter B gets A and B, and the next stage
  // starts from A again.
  filters.Append(descriptor.TokenFilterHub());
  if (const auto* hub = dynamic_cast<const TnxTokenIndexHubDescriptor*>(&descriptor)) {
    for (const auto& inner : hub->Stages()) AddTokenIndex(pipeline, *inner, filters);
  } else if (const auto* own = dynamic_cast<const TnxMainIndexTokenIndexDescriptor*>(&descriptor)) {
    const bool may_refuse = MayRefuseKeys(*own);
    pipeline.indices.push_back(TokenIndex::For(*own, std::move(filters), may_refuse));
    // One index that may refuse is enough to make the whole engine answer so.
    may_refuse_ |= may_refuse;
    if (pipeline.tokenizer.WidensBytes()) with_widened_bytes_.push_back(own->MainIndex().Name());
  } else if (const auto* bits = dynamic_cast<const TnxBitArrayTokenIndexDescriptor*>(&descriptor)) {
    // The factory may return null, and then this descriptor adds nothing to the pipeline.
    if (auto index = TokenIndex::For(*bits, std::move(filters), indices_.get(), blobs_.get()))
      pipeline.indices.push_back(std::move(index));
  } else {
    RaiseUnknownStage("TokenIndex", descriptor.ClassName());
  }
}

// The word itself always comes first. A second spelling follows where bytes were widened: if the
// code page has the euro sign as byte 0x80, that word is also returned as the character U+0080.
std::vector<std::u16string> TnxFulltextTableEngine::SpellingsOf(std::u16string_view word,
                                                                std::string_view index_name) const {
  std::vector<std::u16string> spellings{std::u16string(word)};
  if (std::ranges::count(with_widened_bytes_, index_name) == 0) return spellings;
  const CodePage& ansi = CodePage::For(0);
  // Room for the worst case; the encoder reports how much of it was used.
  std::vector<std::byte> bytes(word.size() * ansi.MaxCharacterSize());
  const auto [size, fit] = ansi.Encode(word, bytes);
  std::u16string widened;
  for (const std::byte byte : Bytes(bytes).first(size)) widened += std::to_integer<char16_t>(byte);
  // A word that doesn't fit the code page completely has no faithful bytes to widen, and an
  // identical spelling would make a search find everything twice.
  if (fit == CodePage::Fit::kWhole && widened != word) spellings.push_back(std::move(widened));
  return spellings;
}

void TnxFulltextTableEngine::UpdateIndex(TnxBaseTransaction& transaction,
                                         TnxSimpleIndicesEngine& main_indices, RefNr ref,
                                         const Version& from, const Version& to) {
  for (auto pipeline = pipelines_.rbegin(); pipeline != pipelines_.rend(); ++pipeline) {
    // Both token lists are members that the next pipeline fills again, so a Change is good for
    // this round alone. If an index throws, those before it have been updated already, and the
    // rollback of the level has to undo that.
    const TokenIndex::Change change{transaction, main_indices, ref,
                                    pipeline->Read(from, old_tokens_),
                                    pipeline->Read(to, new_tokens_)};
    for (const auto& index : pipeline->indices) index->Update(change);
  }
}

void TnxFulltextTableEngine::Rollback(const TnxBaseTransaction& transaction) {
  // A table whose full text needs no bit arrays may have no BLOB engine.
  if (blobs_ != nullptr) blobs_->Rollback(transaction);
}

}  // namespace nx
