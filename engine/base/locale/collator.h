#pragma once

#include <unicode/uversion.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/base/bytes.h"
#include "engine/base/guid.h"
#include "engine/base/locale/locale.h"

U_NAMESPACE_BEGIN
class Collator;
U_NAMESPACE_END

namespace nx {

class LetterOrder;

// The one place that knows which text comes first. Index keys and SQL comparisons both come here,
// so they always agree. docs/design/locale.md has the table from numeric locale ids and flags to
// collator attributes; it is part of the file format, since indices are sorted by it.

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
  // The same for texts that end with a zero, which the caller has made sure of. Asks the collator
  // at once.
  [[nodiscard]] int CompareTerminated(const char16_t* a, const char16_t* b) const;

  // Bytes that compare (as unsigned bytes) like the text does.
  [[nodiscard]] std::vector<std::byte> SortKey(std::u16string_view text) const;

  // Tells most texts apart without the collator. Made on first use, which takes some milliseconds.
  [[nodiscard]] const LetterOrder& Letters() const {
    return has_letters_.load(std::memory_order_acquire) ? *letters_ : MakeLetters();
  }
  // What the letters say about two texts, as LetterOrder::Compare does it. Leaves the first
  // thousand pairs to the collator: for a few names no letters need be made.
  [[nodiscard]] int CompareLetters(Bytes a, Bytes b, const char16_t* characters, size_t same) const;

  // The text, longer by what makes one letter with its end: in Czech "duch" for "duc". Texts that
  // go on like that don't stand among the others that begin with it.
  [[nodiscard]] std::vector<std::u16string> Completions(std::u16string_view text) const;

  // Another one stands for another order.
  [[nodiscard]] uint32_t Version() const;

 private:
  friend class LetterOrder;

  Collator(LocaleId locale, uint32_t flags);
  [[nodiscard]] int Collate(std::u16string_view a, std::u16string_view b) const;
  const LetterOrder& MakeLetters() const;

  // The runs of characters that the order treats as one.
  [[nodiscard]] const std::vector<std::u16string>& Contractions() const;

  std::unique_ptr<icu::Collator> collator_;
  mutable std::once_flag listed_;
  mutable std::vector<std::u16string> contractions_;
  mutable std::mutex making_letters_;
  mutable std::unique_ptr<const LetterOrder> letters_;
  mutable std::atomic<bool> has_letters_ = false;
  mutable std::atomic<uint32_t> compared_ = 0;  // before there were letters
};

// Throws kInvalidLocale for an unknown locale.
SortVersion CurrentSortVersion(LocaleId locale);

}  // namespace nx
