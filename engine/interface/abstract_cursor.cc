#include "engine/interface/abstract_cursor.h"

#include <fmt/format.h>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/dictionary/descriptor/table_descriptor.h"
#include "engine/interface/despite_cancel.h"

namespace nx {
namespace {

TnxSimpleExpressionFilterDescriptor ExpressionFilter(Bytes expression) {
  return TnxSimpleExpressionFilterDescriptor({expression.begin(), expression.end()},
                                             CodePage::For(0).Number());
}

}  // namespace

const TnxFieldsDescriptor& TnxAbstractCursor::Fields() const {
  return TableDescriptor().FieldsDescriptor();
}

std::shared_ptr<const TnxBaseTableDescriptor> TnxAbstractCursor::Description() {
  std::shared_ptr<const TnxBaseTableDescriptor> description;
  const auto look = [&](const Inside&) {
    description = {SharedDictionary(), &TableDescriptor()};
    return ErrorCode::kSuccess;
  };
  nxCheckErrorCode(DespiteCancel(asoSession(), [&] { return Exclusively(look); }));
  return description;
}

std::shared_ptr<const TnxDataDictionary> TnxAbstractCursor::FileDescription() {
  std::shared_ptr<const TnxDataDictionary> description;
  const auto look = [&](const Inside&) {
    description = SharedDictionary();
    return ErrorCode::kSuccess;
  };
  nxCheckErrorCode(DespiteCancel(asoSession(), [&] { return Exclusively(look); }));
  return description;
}

ErrorCode TnxAbstractCursor::NotSupported(std::string_view operation) const {
  return nxSetMessage(ErrorCode::kNotSupported,
                      fmt::format("{} is not supported by {}", operation, ClassName()));
}

void TnxAbstractCursor::RequestNestedTransactions() {
  nxCheckErrorCode(NotSupported("RequestNestedTransactions"));
}

std::vector<std::byte> TnxAbstractCursor::RecordBufferAlloc() {
  std::vector<std::byte> buffer;
  const auto make = [&](const Inside&) {
    buffer.resize(Fields().RecordLength());
    ClearRecord(buffer);
    return ErrorCode::kSuccess;
  };
  nxCheckErrorCode(DespiteCancel(asoSession(), [&] { return Exclusively(make); }));
  return buffer;
}

void TnxAbstractCursor::RecordBufferClear(MutableBytes buffer) {
  nxCheckErrorCode(Exclusively([&](const Inside&) {
    ClearRecord(buffer);
    return ErrorCode::kSuccess;
  }));
}

void TnxAbstractCursor::ClearRecord(MutableBytes buffer) {
  if (buffer.empty()) return;
  if (buffer.size() < Fields().RecordLength()) throw EnxBaseException(ErrorCode::kInvalidParameter);
  Fields().InitRecord(buffer.data());
}

// Filters and SQL call this for each value while their thread is in the session, and needn't enter
// it again.
Variant TnxAbstractCursor::acGetFieldValue(const std::byte* record, int32_t field) {
  if (Lock().HeldByThisThread()) return GetFieldValue(record, field);
  Variant value;
  nxCheckErrorCode(Exclusively([&](const Inside&) {
    value = GetFieldValue(record, field);
    return ErrorCode::kSuccess;
  }));
  return value;
}

void TnxAbstractCursor::acSetFieldValue(std::byte* record, int32_t field, const Variant& value) {
  if (Lock().HeldByThisThread()) return SetFieldValue(record, field, value);
  nxCheckErrorCode(Exclusively([&](const Inside&) {
    SetFieldValue(record, field, value);
    return ErrorCode::kSuccess;
  }));
}

Variant TnxAbstractCursor::GetFieldValue(const std::byte* record, int32_t field) {
  const std::byte* value = Fields().GetRecordField(field, record);
  if (value == nullptr || !IsBlobType(Fields().FieldDescriptor(field).FieldType()))
    return Fields().FieldByIndexAsVariant(record, field);
  const auto blob = Load<int64_t>(value);
  if (blob == 0) return Variant::Null();
  TnxMemoryStream content;
  nxCheckErrorCode(ReadWholeBlob(field, blob, content));
  const Bytes bytes = content.Memory();
  if (bytes.empty()) return Variant::Null();
  const FieldShape shape = SlotAt(field).shape;
  if (shape.type == TnxFieldType::nxtBlobWideMemo) return Variant(TextBuffer().CopyWide(bytes));
  if (shape.type == TnxFieldType::nxtBlobMemo)
    return Variant(CodePage::For(shape.code_page).Decode(bytes));
  return Variant(bytes);
}

void TnxAbstractCursor::SetFieldValue(std::byte* record, int32_t field, const Variant& value) {
  const bool is_null = Fields().IsRecordFieldNull(field, record);
  const FieldSlot slot = SlotAt(field);
  if (!IsBlobType(slot.shape.type))
    return Fields().fsdSetFieldByIndexAsVariant(record, field, value);

  const std::vector<std::byte> content = BlobContent(slot.shape, value);
  int64_t blob = is_null ? 0 : Load<int64_t>(record + slot.offset);
  if (content.empty()) {
    if (!is_null) nxCheckErrorCode(BlobDelete(field, blob));
    return Fields().SetRecordField(field, record, nullptr);
  }
  if (is_null) {
    nxCheckErrorCode(BlobCreate(field, blob));
    Store<int64_t>(record + slot.offset, blob);
    slot.SetNull(record, false);
  }
  nxCheckErrorCode(BlobWrite(field, blob, 0, content));
  nxCheckErrorCode(BlobTruncate(field, blob, static_cast<uint32_t>(content.size())));
}

std::vector<std::byte> TnxAbstractCursor::BlobContent(const FieldShape& shape,
                                                      const Variant& value) {
  const auto copy = [](Bytes bytes) { return std::vector(bytes.begin(), bytes.end()); };
  if (value.IsEmptyOrNull()) return {};
  if (shape.type == TnxFieldType::nxtBlobWideMemo) {
    const std::u16string text = value.ToText();
    return copy(std::as_bytes(std::span(text)));
  }
  if (shape.type == TnxFieldType::nxtBlobMemo)
    return copy(CodePage::For(shape.code_page).Encode(value.ToText()).Content());
  if (value.GetKind() != Variant::Kind::kBytes)
    throw EnxBaseException(ErrorCode::kInvalidFieldTransformation);
  return copy(value.ByteArray());
}

ErrorCode TnxAbstractCursor::FilterAddExpression(Bytes expression, TnxFilterID& id) {
  return FilterAddCustom(ExpressionFilter(expression), id);
}

ErrorCode TnxAbstractCursor::FilterAddCallback(TnxFilterCallback callback, TnxFilterID& id) {
  return FilterAddCustom(TnxCallbackFilterDescriptor(std::move(callback)), id);
}

ErrorCode TnxAbstractCursor::KeyFilterAddExpression(Bytes expression, TnxKeyFilterID& id) {
  return KeyFilterAddCustom(ExpressionFilter(expression), id);
}

ErrorCode TnxAbstractCursor::KeyFilterAddCallback(TnxFilterCallback callback, TnxKeyFilterID& id) {
  return KeyFilterAddCustom(TnxCallbackFilterDescriptor(std::move(callback)), id);
}

int32_t TnxAbstractCursor::GetFieldForFilter(int32_t number, std::string_view name) const {
  return Fields().GetFieldForFilter(number, name);
}

FieldSlot TnxAbstractCursor::SlotAt(int32_t field) const { return Fields().SlotAt(field); }

const InxFieldDescriptor& TnxAbstractCursor::FieldDescriptorAt(int32_t field) const {
  return Fields().FieldDescriptorAt(field);
}

Variant TnxAbstractCursor::FieldByIndexAsVariant(const std::byte* record, int32_t field) const {
  return SourceCursor()->acGetFieldValue(record, field);
}

int32_t TnxAbstractCursor::MaxFieldCount() const { return Fields().FieldCount(); }

int32_t TnxAbstractCursor::GetFieldFromName(std::string_view name) const {
  return Fields().GetFieldFromName(name);
}

// Filters see a source that they can't change; reading a BLOB for them leaves the cursor as it is.
TnxAbstractCursor* TnxAbstractCursor::SourceCursor() const {
  return const_cast<TnxAbstractCursor*>(this);
}

void TnxAbstractCursor::FillExceptionData(InxExceptionDataContainer& container) const {
  TnxAbstractTimeoutObject::FillExceptionData(container);
  container.AddObject("Database", Database());
  DescribeIfInside(container);
}

}  // namespace nx
