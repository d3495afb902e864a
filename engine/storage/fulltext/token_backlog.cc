#include "engine/storage/fulltext/token_backlog.h"

#include <utility>

#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/storage/file/buffer_manager.h"
#include "engine/storage/file/transaction.h"
#include "engine/storage/fulltext/tokenizer.h"
#include "engine/storage/index/index_engine.h"

namespace nx {
namespace {

// The memory that the notes of one level may take.
constexpr uint64_t kMostBytes = 32 << 20;
// How many bytes of entries are inserted into the tree at once.
constexpr size_t kPortionBytes = 256 << 10;

const TnxMainIndexTokenKeyEngine& KeysOf(const TokenBacklog::Index& index) {
  return static_cast<const TnxMainIndexTokenKeyEngine&>(index.KeyEngine());
}

}  // namespace

void TokenBacklog::Add(TnxBaseTransaction& transaction, Index& index, const Tokens& tokens,
                       RefNr ref, uint32_t location) {
  if (tokens.list.empty()) return;
  if (transaction_ == nullptr) {
    // First, so that a failure leaves no backlog without a mark in the transaction's list.
    marks_.reserve(1);
    memory_.emplace(transaction.TransBufferManager().Cache());
    transaction.AddBacklog(*this);
    transaction_ = &transaction;
  }
  MarkLevel();
  index_ = &index;
  notes_.Add(tokens, KeysOf(index), ref, location);
  if (LevelIsFull()) CatchUp();
}

void TokenBacklog::MarkLevel() {
  const TnxBaseTransactionLevel* const level = &transaction_->TransLevel();
  if (marks_.empty() || marks_.back().level != level)
    marks_.push_back({level, notes_.RecordCount(), inserted_, index_});
}

bool TokenBacklog::LevelIsFull() {
  if (marks_.back().level != &transaction_->TransLevel()) return false;
  return notes_.BytesFrom(marks_.back().noted) > kMostBytes ||
         !memory_->Reserve(notes_.BytesFrom(0));
}

bool TokenBacklog::Concerns(const void* subject) const {
  return inserted_ < notes_.RecordCount() && subject == &index_->Tree();
}

void TokenBacklog::CatchUp() {
  if (transaction_ == nullptr) return;
  MarkLevel();
  taken_back_ = false;
  // From here on nothing waits, so that the tree can be read.
  const size_t first = std::exchange(inserted_, notes_.RecordCount());
  try {
    InsertFrom(first);
  } catch (...) {
    transaction_->TransLevel().MarkCorrupted();
    throw;
  }
  if (marks_.size() == 1) return Leave();
  inserted_ = marks_.back().noted;
  notes_.CutAt(inserted_);
}

void TokenBacklog::InsertFrom(size_t first) {
  if (first == notes_.RecordCount()) return;
  const TnxMainIndexTokenKeyEngine& keys = KeysOf(*index_);
  IndexTree& tree = index_->Tree();
  const size_t entry_size = tree.Layout().entry_size;
  std::vector<std::byte> portion;
  size_t filled = 0;
  const auto insert = [&] {
    const std::byte* const refused =
        tree.InsertSorted(*transaction_, Bytes(portion).first(std::exchange(filled, 0)));
    if (refused == nullptr) return;
    throw EnxServerException(
        index_->GetKeyError(TnxKeyErrorType::etInsert, refused, tree.Layout().Ref(refused)));
  };
  notes_.InOrder(first, keys, [&](Bytes token, RefNr ref, uint32_t location) {
    if (filled >= kPortionBytes) insert();
    if (filled == portion.size()) portion.resize(filled + 16 * entry_size);
    keys.BuildKeyOfToken(token, location, &portion[filled]);
    tree.CompleteEntry(&portion[filled], ref);
    filled += entry_size;
  });
  insert();
}

// Tokens that a rollback has taken out of the index are inserted again before the new level begins,
// so that the next rollback doesn't reach them.
void TokenBacklog::BeforeLevel() {
  if (taken_back_ || LevelIsFull()) CatchUp();
}

void TokenBacklog::LevelMovedOut(const TnxBaseTransactionLevel& level) noexcept {
  if (marks_.back().level != &level) return;
  marks_.back().level = level.Enclosing();
  if (marks_.size() > 1 && marks_[marks_.size() - 2].level == level.Enclosing()) marks_.pop_back();
}

void TokenBacklog::LevelRolledBack(const TnxBaseTransactionLevel& level) noexcept {
  const Mark mark = marks_.back();
  if (mark.level != &level) return;
  if (marks_.size() == 1) return Leave();
  marks_.pop_back();
  taken_back_ |= mark.inserted < inserted_;
  notes_.CutAt(mark.noted);
  inserted_ = mark.inserted;
  index_ = mark.index;
}

void TokenBacklog::Leave() noexcept {
  if (transaction_ != nullptr) std::exchange(transaction_, nullptr)->RemoveBacklog(*this);
  notes_ = {};
  memory_.reset();
  inserted_ = 0;
  taken_back_ = false;
  marks_.clear();
}

}  // namespace nx
