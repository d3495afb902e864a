#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/base/locale/locale.h"
#include "engine/base/value/variant.h"
#include "engine/dictionary/record/fields_source.h"
#include "engine/sql/tree/row_batch.h"

namespace nx {

class TnxFieldDescriptor;
class TnxSqlTableProxy;

// How a value is made to fit into a column.
struct Assignment {
  bool non_strict = false;  // text that is too long is cut, not refused
  bool trim_text = true;    // text of a fixed length loses the blanks at its end
};

// Stores a value of a column that is no BLOB, as TnxSqlFieldProxy::SetValue does, but in a record
// that needs no table proxy. Throws for a value that doesn't fit.
void StoreValue(const FormatSettings& format, const FieldSlot& slot, const Variant& value,
                std::byte* record, Assignment how = {});

// One column of a table proxy, which owns it. Its address doesn't change.
//
// It reads from the table's current row, wherever that is, and writes into the table's own buffer.
// The operations that take a record work on any record of the table's layout instead. Loops over
// many records use Slot.
class TnxSqlFieldProxy {
 public:
  TnxSqlFieldProxy(TnxSqlTableProxy& table, const TnxFieldDescriptor& descriptor);

  [[nodiscard]] TnxSqlTableProxy& Table() const { return *table_; }
  [[nodiscard]] const CurrentRow& Row() const { return *row_; }  // the same object
  [[nodiscard]] int32_t Number() const { return number_; }
  [[nodiscard]] const TnxFieldDescriptor& Descriptor() const { return *descriptor_; }
  // Where the value and its null flag stand in a record, and what the bytes mean.
  [[nodiscard]] const FieldSlot& Slot() const { return slot_; }

  [[nodiscard]] std::string_view GetName() const;
  // Counters and record revisions are nxtWord32 to SQL; the descriptor has the real type.
  [[nodiscard]] TnxFieldType GetType() const { return slot_.shape.type; }
  [[nodiscard]] bool IsBlob() const { return IsBlobType(GetType()); }
  [[nodiscard]] int32_t GetUnits() const { return slot_.shape.units; }
  [[nodiscard]] int32_t GetDecimals() const { return slot_.shape.decimals; }
  [[nodiscard]] uint32_t GetLength() const { return slot_.shape.length; }
  [[nodiscard]] bool GetNoClientAccess() const;
  // The column's own or the table's; null and 0 when there is none.
  [[nodiscard]] const TnxLocaleDescriptor* GetLocaleDescriptor() const;
  [[nodiscard]] LocaleId GetLocale() const;
  // Those of the column's own locale, not of the table's.
  [[nodiscard]] uint32_t GetLocaleFlags() const;

  [[nodiscard]] bool IsNull() const { return slot_.IsNull(row_->record); }
  // BLOBs come with their content, as text or bytes; an empty one is null. Without `pad_text`, text
  // of a fixed length comes as it is stored.
  [[nodiscard]] Variant GetValue(bool pad_text = true) const {
    return GetValueIn(row_->record, pad_text);
  }
  [[nodiscard]] Variant GetValueIn(const std::byte* record, bool pad_text = true) const;

  // An empty or null value makes the column null and deletes its BLOB. A value that doesn't fit
  // throws EnxInternalSQLException with the column's name.
  void SetValue(const Variant& value, Assignment how = {}) const;
  void SetValueIn(std::byte* record, const Variant& value, Assignment how = {}) const;
  // Doesn't delete the BLOB.
  void SetNull() const;

  // For a BLOB column; 0 for null.
  [[nodiscard]] int64_t GetBlobNr(const std::byte* record) const {
    return slot_.IsNull(record) ? 0 : Load<int64_t>(record + slot_.offset);
  }
  // Returns no bytes for null.
  [[nodiscard]] std::vector<std::byte> ReadBlobIn(const std::byte* record) const;
  // True if both are BLOB columns that store the same value as the same bytes.
  [[nodiscard]] bool StoresBlobsLike(const TnxSqlFieldProxy& other) const;
  // Stores the value of another record. A BLOB is copied in pieces, unless its text has to be
  // converted.
  void CopyValueIn(std::byte* record, const TnxSqlFieldProxy& source, const std::byte* from) const;
  // The two steps of CopyValueIn for columns that StoresBlobsLike, so that "SET a = b, b = a" can
  // copy both BLOBs before it replaces one. The copy is 0 for null.
  [[nodiscard]] int64_t CopyBlob(const TnxSqlFieldProxy& source, const std::byte* from) const;
  void ReplaceBlobIn(std::byte* record, int64_t copy) const;
  // For a new record of a result: gives it the BLOB that another table's record has, as a link
  // where that is possible.
  void LinkBlobIn(std::byte* record, const TnxSqlFieldProxy& source, const std::byte* from) const;

 private:
  [[nodiscard]] Variant GetAsVariant(const std::byte* record) const;
  void SetAsVariant(std::byte* record, const Variant& value) const;
  void SetBlobNr(std::byte* record, int64_t number) const;
  void WriteBlob(std::byte* record, Bytes content) const;

  TnxSqlTableProxy* table_;
  const CurrentRow* row_;
  const TnxFieldDescriptor* descriptor_;
  FieldSlot slot_;
  int32_t number_;
};

}  // namespace nx
