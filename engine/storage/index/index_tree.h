#pragma once

#include <array>
#include <cstdint>
#include <limits>
#include <optional>

#include "engine/dictionary/key/key_engine.h"
#include "engine/storage/file/block_access.h"
#include "engine/storage/index/index_page.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {

inline constexpr BlockKind kIndexBlock = {kIndexSignature, ErrorCode::kNotAnIndexBlock, "index"};

// A place between the entries of an index: before or behind all whose key equals a given one in its
// first fields, or before the entry of one record.
struct IndexBound {
  static constexpr RefNr kBeforeEqual = std::numeric_limits<RefNr>::min();
  static constexpr RefNr kBehindEqual = std::numeric_limits<RefNr>::max();

  const std::byte* key = nullptr;
  // As CompareKey takes them; not together with a record's number.
  uint32_t field_count = 0;
  uint32_t partial_length = 0;
  RefNr ref = kBeforeEqual;
};

// Where an entry stands.
struct IndexPlace {
  TnxBlockNumber page = kNoBlock;
  uint32_t slot = 0;
  friend bool operator==(const IndexPlace&, const IndexPlace&) = default;
};

class IndexWalk;  // see index_walk.h

// The tree of one index: the order of its entries, its pages, and the few counters that it keeps in
// a block shared with the file's other indices. docs/format/index_format.md draws them.
//
// Part of an index engine, which brings the transaction and BlockScope of its caller. Reading
// changes nothing here, so any number of threads may do it. Every page read is checked; what isn't
// a tree throws kNotAnIndexBlock and never leads in circles. The tree may be the subject of a
// Backlog: every way into it begins with Counter or FindLeaf, which let the transaction catch up.
class IndexTree {
 public:
  enum class Duplicates { kNone, kWithNulls, kAll };
  struct Home {
    TnxBlockAccess& file;
    int32_t owner;
    TnxBlockNumber counters;
    uint32_t index;  // among those that share the counters
  };

  IndexTree(const TnxBaseKeyEngine& key_engine, bool keys_are_refs, Duplicates duplicates,
            const Home& home);

  // The pages from the root to a leaf, and which child led on.
  struct Way {
    static constexpr uint32_t kMaxDepth = 32;  // more than a tree of 2^32 pages has
    struct Step {
      TnxBlockNumber page;
      uint32_t child;
    };
    std::array<Step, kMaxDepth> steps;
    uint32_t depth = 0;
  };
  // Walks that stand before all entries, behind all, and at the bound. Add their steps to `way`.
  [[nodiscard]] IndexWalk Begin(const TnxBaseTransaction* transaction, Way* way = nullptr) const;
  [[nodiscard]] IndexWalk End(const TnxBaseTransaction* transaction, Way* way = nullptr) const;
  [[nodiscard]] IndexWalk At(const TnxBaseTransaction* transaction, const IndexBound& bound,
                             Way* way = nullptr) const;
  // The slot of the first entry of a leaf that lies behind the bound, or the slot behind the last
  // entry.
  [[nodiscard]] uint32_t SlotAt(const std::byte* leaf, const IndexBound& bound) const;

  // These four change the tree. What they throw may leave it half changed, so that the
  // transaction's level must be rolled back. They don't look at the deadline.

  // Nothing when the key is refused as a duplicate.
  std::optional<IndexPlace> Insert(TnxBaseTransaction& transaction, const std::byte* key,
                                   RefNr ref);
  // Entries as a leaf has them, in their order and all different, for a tree whose keys may repeat.
  // Opens its scopes itself. Stops at an entry that the tree has already, and returns it; else
  // null.
  [[nodiscard]] const std::byte* InsertSorted(TnxBaseTransaction& transaction, Bytes entries);
  // Where an entry was: beside another one, or nowhere once the tree is empty.
  struct Crack {
    IndexPlace neighbour;
    bool after = false;
  };
  // Nothing when there is no such entry.
  std::optional<Crack> Remove(TnxBaseTransaction& transaction, const std::byte* key, RefNr ref);
  void RemoveAll(TnxBaseTransaction& transaction);
  // Counts how often a page was taken for change. While the number stays the same, so does the
  // tree.
  [[nodiscard]] uint64_t PagesTaken() const { return pages_taken_; }

  [[nodiscard]] const IndexPageLayout& Layout() const { return layout_; }
  [[nodiscard]] Duplicates AllowedDuplicates() const { return duplicates_; }
  // Equal keys are ordered by the record's number, which then stands in internal pages too.
  [[nodiscard]] bool OrderedByRef() const { return layout_.separator_size > layout_.key_size; }

  // True if this entry keeps the index from taking the key for the record.
  [[nodiscard]] bool Excludes(const std::byte* entry, const std::byte* key, RefNr ref) const;

  // Throws unless the number is that of a page of the tree.
  [[nodiscard]] const std::byte* ReadPage(const TnxBaseTransaction* transaction,
                                          TnxBlockNumber number) const;
  // The leaf that once had this number and mark, or null when it is gone.
  [[nodiscard]] const std::byte* FindLeaf(const TnxBaseTransaction* transaction,
                                          TnxBlockNumber number, uint32_t mark) const;
  // `array` as in index_counters.
  [[nodiscard]] uint32_t Counter(const TnxBaseTransaction* transaction, size_t array) const;

  // What follows is for the bulk builder, which makes the pages of an empty index itself.

  struct Page {
    TnxBlockNumber number;
    std::byte* bytes;
  };
  Page AddPage(TnxBaseTransaction& transaction, IndexPageType type);
  std::byte* DirtyPage(TnxBaseTransaction& transaction, TnxBlockNumber number);
  // Adds the record's number to a leaf's entry that already has its key.
  void CompleteEntry(std::byte* entry, RefNr ref) const;
  void SetCounter(TnxBaseTransaction& transaction, size_t array, uint32_t value);

  [[nodiscard]] uint32_t IndexNumber() const { return home_.index; }
  // Called when an index before this one was removed.
  void LowerIndexNumber() { --home_.index; }

 private:
  friend class IndexWalk;

  // Two neighbours below one page, and the number of the key that separates them there.
  struct Siblings {
    TnxBlockNumber parent;
    uint32_t separator;
    TnxBlockNumber left, right;
  };
  // A place between the entries of a leaf, given by how many lie before it.
  struct Gap {
    TnxBlockNumber page;
    uint32_t position;
  };

  [[noreturn]] void RaiseInvalidPage(TnxBlockNumber number) const;
  struct Between;
  [[nodiscard]] uint32_t CountBefore(const std::byte* entries, uint32_t count, size_t stride,
                                     const IndexBound& bound, Between& between) const;
  // The place of the bound: a slot, or in an internal page a child.
  [[nodiscard]] uint32_t ItemAt(const std::byte* page, const IndexBound& bound,
                                Between& between) const;
  template <typename ChooseItem>
  IndexWalk Descend(const TnxBaseTransaction* transaction, ChooseItem choose_item, Way* way) const;

  void DeletePage(TnxBaseTransaction& transaction, TnxBlockNumber number);
  void AddToCounter(TnxBaseTransaction& transaction, size_t array, int32_t change);
  void Link(TnxBaseTransaction& transaction, const Page& leaf, TnxBlockNumber next);

  [[nodiscard]] IndexWalk BehindLast(const TnxBaseTransaction& transaction,
                                     const IndexBound& bound) const;
  [[nodiscard]] bool IsDuplicate(const IndexWalk& at, const IndexBound& bound) const;
  void WriteEntry(std::byte* leaf, uint32_t slot, const IndexBound& bound) const;
  IndexPlace InsertFirst(TnxBaseTransaction& transaction, const IndexBound& bound);
  IndexPlace SplitAndInsert(TnxBaseTransaction& transaction, const Page& left, uint32_t slot,
                            const IndexBound& bound, Way& way);
  Page AddLeafBehind(TnxBaseTransaction& transaction, const Page& left);
  void InsertAboveLeaves(TnxBaseTransaction& transaction, Way& way, const Page& left,
                         const Page& right);
  void InsertAbove(TnxBaseTransaction& transaction, Way& way, std::byte* separator,
                   TnxBlockNumber left, TnxBlockNumber right);

  uint32_t InsertRun(TnxBaseTransaction& transaction, Bytes entries);
  [[nodiscard]] uint32_t RunLength(const IndexWalk& at, Bytes entries) const;

  std::optional<Siblings> SiblingsBelow(TnxBaseTransaction& transaction,
                                        const Way::Step& above) const;
  void SetSeparatorBehind(TnxBaseTransaction& transaction, const Way& way, const std::byte* last);
  void BalanceLeaf(TnxBaseTransaction& transaction, Way& way, Gap& gap);
  void BalanceAbove(TnxBaseTransaction& transaction, Way& way);
  void RemoveSibling(TnxBaseTransaction& transaction, const Siblings& siblings);
  void DeleteBelow(TnxBaseTransaction& transaction, TnxBlockNumber number, uint32_t depth,
                   BlockScope& scope);

  const TnxBaseKeyEngine& key_engine_;
  const Duplicates duplicates_;
  const IndexPageLayout layout_;
  Home home_;
  const uint16_t stamp_;  // a part of the mark of every page that this tree makes
  // The last leaf, if the last insertion was made behind all entries: the next one often is too.
  TnxBlockNumber last_leaf_ = kNoBlock;
  uint32_t last_leaf_mark_ = 0;
  uint64_t pages_taken_ = 0;
};

}  // namespace nx
