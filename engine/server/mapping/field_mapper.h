#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "engine/base/value/native_value.h"
#include "engine/dictionary/descriptor/mapper_descriptor.h"

namespace nx {

class CodePage;
class TnxFieldDescriptor;
class TnxServerBaseCursor;

// What became of one value.
enum class Mapped : uint8_t {
  kStored,
  kNoValue,  // the source is empty, though not null: the target becomes null, or gets its default
  kLost,     // the target can't hold the value; reported as kInvalidFieldTransformation
};

// All that a routine may want to know about its two fields, looked up once.
struct FieldPair {
  struct End {
    FieldShape shape;
    const TnxFieldDescriptor* field;
    const CodePage* page;  // of 8-bit text
    const FormatSettings* format;
    TnxServerBaseCursor* cursor;  // for BLOBs
  };
  End source;
  End target;
  bool best_fit;  // stores the nearest value if the target can't hold the exact one
};

// Turns the bytes of one field into those of a field of another type, size or code page. All is
// decided when it is made; a value costs one indirect call.
//
// The fields' descriptions and the cursors outlive it. Used by the thread that uses the cursors.
class TnxFieldMapper {
 public:
  using Routine = Mapped (*)(const FieldPair& pair, const std::byte* source, std::byte* target);

  // Nothing for a pair of fields that can't be mapped. A cursor may be null unless its field is a
  // BLOB field.
  static std::optional<TnxFieldMapper> CreateMapper(
      const TnxFieldDescriptor& source, TnxServerBaseCursor* source_cursor,
      const TnxFieldDescriptor& target, TnxServerBaseCursor* target_cursor,
      TnxDataLossAction action = TnxDataLossAction::dlaFail);

  // Takes the addresses of the two fields, of which the source isn't null; null flags are the
  // caller's. Unless the value is stored, the target's bytes mean nothing. Throws what the cursors
  // answer about BLOBs.
  [[nodiscard]] Mapped Map(const std::byte* source, std::byte* target) const {
    return routine_(pair_, source, target);
  }

  // All that Map does is to copy the whole field.
  [[nodiscard]] bool CopiesBytes() const;

 private:
  TnxFieldMapper(const FieldPair& pair, Routine routine) : pair_(pair), routine_(routine) {}

  FieldPair pair_;
  Routine routine_;
};

}  // namespace nx
