#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/locale/collator.h"
#include "engine/dictionary/record/fields_source.h"

namespace nx {

// A simple condition in the binary form into which clients compile a filter text:
//
//   0  2  version
//   2  2  size of the whole image
//   4  2  number of nodes
//   6  2  where the nodes begin
//   8  2  where the literals begin
//
// A node is a 32-bit class, a 32-bit operator and 16-bit operands. An operand that is a node gives
// its distance from the first node, which is the root. A literal is given by its distance from the
// start of the literals, a field by its number, from 1, and its name.
//
// The image comes from clients. It is compiled once into a list of tests. Each test names the one
// to go on with after a "yes" and after a "no".
class FilterExpression {
 public:
  // The image must outlive the expression. Throws kInvalidFilter when an offset leads out of the
  // image or nodes form a circle. `code_page` is that of the 8-bit texts in the image. An image of
  // size 0 lets everything pass.
  FilterExpression(Bytes image, const CodePage& code_page);

  // Looks up the fields in the source whose buffers come next.
  void Bind(const InxFieldsSource& source);

  [[nodiscard]] bool Passes(const std::byte* buffer) const;

 private:
  class Compiler;
  class OperandText;

  // Only values of one family can be compared. Bytes on the left also compare with every other
  // family but BLOBs, of which a record holds only the reference.
  enum class Family : uint8_t { kInteger, kReal, kMoment, kBoolean, kText, kBytes, kBlob };
  static Family FamilyOf(TnxFieldType type);

  // A field or a literal.
  struct Operand {
    Family family = Family::kBytes;

    int32_t number = -1;  // of the field in the image; -1 for a literal
    std::string name;
    int32_t field = -1;  // in the source; -1 when it has none
    FieldSlot slot;
    const CodePage* code_page = nullptr;

    int64_t integer = 0;  // the literal's value in the form of its family
    double real = 0;
    std::u16string text;
    Bytes bytes;

    [[nodiscard]] bool IsField() const { return number >= 0; }
    [[nodiscard]] bool Exists() const { return !IsField() || field >= 0; }
    [[nodiscard]] bool IsNull(const std::byte* buffer) const {
      return IsField() && (buffer == nullptr || slot.IsNull(buffer) ||
                           (slot.counted && BytesOf(buffer).empty()));
    }
    [[nodiscard]] int64_t IntegerOf(const std::byte* buffer) const;
    // Moments are in milliseconds, as time stamps are stored.
    [[nodiscard]] double RealOf(const std::byte* buffer) const;
    [[nodiscard]] Bytes BytesOf(const std::byte* buffer) const;
  };

  // One test of a buffer.
  struct Test {
    enum class Kind : uint8_t { kIsBlank, kNotBlank, kFieldExists, kCompare };

    int32_t next[2] = {};  // where to go on after a no and after a yes
    Kind kind = Kind::kCompare;
    uint8_t orders = 0;  // results that pass: bit 0 less, bit 1 equal, bit 2 greater
    bool like = false;
    bool ignore_case = false;
    uint16_t partial_length = 0;         // characters that count; 0: all
    const Collator* collator = nullptr;  // null for texts that have to be the same
    Operand left;
    Operand right;

    [[nodiscard]] bool Passes(const std::byte* buffer) const;
    [[nodiscard]] bool ComparisonPasses(const std::byte* buffer) const;
    [[nodiscard]] int CompareTexts(const std::byte* buffer) const;
  };

  // In place of the next test: the result of the whole expression.
  static constexpr int32_t kPass = -1;
  static constexpr int32_t kFail = -2;

  std::vector<Test> tests_;
  int32_t first_ = kPass;
};

}  // namespace nx
