/*
 * Checks the layout, validation, order and values of bookmarks against a real key engine. The
 * fixture builds a dictionary with one index over a byte field, creates the engine from its key
 * descriptor and gives it to a handler as index 3. Tests make bookmarks through At, which supplies
 * a key, or through Write, which can leave it out, and pass them back to a handler.
 */
#include "engine/dictionary/key/bookmark.h"

#include <gtest/gtest.h>

#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/key/key_engine.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxIndexPathPosition;
using std::string_literals::operator""s;
using Bookmark = std::vector<std::byte>;

// An index 3 whose keys are bytes behind a byte of null flags.
class BookmarkTest : public testing::Test {
 protected:
  BookmarkTest() {
    RegisterDictionaryClasses();
    dictionary_.FieldsDescriptor().AddField("Key", "", {TnxFieldType::nxtByte});
    auto& index = dictionary_.IndicesDescriptor()->AddIndex("Key", 0, TnxIndexDups::idAll, "");
    dynamic_cast<TnxCompKeyDescriptor&>(index.KeyDescriptor()).Add("Key");
    // The handler keeps only a pointer to the engine, so engine_ has to own it for the whole test.
    engine_ = TnxBaseKeyEngine::CreateFor(index.KeyDescriptor());
    handler_ = TnxBookmarkHandler(3, *engine_);
  }

  static Bookmark Write(const TnxBookmarkHandler& handler, const BookmarkPlace& place) {
    // The filling reveals header bytes that WriteBookmark fails to set, such as the unused one at
    // offset 11.
    Bookmark bookmark(handler.BookmarkSize(), std::byte{0xCC});
    EXPECT_EQ(handler.WriteBookmark(place, bookmark), ErrorCode::kSuccess);
    return bookmark;
  }

  [[nodiscard]] Bookmark At(TnxIndexPathPosition position, uint8_t key, int64_t ref) const {
    // A local array is enough, since WriteBookmark copies the key into the bookmark.
    const std::byte bytes[] = {std::byte{0xFE}, std::byte{key}};
    return Write(handler_, {position, false, ref, bytes});
  }

  TnxDataDictionary dictionary_;
  std::unique_ptr<TnxBaseKeyEngine> engine_;
  TnxBookmarkHandler handler_;
};

TEST_F(BookmarkTest, HasItsBytes) {
  const Bookmark bookmark = At(ippOnKey, 7, 0x102);
  const std::string text(reinterpret_cast<const char*>(bookmark.data()), bookmark.size());
  // The s suffix keeps the zeros inside the text; a plain literal would end at the first one.
  // Behind the checksum come index 3, position 4, valid, not deleted, the unused byte, 0x102 with
  // its low byte first, key length 2 and the key.
  EXPECT_EQ(text.substr(4), "\3\0\0\0\4\1\0\0\2\1\0\0\0\0\0\0\2\0\0\0\xFE\7"s);
  EXPECT_EQ(text.substr(0, 4), "\xC7?a\1"s);

  BookmarkPlace place;
  ASSERT_EQ(handler_.ReadBookmark(bookmark, place), ErrorCode::kSuccess);
  EXPECT_EQ(place.position, ippOnKey);
  EXPECT_EQ(place.ref, 0x102);
  EXPECT_EQ(place.key, bookmark.data() + 24);
}

TEST_F(BookmarkTest, ForeignAndDamagedOnesAreRefused) {
  const Bookmark whole = At(ippOnKey, 7, 1);
  const auto check = [&](const Bookmark& bookmark) { return handler_.CheckBookmark(bookmark); };
  EXPECT_EQ(check(whole), ErrorCode::kSuccess);
  // Changes one bit in each byte in turn, those of the checksum included, and also tries every
  // shorter length from 0 to 25 of the 26 bytes.
  for (size_t i = 0; i < whole.size(); ++i) {
    Bookmark damaged = whole;
    damaged[i] ^= std::byte{0x10};
    EXPECT_EQ(check(damaged), ErrorCode::kBookmarkMismatch) << i;
    EXPECT_EQ(check({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(i)}),
              ErrorCode::kBookmarkMismatch);
  }
  // The engine and key length agree here, so the index number alone causes the refusal.
  EXPECT_EQ(TnxBookmarkHandler(2, *engine_).CheckBookmark(whole), ErrorCode::kBookmarkMismatch);
  EXPECT_EQ(TnxBookmarkHandler().CheckBookmark(whole), ErrorCode::kBookmarkMismatch);
  EXPECT_EQ(TnxBookmarkHandler().CheckBookmark({}), ErrorCode::kBookmarkMismatch);
}

TEST_F(BookmarkTest, OrderTheirPlaces) {
  // Key 1 with reference 9 precedes key 2 with reference 1, so the key outranks the reference,
  // which in turn outranks the crack. The last one has no key, as an end of the table needs none.
  const Bookmark ascending[] = {
      At(ippBof, 0, 0),          At(ippOnKey, 1, 9), At(ippOnCrackBefore, 2, 1), At(ippOnKey, 2, 1),
      At(ippOnCrackAfter, 2, 1), At(ippOnKey, 2, 2), Write(handler_, {ippEof}),
  };
  for (size_t a = 0; a < std::size(ascending); ++a) {
    for (size_t b = 0; b < std::size(ascending); ++b) {
      // Starts with a value that no comparison gives, so a result that was never written is
      // noticed.
      int order = 7;
      EXPECT_EQ(handler_.CompareBookmarks(ascending[a], ascending[b], order), ErrorCode::kSuccess);
      EXPECT_EQ(order, a == b ? 0 : a < b ? -1 : 1) << a << " " << b;
    }
  }
  int order;
  const Bookmark without_key = Write(handler_, {ippOnKey, false, 1});
  EXPECT_EQ(handler_.CompareBookmarks(ascending[1], without_key, order),
            ErrorCode::kBookmarkMismatch);
  // A default place has the position ippUnknown, which has no order.
  EXPECT_EQ(handler_.CompareBookmarks(Write(handler_, {}), ascending[1], order),
            ErrorCode::kBookmarkMismatch);
}

TEST_F(BookmarkTest, ReadAsValues) {
  const TnxBookmarkHandler without_index;
  Variant value;
  EXPECT_EQ(handler_.BookmarkAsVariant(At(ippOnKey, 7, 1), value), ErrorCode::kSuccess);
  EXPECT_EQ(value, Variant(uint8_t{7}));
  // The bookmark holds a valid key 7, but the end of the table takes precedence and gives null.
  EXPECT_EQ(handler_.BookmarkAsVariant(At(ippEof, 7, 1), value), ErrorCode::kSuccess);
  EXPECT_TRUE(value.IsNull());
  EXPECT_EQ(without_index.BookmarkAsVariant(Write(without_index, {ippOnKey, false, 5}), value),
            ErrorCode::kSuccess);
  EXPECT_EQ(value, Variant(int64_t{5}));
  EXPECT_EQ(handler_.BookmarkAsVariant(Write(handler_, {}), value), ErrorCode::kBookmarkMismatch);
  // The 5 from the call before must be gone even though this one failed.
  EXPECT_TRUE(value.IsEmpty());
}

}  // namespace
}  // namespace nx
