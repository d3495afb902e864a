/*
 * Tests the filter engines from creation to answer, mostly with expression images put together
 * byte by byte. Image builds the nodes and literals, TestSource tells where the fields of a buffer
 * lie, and Matches makes an engine, activates it and asks it about one buffer. The hub is tested
 * with counting callbacks, the SQL engine with a small statement class. The SQL test changes the
 * global SqlFilterStatementClass, which must be null when it starts and is null again at its end.
 */
#include "engine/dictionary/filter/filter_engine.h"

#include <gtest/gtest.h>

#include <cstring>

#include "engine/base/error_testing.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"
#include "engine/dictionary/descriptor/data_dictionary.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/dictionary/fulltext/token_key_engine.h"
#include "engine/dictionary/register_classes.h"

namespace nx {
namespace {

using enum TnxFieldType;
using std::string_literals::operator""s;

// One null byte, then the fields side by side.
class TestSource final : public InxFieldsSource {
 public:
  // Values start at offset 1, behind the null byte, in which each field has one bit. Two one-byte
  // fields get the offsets 1 and 2 and the bits 1 and 2, so at most eight fields fit.
  explicit TestSource(std::initializer_list<FieldShape> shapes) {
    uint32_t offset = 1;
    for (const FieldShape& shape : shapes) {
      slots_.push_back({shape, offset, 0, static_cast<uint8_t>(1 << slots_.size())});
      offset += shape.length;
    }
  }

  // Numbers count from 0 here, while the images in these tests call the first field 1. The name is
  // ignored.
  [[nodiscard]] int32_t GetFieldForFilter(int32_t number, std::string_view) const override {
    return number >= 0 && number < MaxFieldCount() ? number : -1;
  }
  [[nodiscard]] FieldSlot SlotAt(int32_t field) const override {
    return slots_[static_cast<size_t>(field)];
  }
  [[nodiscard]] int32_t MaxFieldCount() const override {
    return static_cast<int32_t>(slots_.size());
  }
  [[nodiscard]] int32_t GetFieldFromName(std::string_view name) const override {
    return name == "F" ? 0 : -1;
  }
  [[nodiscard]] Variant FieldByIndexAsVariant(const std::byte* buffer,
                                              int32_t field) const override {
    const FieldSlot slot = SlotAt(field);
    return nxFieldToVariant(slot.shape, slot.Value(buffer));
  }
  // One description serves for every field. It matters to FindColumn, which sees a type that is no
  // BLOB; values are read by the shape in the slot instead, so a test may use other types.
  [[nodiscard]] const InxFieldDescriptor& FieldDescriptorAt(int32_t) const override {
    static const struct Field final : InxFieldDescriptor {
      [[nodiscard]] std::string_view Name() const override { return "F"; }
      [[nodiscard]] TnxFieldType FieldType() const override { return nxtInt32; }
      [[nodiscard]] int32_t Units() const override { return 10; }
      [[nodiscard]] int32_t DecPl() const override { return 0; }
      [[nodiscard]] const TnxLocaleDescriptor* UsedLocaleDescriptor() const override {
        return nullptr;
      }
      [[nodiscard]] uint16_t UsedStorageCodePage() const override { return 0; }
    } field;
    return field;
  }

 private:
  std::vector<FieldSlot> slots_;
};

// Puts images together. Nodes are named by the returned numbers; the last one added is the root.
class Image {
 public:
  // Names and constants lie in the literal area, and a node holds their offset there. The name
  // carries its terminating zero.
  uint16_t Field(uint16_t number, const std::string& name = "F") {
    return Node(4, 0, {number, Literal(name + '\0')});
  }
  uint16_t Constant(uint16_t type, const std::string& literal) {
    return Node(5, 0, {type, static_cast<uint16_t>(literal.size()), Literal(literal)});
  }
  // The result is the node's offset in the finished image, counted from behind the header. Bytes
  // puts 20 bytes of root nodes in front, so the first node added gets 20; if that is a field of
  // 12 bytes, the next one gets 32.
  uint16_t Node(uint32_t node_class, uint32_t op, std::vector<uint16_t> operands) {
    std::string node;
    const auto add = [&](const auto& number) {
      node.append(reinterpret_cast<const char*>(&number), sizeof number);
    };
    add(node_class);
    add(op);
    for (const uint16_t operand : operands) add(operand);
    nodes_ += node;
    return static_cast<uint16_t>(nodes_.size() - node.size() + kRootSize);
  }

  // The root is a NOT NOT of the last node, so that it can stand first.
  [[nodiscard]] std::vector<std::byte> Bytes(uint16_t last) const {
    // A node of this kind takes 4 + 4 + 2 = 10 bytes. The first one therefore points to offset 10,
    // where the second one stands, and that one points to the wanted node. Two negations leave the
    // answer as it is.
    Image root;
    root.Node(1, 9, {kRootSize / 2});
    root.Node(1, 9, {last});
    const std::string nodes = root.nodes_ + nodes_;
    // The header has five 16-bit numbers, thus 10 bytes, and the literals follow the nodes.
    // Offsets and the total size have 16 bits, so an image must stay below 65536 bytes.
    const auto literals = static_cast<uint16_t>(10 + nodes.size());
    const auto size = static_cast<uint16_t>(literals + literals_.size());
    const uint16_t header[] = {1, size, 0, 10, literals};
    std::string image(reinterpret_cast<const char*>(header), sizeof header);
    image += nodes + literals_;
    const nx::Bytes bytes = std::as_bytes(std::span(image));
    return {bytes.begin(), bytes.end()};
  }

 private:
  static constexpr uint16_t kRootSize = 20;

  uint16_t Literal(const std::string& literal) {
    literals_ += literal;
    return static_cast<uint16_t>(literals_.size() - literal.size());
  }

  std::string nodes_;
  std::string literals_;
};

// Gives the bytes of a number as they lie in memory, which is how buffers and literals hold them.
template <typename T>
std::string Raw(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

class FilterEngineTest : public testing::Test {
 protected:
  static void SetUpTestSuite() { RegisterDictionaryClasses(); }

  // The engine is asked with a null buffer before it is activated, so each case also checks that
  // an inactive filter doesn't evaluate its condition.
  static bool Matches(const std::vector<std::byte>& image, const InxFieldsSource& source,
                      const std::string& buffer) {
    const TnxSimpleExpressionFilterDescriptor descriptor(image, 1250);
    const auto filter = TnxBaseFilterEngine::CreateFor(descriptor, source);
    EXPECT_TRUE(filter->MatchesBuffer(nullptr)) << "an inactive filter lets everything pass";
    EXPECT_EQ(filter->ActivateFilter(0), ErrorCode::kSuccess);
    return filter->MatchesBuffer(std::as_bytes(std::span(buffer)).data());
  }
};

constexpr uint16_t kEqual = 3, kNotEqual = 4, kGreater = 5, kLess = 6, kLike = 30;

// The kinds differ on purpose between field and literal. A Word32 of 0xFFFFFFFF must equal the
// 64-bit 4294967295 and not turn into -1; a currency of 1000 is 0.1, as it counts ten-thousandths;
// day 2 is one millisecond later than 2 * 86400000 - 1. NaN stands before all numbers in the
// table, and the unknown operator 77 matches nothing.
TEST_F(FilterEngineTest, ComparesAFieldWithALiteral) {
  const struct {
    FieldShape shape;
    std::string value;
    uint16_t op;
    uint16_t literal_type;
    std::string literal;
    bool matches;
    uint16_t ignore_case = 0;
    uint16_t partial = 0;
  } cases[] = {
      {{nxtInt32, 0, 0, 0, 4}, Raw(-5), kLess, 5, Raw(int16_t{-4}), true},
      {{nxtWord32, 0, 0, 0, 4}, Raw(0xFFFFFFFF), kEqual, 18, Raw(int64_t{0xFFFFFFFF}), true},
      {{nxtInt64, 0, 0, 0, 8}, Raw(int64_t{1} << 40), kGreater, 6, Raw(7), true},
      {{nxtBoolean, 0, 0, 0, 1}, "\2", kEqual, 4, "\1\0"s, true},
      {{nxtCurrency, 0, 0, 0, 8}, Raw(int64_t{1000}), kEqual, 7, Raw(0.1), true},
      {{nxtSingle, 0, 0, 0, 4}, Raw(0.5F), kLess, 27, Raw(0.75F), true},
      {{nxtDouble, 0, 0, 0, 8}, Raw(std::nan("")), kLess, 7, Raw(-1e300), true},
      {{nxtFmtBCD, 0, 5, 2, 5}, "\5\2\0\x12\x30"s, kEqual, 8, "\3\2\x12\x30"s, true},
      {{nxtDate, 0, 0, 0, 4}, Raw(2), kGreater, 11, Raw(2.0 * 86400000 - 1), true},
      {{nxtTime, 0, 0, 0, 4}, Raw(5), kEqual, 10, Raw(5), true},
      {{nxtNullString, 1250, 6, 0, 7}, "ABCDEF\0"s, kEqual, 1, "ABCXYZ\0"s, false},
      {{nxtNullString, 1250, 6, 0, 7}, "ABCDEF\0"s, kEqual, 1, "ABCXYZ\0"s, true, 0, 3},
      {{nxtNullString, 1250, 6, 0, 7}, "anna\0\0\0"s, kEqual, 1, "ANNA\0"s, false},
      {{nxtNullString, 1250, 6, 0, 7}, "anna\0\0\0"s, kEqual, 1, "ANNA\0"s, true, 1},
      {{nxtNullString, 1250, 4, 0, 5}, "ANNA\0"s, kLike, 1, "NN\0"s, true},
      {{nxtNullString, 1250, 4, 0, 5}, "ANNA\0"s, kLike, 1, "nn\0"s, false},
      {{nxtNullString, 1250, 4, 0, 5}, "ANNA\0"s, kLike, 1, "nn\0"s, true, 1},
      {{nxtShortString, 1250, 3, 0, 4},
       "\xFF\xE8"
       "aj"s,
       kEqual,
       0x1007,
       "\6\0\x0D\1a\0j\0"s,
       true},
      {{nxtWideString, 0, 2, 0, 6}, "c\0h\0\0\0"s, kGreater, 1, "h\0"s, true},  // Czech
      {{nxtWideChar, 0, 1, 0, 2}, "a\0"s, kNotEqual, 1, "b\0"s, true},
      {{nxtByteArray, 0, 2, 0, 2}, "\x80x", kGreater, 3, "\x7F", true},
      // Unrelated kinds have no order at all.
      {{nxtBlobMemo, 0, 0, 0, 8}, Raw(int64_t{7}), kEqual, 1, "foo\0"s, false},
      {{nxtInt32, 0, 0, 0, 4}, Raw(1), kEqual, 1, "1\0"s, false},
      {{nxtInt32, 0, 0, 0, 4}, Raw(1), kNotEqual, 1, "1\0"s, false},
      {{nxtInt32, 0, 0, 0, 4}, Raw(1), 77, 6, Raw(1), false},
  };
  for (const auto& c : cases) {
    Image image;
    const uint16_t field = image.Field(1);
    const uint16_t literal = image.Constant(c.literal_type, c.literal);
    // This node class has two settings before its operands. A partial length of 3 compares just
    // the first three characters, so ABCDEF equals ABCXYZ; with 0 the whole texts count.
    const uint16_t root = image.Node(3, c.op, {c.ignore_case, c.partial, field, literal});
    EXPECT_EQ(Matches(image.Bytes(root), TestSource({c.shape}), "\0"s + c.value), c.matches)
        << nxFieldTypeName(c.shape.type) << " " << c.op << " " << c.literal;
  }
}

// In the null byte, 1 stands for the first field, 2 for the second and 3 for both. Unlike in SQL,
// two nulls are equal.
TEST_F(FilterEngineTest, NullsStandBeforeValues) {
  const TestSource source({{nxtByte, 0, 0, 0, 1}, {nxtByte, 0, 0, 0, 1}});
  const struct {
    uint32_t node_class;
    uint32_t op;
    char nulls;
    bool matches;
  } cases[] = {
      {2, kEqual, 3, true}, {2, kLess, 1, true}, {2, kLess, 2, false}, {2, kGreater, 2, true},
      {1, 1, 1, true},      {1, 1, 2, false},    {1, 2, 1, false},     {1, 2, 2, true},
  };
  for (const auto& c : cases) {
    Image image;
    const uint16_t a = image.Field(1);
    const uint16_t b = image.Field(2);
    // Nodes of class 1 ask about a single operand: operator 1 matches if it is null, operator 2 if
    // it isn't.
    const uint16_t root =
        image.Node(c.node_class, c.op, c.node_class == 1 ? std::vector{a} : std::vector{a, b});
    // Both values are 5, so the outcomes differ through the null bits alone.
    EXPECT_EQ(Matches(image.Bytes(root), source, std::string(1, c.nulls) + "\5\5"), c.matches)
        << c.node_class << " " << c.op << " " << int{c.nulls};
  }
}

// The number at the start of the key limits the token: with 1, the stored "ab" counts as "a". With
// 0xFF, beyond the maximum of 2, it doesn't equal "a", and with 0 the token is null although
// characters follow.
TEST_F(FilterEngineTest, ATokenEndsWhereItsKeySays) {
  TnxDataDictionary table;
  TnxMainIndexTokenKeyDescriptor descriptor(table);
  descriptor.MaxTokenSize = 2;
  const TnxMainIndexTokenKeyEngine keys(descriptor);
  Image image;
  const uint16_t token = image.Field(1, "Token");
  const uint16_t is_a = image.Node(2, kEqual, {token, image.Constant(1, "a\0"s)});
  EXPECT_TRUE(Matches(image.Bytes(is_a), keys, "\1\0a\0b\0"s));
  EXPECT_FALSE(Matches(image.Bytes(is_a), keys, "\xFF\0a\0b\0"s));
  const uint16_t is_null = image.Node(1, 1, {token});
  EXPECT_TRUE(Matches(image.Bytes(is_null), keys, "\0\0a\0b\0"s));
}

// All eight answers of three questions go through both connectives and a negation.
TEST_F(FilterEngineTest, ConditionsAreCombined) {
  const FieldShape flag{nxtBoolean, 0, 0, 0, 1};
  const TestSource source({flag, flag, flag});
  Image image;
  uint16_t is[3];
  for (uint16_t i = 0; i < 3; ++i) {
    const uint16_t field = image.Field(static_cast<uint16_t>(i + 1));
    is[i] = image.Node(2, kEqual, {field, image.Constant(4, "\1\0"s)});
  }
  // Operator 11 is the or, 10 the and, and 9 the negation, which takes one operand.
  const uint16_t either = image.Node(2, 11, {is[0], is[1]});
  const uint16_t root = image.Node(2, 10, {either, image.Node(1, 9, {is[2]})});
  // Each bit answers one question. For 3, a and b are set and c is not, so the buffer passes; for
  // 5, c is set as well as a, and it doesn't.
  for (int bits = 0; bits < 8; ++bits) {
    const bool a = bits & 1, b = bits & 2, c = bits & 4;
    const std::string buffer = {0, a, b, c};
    EXPECT_EQ(Matches(image.Bytes(root), source, buffer), (a || b) && !c) << bits;
  }
}

TEST_F(FilterEngineTest, DamagedImagesAreRefused) {
  const TestSource source({{nxtByte, 0, 0, 0, 1}});
  Image image;
  const uint16_t field = image.Field(1);
  const uint16_t literal = image.Constant(6, Raw(1));
  const std::vector<std::byte> whole = image.Bytes(image.Node(2, kEqual, {field, literal}));
  // The engine is created but not activated, so an error found here comes from the image itself
  // and not from looking up fields.
  const auto error = [&](const std::vector<std::byte>& bytes) {
    return CodeOf([&] {
      TnxBaseFilterEngine::CreateFor(TnxSimpleExpressionFilterDescriptor(bytes), source);
    });
  };
  EXPECT_EQ(error(whole), ErrorCode::kSuccess);
  // An empty image is no damage: it is a filter without a condition.
  EXPECT_EQ(error({}), ErrorCode::kSuccess);
  // Cuts the image at every length from one byte to one short of the whole, so that each header
  // field, node and literal is cut somewhere.
  for (size_t size = 1; size < whole.size(); ++size)
    EXPECT_EQ(error({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)}),
              ErrorCode::kInvalidFilter)
        << size;

  // A node that is its own operand, and a chain in which each one uses the next one twice.
  Image circle;
  // The first node of an image lies at offset 20, so with two operands of 20 it refers to itself.
  EXPECT_EQ(error(circle.Bytes(circle.Node(2, 10, {20, 20}))), ErrorCode::kInvalidFilter);
  Image chain;
  uint16_t last = chain.Field(1);
  // The image stays small, but following both operands at each of the 100 levels would reach the
  // field 2^100 times. The refusal has to come long before such a walk ends.
  for (int i = 0; i < 100; ++i) last = chain.Node(2, 10, {last, last});
  EXPECT_EQ(error(chain.Bytes(last)), ErrorCode::kInvalidFilter);
}

// Long lists lean to the left; to the right only a hostile image is that deep.
TEST_F(FilterEngineTest, LongListsAreNoDeepOnes) {
  const TestSource source({{nxtByte, 0, 0, 0, 1}});
  for (const bool left : {true, false}) {
    Image image;
    uint16_t last = image.Field(1);
    // Each round adds two nodes of 12 bytes and a name of 2. With the first field, the roots and
    // the header that makes 52044 bytes, still within the 16-bit size; many more rounds would
    // overflow it.
    for (int i = 0; i < 2000; ++i) {
      const uint16_t field = image.Field(1);
      last = image.Node(2, 11, left ? std::vector{last, field} : std::vector{field, last});
    }
    const TnxSimpleExpressionFilterDescriptor descriptor(image.Bytes(last));
    EXPECT_EQ(CodeOf([&] { TnxBaseFilterEngine::CreateFor(descriptor, source); }),
              left ? ErrorCode::kSuccess : ErrorCode::kInvalidFilter);
  }
}

TEST_F(FilterEngineTest, HubGivesWayToItsLastFilter) {
  const TestSource source({});
  int asked = 0;
  // Each call is counted before the answer is given, which shows whether a filter was asked at
  // all.
  const auto make = [&](bool answer) {
    return std::make_unique<TnxCallbackFilterEngine>(
        [&asked, answer](const std::byte*) { return ++asked, answer; }, source);
  };
  auto hub = std::make_unique<TnxFilterEngineHub>(source);
  // An empty hub has no filter that could accept the activation.
  EXPECT_EQ(hub->ActivateFilter(0), ErrorCode::kInvalidFilterHandle);
  TnxFilterID ids[2];
  for (const int i : {0, 1}) {
    auto filter = make(i != 0);
    // The ID is taken before the filter moves into the hub, which gives no access to its filters.
    // Moving the pointer leaves the engine and its ID as they are.
    ids[i] = filter->ID();
    hub->AddFilter(std::move(filter));
  }
  std::unique_ptr<TnxBaseFilterEngine> slot = std::move(hub);
  EXPECT_TRUE(slot->MatchesBuffer(nullptr));
  EXPECT_EQ(asked, 0);
  EXPECT_EQ(slot->ActivateFilter(ids[1]), ErrorCode::kSuccess);
  // The first filter would refuse, but it is still inactive, so the second one's answer decides.
  EXPECT_TRUE(slot->MatchesBuffer(nullptr));
  EXPECT_EQ(slot->ActivateFilter(0), ErrorCode::kSuccess);
  EXPECT_FALSE(slot->MatchesBuffer(nullptr));
  // The copy must keep both the callbacks and the active state, or it would let the buffer pass.
  EXPECT_FALSE(slot->Duplicate(source)->MatchesBuffer(nullptr));

  // The two IDs differ and neither is 0, so their exclusive or is not 0 and equals neither of
  // them.
  EXPECT_EQ(slot->RemoveFilter(ids[0] ^ ids[1], slot), ErrorCode::kInvalidFilterHandle);
  EXPECT_EQ(slot->RemoveFilter(ids[0], slot), ErrorCode::kSuccess);
  // With one filter left, the slot holds that filter itself and no longer the hub. The next calls
  // therefore reach the base class's RemoveFilter.
  EXPECT_EQ(slot->ID(), ids[1]);
  EXPECT_EQ(slot->RemoveFilter(ids[0], slot), ErrorCode::kInvalidFilterHandle);
  EXPECT_EQ(slot->RemoveFilter(ids[1], slot), ErrorCode::kSuccess);
  EXPECT_EQ(slot, nullptr);
}

// Throws what the condition says, or answers whether the field F is set.
class TestStatement : public TnxBaseSqlFilterStatement {
 public:
  TestStatement(const InxFieldsSource& source, std::string_view condition)
      : TnxBaseSqlFilterStatement(source), condition_(condition) {}

  // "slow" stands for an error that stops the operation, and other texts but "F" for one that
  // merely makes the condition fail.
  [[nodiscard]] bool Evaluate(const std::byte* buffer) const override {
    if (condition_ == "F") return ColumnValue(buffer, FindColumn("F")).ToBoolean();
    throw EnxBaseException(condition_ == "slow" ? ErrorCode::kTimeout : ErrorCode::kKeyViolation);
  }

 private:
  std::string condition_;
};

TEST_F(FilterEngineTest, SqlConditionsFailQuietlyUnlessStopped) {
  const TestSource source({{nxtByte, 0, 0, 0, 1}});
  const auto make = [&](const char* condition) {
    auto filter = TnxBaseFilterEngine::CreateFor(TnxSqlFilterDescriptor(condition), source);
    nxCheckErrorCode(filter->ActivateFilter(0));
    return filter;
  };
  // The engine's constructor already asks for the statement, so creation fails, not the
  // activation.
  EXPECT_EQ(CodeOf([&] { make("F"); }), ErrorCode::kNotSupported);
  SqlFilterStatementClass =
      [](const InxFieldsSource& fields,
         std::string_view condition) -> std::unique_ptr<TnxBaseSqlFilterStatement> {
    return std::make_unique<TestStatement>(fields, condition);
  };
  // The null byte comes first, with no bit set, and then the value of the field.
  const std::byte set[] = {std::byte{0}, std::byte{1}};
  const std::byte clear[] = {std::byte{0}, std::byte{0}};
  EXPECT_TRUE(make("F")->MatchesBuffer(set));
  EXPECT_FALSE(make("F")->MatchesBuffer(clear));
  EXPECT_FALSE(make("broken")->MatchesBuffer(set));
  // A time-out must reach the caller, whereas the error of "broken" above became a plain refusal.
  EXPECT_EQ(CodeOf([&] { (void)make("slow")->MatchesBuffer(set); }), ErrorCode::kTimeout);

  // A source that gets other fields deactivates its filters, also those that were never active.
  const auto unused = TnxBaseFilterEngine::CreateFor(TnxSqlFilterDescriptor("F"), source);
  // The constructor has already parsed a statement, though the filter was never active.
  // Deactivation must drop it as well.
  ASSERT_EQ(unused->DeactivateFilter(0), ErrorCode::kSuccess);
  // Without the factory, an activation can succeed only with the old statement. The error shows
  // that it is gone.
  SqlFilterStatementClass = nullptr;
  EXPECT_EQ(CodeOf([&] { (void)unused->ActivateFilter(0); }), ErrorCode::kNotSupported);
}

}  // namespace
}  // namespace nx
