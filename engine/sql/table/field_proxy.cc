#include "engine/sql/table/field_proxy.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/base/locale/code_page.h"
#include "engine/base/stream/stream.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/sql/table/column_errors.h"
#include "engine/sql/table/database_proxy.h"
#include "engine/sql/table/table_proxy.h"
#include "engine/sql/value/arithmetic.h"
#include "engine/sql/value/type_rules.h"

namespace nx {
namespace {

using enum TnxFieldType;

// The shape for text that is used as it is, without adding or removing blanks.
FieldShape Unpadded(FieldShape shape) {
  if (IsCharacterFieldType(shape.type)) shape.decimals = 0;
  return shape;
}

void MakeNull(const FieldSlot& slot, std::byte* record) {
  std::ranges::fill(slot.Value(record), std::byte{0});
  slot.SetNull(record, true);
}

// The quick way to assign an integer, the most frequent assignment. Returns false for other types
// of columns, and for a number that doesn't fit.
bool StoreInteger(const FieldSlot& slot, int64_t number, std::byte* record) {
  if (slot.shape.type == nxtInt32 && std::in_range<int32_t>(number)) {
    Store<int32_t>(record + slot.offset, static_cast<int32_t>(number));
    return true;
  }
  if (slot.shape.type == nxtInt64) Store<int64_t>(record + slot.offset, number);
  return slot.shape.type == nxtInt64;
}

}  // namespace

void StoreValue(const FormatSettings& format, const FieldSlot& slot, const Variant& value,
                std::byte* record, Assignment how) {
  if (value.IsEmptyOrNull()) return MakeNull(slot, record);
  if (IsInteger(value) && StoreInteger(slot, value.Get<int64_t>(), record))
    return slot.SetNull(record, false);
  const FieldShape& shape = slot.shape;
  const bool floating =
      value.GetKind() == Variant::Kind::kDouble || value.GetKind() == Variant::Kind::kSingle;
  const Variant fitted = floating && shape.type == nxtBCD
                             ? Variant(AmountOf(value, shape.units, shape.decimals))
                             : value;
  nxVariantToFieldFmt(format, how.trim_text ? shape : Unpadded(shape), how.non_strict, fitted,
                      slot.Value(record));
  slot.SetNull(record, false);
}

TnxSqlFieldProxy::TnxSqlFieldProxy(TnxSqlTableProxy& table, const TnxFieldDescriptor& descriptor)
    : table_(&table),
      row_(&table),
      descriptor_(&descriptor),
      slot_(descriptor.Fields()->SlotAt(descriptor.Number())),
      number_(descriptor.Number()) {
  if (GetType() == nxtAutoInc || GetType() == nxtRecRev) slot_.shape.type = nxtWord32;
}

std::string_view TnxSqlFieldProxy::GetName() const { return descriptor_->Name(); }

bool TnxSqlFieldProxy::GetNoClientAccess() const { return descriptor_->fdNoClientAccess; }

const TnxLocaleDescriptor* TnxSqlFieldProxy::GetLocaleDescriptor() const {
  return descriptor_->UsedLocaleDescriptor();
}

LocaleId TnxSqlFieldProxy::GetLocale() const {
  const TnxLocaleDescriptor* locale = GetLocaleDescriptor();
  return locale == nullptr ? 0 : locale->Locale();
}

uint32_t TnxSqlFieldProxy::GetLocaleFlags() const {
  const TnxLocaleDescriptor* locale = descriptor_->LocaleDescriptor();
  return locale == nullptr ? 0 : locale->Flags();
}

Variant TnxSqlFieldProxy::GetValueIn(const std::byte* record, bool pad_text) const {
  if (slot_.IsNull(record)) return Variant::Null();
  if (IsBlob()) return GetAsVariant(record);
  return nxFieldToVariant(pad_text ? slot_.shape : Unpadded(slot_.shape), slot_.Value(record));
}

void TnxSqlFieldProxy::SetValue(const Variant& value, Assignment how) const {
  SetValueIn(table_->Buffer(), value, how);
}

void TnxSqlFieldProxy::SetValueIn(std::byte* record, const Variant& value, Assignment how) const {
  if (IsBlob()) return SetAsVariant(record, value);
  try {
    StoreValue(table_->Database().Format(), slot_, value, record, how);
  } catch (const EnxBaseException& error) {
    RaiseUnfitValue(error, GetName());
  }
}

void TnxSqlFieldProxy::SetNull() const { MakeNull(slot_, table_->Buffer()); }

// BLOBs

void TnxSqlFieldProxy::SetBlobNr(std::byte* record, int64_t number) const {
  Store<int64_t>(record + slot_.offset, number);
  slot_.SetNull(record, number == 0);
}

std::vector<std::byte> TnxSqlFieldProxy::ReadBlobIn(const std::byte* record) const {
  const int64_t blob = GetBlobNr(record);
  if (blob == 0) return {};
  TnxMemoryStream content;
  nxCheckErrorCode(table_->Cursor().Blobs().ReadWhole(blob, content));
  return {content.Memory().begin(), content.Memory().end()};
}

Variant TnxSqlFieldProxy::GetAsVariant(const std::byte* record) const {
  return table_->Cursor().acGetFieldValue(record, number_);
}

void TnxSqlFieldProxy::SetAsVariant(std::byte* record, const Variant& value) const {
  if (value.GetKind() == Variant::Kind::kBytes) return WriteBlob(record, value.ByteArray());
  const std::u16string text = value.ToText();
  const bool is_wide = value.GetKind() == Variant::Kind::kText && GetType() != nxtBlobMemo;
  if (is_wide || GetType() == nxtBlobWideMemo)
    return WriteBlob(record, std::as_bytes(std::span(text)));
  WriteBlob(record, CodePage::For(slot_.shape.code_page).Encode(text).Content());
}

void TnxSqlFieldProxy::WriteBlob(std::byte* record, Bytes content) const {
  if (content.size() > INT32_MAX) throw EnxBaseException(ErrorCode::kBlobTooLarge);
  CursorBlobs& blobs = table_->Cursor().Blobs();
  int64_t blob = GetBlobNr(record);
  if (content.empty()) {
    if (blob != 0) blobs.sbcBlobDelete(blob);
    return SetBlobNr(record, 0);
  }
  uint32_t old_length = 0;
  if (blob == 0) {
    blob = blobs.sbcBlobCreate();
  } else {
    nxCheckErrorCode(blobs.sbcBlobGetLength(blob, old_length));
  }
  if (old_length > content.size())
    blobs.sbcBlobTruncate(blob, static_cast<uint32_t>(content.size()));
  blobs.sbcBlobWrite(blob, 0, content);
  SetBlobNr(record, blob);
}

bool TnxSqlFieldProxy::StoresBlobsLike(const TnxSqlFieldProxy& other) const {
  const FieldShape& a = slot_.shape;
  const FieldShape& b = other.slot_.shape;
  if (IsBinaryBlobFieldType(a.type)) return IsBinaryBlobFieldType(b.type);
  return IsBlob() && a.type == b.type && (a.type == nxtBlobWideMemo || a.code_page == b.code_page);
}

void TnxSqlFieldProxy::CopyValueIn(std::byte* record, const TnxSqlFieldProxy& source,
                                   const std::byte* from) const {
  if (StoresBlobsLike(source)) return ReplaceBlobIn(record, CopyBlob(source, from));
  SetValueIn(record, source.GetValueIn(from));
}

int64_t TnxSqlFieldProxy::CopyBlob(const TnxSqlFieldProxy& source, const std::byte* from) const {
  const int64_t blob = source.GetBlobNr(from);
  if (blob == 0) return 0;
  TnxServerTableCursor& cursor = source.table_->Cursor();
  // All pieces as of one moment. In a transaction, the tables are locked until its end anyway.
  const TnxServerTableCursor::Reading reading(cursor);
  CursorBlobs& blobs = table_->Cursor().Blobs();
  int64_t copy = 0;
  CopyBlobContent(
      [&](uint32_t offset, uint32_t length, TnxStream& piece) {
        return cursor.Blobs().sbcBlobRead(blob, offset, length, piece);
      },
      kWholeBlob,
      [&](uint32_t offset, Bytes piece) {
        if (offset == 0) copy = blobs.sbcBlobCreate();
        blobs.sbcBlobWrite(copy, offset, piece);
      });
  return copy;
}

void TnxSqlFieldProxy::ReplaceBlobIn(std::byte* record, int64_t copy) const {
  WriteBlob(record, {});
  SetBlobNr(record, copy);
}

void TnxSqlFieldProxy::LinkBlobIn(std::byte* record, const TnxSqlFieldProxy& source,
                                  const std::byte* from) const {
  const int64_t blob = source.GetBlobNr(from);
  if (blob == 0) return SetBlobNr(record, 0);
  TnxServerTableCursor& cursor = table_->Cursor();
  std::optional<TransactionLevel> level;
  if (cursor.LightRows() == nullptr) level.emplace(cursor.ServerDatabase().Context());
  SetBlobNr(record, cursor.Blobs().CreateLinkOrCopy(source.table_->Cursor().Blobs(), blob));
  if (level) level->Commit();
}

}  // namespace nx
