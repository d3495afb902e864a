#include "engine/base/locale/code_page.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/server/cursor/table_cursor.h"
#include "engine/server/mapping/routines.h"

namespace nx::mapping {
namespace {

using enum TnxFieldType;

// Between a memo and 8-bit text or UTF-16. BLOBs of the other types take and give bytes as they
// are.
bool Recodes(const FieldPair& pair) {
  const TnxFieldType source = pair.source.shape.type;
  const TnxFieldType target = pair.target.shape.type;
  if (source == nxtBlob || source == nxtBlobGraphic || target == nxtBlob ||
      target == nxtBlobGraphic)
    return false;
  return IsWide(source) != IsWide(target) || (!IsWide(source) && PagesDiffer(pair));
}

// An empty text is null in a memo, as SQL stores it.
Mapped StoreBlob(const FieldPair& pair, Bytes content, std::byte* target) {
  const auto create = [&](Bytes bytes) {
    if (bytes.empty()) return Mapped::kNoValue;
    Store<RefNr>(target, pair.target.cursor->TableCursor().Blobs().CreateWith(bytes));
    return Mapped::kStored;
  };
  if (!Recodes(pair)) return create(content);
  TextBuffer buffer;
  const std::u16string_view text = DecodeSource(pair, content, buffer);
  if (IsWide(pair.target.shape.type)) return create(std::as_bytes(std::span(text)));
  std::vector<std::byte> bytes(text.size() * pair.target.page->MaxCharacterSize());
  const CodePage::Encoded encoded = pair.target.page->Encode(text, bytes);
  if (encoded.fit != CodePage::Fit::kWhole && !pair.best_fit) return Mapped::kLost;
  return create(Bytes(bytes).first(encoded.size));
}

// In a string text ends at its first zero.
Mapped StoreString(const FieldPair& pair, Bytes content, std::byte* target) {
  const bool keeps_zeros =
      !IsWide(pair.source.shape.type) && pair.target.shape.type == nxtShortString;
  return StoreSourceText(pair, keeps_zeros ? content : FieldText(pair.source.shape.type, content),
                         target);
}

Mapped MapString(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const FieldShape& shape = pair.source.shape;
  return StoreBlob(pair, FieldText(shape.type, {source, shape.length}), target);
}

Mapped MapContent(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const auto blob = Load<RefNr>(source);
  if (blob == 0) return Mapped::kNoValue;
  TnxMemoryStream content;
  nxCheckErrorCode(pair.source.cursor->TableCursor().Blobs().ReadWhole(blob, content));
  return (IsString(pair.target.shape.type) ? StoreString : StoreBlob)(pair, content.Memory(),
                                                                      target);
}

Mapped CopyBlob(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const auto blob = Load<RefNr>(source);
  if (blob == 0) return Mapped::kNoValue;
  Store<RefNr>(target, pair.target.cursor->TableCursor().Blobs().sbcBlobCopyPrim(
                           pair.source.cursor->TableCursor().Blobs(), blob));
  return Mapped::kStored;
}

}  // namespace

Routine ChooseForBlob(const FieldPair& pair) {
  if (IsString(pair.source.shape.type)) return MapString;
  return IsString(pair.target.shape.type) || Recodes(pair) ? MapContent : CopyBlob;
}

}  // namespace nx::mapping
