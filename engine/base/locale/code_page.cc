/*
 * Converts between the 8-bit text of code pages and UTF-16 with tables drawn from ICU's
 * converters. CodePage::For makes one shared object for a page on first request; its constructor
 * asks ICU about each byte or pair and fills a table for decoding and, through AddCode, its
 * inverse for encoding. From then on Decode and Encode only read, so threads need no lock. UTF-8
 * has no tables and goes through ToUtf16 and ToUtf8, and ToAnsi and FromAnsi use the process's
 * page when the text is not pure ASCII.
 */
#include "engine/base/locale/code_page.h"

#include <fmt/format.h>
#include <unicode/ucnv.h>

#include <algorithm>
#include <atomic>
#include <mutex>

#include "engine/base/error.h"
#include "engine/base/process_settings.h"

namespace nx {
namespace {

struct KnownPage {
  uint16_t number;
  const char* converter;  // ICU's name for it
  const char* name;
};

constexpr uint16_t kUtf8 = 65001;

// Has to stay in ascending order of number: FindKnownPage searches it by halves, and For uses an
// entry's position as the index of its slot.
constexpr KnownPage kKnownPages[] = {
    {437, "cp437", "OEM - United States"},
    {737, "cp737", "OEM - Greek 437G"},
    {775, "cp775", "OEM - Baltic"},
    {850, "cp850", "OEM - Multilingual Latin I"},
    {852, "cp852", "OEM - Latin II"},
    {855, "cp855", "OEM - Cyrillic"},
    {857, "cp857", "OEM - Turkish"},
    {858, "cp858", "OEM - Multilingual Latin I + Euro"},
    {860, "cp860", "OEM - Portuguese"},
    {861, "cp861", "OEM - Icelandic"},
    {862, "cp862", "OEM - Hebrew"},
    {863, "cp863", "OEM - Canadian French"},
    {864, "cp864", "OEM - Arabic"},
    {865, "cp865", "OEM - Nordic"},
    {866, "cp866", "OEM - Russian"},
    {869, "cp869", "OEM - Modern Greek"},
    {874, "ms874", "ANSI/OEM - Thai"},
    {932, "ms932", "ANSI/OEM - Japanese Shift-JIS"},
    {936, "ms936", "ANSI/OEM - Simplified Chinese GBK"},
    {949, "ms949", "ANSI/OEM - Korean"},
    {950, "ms950", "ANSI/OEM - Traditional Chinese Big5"},
    {1250, "cp1250", "ANSI - Central Europe"},
    {1251, "cp1251", "ANSI - Cyrillic"},
    {1252, "cp1252", "ANSI - Latin I"},
    {1253, "cp1253", "ANSI - Greek"},
    {1254, "cp1254", "ANSI - Turkish"},
    {1255, "cp1255", "ANSI - Hebrew"},
    {1256, "cp1256", "ANSI - Arabic"},
    {1257, "cp1257", "ANSI - Baltic"},
    {1258, "cp1258", "ANSI/OEM - Viet Nam"},
    {20127, "us-ascii", "US-ASCII"},
    {20866, "koi8-r", "Russian - KOI8"},
    {21866, "koi8-u", "Ukrainian - KOI8-U"},
    {28591, "iso-8859-1", "ISO 8859-1 Latin I"},
    {28592, "iso-8859-2", "ISO 8859-2 Central Europe"},
    {28593, "iso-8859-3", "ISO 8859-3 Latin 3"},
    {28594, "iso-8859-4", "ISO 8859-4 Baltic"},
    {28595, "iso-8859-5", "ISO 8859-5 Cyrillic"},
    {28596, "iso-8859-6", "ISO 8859-6 Arabic"},
    {28597, "iso-8859-7", "ISO 8859-7 Greek"},
    {28598, "iso-8859-8", "ISO 8859-8 Hebrew"},
    {28599, "iso-8859-9", "ISO 8859-9 Latin 5"},
    {28603, "iso-8859-13", "ISO 8859-13 Latin 7"},
    {28605, "iso-8859-15", "ISO 8859-15 Latin 9"},
    {kUtf8, "utf-8", "UTF-8"},
};
static_assert(std::ranges::is_sorted(kKnownPages, {}, &KnownPage::number));

// The search stops at the first number that is not smaller, so that one is compared again: 1000
// lands on 1250 and gives null, and 65535 lands past the end.
const KnownPage* FindKnownPage(uint16_t number) {
  const auto* found = std::ranges::lower_bound(kKnownPages, number, {}, &KnownPage::number);
  return found != std::end(kKnownPages) && found->number == number ? found : nullptr;
}

constexpr char16_t kReplacement = 0xFFFD;
constexpr std::string_view kReplacementInUtf8 = "\xEF\xBF\xBD";
constexpr char16_t kLeadByte = 0xFFFF;  // in place of a character: begins a pair

// The character that the bytes of one stand for.
char16_t DecodeOne(UConverter* converter, std::initializer_list<int> bytes) {
  char code[2];
  std::ranges::copy(bytes, code);
  char16_t characters[4];
  UErrorCode error = U_ZERO_ERROR;
  const int32_t count = ucnv_toUChars(converter, characters, std::size(characters), code,
                                      static_cast<int32_t>(bytes.size()), &error);
  // A code that gives two units, such as a surrogate pair or a letter with a mark, counts as
  // unknown, since the tables have one unit for each code.
  return U_SUCCESS(error) && count == 1 ? characters[0] : kReplacement;
}

uint8_t Value(std::byte byte) { return std::to_integer<uint8_t>(byte); }

// Copies the ASCII characters that the text begins with, eight at a time, and returns their number.
// Up to seven more may follow.
size_t CopyAscii(std::u16string_view text, MutableBytes to) {
  constexpr size_t kStep = 8;
  const size_t most = std::min(text.size(), to.size());
  size_t copied = 0;
  for (; most - copied >= kStep; copied += kStep) {
    const char16_t* const from = text.data() + copied;
    unsigned bits = 0;
    // The OR of eight units is below 0x80 exactly when each of them is, so one test does for the
    // whole group.
    for (size_t i = 0; i < kStep; ++i) bits |= from[i];
    if (bits >= 0x80) break;
    for (size_t i = 0; i < kStep; ++i) to[copied + i] = static_cast<std::byte>(from[i]);
  }
  return copied;
}

[[noreturn]] void RaiseNoRoom() {
  throw EnxBaseException(ErrorCode::kNumberOutOfRange, "The text is too long for its buffer");
}

}  // namespace

const CodePage& CodePage::For(uint16_t number) {
  if (number == 0) number = GetProcessSettings().ansi_code_page;
  // The page last asked for under each remainder. A process uses few pages, and every text does.
  static std::array<std::atomic<const CodePage*>, 64> recent;
  std::atomic<const CodePage*>& known_page = recent[number % recent.size()];
  // Pairs with the release below, so that whoever sees the pointer also sees finished tables.
  const CodePage* const page = known_page.load(std::memory_order_acquire);
  // Numbers can share an entry: 932 and 1252 both leave 36. After such a clash the call just takes
  // the longer way below.
  if (page != nullptr && page->number_ == number) return *page;

  const KnownPage* known = FindKnownPage(number);
  if (known == nullptr)
    throw EnxBaseException(ErrorCode::kInvalidLocale, fmt::format("Invalid codepage: {}", number));

  struct Slot {
    std::once_flag once;
    std::unique_ptr<const CodePage> page;
  };
  static std::array<Slot, std::size(kKnownPages)> slots;
  Slot& slot = slots[static_cast<size_t>(known - kKnownPages)];
  // Each page is made once, however many threads ask, and threads that want different pages do not
  // wait for each other here. If the constructor throws, the flag stays unset and the next call
  // tries again.
  std::call_once(slot.once, [&] { slot.page.reset(new CodePage(number, known->converter)); });
  known_page.store(slot.page.get(), std::memory_order_release);
  return *slot.page;
}

// Every page but UTF-8 has one or two bytes for a character, so that tables can hold all of it.
// The ASCII half is the same everywhere, also where a converter gives control characters another
// order.
CodePage::CodePage(uint16_t number, const char* converter_name) : number_(number) {
  if (number == kUtf8) {
    max_character_size_ = 4;
    return;
  }
  UErrorCode error = U_ZERO_ERROR;
  const icu::LocalUConverterPointer converter(ucnv_open(converter_name, &error));
  // By default ICU writes a substitute for a bad code and reports success; stopping lets DecodeOne
  // see an error. When opening failed, this call does nothing and the check below still finds the
  // first error.
  ucnv_setToUCallBack(converter.getAlias(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr,
                      &error);
  if (U_FAILURE(error))
    throw EnxBaseException(ErrorCode::kInvalidLocale, fmt::format("Invalid codepage: {}", number));

  // Block 0 stays all zeros. Every high byte without characters points to it, so Encode can look
  // up any unit without a test.
  codes_.resize(1);
  std::array<UBool, 256> leads{};
  if (ucnv_getMaxCharSize(converter.getAlias()) == 2) {
    max_character_size_ = 2;
    pair_characters_.assign(0x10000, kReplacement);
    ucnv_getStarters(converter.getAlias(), leads.data(), &error);
  }
  for (int byte = 0; byte < 256; ++byte) {
    char16_t& character = characters_[static_cast<size_t>(byte)];
    if (!leads[static_cast<size_t>(byte)]) {
      character =
          byte < 0x80 ? static_cast<char16_t>(byte) : DecodeOne(converter.getAlias(), {byte});
      AddCode(character, byte);
      continue;
    }
    character = kLeadByte;
    // Pairs with a trail byte below 0x40 stay kReplacement, so Decode keeps a quote or digit after
    // a stray lead byte.
    for (int trail = 0x40; trail < 256; ++trail) {
      const int code = byte << 8 | trail;
      char16_t& pair_character = pair_characters_[static_cast<size_t>(code)];
      pair_character = DecodeOne(converter.getAlias(), {byte, trail});
      AddCode(pair_character, code);
    }
  }
}

// Of several codes for a character the first one is used.
void CodePage::AddCode(char16_t character, int code) {
  if (character == kReplacement) return;
  uint8_t& block = blocks_[character >> 8];
  if (block == 0) {
    block = static_cast<uint8_t>(codes_.size());
    codes_.emplace_back();
  }
  // Taken only now, because emplace_back may have moved the blocks. In page 1251 "Д", U+0414, has
  // the code 0xC4, which goes to place 0x14 of the block that blocks_[4] names.
  uint16_t& known_code = codes_[block][character & 0xFF];
  if (known_code == 0) known_code = static_cast<uint16_t>(code);
}

std::u16string CodePage::Decode(Bytes text) const {
  // Has to come first: the overload below calls this one for UTF-8, so passing the text on would
  // never end.
  if (number_ == kUtf8) return ToUtf16({reinterpret_cast<const char*>(text.data()), text.size()});
  std::u16string result(text.size(), u'\0');
  result.resize(Decode(text, result));
  return result;
}

size_t CodePage::Decode(Bytes text, std::span<char16_t> to) const {
  const std::string_view raw(reinterpret_cast<const char*>(text.data()), text.size());
  // ASCII is the same in every page, and most texts have nothing else.
  if (text.size() <= to.size() && AsciiPrefix(raw) == raw.size()) {
    std::ranges::copy(raw, to.begin());
    return raw.size();
  }
  if (number_ == kUtf8) {
    const std::u16string decoded = Decode(text);
    if (decoded.size() > to.size()) RaiseNoRoom();
    std::ranges::copy(decoded, to.begin());
    return decoded.size();
  }
  if (pair_characters_.empty()) {
    if (text.size() > to.size()) RaiseNoRoom();
    std::ranges::transform(text, to.begin(), [this](std::byte b) { return characters_[Value(b)]; });
    return text.size();
  }
  size_t used = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (used == to.size()) RaiseNoRoom();
    char16_t character = characters_[Value(text[i])];
    if (character == kLeadByte) {
      character = kReplacement;
      if (i + 1 < text.size())
        character = pair_characters_[static_cast<size_t>(Value(text[i]) << 8 | Value(text[i + 1]))];
      // A broken pair costs its first byte only, so that no ASCII character is lost with it.
      if (character != kReplacement) ++i;
    }
    to[used++] = character;
  }
  return used;
}

CodePage::Encoded CodePage::Encode(std::u16string_view text, MutableBytes to) const {
  if (number_ == kUtf8) {
    const std::string encoded = ToUtf8(text);
    // "až" is 61 C5 BE. With room for 2 the cut would fall before BE, a continuation byte, so it
    // moves back to 1 and C5 is left out too.
    size_t size = std::min(encoded.size(), to.size());
    const auto inside_character = [&] { return (encoded[size] & 0xC0) == 0x80; };
    while (size < encoded.size() && inside_character()) --size;
    std::ranges::copy(std::as_bytes(std::span(encoded)).first(size), to.begin());
    if (size < encoded.size()) return {size, Fit::kNoRoom};
    // U+FFFD in the result may have been in the text already. Converting back tells that from a
    // loss, and the search keeps texts without it from paying for that.
    const bool may_have_lost = encoded.find(kReplacementInUtf8) != std::string::npos;
    return {size, may_have_lost && ToUtf16(encoded) != text ? Fit::kReplaced : Fit::kWhole};
  }
  size_t used = CopyAscii(text, to);
  Fit fit = Fit::kWhole;
  for (const char16_t character : text.substr(used)) {
    uint16_t code = codes_[blocks_[character >> 8]][character & 0xFF];
    if (code == 0 && character != 0) {
      code = '?';
      fit = Fit::kReplaced;
    }
    const size_t size = code > 0xFF ? 2 : 1;
    if (size > to.size() - used) return {used, Fit::kNoRoom};
    if (size == 2) to[used++] = static_cast<std::byte>(code >> 8);
    to[used++] = static_cast<std::byte>(code);
  }
  return {used, fit};
}

AnsiText CodePage::Encode(std::u16string_view text) const {
  // Enough for the worst case, so kNoRoom cannot happen here: UTF-8 needs at most three bytes for
  // a unit and gets four. The fit is dropped, so a caller who must know of replacements uses the
  // other overload.
  std::vector<std::byte> bytes(text.size() * max_character_size_);
  return AnsiText(Bytes(bytes).first(Encode(text, bytes).size));
}

AnsiText ToAnsi(std::string_view text) {
  if (AsciiPrefix(text) == text.size()) return AnsiText(std::as_bytes(std::span(text)));
  return CodePage::For(0).Encode(ToUtf16(text));
}

std::string FromAnsi(const AnsiText& text) {
  const Bytes bytes = text.Content();
  const std::string_view raw(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (AsciiPrefix(raw) == raw.size()) return std::string(raw);
  return ToUtf8(CodePage::For(0).Decode(bytes));
}

const std::vector<NamedCodePage>& nxCodePageList() {
  static const std::vector<NamedCodePage> list = [] {
    std::vector<NamedCodePage> pages;
    for (const KnownPage& known : kKnownPages) pages.push_back({known.name, known.number});
    // A sorted copy, since kKnownPages itself has to stay in order of number.
    std::ranges::sort(pages, LessIgnoringAsciiCase(), &NamedCodePage::name);
    return pages;
  }();
  return list;
}

bool nxIsKnownCodePage(uint16_t number) { return FindKnownPage(number) != nullptr; }

std::string nxCodePageName(uint16_t number) {
  const KnownPage* known = FindKnownPage(number);
  return known != nullptr ? known->name : "<Unknown>";
}

// Searches one by one, as the table is not sorted by name. The result is wider than uint16_t so
// that -1 cannot be taken for a page.
int32_t nxCodePageFromName(std::string_view name) {
  const auto* known = std::ranges::find_if(
      kKnownPages, [&](const KnownPage& page) { return EqualIgnoringAsciiCase(page.name, name); });
  return known != std::end(kKnownPages) ? known->number : -1;
}

}  // namespace nx
