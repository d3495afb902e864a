#pragma once

#include <cstdint>
#include <cstring>
#include <vector>

#include "engine/dictionary/record/fields_source.h"

namespace nx {

// Makes every field of a record null.
inline void InitRecord(std::byte* record, size_t fields, uint32_t null_flags,
                       uint32_t record_length) {
  std::memset(record, 0, record_length);
  std::memset(record + null_flags, 0xFF, (fields + 7) / 8);
}

// Where everything stands in the records of one table, as a flat table for the innermost loops:
//
//   0              the fields, one behind the other in their native form
//   null_flags     one bit for each field, set when it has no value; in whole 32-bit words
//   record_length
//
// Made by the table's fields descriptor for whoever reads and writes records, to be kept there.
// Nothing here checks anything: a record has record_length bytes, and fields are numbered from 0.
struct RecordLayout {
  std::vector<FieldSlot> fields;
  uint32_t null_flags = 0;
  uint32_t record_length = 0;

  const FieldSlot& operator[](size_t field) const { return fields[field]; }

  // Makes every field null.
  void InitRecord(std::byte* record) const {
    nx::InitRecord(record, fields.size(), null_flags, record_length);
  }
};

}  // namespace nx
