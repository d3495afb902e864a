#include <gmock/gmock.h>

#include "engine/server/cursor/cursor_operations.h"
#include "engine/server/tables_testing.h"
#include "engine/storage/disk/file_system_testing.h"

namespace nx {
namespace {

using enum ErrorCode;
using enum TnxFieldType;
using enum TnxLockType;
using enum TnxSearchKeyAction;
using Names = std::vector<std::string>;

// Looks for the first letters of a name, as a search field does while somebody types.
class Search {
 public:
  // The index is on a group and a name, of which the group is 1.
  Search(TnxAbstractCursor& cursor, std::string_view typed)
      : record_(cursor.RecordBufferAlloc()), wanted_(record_), cursor_(cursor) {
    const std::u16string text = ToUtf16(typed);
    cursor.acSetFieldValue(wanted_.data(), 0, Variant(1));
    cursor.acSetFieldValue(wanted_.data(), 1, Variant(text));
    key = {wanted_, false, 1, static_cast<uint32_t>(text.size())};
  }

  [[nodiscard]] std::string Name() const {
    const Variant name = cursor_.acGetFieldValue(record_.data(), 1);
    return name.IsNull() ? "NULL" : ToUtf8(name.ToText());
  }

  Names ByKey(bool forward) {
    Names names;
    for (bool first = true;
         cursor_.RecordGetForKey(key, record_, forward, std::exchange(first, false)) == kSuccess;)
      names.push_back(Name());
    return names;
  }
  Names Rest(bool forward) {
    Names names;
    while ((forward ? cursor_.RecordGetNext(nxltNoLock, record_)
                    : cursor_.RecordGetPrior(nxltNoLock, record_)) == kSuccess)
      names.push_back(Name());
    return names;
  }
  // The name behind or before the place to which a search leads.
  std::string Nearest(TnxSearchKeyAction action, bool forward) {
    EXPECT_EQ(cursor_.SetToKey(action, key), kSuccess);
    const Names rest = Rest(forward);
    return rest.empty() ? "" : rest.front();
  }

  KeyValue key;

 private:
  std::vector<std::byte> record_;
  std::vector<std::byte> wanted_;
  TnxAbstractCursor& cursor_;
};

// In Czech an accent decides only between equal letters, and "ch" stands behind "h".
class ScatteredKeysTest : public testing::Test {
 protected:
  Owned<TnxAbstractCursor> Open(TnxFieldType type, bool descending) {
    TestLayout layout({{"Group", {nxtInt32}}, {"Name", {type, 30}}});
    layout.AddLocaleDescriptor().SetLocale(0x405);
    TnxIndexDescriptor& index = layout.Index({"Group", "Name"}, TnxIndexDups::idAll);
    dynamic_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).KeyFields(1).kfdAscend = !descending;
    tables_.Build("T", layout,
                  {"1|Cibulka", "1|Habr", "1|Hájek", "1|Hák", "1|Halas", "1|Hanák", "1|Horák",
                   "1|Chalupa", "1|Ifka", "1|NULL", "2|Hála"});
    return tables_.Open("T", "Group");
  }

 private:
  const RecordingFileSystem system_{{{"/db/", {}}, {"/tmp/", {}}}};
  const TestTables tables_{"/db"};
};

TEST_F(ScatteredKeysTest, FirstLettersFindAllNamesThatBeginSo) {
  const struct {
    std::string_view typed;
    Names names;
  } cases[] = {{"Há", {"Hájek", "Hák"}},
               {"Ha", {"Habr", "Halas", "Hanák"}},
               {"C", {"Cibulka", "Chalupa"}},
               {"Hb", {}}};
  for (const TnxFieldType type : {nxtWideString, nxtNullString, nxtShortString}) {
    for (const bool descending : {false, true}) {
      const Owned<TnxAbstractCursor> cursor = Open(type, descending);
      for (auto [typed, names] : cases) {
        SCOPED_TRACE(fmt::format("{} {} {}", static_cast<int>(type), descending, typed));
        if (descending) std::ranges::reverse(names);
        const Names reversed(names.rbegin(), names.rend());
        Search search(*cursor, typed);
        ASSERT_EQ(cursor->RangeReset(), kSuccess);
        EXPECT_EQ(search.ByKey(true), names);
        EXPECT_EQ(search.ByKey(false), reversed);

        ASSERT_EQ(cursor->RangeSet({search.key}, {search.key}), kSuccess);
        EXPECT_EQ(search.Rest(true), names);
        EXPECT_EQ(search.Rest(false), reversed);
        uint32_t count = 0;
        EXPECT_EQ(cursor->GetRecordCountEx(TnxRecordCountOption::rcoRangedKeyCount, count, false),
                  kSuccess);
        EXPECT_EQ(count, names.size());
        for (uint32_t number = 1; number <= names.size(); ++number) {
          ASSERT_EQ(cursor->RecNoSet(number, false), kSuccess);
          EXPECT_EQ(cursor->RecNoGet(count, true), kSuccess);
          EXPECT_EQ(count, names.size() + 1 - number);
        }
      }
    }
  }
}

TEST_F(ScatteredKeysTest, ASearchGoesBeforeOrBehindAllNamesThatBeginSo) {
  const Owned<TnxAbstractCursor> cursor = Open(nxtWideString, false);
  const struct {
    std::string_view typed;
    TnxSearchKeyAction action;
    std::string_view next;
    std::string_view prior;
  } cases[] = {
      {"Há", skaEqualFirst, "Hájek", "Habr"},    {"Há", skaGreaterEqual, "Hájek", "Habr"},
      {"Há", skaGreater, "Halas", "Hák"},        {"Há", skaEqualLast, "Halas", "Hák"},
      {"Há", skaSmallerEqual, "Halas", "Hák"},   {"Há", skaSmaller, "Hájek", "Habr"},
      {"Hb", skaGreaterEqual, "Horák", "Hanák"}, {"Hb", skaSmaller, "Horák", "Hanák"},
  };
  for (const auto& [typed, action, next, prior] : cases) {
    SCOPED_TRACE(fmt::format("{} {}", typed, static_cast<int>(action)));
    EXPECT_EQ(Search(*cursor, typed).Nearest(action, true), next);
    EXPECT_EQ(Search(*cursor, typed).Nearest(action, false), prior);
  }
}

TEST_F(ScatteredKeysTest, ARangeEndsWithTheLastNameThatBeginsSo) {
  const Owned<TnxAbstractCursor> cursor = Open(nxtWideString, false);
  const struct {
    std::string_view from;
    std::string_view to;
    bool inclusive;
    Names names;
  } cases[] = {
      {"Ha", "Há", true, {"Habr", "Hájek", "Hák", "Halas", "Hanák"}},
      {"Ha", "Há", false, {"Habr", "Halas", "Hanák"}},
      {"Ho", "I", true, {"Horák", "Chalupa", "Ifka"}},
  };
  for (const auto& [from, to, inclusive, names] : cases) {
    SCOPED_TRACE(fmt::format("{} {}", from, to));
    Search first(*cursor, from);
    Search last(*cursor, to);
    ASSERT_EQ(cursor->RangeSet({first.key}, {last.key, inclusive}), kSuccess);
    EXPECT_EQ(first.Rest(true), names);
  }
}

}  // namespace
}  // namespace nx
