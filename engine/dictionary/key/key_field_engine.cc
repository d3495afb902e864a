/*
 * Turns the bytes of one record field into a key segment and compares field values in the order of
 * their segments. The constructor derives the segment's shape and its order from the descriptor,
 * then ChooseBuild picks one of the build functions and stores it in the builder. These functions
 * write only what they need, so they depend on a segment that was zeroed before. CompareByBuilding
 * uses the same path for two field values whose own bytes can't be compared as segments.
 */
#include "engine/dictionary/key/key_field_engine.h"

#include <fmt/format.h>

#include <algorithm>
#include <vector>

#include "engine/base/locale/collator.h"
#include "engine/base/locale/text_buffer.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/key_field_descriptor.h"

namespace nx {
namespace {

using enum TnxFieldType;

constexpr bool IsString(TnxFieldType type) {
  return type == nxtShortString || type == nxtNullString || type == nxtWideString;
}
constexpr bool IsWide(TnxFieldType type) { return type == nxtWideChar || type == nxtWideString; }

// The last `terminator` bytes are overwritten with zeros after the copy, so a cut text still ends.
// With 8-bit text cut to 10 units, 11 bytes are copied and the eleventh becomes zero; with a
// terminator of 0 the memset does nothing.
void Copy(const SegmentBuilder& builder, const std::byte* field, std::byte* segment) {
  std::memcpy(segment, field, builder.copied);
  std::memset(segment + builder.copied - builder.terminator, 0, builder.terminator);
}

void CopyShortString(const SegmentBuilder& builder, const std::byte* field, std::byte* segment) {
  // The length byte comes from the record and may be larger than the segment can hold. With 11
  // bytes copied, a stored length of 200 becomes 10, which bounds the memcpy and is also the
  // length written.
  const uint32_t size = std::min<uint32_t>(Load<uint8_t>(field), builder.copied - 1);
  std::memcpy(segment + 1, field + 1, size);
  Store<uint8_t>(segment, static_cast<uint8_t>(size));
}

// Where the characters of an 8-bit string segment stand.
MutableBytes AnsiRoom(const FieldShape& shape, std::byte* segment) {
  // A short string begins with its length byte, and that byte can't count beyond 255. Other
  // strings give up their last byte instead, which stays zero as the terminator.
  return shape.type == nxtShortString
             ? MutableBytes(segment + 1, std::min<size_t>(shape.length - 1, UINT8_MAX))
             : MutableBytes(segment, shape.length - 1);
}

// Takes whole characters, in the code page of the segment.
void Recode(const SegmentBuilder& builder, const std::byte* field, std::byte* segment) {
  TextBuffer buffer;
  // The text goes through UTF-16, because the two code pages may differ. The cut to the segment's
  // units therefore counts UTF-16 units, while the room limits the encoded bytes.
  const std::u16string_view text =
      buffer.Decode(*builder.from_page, FieldText(builder.from.type, {field, builder.from.length}));
  const size_t size = builder.to_page
                          ->Encode(text.substr(0, static_cast<size_t>(builder.to.units)),
                                   AnsiRoom(builder.to, segment))
                          .size;
  if (builder.to.type == nxtShortString) Store<uint8_t>(segment, static_cast<uint8_t>(size));
}

// Takes only the digits, so that numbers written in different ways are equal.
template <typename Character>
void CopyDigits(const SegmentBuilder& builder, const std::byte* field, std::byte* segment) {
  const bool is_short = builder.from.type == nxtShortString;
  const Bytes text = FieldText(builder.from.type, {field, builder.from.length});
  // One character is kept back for the length byte or the terminator: 11 bytes of 8-bit text or 22
  // bytes of wide text leave room for 10 digits.
  const size_t most = builder.copied / sizeof(Character) - 1;
  size_t digits = 0;
  // The limit counts digits kept, not characters read, so separators cost no room: "12-34/5" gives
  // "12345". An odd byte at the end of wide text is not read.
  for (size_t i = 0; i + sizeof(Character) <= text.size() && digits < most;
       i += sizeof(Character)) {
    const auto c = Load<Character>(text, i);
    if (c >= '0' && c <= '9')
      Store<Character>(segment + (is_short ? 1 : 0) + digits++ * sizeof(Character), c);
  }
  if (is_short) Store<uint8_t>(segment, static_cast<uint8_t>(digits));
}

bool TakesOnlyDigits(const TnxKeyFieldDescriptor& descriptor) {
  if (descriptor.kfdKeyFieldEngine.empty()) return false;
  if (EqualIgnoringAsciiCase(descriptor.kfdKeyFieldEngine, "NumbersOnly")) return true;
  // An unknown name must fail here; returning false would quietly build segments from the whole
  // text.
  throw EnxBaseException(ErrorCode::kSubEngineNotSupported,
                         fmt::format("CompositeKeyFieldEngine \"{}\" is not registered",
                                     descriptor.kfdKeyFieldEngine));
}

}  // namespace

const Collator* KeyCollator(TnxFieldType type, const TnxLocaleDescriptor* locale, bool ignore_case,
                            bool wide_by_codes) {
  const LocaleId id = locale == nullptr ? 0 : locale->Locale();
  // Id 0 covers both a missing locale and one without an id. 8-bit text then goes by its codes,
  // wide text only if wide_by_codes is set. A null result carries no ignore_case, which is why the
  // constructor also passes it to the order as `fold`.
  if (id == 0 && (wide_by_codes || !IsWide(type))) return nullptr;
  const uint32_t flags = locale == nullptr ? kCompareDefault : locale->Flags();
  return &Collator::For(id, flags | (ignore_case ? kIgnoreCase : kCompareDefault));
}

// Called for the exception alone; the answer is chosen again when an engine is made.
void TnxCompositeKeyFieldEngine::CheckValidBase(const TnxKeyFieldDescriptor& descriptor) {
  (void)TakesOnlyDigits(descriptor);
}

TnxCompositeKeyFieldEngine::TnxCompositeKeyFieldEngine(const TnxKeyFieldDescriptor& descriptor)
    : locale_(descriptor.UsedLocaleDescriptor()), nls_version_changed_(descriptor.RequiresPack()) {
  const TnxFieldDescriptor* field = descriptor.GetField();
  if (field == nullptr)
    throw EnxBaseException(ErrorCode::kInvalidDescriptorNumber,
                           fmt::format("Invalid field number: {}", descriptor.FieldNumber()));
  name_ = field->Name();
  builder_.from = field->Shape();
  // A reference into the builder, so the changes below reach builder_.to. They must be complete
  // before MakeSegmentOrder and ChooseBuild read the shape.
  FieldShape& segment = builder_.to = builder_.from;
  segment.length = descriptor.GetKeyLength();
  if (IsString(segment.type)) segment.units = static_cast<int32_t>(descriptor.GetKeyChars());

  // A code page set here that differs from the field's makes ChooseBuild convert 8-bit text.
  if (locale_ != nullptr && locale_->CompareCodepage() != 0)
    segment.code_page = locale_->CompareCodepage();
  const auto* text_field = dynamic_cast<const TnxTextKeyFieldDescriptor*>(&descriptor);
  const bool ignore_case = text_field != nullptr && text_field->tkfIgnoreCase;
  const Collator* collator =
      KeyCollator(segment.type, locale_, ignore_case, descriptor.UseByteOrderForWideString());
  order_ = MakeSegmentOrder(segment, {.descending = !descriptor.kfdAscend,
                                      .collator = collator,
                                      .fold = ignore_case,
                                      .guid_as_text = text_field != nullptr});
  ChooseBuild(TakesOnlyDigits(descriptor));
}

void TnxCompositeKeyFieldEngine::ChooseBuild(bool only_digits) {
  const FieldShape& field = builder_.from;
  const FieldShape& segment = builder_.to;
  const bool wide = IsWide(field.type);
  // Cutting is judged by units, not by bytes, and only for strings.
  const bool truncated = IsString(field.type) && segment.units < field.units;
  const bool converted =
      IsString(field.type) && !wide && field.code_page != 0 && field.code_page != segment.code_page;
  same_as_record_ = !truncated && !converted && !only_digits;
  same_as_field_ = !truncated && !converted && segment.length == field.length;

  builder_.from_page = &CodePage::For(field.code_page);
  builder_.to_page = &CodePage::For(segment.code_page);
  builder_.build = Copy;
  builder_.copied = std::min(segment.length, field.length);
  if (IsString(field.type)) {
    const uint8_t character = wide ? sizeof(char16_t) : 1;
    // The additional character is the length byte or the terminator: 10 units take 11 bytes of
    // 8-bit text and 22 of wide text.
    if (truncated) builder_.copied = (static_cast<uint32_t>(segment.units) + 1) * character;
    if (only_digits) {
      same_as_field_ = false;
      builder_.build = wide ? CopyDigits<char16_t> : CopyDigits<uint8_t>;
    } else if (!wide && (converted || (truncated && builder_.from_page->MaxCharacterSize() > 1))) {
      // Cutting needs this even without a conversion if characters can take several bytes, since a
      // cut by bytes could split one.
      builder_.build = Recode;
    } else if (field.type == nxtShortString) {
      builder_.build = CopyShortString;
    } else {
      builder_.terminator = character;
    }
  }
  // A copy shorter than the segment relies on the zeros behind it, so it doesn't count as filling
  // the segment.
  builder_.only_copies = builder_.build == Copy && builder_.copied == segment.length;
}

int TnxCompositeKeyFieldEngine::CompareByBuilding(const std::byte* a, const std::byte* b,
                                                  uint32_t characters) const {
  const size_t length = Segment().length;
  std::array<std::byte, 512> on_stack;
  std::vector<std::byte> on_heap;  // only for long segments
  MutableBytes segments = on_stack;
  // Both segments lie side by side in one buffer, so the stack serves lengths up to 256 bytes and
  // longer ones go to the heap.
  if (2 * length > segments.size()) {
    on_heap.resize(2 * length);
    segments = on_heap;
  }
  // The stack array starts uninitialized, and leftovers behind a short text would otherwise take
  // part in the comparison.
  std::ranges::fill(segments.first(2 * length), std::byte{0});
  BuildKey(a, segments.data());
  BuildKey(b, segments.data() + length);
  // PartialLenOfKey1 and PartialLenOfKey2 are resolved here against the built segments, so `a` and
  // `b` must keep their places.
  return CompareKey(segments.data(), segments.data() + length, characters);
}

}  // namespace nx
