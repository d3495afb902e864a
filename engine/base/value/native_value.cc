#include "engine/base/value/native_value.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/base/guid.h"
#include "engine/base/locale/code_page.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/base/process_settings.h"
#include "engine/base/value/date_time.h"
#include "engine/base/value/decimal.h"
#include "engine/base/value/extended.h"
#include "engine/base/value/value_text.h"

namespace nx {
namespace {

using enum TnxFieldType;
using Kind = Variant::Kind;

bool IsText(const Variant& value) {
  return value.GetKind() == Kind::kText || value.GetKind() == Kind::kAnsiText;
}

// Not dates, Booleans and decimals.
bool IsNumber(const Variant& value) {
  return value.GetKind() >= Kind::kInt8 && value.GetKind() <= Kind::kCurrency;
}

bool IsWideType(TnxFieldType type) { return type == nxtWideString || type == nxtBlobWideMemo; }

std::u16string_view WithoutTrailingBlanks(std::u16string_view text, size_t keep = 0) {
  while (text.size() > keep && text.back() == u' ') text.remove_suffix(1);
  return text;
}

Variant TextVariant(const FieldShape& shape, Bytes field) {
  const Bytes text = FieldText(shape.type, field);
  TextBuffer buffer;
  const std::u16string_view characters = IsWideType(shape.type)
                                             ? buffer.CopyWide(text)
                                             : buffer.Decode(CodePage::For(shape.code_page), text);
  if (shape.decimals <= 0 || characters.size() >= static_cast<size_t>(shape.decimals))
    return Variant(characters);
  std::u16string padded(characters);
  padded.resize(static_cast<size_t>(shape.decimals), u' ');
  return Variant(padded);
}

Variant DateTimeVariant(double stored) {
  const double milliseconds = std::nearbyint(stored);
  constexpr double kLimit = 1.0 * INT32_MAX * kMillisecondsPerDay;
  if (!(std::fabs(milliseconds) < kLimit)) throw EnxBaseException(ErrorCode::kNumberOutOfRange);
  const auto total = static_cast<int64_t>(milliseconds);
  return Variant(ToVariantDate({static_cast<int32_t>(total / kMillisecondsPerDay),
                                static_cast<int32_t>(total % kMillisecondsPerDay)}));
}

// What differs between writing into a field of a record, which checks ranges and reads texts as
// people write them, and making the bytes of a value for the engine's own use.
class Converter {
 public:
  // Without a format texts are read as SQL literals.
  Converter(const FieldShape& shape, const FormatSettings* format)
      : shape_(shape), format_(format) {}

  void StoreFixedSize(const Variant& value, MutableBytes field) const;

 private:
  template <typename T>
  void StoreInteger(const Variant& value, MutableBytes field) const {
    const int64_t number = format_ != nullptr ? value.TruncateToInt64() : value.ToInt64();
    if (format_ != nullptr && (number < int64_t{std::numeric_limits<T>::min()} ||
                               number > int64_t{std::numeric_limits<T>::max()}))
      throw EnxBaseException(
          fmt::format("Value out of range for the target column type: {}", number));
    Store<T>(field.data(), static_cast<T>(number));
  }

  [[nodiscard]] double Real(const Variant& value) const {
    if (format_ == nullptr || IsNumber(value) || value.GetKind() == Kind::kDecimal)
      return value.ToDouble();
    const std::u16string text = nxVariantToStr(value, *format_);
    if (const std::optional<double> number = nxTryStrToFloat(text, *format_)) return *number;
    throw EConvertError(fmt::format("'{}' is not a valid floating point value", ToUtf8(text)));
  }

  [[nodiscard]] float Single(const Variant& value) const {
    const double number = Real(value);
    const auto single = static_cast<float>(number);
    if (std::isinf(single) && !std::isinf(number))
      throw EnxBaseException(ErrorCode::kNumberOutOfRange);
    return single;
  }

  // A text is read as a decimal where it can be: a floating point number would lose digits.
  [[nodiscard]] Variant Number(const Variant& value) const {
    if (!IsText(value)) return value;
    const std::string text = ToUtf8(value.ToText());
    const auto separator =
        static_cast<char>(format_ != nullptr ? format_->decimal_separator : u'.');
    const std::optional<Decimal> exact = nxTryStrToBcd(Trim(text), separator);
    return exact && !Trim(text).empty() ? Variant(*exact) : Variant(Real(value));
  }

  [[nodiscard]] TimeStamp Stamp(const Variant& value,
                                VariantDate (*read_literal)(const Variant&)) const {
    if (!IsText(value)) return ToTimeStamp(value.ToDate());
    if (format_ == nullptr) return ToTimeStamp(read_literal(value));
    const std::u16string text = value.ToText();
    if (const auto date = nxTryStrToDateTime(text, *format_)) return ToTimeStamp(*date);
    throw EConvertError(fmt::format("'{}' is not a valid date and time", ToUtf8(text)));
  }

  const FieldShape& shape_;
  const FormatSettings* format_;
};

std::u16string SingleCharacter(const Variant& value) {
  std::u16string text = value.ToText();
  if (text.size() != 1) throw EnxBaseException("Invalid char format (length must be exactly 1)");
  return text;
}

// One byte of the field's code page. Without a code page a number is the character's code.
std::byte AnsiCharacter(const Variant& value, uint16_t code_page) {
  if (code_page == 0 && value.GetKind() == Kind::kInt32 && value.Get<int64_t>() >= 0 &&
      value.Get<int64_t>() <= UINT8_MAX)
    return static_cast<std::byte>(value.Get<int64_t>());
  std::byte character;
  if (CodePage::For(code_page).Encode(SingleCharacter(value), {&character, 1}).size != 1)
    throw EnxBaseException("Invalid char format (length must be exactly 1)");
  return character;
}

int64_t Int64(const Variant& value) {
  switch (value.GetKind()) {
    case Kind::kSingle:
    case Kind::kDouble:
    case Kind::kDate:
    case Kind::kCurrency:
      return value.TruncateToInt64();
    default:
      return value.ToInt64();
  }
}

Guid ToGuid(const Variant& value) {
  const std::string text = ToUtf8(value.ToText());
  if (const std::optional<Guid> guid = nxStrToGuid(text)) return *guid;
  throw EConvertError(fmt::format("'{}' is not a valid GUID value", text));
}

void Converter::StoreFixedSize(const Variant& value, MutableBytes field) const {
  std::byte* to = field.data();
  switch (shape_.type) {
    case nxtBoolean:
      return Store<uint8_t>(to, value.ToBoolean() ? 1 : 0);
    case nxtChar:
      *to = AnsiCharacter(value, shape_.code_page);
      return;
    case nxtWideChar:
      return Store<char16_t>(to, SingleCharacter(value).front());
    case nxtByte:
      return StoreInteger<uint8_t>(value, field);
    case nxtWord16:
      return StoreInteger<uint16_t>(value, field);
    case nxtWord32:
      return StoreInteger<uint32_t>(value, field);
    case nxtInt8:
      return StoreInteger<int8_t>(value, field);
    case nxtInt16:
      return StoreInteger<int16_t>(value, field);
    case nxtInt32:
      if (format_ == nullptr && value.GetKind() != Kind::kUInt32)
        return Store<int32_t>(to, value.ToInt32());
      return StoreInteger<int32_t>(value, field);
    case nxtInt64:
      return Store<int64_t>(to, Int64(value));
    case nxtAutoInc:
    case nxtRecRev:
      return Store<uint32_t>(to, static_cast<uint32_t>(value.ToInt64()));
    case nxtSingle:
      return Store<float>(to, Single(value));
    case nxtDouble:
      return Store<double>(to, Real(value));
    case nxtExtended:
      return StoreExtended(to, Real(value));
    case nxtCurrency:
      return Store<int64_t>(to, value.ToCurrency().scaled);
    case nxtDate:
      return Store<int32_t>(to, Stamp(value, nxVariantToSqlDate).day);
    case nxtTime:
      return Store<int32_t>(to, Stamp(value, nxVariantToSqlTime).milliseconds);
    case nxtDateTime: {
      if (IsNumber(value) && value.ToDouble() == 0)
        throw EnxBaseException("0 (zero) is not a valid timestamp");
      const TimeStamp stamp = Stamp(value, nxVariantToSqlTimestamp);
      return Store<double>(
          to, static_cast<double>(int64_t{stamp.day} * kMillisecondsPerDay + stamp.milliseconds));
    }
    case nxtGuid:
      std::ranges::copy(ToGuid(value).bytes, to);
      return;
    case nxtBCD:
      return Store<int64_t>(to, nxVariantToBcdScaled(Number(value), shape_.units, shape_.decimals));
    case nxtFmtBCD:
      return nxVariantToFieldFmtBcd(value, shape_.units, shape_.decimals, field);
    default:
      return;  // intervals and references to BLOBs have no value of their own
  }
}

// The value's text form, which is made in `converted` unless the value is a text itself.
std::u16string_view TextOf(const Variant& value, std::u16string& converted) {
  return value.GetKind() == Kind::kText ? value.Text() : converted = value.ToText();
}

[[noreturn]] void RaiseTooWide(size_t size, size_t room) {
  throw EnxBaseException(
      fmt::format("Source string data is too wide ({}) for the target field ({})", size, room));
}

void WriteWideText(std::u16string_view text, bool allow_truncation, MutableBytes room) {
  const Bytes bytes = std::as_bytes(std::span(text));
  if (bytes.size() > room.size() && !allow_truncation) RaiseTooWide(bytes.size(), room.size());
  std::ranges::copy(bytes.first(std::min(bytes.size(), room.size() & ~size_t{1})), room.begin());
}

// Returns the bytes written.
size_t WriteAnsiText(const FieldShape& shape, const Variant& value, std::u16string_view text,
                     bool allow_truncation, MutableBytes room) {
  const CodePage& page = CodePage::For(shape.code_page);
  // Short strings without a code page are never cut, nor is a text that only its own code page
  // makes too long.
  const bool exact = shape.code_page != 0 || (shape.type == nxtShortString && shape.decimals <= 0 &&
                                              value.GetKind() == Kind::kText);
  if (shape.code_page != 0 && allow_truncation) text = text.substr(0, room.size());
  const CodePage::Encoded encoded = page.Encode(text, room);
  if (encoded.fit == CodePage::Fit::kNoRoom) {
    if (exact)
      throw EnxBaseException(
          fmt::format("Source string data is too wide for the target field ({})", room.size()));
    if (!allow_truncation) RaiseTooWide(page.Encode(text).Size(), room.size());
  }
  return encoded.size;
}

void WriteText(const FieldShape& shape, const Variant& value, bool allow_truncation,
               MutableBytes field) {
  const bool wide = IsWideType(shape.type);
  const size_t terminator = wide ? sizeof(char16_t) : 1;
  if (field.size() < terminator) RaiseTooWide(0, 0);
  const size_t capacity = field.size() - terminator;

  std::u16string converted;
  std::u16string_view text = TextOf(value, converted);
  if (shape.decimals > 0) {
    text = WithoutTrailingBlanks(text);
  } else if (wide) {
    text = WithoutTrailingBlanks(text, capacity / sizeof(char16_t));
  } else if (value.GetKind() == Kind::kText &&
             (shape.type != nxtShortString || shape.code_page == 0)) {
    text = WithoutTrailingBlanks(text, capacity);
  }

  std::ranges::fill(field, std::byte{0});
  if (wide) {
    WriteWideText(text, allow_truncation, field.first(capacity));
  } else if (shape.type == nxtShortString) {
    const size_t size = WriteAnsiText(shape, value, text, allow_truncation, field.subspan(1));
    Store<uint8_t>(field.data(), static_cast<uint8_t>(size));
  } else {
    WriteAnsiText(shape, value, text, allow_truncation, field.first(capacity));
  }
}

void WriteByteArray(const Variant& value, bool allow_truncation, MutableBytes field) {
  std::ranges::fill(field, std::byte{0});
  if (value.GetKind() != Kind::kBytes) return;
  const Bytes bytes = value.ByteArray();
  if (bytes.size() > field.size() && !allow_truncation) RaiseTooWide(bytes.size(), field.size());
  std::ranges::copy(bytes.first(std::min(bytes.size(), field.size())), field.begin());
}

}  // namespace

Bytes FieldText(TnxFieldType type, Bytes field) {
  if (field.empty()) return field;
  if (type == nxtShortString) {
    const Bytes characters = field.subspan(1);
    return characters.first(std::min<size_t>(Load<uint8_t>(field), characters.size()));
  }
  if (IsWideType(type)) {
    size_t size = 0;
    while (size + sizeof(char16_t) <= field.size() && Load<char16_t>(field, size) != 0)
      size += sizeof(char16_t);
    return field.first(size);
  }
  const void* end = std::memchr(field.data(), 0, field.size());
  return end == nullptr ? field : Bytes(field.data(), static_cast<const std::byte*>(end));
}

Variant nxFieldToVariant(const FieldShape& shape, Bytes field) {
  const std::byte* from = field.data();
  switch (shape.type) {
    case nxtBoolean:
      return Variant(Load<uint8_t>(from) != 0);
    case nxtChar: {
      char16_t character = 0;
      CodePage::For(shape.code_page).Decode(field.first(1), {&character, 1});
      return Variant(std::u16string_view(&character, 1));
    }
    case nxtWideChar: {
      const auto character = Load<char16_t>(from);
      return Variant(std::u16string_view(&character, 1));
    }
    case nxtByte:
      return Variant(Load<uint8_t>(from));
    case nxtWord16:
      return Variant(Load<uint16_t>(from));
    case nxtWord32:
    case nxtAutoInc:
    case nxtRecRev: {
      const auto number = Load<uint32_t>(from);
      return number <= INT32_MAX ? Variant(static_cast<int32_t>(number))
                                 : Variant(static_cast<double>(number));
    }
    case nxtInt8:
      return Variant(Load<int8_t>(from));
    case nxtInt16:
      return Variant(Load<int16_t>(from));
    case nxtInt32:
      return Variant(Load<int32_t>(from));
    case nxtInt64:
      return Variant(Load<int64_t>(from));
    case nxtSingle:
      return Variant(double{Load<float>(from)});
    case nxtDouble:
      return Variant(Load<double>(from));
    case nxtExtended:
      return Variant(LoadExtended(from));
    case nxtCurrency:
    case nxtBCD:
      return Variant(Currency{Load<int64_t>(from)});
    case nxtDate:
      return Variant(
          VariantDate{static_cast<double>(Load<int32_t>(from) - int64_t{kVariantDateStart})});
    case nxtTime:
      return Variant(VariantDate{1.0 * Load<int32_t>(from) / kMillisecondsPerDay});
    case nxtDateTime:
      return DateTimeVariant(Load<double>(from));
    case nxtInterval:
      return {};
    case nxtBlob:
    case nxtBlobGraphic:
    case nxtByteArray:
      return Variant(field);
    case nxtBlobMemo:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
    case nxtBlobWideMemo:
      return TextVariant(shape, field);
    case nxtGuid: {
      Guid guid;
      std::ranges::copy(field.first(guid.bytes.size()), guid.bytes.begin());
      return Variant(ToUtf16(nxGuidToStr(guid)));
    }
    case nxtFmtBCD:  // an empty default value leaves nothing but zeros, also for the precision
      return Variant(Load<uint8_t>(from) == 0 ? nxStrToBcd("0") : Decimal(field));
  }
  return {};
}

void nxVariantToField(const FieldShape& shape, const Variant& value, MutableBytes field) {
  nxVariantToFieldFmt(nxLocaleFormatSettings(GetProcessSettings().regional_locale), shape, false,
                      value, field);
}

void nxVariantToFieldFmt(const FormatSettings& format, const FieldShape& shape,
                         bool allow_truncation, const Variant& value, MutableBytes field) {
  switch (shape.type) {
    case nxtBlobMemo:
    case nxtShortString:
    case nxtNullString:
    case nxtWideString:
    case nxtBlobWideMemo:
      return WriteText(shape, value, allow_truncation, field);
    case nxtByteArray:
      return WriteByteArray(value, allow_truncation, field);
    default:
      return Converter(shape, &format).StoreFixedSize(value, field);
  }
}

std::vector<std::byte> nxVariantToFieldBytes(const FieldShape& shape, const Variant& value) {
  if (value.IsNull()) return {};
  std::vector<std::byte> bytes;
  const auto append = [&](Bytes more) { bytes.insert(bytes.end(), more.begin(), more.end()); };
  std::u16string converted;
  const auto text = [&] {
    const std::u16string_view characters = TextOf(value, converted);
    return shape.decimals > 0 ? WithoutTrailingBlanks(characters) : characters;
  };
  switch (shape.type) {
    case nxtInterval:
    case nxtBlob:
    case nxtBlobGraphic:
      break;
    case nxtByteArray:
      if (value.GetKind() == Kind::kBytes) append(value.ByteArray());
      break;
    case nxtBlobMemo:
    case nxtNullString:
      append(CodePage::For(shape.code_page).Encode(text()).Content());
      bytes.emplace_back();
      break;
    case nxtShortString: {
      const AnsiText characters = CodePage::For(shape.code_page).Encode(text());
      if (characters.Size() > UINT8_MAX) RaiseTooWide(characters.Size(), UINT8_MAX);
      bytes.push_back(static_cast<std::byte>(characters.Size()));
      append(characters.Content());
      break;
    }
    case nxtWideString:
    case nxtBlobWideMemo: {
      const Bytes characters = std::as_bytes(std::span(text()));
      bytes.resize(characters.size() + sizeof(char16_t));
      std::ranges::copy(characters, bytes.begin());
      break;
    }
    default:
      bytes.resize(shape.type == nxtFmtBCD ? static_cast<size_t>(nxFmtBcdSize(shape.units))
                                           : FixedFieldSize(shape.type));
      Converter(shape, nullptr).StoreFixedSize(value, bytes);
  }
  return bytes;
}

std::u16string nxVarByteArrayToStr(const Variant& value) {
  const Bytes bytes = value.ByteArray();
  std::u16string text(bytes.size(), u'\0');
  std::ranges::transform(bytes, text.begin(), std::to_integer<char16_t>);
  return text;
}

}  // namespace nx
