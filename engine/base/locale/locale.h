#pragma once

#include <unicode/uversion.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/guid.h"
#include "engine/base/text.h"

U_NAMESPACE_BEGIN
class Collator;
U_NAMESPACE_END

namespace nx {

// The one service for everything that depends on a language: order, case and code pages. Index keys
// and SQL comparisons both come here, so they always agree. docs/locale.md has the table from
// numeric locale ids and flags to collator attributes; it is part of the file format, since indices
// are sorted by it.

// 0 means no locale: text is ordered by its code values.
using LocaleId = uint32_t;
inline constexpr LocaleId kSystemDefaultLocale = 0x800;

// How a comparison differs from the locale's own order. The bits are stored in dictionaries.
enum CompareFlags : uint32_t {
  kCompareDefault = 0,
  kIgnoreCase = 0x1,
  kIgnoreNonSpace = 0x2,
  kIgnoreSymbols = 0x4,
  kUseStringSort = 0x1000,
  kIgnoreKanaType = 0x10000,
  kIgnoreWidth = 0x20000,
};

// Identifies the order that an index was built with. Another version means that keys may sort
// differently and the index has to be rebuilt.
struct SortVersion {
  uint32_t nls_version = 0;
  uint32_t defined_version = 0;
  uint32_t effective_locale = 0;
  Guid custom_version;
  friend bool operator==(const SortVersion&, const SortVersion&) = default;
};

// Orders text as one locale does with one set of flags. Immutable and shared: made on first use,
// kept for the rest of the process, used by any number of threads at once.
class Collator {
 public:
  // Locale 0 gives the root collation. Throws kInvalidLocale for an unknown locale.
  static const Collator& For(LocaleId locale, uint32_t flags);

  Collator(const Collator&) = delete;
  Collator& operator=(const Collator&) = delete;
  ~Collator();

  // -1, 0 or 1. Identical texts are equal without any collation work.
  [[nodiscard]] int Compare(std::u16string_view a, std::u16string_view b) const {
    const bool same =
        a.size() == b.size() && (a.empty() || std::memcmp(a.data(), b.data(), 2 * a.size()) == 0);
    return same ? 0 : Collate(a, b);
  }
  // The same for texts that end with a zero, which the caller has made sure of.
  [[nodiscard]] int CompareTerminated(const char16_t* a, const char16_t* b) const;

  // Bytes that compare (as unsigned bytes) like the text does.
  [[nodiscard]] std::vector<std::byte> SortKey(std::u16string_view text) const;

  // Another one stands for another order.
  [[nodiscard]] uint32_t Version() const;

 private:
  Collator(LocaleId locale, uint32_t flags);
  [[nodiscard]] int Collate(std::u16string_view a, std::u16string_view b) const;

  std::unique_ptr<icu::Collator> collator_;
};

// Turns the placeholders for the system's and the user's default into the locale they stand for;
// every other id stays.
LocaleId ConvertDefaultLocale(LocaleId locale);
// Throws kInvalidLocale for an unknown locale.
SortVersion CurrentSortVersion(LocaleId locale);

// Character by character, so that the text keeps its length; the same for all locales.
std::u16string UpperCase(std::u16string_view text);
std::u16string LowerCase(std::u16string_view text);

// Display names, as settings and messages show them. Look-ups by name ignore case.
struct NamedLocale {
  std::string name;
  LocaleId id;
};
struct NamedCodePage {
  std::string name;
  uint16_t number;
};
const std::vector<NamedLocale>& nxLocaleList();      // sorted by name
const std::vector<NamedCodePage>& nxCodePageList();  // sorted by name
bool nxIsKnownLocale(LocaleId locale);
bool nxIsKnownCodePage(uint16_t number);
std::string nxLocaleName(LocaleId locale);        // "<Unknown>" when there is none
std::string nxCodePageName(uint16_t number);      // likewise
int64_t nxLocaleFromName(std::string_view name);  // -1 when there is none
int32_t nxCodePageFromName(std::string_view name);

// ICU's name for a locale, such as "cs_CZ"; empty, which is the root, for locale 0. Throws
// kInvalidLocale for an unknown one.
std::string IcuLocaleName(LocaleId locale);

// The code page in which a locale stores 8-bit text; 0 when no code page has its letters.
uint16_t nxLocaleAnsiCodePage(LocaleId locale);

// Converts 8-bit text of one code page. Immutable and shared, like a Collator.
class CodePage {
 public:
  // 0 gives the process's ANSI code page. Throws kInvalidLocale for an unknown one.
  static const CodePage& For(uint16_t number);

  CodePage(const CodePage&) = delete;
  CodePage& operator=(const CodePage&) = delete;

  [[nodiscard]] uint16_t Number() const { return number_; }
  [[nodiscard]] uint32_t MaxCharacterSize() const { return max_character_size_; }
  // The characters by their byte where each has one; else null.
  [[nodiscard]] const char16_t* SingleByteTable() const {
    return max_character_size_ == 1 ? characters_.data() : nullptr;
  }

  // Malformed input becomes the replacement character.
  [[nodiscard]] std::u16string Decode(Bytes text) const;
  // Decodes into a buffer and returns the units used; throws kNumberOutOfRange when there is no
  // room.
  size_t Decode(Bytes text, std::span<char16_t> to) const;

  enum class Fit {
    kWhole,     // everything stands in the buffer
    kReplaced,  // likewise, but units that the code page lacks became "?"
    kNoRoom,    // the buffer holds as many whole characters as fit
  };
  struct Encoded {
    size_t size;  // bytes written
    Fit fit;
  };
  Encoded Encode(std::u16string_view text, MutableBytes to) const;
  // Units that the code page lacks become "?".
  [[nodiscard]] AnsiText Encode(std::u16string_view text) const;

 private:
  CodePage(uint16_t number, const char* converter);
  void AddCode(char16_t character, int code);

  uint16_t number_;
  uint32_t max_character_size_ = 1;
  std::array<char16_t, 256> characters_{};  // by byte
  std::vector<char16_t> pair_characters_;   // by lead and trail byte; empty without pairs
  // Codes by character: blocks of 256 by its low byte, found by its high byte. 0 is none.
  std::vector<std::array<uint16_t, 256>> codes_;
  std::array<uint8_t, 256> blocks_{};
};

// Between UTF-8 and the process's ANSI code page.
AnsiText ToAnsi(std::string_view text);
std::string FromAnsi(const AnsiText& text);

// How a locale writes numbers and dates; used by value_text.h. The defaults are the form in which
// the engine itself writes values as text and reads them, whatever the locale.
struct FormatSettings {
  char16_t decimal_separator = u'.';
  char16_t thousand_separator = u',';
  char16_t date_separator = u'/';
  char16_t time_separator = u':';
  std::u16string short_date_format = u"M/d/yyyy";   // d, dd, M, MM, yy, yyyy and separators
  std::u16string long_time_format = u"h:mm:ss tt";  // h, hh, H, HH, m, mm, s, ss, tt, separators
  std::u16string am_text = u"AM";
  std::u16string pm_text = u"PM";
};
// Locale 0 has the engine's own form. Throws kInvalidLocale for an unknown one. Shared; never
// freed.
const FormatSettings& nxLocaleFormatSettings(LocaleId locale);

}  // namespace nx
