/*
 * Random steps go to real indices and to a std::set that models them, and the results of the
 * indices are checked against what the set predicts. Model::Step draws a number that selects a
 * write, a change of transaction level, a search, a cursor move or a full comparison. The set of
 * the innermost transaction level supplies the expected values, while each cursor pairs a real
 * path with the entry it should stand on. An ASSERT leaves just the function it stands in, so the
 * test loop looks for a fatal failure before it takes another step.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <random>
#include <set>
#include <utility>
#include <vector>

#include "engine/base/setting_testing.h"
#include "engine/storage/index/index_bulk_builder.h"
#include "engine/storage/index/index_testing.h"

namespace nx {
namespace {

using enum TnxIndexPathPosition;
using enum TnxSearchKeyAction;

// What an index should hold, in its order: nulls first.
struct Entry {
  // An empty optional compares less than any number, which puts nulls first in the set.
  std::optional<int32_t> number;
  // The test draws refs from 1 up, so {number, 0} sorts before all entries of that number and
  // serves as a lower bound.
  RefNr ref;
  friend auto operator<=>(const Entry&, const Entry&) = default;
};
using Entries = std::set<Entry>;

// Random work on two like indices and on a plain set, while cursors stand in the index.
class Model {
 public:
  Model(TnxIndexDups dups, int32_t filler_length, uint32_t seed)
      : table_({dups, dups}, filler_length), dups_(dups), random_(seed) {
    // Drawn once for each model: a small range gives many equal keys, a large one mostly different
    // keys. It must be set before the first PickNumber, which divides by it.
    range_ = 1 + Pick(3000);
    PlaceCursors();
  }

  // The bounds are shares of 1000. With inserting_ at 500, steps 0 to 499 insert, 500 to 699
  // delete, 700 to 709 begin or end a level, 710 to 799 search, 800 to 994 move a cursor, and the
  // last five compare everything.
  void Step() {
    table_.storage.scope.Renew();
    const uint32_t step = Pick(1000);
    if (step < 2 && dups_ == TnxIndexDups::idAll) return InsertSorted();
    if (step < inserting_) return Insert();
    if (step < 700) return Delete();
    if (step < 705) return BeginLevel();
    if (step < 710) return EndLevel();
    Cursor& cursor = cursors_[Pick(cursors_.size())];
    if (step < 800) return Find(cursor);
    if (step < 995) return Move(cursor);
    // The new share is 200 to 599, and deletions get the rest up to 700. At 200 there are 500
    // deletions to 200 insertions, so the index tends to shrink; at 599 it tends to grow.
    inserting_ = 200 + Pick(400);
    Compare();
  }

 private:
  // On the entry or beside where it is or was; without one at an end of the table.
  struct Cursor {
    TnxBaseIndexPath path;
    std::optional<Entry> entry;
  };

  // The bound must not be 0. The standard fixes the output of mt19937, so a seed gives the same
  // numbers everywhere; an added or reordered call changes all that follow it.
  uint32_t Pick(size_t bound) { return static_cast<uint32_t>(random_() % bound); }
  // One in twenty is null. The others lie around zero: a range of 5 gives -2 to 2.
  std::optional<int32_t> PickNumber() {
    if (Pick(20) == 0) return std::nullopt;
    return static_cast<int32_t>(Pick(range_)) - static_cast<int32_t>(range_ / 2);
  }

  const TnxStaticKeyBstarTreeIndexEngine& Index() { return table_.engine->Index(0); }
  TnxBaseTransaction& Transaction() { return *table_.storage.transaction; }
  // Refers to the innermost level, so the reference and iterators into it must not be used after
  // that level is popped.
  Entries& Now() { return levels_.back(); }

  void PlaceCursors() { cursors_.assign(5, {TnxBaseIndexPath(Index()), std::nullopt}); }

  // Where the entry is, or another one that has its place: without duplicates the key is enough.
  Entries::iterator FindAgain(const Entry& entry) {
    // Where keys may repeat, number and ref must both match. With idNone, {5, 10} may have been
    // deleted and {5, 3} inserted since; the latter then has the place.
    if (dups_ != TnxIndexDups::idNone) return Now().find(entry);
    const auto found = Now().lower_bound({entry.number, 0});
    return found != Now().end() && found->number == entry.number ? found : Now().end();
  }

  void Insert() {
    const Entry entry{PickNumber(), 1 + Pick(1000)};
    const bool may_repeat =
        dups_ == TnxIndexDups::idAll || (dups_ == TnxIndexDups::idNull && !entry.number);
    // Looks for any entry with this number, whatever its ref, since that is what a refused
    // duplicate depends on.
    const auto same = Now().lower_bound({entry.number, 0});
    const bool repeats = same != Now().end() && same->number == entry.number;
    // The set is left alone if the rule on duplicates refuses the entry. Where repeats are
    // allowed, insert still fails if the same number and ref are there already.
    const bool taken = (may_repeat || !repeats) && Now().insert(entry).second;
    ASSERT_EQ(table_.Insert(entry.number, entry.ref) == ErrorCode::kSuccess, taken);
  }

  // Long runs and single entries, up to one that the index has already.
  void InsertSorted() {
    Entries entries;
    for (uint32_t runs = Pick(5); runs > 0; --runs) {
      Entry entry{PickNumber(), 1 + Pick(1000)};
      // A run has 1 to 1024 entries with one number and rising refs. The set sorts the runs and
      // drops what they have in common.
      for (uint32_t left = 1 + Pick(1 << Pick(11)); left > 0; --left, ++entry.ref)
        entries.insert(entry);
    }
    // This entry is in the index already, so the insertion must stop at it or earlier.
    if (!Now().empty() && Pick(4) == 0) entries.insert(*Now().rbegin());
    const size_t size = Index().Tree().Layout().entry_size;
    std::vector<std::byte> bytes(entries.size() * size);
    for (size_t at = 0; const Entry& entry : entries) {
      std::ranges::copy(table_.Key(entry.number), &bytes[at]);
      // The exchange hands over the offset of the current entry and moves on to the next in one
      // go.
      Index().Tree().CompleteEntry(&bytes[std::exchange(at, at + size)], entry.ref);
    }
    size_t taken = 0;
    // The set takes entries up to the first that it has already. If the third of three is a
    // repeat, taken is two entry sizes, and the index must return a pointer to the third. If all
    // go in, it must return null.
    for (auto entry = entries.begin(); entry != entries.end() && Now().insert(*entry++).second;)
      taken += size;
    // This bypasses the table, so both indices have to be filled here to stay alike.
    for (const uint32_t index : {0, 1}) {
      ASSERT_EQ(table_.engine->Index(index).Tree().InsertSorted(Transaction(), bytes),
                taken == bytes.size() ? nullptr : &bytes[taken]);
    }
  }

  void Delete() {
    // Takes the first entry at or behind a random place, so that most draws hit something even if
    // the index is sparse.
    const auto entry = Now().lower_bound({PickNumber(), 1 + Pick(1000)});
    if (entry == Now().end()) return;
    Cursor& cursor = cursors_[Pick(cursors_.size())];
    const bool through_cursor = Now().size() > 1 && Pick(10) == 0;
    ASSERT_EQ(table_.Delete(entry->number, entry->ref, through_cursor ? &cursor.path : nullptr),
              ErrorCode::kSuccess);
    // The path given to Delete now belongs to the deleted entry. This must be noted before erase
    // ends the iterator's life. Other cursors on the entry are left as they are; Move finds out
    // about them.
    if (through_cursor) cursor.entry = *entry;
    Now().erase(entry);
  }

  void BeginLevel() {
    // One outer level and at most two nested ones.
    if (levels_.size() == 3) return;
    Transaction().StartNested(true);
    levels_.push_back(Now());
  }

  void EndLevel() {
    const bool keep = Pick(2) == 0;
    if (levels_.size() > 1) {
      keep ? Transaction().Commit() : Transaction().Rollback();
      // A nested commit hands its entries to the level around it; a rollback just drops the copy
      // made by BeginLevel.
      if (keep) levels_[levels_.size() - 2] = Now();
      levels_.pop_back();
      return;
    }
    keep ? table_.storage.Commit() : table_.storage.Rollback();
    if (keep) committed_ = Now();
    // Changes nothing after a commit; after a rollback it brings back the last committed entries.
    Now() = committed_;
    if (Pick(4) != 0) return;
    Pick(2) == 0 ? table_.Reopen() : ReplaceFirstIndex();
    // The paths were made for the index that stood first before, so they are replaced by new ones.
    PlaceCursors();
  }

  // The second index moves up, and a new one is filled behind it.
  void ReplaceFirstIndex() {
    // Searches and comparisons use index 0. From here on they check the former second index, and
    // after a further replacement the one built here in bulk.
    table_.RemoveIndex(0);
    table_.AddDescriptor(dups_);
    table_.engine->AddIndex(Transaction(), 1);
    TnxBaseBulkBuilder builder;
    builder.AddIndex(Transaction(), table_.engine->Index(1));
    for (const Entry& entry : Now())
      ASSERT_EQ(builder.InsertKey(entry.ref, table_.Record(entry.number).data()),
                ErrorCode::kSuccess);
    builder.Finalize(Transaction());
    table_.storage.Commit();
  }

  void Expect(Cursor& cursor, Entries::iterator entry, bool forward) {
    cursor.entry = entry == Now().end() ? std::nullopt : std::optional(*entry);
    if (!cursor.entry) {
      // A move or search that runs out of entries must leave the path at the end it was heading
      // for.
      ASSERT_TRUE(forward ? cursor.path.IsEof() : cursor.path.IsBof());
    } else {
      ASSERT_TRUE(cursor.path.IsOnKey());
      ASSERT_EQ(cursor.path.RefNr(), entry->ref);
    }
  }
  // The entry before this place, or none.
  Entries::iterator Before(Entries::iterator place) {
    // Now().end() stands for no entry, as in the other expected values. Before(Now().end()) is the
    // last entry, or none if the set is empty.
    return place == Now().begin() ? Now().end() : std::prev(place);
  }

  void Find(Cursor& cursor) {
    const std::optional<int32_t> number = PickNumber();
    const auto action = static_cast<TnxSearchKeyAction>(Pick(6));
    const std::vector<std::byte> key = table_.Key(number);
    const bool found =
        Index().FindKey(&Transaction(), {.key = key.data()}, action, nullptr, cursor.path);
    // The entries of the number are those from first up to behind. With 1, 3, 3, 5 and a search
    // for 3, they are the first 3 and the 5; with a search for 4, both are the 5, and nothing is
    // equal.
    const auto first = Now().lower_bound({number, 0});
    const auto behind = Now().upper_bound({number, INT64_MAX});
    const bool forward = action == skaGreaterEqual || action == skaGreater;
    Entries::iterator expected;
    switch (action) {
      case skaEqualFirst:
        expected = first == behind ? Now().end() : first;
        break;
      case skaEqualLast:
        expected = first == behind ? Now().end() : std::prev(behind);
        break;
      case skaGreaterEqual:
        expected = first;
        break;
      case skaGreater:
        expected = behind;
        break;
      case skaSmallerEqual:
        expected = Before(behind);
        break;
      default:
        expected = Before(first);
    }
    ASSERT_EQ(found, expected != Now().end());
    if (!found && (action == skaEqualFirst || action == skaEqualLast)) {
      // Where a failed search for an equal key leaves the path is not checked. It is set to a
      // known place that fits a cursor without an entry.
      cursor.path.SetToBof();
      cursor.entry = std::nullopt;
    } else {
      Expect(cursor, expected, forward);
    }
  }

  void Move(Cursor& cursor) {
    if (Pick(5) == 0) Pick(2) == 0 ? cursor.path.SetToCrackBefore() : cursor.path.SetToCrackAfter();
    const bool forward = Pick(2) == 0;
    Entries::iterator expected;
    if (!cursor.entry) {
      // A path of unknown position counts as standing before the first entry when moving forward
      // and behind the last when moving backward.
      const bool at_start = !cursor.path.IsEof();
      const bool was_unknown = cursor.path.Position() == ippUnknown;
      expected = forward && at_start                      ? Now().begin()
                 : !forward && (!at_start || was_unknown) ? Before(Now().end())
                                                          : Now().end();
    } else {
      // Must be read before the validation, which may itself mark the path as deleted. A path once
      // marked stays so, even if the same entry has been inserted again.
      const bool was_deleted = cursor.path.IsDeleted();
      Index().ValidateIndexPath(&Transaction(), cursor.path);
      auto at = FindAgain(*cursor.entry);
      if (Now().empty()) {
        ASSERT_TRUE(cursor.path.IsBof());
        cursor.entry = std::nullopt;
        return;
      }
      ASSERT_EQ(cursor.path.IsDeleted(), was_deleted || !Now().contains(*cursor.entry));
      if (cursor.path.IsDeleted()) {
        ASSERT_TRUE(cursor.path.IsOnCrack());
        // If nothing has taken the deleted entry's place, the next entry in order is the one that
        // a forward move must reach.
        if (at == Now().end()) at = Now().lower_bound(*cursor.entry);
        expected = forward ? at : Before(at);
      } else {
        const TnxIndexPathPosition position = cursor.path.Position();
        if (forward) {
          // From the crack before an entry, a forward move reaches the entry itself; from the key
          // or the crack behind it, the next one. Backward it is the mirror image.
          expected = position == ippOnCrackBefore ? at : std::next(at);
        } else {
          expected = position == ippOnCrackAfter ? at : Before(at);
        }
      }
    }
    const bool moved = forward ? Index().NextKey(&Transaction(), nullptr, cursor.path)
                               : Index().PrevKey(&Transaction(), nullptr, cursor.path);
    ASSERT_EQ(moved, expected != Now().end());
    Expect(cursor, expected, forward);
  }

  void Compare() {
    ASSERT_EQ(Index().GetKeyCount(&Transaction()), Now().size());
    TnxRangeInfo ends[2];
    // The ends are drawn independently, so the start may lie behind the end. Then no entry passes
    // both tests below, and the index must find nothing either.
    for (TnxRangeInfo& end : ends)
      end = {table_.Key(PickNumber()), 1, 0, Pick(2) == 0, Pick(3) != 0};
    const IndexSelection selection{&ends[0], &ends[1]};
    std::vector<RefNr> expected;
    for (const Entry& entry : Now()) {
      const std::vector<std::byte> key = table_.Key(entry.number);
      const TnxBaseKeyEngine& order = Index().KeyEngine();
      const int to_start = order.CompareKey(key.data(), ends[0].riKey.data());
      const int to_end = order.CompareKey(key.data(), ends[1].riKey.data());
      // An end that is not valid sets no bound; an exclusive one also leaves out the keys equal to
      // it.
      if (ends[0].riValid && (to_start < 0 || (to_start == 0 && ends[0].riExclusive))) continue;
      if (ends[1].riValid && (to_end > 0 || (to_end == 0 && ends[1].riExclusive))) continue;
      expected.push_back(entry.ref);
    }
    for (const bool backward : {false, true}) {
      CompareRange(selection, expected, backward);
      std::ranges::reverse(expected);
    }
    // An estimate need not be exact, but it must not exceed the number of entries.
    ASSERT_LE(Index().EstimateRecordCount(&Transaction(), selection), Now().size());
    for (const bool forward : {true, false})
      for (const bool counted : {true, false}) CompareGroups(forward, counted);
  }

  void CompareGroups(bool forward, bool counted) {
    std::vector<std::pair<std::vector<std::byte>, uint64_t>> expected;
    for (const Entry& entry : Now()) {
      std::vector<std::byte> key = table_.Key(entry.number);
      if (expected.empty() || expected.back().first != key) expected.emplace_back(key, 0);
      ++expected.back().second;
    }
    if (!forward) std::ranges::reverse(expected);
    auto group = expected.begin();
    const auto is_next = [&](const std::byte* key, uint64_t entries) {
      // Without counting, any number from 1 to the group's size will do. For a group of 3, 4 fails
      // as 3 >= 3, and 0 fails because 0 - 1 wraps around to the largest value.
      if (group == expected.end() || !std::equal(group->first.begin(), group->first.end(), key) ||
          (counted ? entries != group->second : entries - 1 >= group->second))
        return false;
      ++group;
      return true;
    };
    Index().VisitGroups(&Transaction(), forward, 1, counted, is_next);
    // The iterator advances on a match alone, so reaching the end means that every group came in
    // its order.
    ASSERT_EQ(expected.end() - group, 0);
  }

  // Reads the selection in three ways: in one iteration, step by step, and by position. The caller
  // passes the refs already in the order of the direction.
  void CompareRange(const IndexSelection& selection, const std::vector<RefNr>& expected,
                    bool backward) {
    std::vector<RefNr> found;
    TnxBaseIndexPath path(Index());
    const auto take = [&](RefNr ref, const std::byte*) {
      found.push_back(ref);
      return TnxKeyIteratorResult::kirContinue;
    };
    backward ? Index().IterateBackward(&Transaction(), selection, take, std::nullopt, path)
             : Index().Iterate(&Transaction(), selection, take, std::nullopt, path);
    ASSERT_EQ(found, expected);
    ASSERT_TRUE(backward ? path.IsBof() : path.IsEof());

    found.clear();
    path.Clear();
    const auto step = [&] {
      // Step enters the selection from outside. After that, just the end that lies ahead needs to
      // be given as a limit.
      if (!path.IsInside()) return Index().Step(&Transaction(), selection, !backward, path);
      return backward ? Index().PrevKey(&Transaction(), nullptr, path, selection.range_start)
                      : Index().NextKey(&Transaction(), nullptr, path, selection.range_end);
    };
    while (step()) found.push_back(path.RefNr());
    ASSERT_EQ(found, expected);

    // Goes up to two past the last entry: 3 entries give 1 to 5, where 4 and 5 must fail. An empty
    // selection fails at once.
    uint32_t position = 1 + Pick(expected.size() + 2);
    const ErrorCode result = Index().RecNoSet(&Transaction(), selection, backward, position, path);
    if (position > expected.size()) {
      ASSERT_EQ(result, backward ? ErrorCode::kBeginningOfTable : ErrorCode::kEndOfTable);
      return;
    }
    ASSERT_EQ(result, ErrorCode::kSuccess);
    ASSERT_EQ(path.RefNr(), expected[position - 1]);
    uint32_t again = 0;
    // The way back: the position computed from the path must be the one that led to it.
    ASSERT_EQ(Index().RecNoGet(&Transaction(), selection, backward, path, again),
              ErrorCode::kSuccess);
    ASSERT_EQ(again, position);
  }

  TestIndices table_;
  TnxIndexDups dups_;
  std::mt19937 random_;
  uint32_t range_ = 0;
  uint32_t inserting_ = 500;  // in 1000 steps
  Entries committed_;
  // Starts with one empty set. EndLevel keeps the outermost level, so Now() has one to refer to.
  std::vector<Entries> levels_{1};  // what the index holds at each level of the transaction
  std::vector<Cursor> cursors_;
};

// NX_MODEL_STEPS asks for more than the usual steps.
TEST(IndexModelTest, HoldsWhatAPlainSetHolds) {
  const uint32_t steps = TestSetting("NX_MODEL_STEPS", 20'000);
  for (uint32_t seed = 1; seed <= 6; ++seed) {
    // Six seeds run each of the three values twice, once with each filler length: seeds 1 and 4
    // share a value, but 1 has 900 and 4 has 1.
    const auto dups = static_cast<TnxIndexDups>(seed % 3);
    SCOPED_TRACE(seed);
    Model model(dups, seed % 2 == 0 ? 1 : 900, seed);
    for (uint32_t step = 0; step < steps && !testing::Test::HasFatalFailure(); ++step) model.Step();
  }
}

}  // namespace
}  // namespace nx
