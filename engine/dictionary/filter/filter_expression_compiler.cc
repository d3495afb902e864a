/*
 * Turns a client's filter image into the tests that FilterExpression walks. The tree of nodes is
 * followed from the root, and each condition is handed the places to go on with after a yes and
 * after a no, so "and", "or" and "not" leave no tests of their own. Comparisons read their two
 * operands into fields and literals, with literal values already in the form that record values
 * take later. Every offset is checked against the image as it is used, and an image that breaks
 * the rules ends in an exception.
 */
#include <algorithm>
#include <string>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/collator.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"
#include "engine/dictionary/filter/filter_engine.h"
#include "engine/dictionary/filter/filter_expression.h"

namespace nx {
namespace {

constexpr size_t kHeaderSize = 10;
// Class, operator and one 16-bit operand: 4 + 4 + 2 bytes.
constexpr size_t kSmallestNode = 10;

// These numbers, like those of the operators and literal types below, stand in the clients' images
// and can't be reassigned.
enum NodeClass : uint32_t {
  kUnary = 1,
  kBinary = 2,
  kCompare = 3,
  kField = 4,
  kConstant = 5,
  kContinue = 7,
};

enum Operator : uint32_t {
  kIsBlank = 1,
  kNotBlank = 2,
  kEqual = 3,
  kNotEqual = 4,
  kGreater = 5,
  kLess = 6,
  kGreaterOrEqual = 7,
  kLessOrEqual = 8,
  kNot = 9,
  kAnd = 10,
  kOr = 11,
  kLike = 30,
};

// The results that an operator accepts, as in Test::orders; 0 for operators that don't compare.
constexpr uint8_t OrdersOf(uint32_t op) {
  // One bit for each order, from bit 0 up. "Greater or equal" is 2 | 4 = 6.
  constexpr uint8_t kBelow = 1, kSame = 2, kAbove = 4;
  switch (op) {
    case kEqual:
    // A text that is found counts as equal, so "like" accepts the same result as "equal".
    case kLike:
      return kSame;
    case kNotEqual:
      return kBelow | kAbove;
    case kGreater:
      return kAbove;
    case kLess:
      return kBelow;
    case kGreaterOrEqual:
      return kSame | kAbove;
    case kLessOrEqual:
      return kSame | kBelow;
    default:
      return 0;
  }
}

enum LiteralType : uint16_t {
  kAnsiLiteral = 1,
  kDateLiteral = 2,
  kBooleanLiteral = 4,
  kInt16Literal = 5,
  kInt32Literal = 6,
  kDoubleLiteral = 7,
  kBcdLiteral = 8,
  kTimeLiteral = 10,
  kTimestampLiteral = 11,
  kWord16Literal = 12,
  kWord32Literal = 13,
  kExtendedLiteral = 14,
  kInt64Literal = 18,
  kSingleLiteral = 27,
  kWideLiteral = 0x1007,
};

[[noreturn]] void Refuse() { throw EnxBaseException(ErrorCode::kInvalidFilter); }

}  // namespace

// Makes the tests of an image.
class FilterExpression::Compiler {
 public:
  Compiler(Bytes image, const CodePage& code_page, std::vector<Test>& tests)
      : code_page_(code_page), tests_(tests) {
    if (image.size() < kHeaderSize) Refuse();
    const auto size = Load<uint16_t>(image, 2);
    if (size > image.size()) Refuse();
    // From here on the size that the image states is the limit, and bytes after it are out of
    // reach. Where nodes and literals begin is not checked here but with each access.
    image_ = image.first(size);
    nodes_ = Load<uint16_t>(image, 6);
    literals_ = Load<uint16_t>(image, 8);
  }

  // Returns the test to begin with. Since every test names the next ones, the last ones are made
  // first. The left side of "and" and "or" is where clients put their long lists, so it takes no
  // recursion.
  int32_t Compile(uint32_t node, int32_t if_true, int32_t if_false, int depth = 0) {
    // Only right sides of "and" and "or" add to the depth. Long chains on the left stay in the
    // loop and are bounded by visited_ alone.
    if (depth > kMostDepth) Refuse();
    for (;;) {
      // More nodes than fit into the image go around in circles, or use each other again and again.
      if (++visited_ > image_.size() / kSmallestNode) Refuse();
      const size_t at = nodes_ + node;
      const auto node_class = Number<uint32_t>(at);
      const auto op = Number<uint32_t>(at + 4);
      const size_t operands = at + 8;
      // "Not blank" on anything but a field falls through to the next round, where its operand is
      // judged as a condition in its own right.
      if (node_class == kUnary && (op == kNot || op == kNotBlank)) {
        node = Number<uint16_t>(operands);
        if (op == kNot) {
          // "Not" only trades the two ways out. A comparison with a missing field answers no, so
          // under a "not" it leads to the yes side.
          std::swap(if_true, if_false);
        } else if (IsField(node)) {  // only fields can be blank
          return CompileFieldTest(Test::Kind::kNotBlank, node, if_true, if_false);
        }
      } else if (node_class == kBinary && (op == kAnd || op == kOr)) {
        node = Number<uint16_t>(operands);
        // The right side gets the ways out of the whole condition, and the left side then leads
        // into it. For "a and b" at the root, b becomes test 0 with kPass and kFail, and a becomes
        // test 1, which goes to 0 after a yes and to kFail after a no.
        const int32_t right = Compile(Number<uint16_t>(operands + 2), if_true, if_false, depth + 1);
        (op == kAnd ? if_true : if_false) = right;
      } else {
        return CompileTest(node, if_true, if_false);
      }
    }
  }

 private:
  // What a filter's texts may take together: each literal can be used by many nodes.
  static constexpr size_t kMostText = 1 << 20;
  static constexpr int kMostDepth = 500;

  template <typename T>
  [[nodiscard]] T Number(size_t offset) const {
    if (!Fits(offset, sizeof(T), image_.size())) Refuse();
    return Load<T>(image_, offset);
  }

  [[nodiscard]] Bytes From(size_t offset) const {
    if (offset > image_.size()) Refuse();
    return image_.subspan(offset);
  }

  // Each use counts anew, even of the same literal. A text of 60,000 bytes can be taken 17 times,
  // 1,020,000 bytes in all; the 18th time goes over the limit of 1,048,576 and is refused.
  Bytes Text(size_t offset, size_t size) {
    text_size_ += size;
    if (!Fits(offset, size, image_.size()) || text_size_ > kMostText) Refuse();
    return image_.subspan(offset, size);
  }

  Bytes TerminatedText(size_t offset) {
    const Bytes rest = From(offset);
    const size_t size = FieldText(TnxFieldType::nxtNullString, rest).size();
    // The text filled all that was left, so no terminator came before the end of the image.
    if (size == rest.size()) Refuse();
    return Text(offset, size);
  }

  [[nodiscard]] bool IsField(uint32_t node) const {
    return Number<uint32_t>(nodes_ + node) == kField;
  }

  // The ways out have to be finished tests or final results. The index returned is therefore
  // larger than both, which keeps the walk in Passes from going around in circles. Tests refer to
  // each other by index because the vector moves them as it grows.
  int32_t Add(Test test, int32_t if_true, int32_t if_false) {
    test.next[1] = if_true;
    test.next[0] = if_false;
    tests_.push_back(std::move(test));
    return static_cast<int32_t>(tests_.size()) - 1;
  }

  int32_t CompileFieldTest(Test::Kind kind, uint32_t node, int32_t if_true, int32_t if_false) {
    Test test;
    test.kind = kind;
    test.left = ReadField(node);
    return Add(std::move(test), if_true, if_false);
  }

  // A condition whose answer is known already adds no test: it returns one of its two ways out,
  // and the caller links straight to that.
  int32_t CompileTest(uint32_t node, int32_t if_true, int32_t if_false) {
    const auto op = Number<uint32_t>(nodes_ + node + 4);
    const size_t operands = nodes_ + node + 8;
    switch (Number<uint32_t>(nodes_ + node)) {
      case kUnary:
        // Only a field can be blank. For any other operand the answer is no.
        if (op != kIsBlank || !IsField(Number<uint16_t>(operands))) return if_false;
        return CompileFieldTest(Test::Kind::kIsBlank, Number<uint16_t>(operands), if_true,
                                if_false);
      case kBinary:
        return CompileComparison({}, op, Number<uint16_t>(operands), Number<uint16_t>(operands + 2),
                                 if_true, if_false);
      // This form puts two settings before the operands, case and partial length, so left and
      // right stand 4 bytes further on than in kBinary.
      case kCompare: {
        Test test;
        test.ignore_case = Number<uint16_t>(operands) != 0;
        test.partial_length = Number<uint16_t>(operands + 2);
        return CompileComparison(std::move(test), op, Number<uint16_t>(operands + 4),
                                 Number<uint16_t>(operands + 6), if_true, if_false);
      }
      case kField:
        return CompileFieldTest(Test::Kind::kFieldExists, node, if_true, if_false);
      // A bare constant as a condition is a yes, whatever its value.
      case kConstant:
        return if_true;
      case kContinue:
        return Number<uint16_t>(operands) != 0 ? if_true : if_false;
      default:
        return if_false;
    }
  }

  int32_t CompileComparison(Test test, uint32_t op, uint32_t left, uint32_t right, int32_t if_true,
                            int32_t if_false) {
    test.orders = OrdersOf(op);
    // An operator that doesn't compare, or an operand that is neither field nor constant, makes
    // the answer no without refusing the image.
    if (test.orders == 0 || !ReadOperand(left, test.left) || !ReadOperand(right, test.right))
      return if_false;
    test.like = op == kLike;
    // Plain "equal" and "not equal" get no collator and ask for the very same characters. Orders
    // need one, and so does equality that ignores case. "Like" gets one too, but CompareTexts
    // searches before it looks at the collator.
    if (test.ignore_case) {
      test.collator = &Collator::For(kSystemDefaultLocale, kIgnoreCase);
    } else if (op != kEqual && op != kNotEqual) {
      test.collator = &Collator::For(kSystemDefaultLocale, kCompareDefault);
    }
    return Add(std::move(test), if_true, if_false);
  }

  // False for a node that has no value.
  bool ReadOperand(uint32_t node, Operand& operand) {
    const bool constant = Number<uint32_t>(nodes_ + node) == kConstant;
    if (!constant && !IsField(node)) return false;
    operand = constant ? ReadConstant(node) : ReadField(node);
    return true;
  }

  Operand ReadField(uint32_t node) {
    const size_t operands = nodes_ + node + 8;
    Operand field;
    field.number = Number<uint16_t>(operands);
    // The name lies among the literals and counts towards kMostText like any other text.
    field.name = FromAnsi(AnsiText(TerminatedText(literals_ + Number<uint16_t>(operands + 2))));
    return field;
  }

  Operand ReadConstant(uint32_t node) {
    const size_t operands = nodes_ + node + 8;
    const auto type = Number<uint16_t>(operands);
    const size_t size = Number<uint16_t>(operands + 2);
    const size_t at = literals_ + Number<uint16_t>(operands + 4);
    Operand literal;
    // Kept for every type, since bytes on the left are compared with the raw bytes of the right
    // side. The view points into the image. A size that goes too far is cut, not refused: at
    // offset 90 of 100, a size of 20 leaves 10 bytes.
    literal.bytes = From(at).first(std::min(size, From(at).size()));
    if (type == kAnsiLiteral) {
      literal.family = Family::kText;
      // The text ends at its terminator; the size in the node plays no part.
      literal.text = code_page_.Decode(TerminatedText(at));
    } else if (type == kWideLiteral) {
      // A wide text begins with its own length in bytes. An odd one is rounded down: 7 gives 6
      // bytes, or 3 characters.
      const Bytes text = Text(at + 2, Number<uint16_t>(at) & ~size_t{1});
      literal.family = Family::kText;
      literal.text.resize(text.size() / sizeof(char16_t));
      // Copied byte by byte, because the text can begin at an odd address in the image.
      std::ranges::copy(text, std::as_writable_bytes(std::span(literal.text)).begin());
    } else if (ReadInteger(type, at, literal.integer)) {
      literal.family = type == kBooleanLiteral ? Family::kBoolean : Family::kInteger;
    } else if (ReadReal(type, at, literal.real)) {
      literal.family = Family::kReal;
    } else if (ReadMoment(type, at, literal.real)) {
      literal.family = Family::kMoment;
    }
    return literal;
  }

  // Each returns false for a literal of another kind.
  bool ReadInteger(uint16_t type, size_t at, int64_t& value) const {
    switch (type) {
      case kBooleanLiteral:
        // Any value but 0 becomes 1, as IntegerOf does for fields, so that two true values are
        // equal.
        value = Number<uint16_t>(at) != 0 ? 1 : 0;
        return true;
      case kInt16Literal:
        value = Number<int16_t>(at);
        return true;
      case kInt32Literal:
        value = Number<int32_t>(at);
        return true;
      case kWord16Literal:
        // The sign depends on the type: the bytes FF FF are 65535 here, but -1 as kInt16Literal.
        value = Number<uint16_t>(at);
        return true;
      case kWord32Literal:
        value = Number<uint32_t>(at);
        return true;
      case kInt64Literal:
        value = Number<int64_t>(at);
        return true;
      default:
        return false;
    }
  }

  bool ReadReal(uint16_t type, size_t at, double& value) const {
    switch (type) {
      case kDoubleLiteral:
        value = Number<double>(at);
        return true;
      case kSingleLiteral:
        value = Number<float>(at);
        return true;
      case kExtendedLiteral:
        // LoadExtended gets a bare pointer and can't see where the image ends, so the size is
        // checked first.
        if (From(at).size() < kExtendedSize) Refuse();
        value = LoadExtended(From(at).data());
        return true;
      case kBcdLiteral: {
        const Decimal decimal(From(at));
        if (decimal.Precision() == 0) Refuse();
        value = nxBcdToDouble(decimal);
        return true;
      }
      default:
        return false;
    }
  }

  // Has to yield the same scale as RealOf: milliseconds in a double. A date of 2 becomes
  // 172,800,000.
  bool ReadMoment(uint16_t type, size_t at, double& value) const {
    switch (type) {
      case kDateLiteral:
        value = 1.0 * Number<int32_t>(at) * kMillisecondsPerDay;
        return true;
      case kTimeLiteral:
        value = 1.0 * kVariantDateStart * kMillisecondsPerDay + Number<int32_t>(at);
        return true;
      case kTimestampLiteral:
        value = Number<double>(at);
        return true;
      default:
        return false;
    }
  }

  Bytes image_;
  size_t nodes_;
  size_t literals_;
  const CodePage& code_page_;
  std::vector<Test>& tests_;
  // Shared by all levels of Compile, so that nodes used by several branches count each time.
  size_t visited_ = 0;
  size_t text_size_ = 0;
};

FilterExpression::FilterExpression(Bytes image, const CodePage& code_page) {
  // The stated size is read only when its two bytes are there. An image of 1 to 3 bytes goes on to
  // the compiler, which refuses it as shorter than a header.
  if (image.empty() || (image.size() >= 4 && Load<uint16_t>(image, 2) == 0)) return;
  // The root is at distance 0. If the whole condition is known in advance, first_ is itself kPass
  // or kFail and tests_ may stay empty.
  first_ = Compiler(image, code_page, tests_).Compile(0, kPass, kFail);
}

}  // namespace nx
