/*
 * Compares UTF-16 text and makes sort keys by the rules of a locale, through shared ICU collators.
 * For finds or makes the one object for a locale and its flags, and the constructor turns the
 * flags into ICU attributes. Once a collator has been used enough, Collate first asks its
 * LetterOrder and leaves undecided pairs to ICU. The letter order and the list of contractions are
 * made late and under guard, since many threads may share one collator.
 */
#include "engine/base/locale/collator.h"

#include <unicode/coll.h>
#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/uniset.h>
#include <unicode/usetiter.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <new>
#include <span>

#include "engine/base/bytes.h"
#include "engine/base/error.h"
#include "engine/base/locale/letter_order.h"
#include "engine/base/locale/locale.h"

namespace nx {
namespace {

// Goes up with every change of what the constructor below makes of a locale and its flags.
constexpr uint32_t kMapVersion = 1;

// UseStringSort is missing: symbols sort like that anyway.
constexpr uint32_t kFlagsThatMatter =
    kIgnoreCase | kIgnoreNonSpace | kIgnoreSymbols | kIgnoreKanaType | kIgnoreWidth;

// Only want of memory makes a comparison fail. It must not pass for equality then: an index would
// lose its order.
int OrderOf(int order, UErrorCode error) {
  if (U_FAILURE(error)) throw std::bad_alloc();
  return order;
}

}  // namespace

const Collator& Collator::For(LocaleId locale, uint32_t flags) {
  // Locale and flags are brought to one form before the look-up, so that requests with the same
  // meaning share an object.
  locale = ConvertDefaultLocale(locale);
  flags &= kFlagsThatMatter;

  static std::mutex mutex;
  static std::map<std::pair<LocaleId, uint32_t>, std::unique_ptr<const Collator>> collators;
  const std::lock_guard lock(mutex);
  // If the constructor throws, the entry stays null and the next call tries again.
  std::unique_ptr<const Collator>& collator = collators[{locale, flags}];
  if (collator == nullptr) collator.reset(new Collator(locale, flags));
  return *collator;
}

// docs/design/locale.md has this as a table.
Collator::Collator(LocaleId locale, uint32_t flags) {
  UErrorCode error = U_ZERO_ERROR;
  collator_.reset(icu::Collator::createInstance(icu::Locale(IcuLocaleName(locale).c_str()), error));
  if (U_FAILURE(error)) throw EnxBaseException(ErrorCode::kInvalidLocale, u_errorName(error));

  const bool ignores_case = (flags & kIgnoreCase) != 0;
  const bool ignores_accents = (flags & kIgnoreNonSpace) != 0;
  const bool ignores_forms = (flags & (kIgnoreKanaType | kIgnoreWidth)) != 0;
  const bool has_levels = ignores_case || ignores_accents || ignores_forms;
  // A lower strength drops accents or forms, but case differences go with them, and the case level
  // brings those back. kIgnoreNonSpace alone gives primary strength with the case level on: "a"
  // equals "á" but not "A".
  collator_->setAttribute(UCOL_STRENGTH,
                          ignores_accents ? UCOL_PRIMARY
                          : has_levels    ? UCOL_SECONDARY
                                          : UCOL_TERTIARY,
                          error);
  collator_->setAttribute(UCOL_CASE_LEVEL, has_levels && !ignores_case ? UCOL_ON : UCOL_OFF, error);
  collator_->setAttribute(UCOL_ALTERNATE_HANDLING,
                          (flags & kIgnoreSymbols) != 0 ? UCOL_SHIFTED : UCOL_NON_IGNORABLE, error);
  // Widens what UCOL_SHIFTED ignores from spaces and punctuation to other symbols and currency
  // signs; with UCOL_NON_IGNORABLE it has no effect.
  collator_->setMaxVariable(UCOL_REORDER_CODE_CURRENCY, error);
  if (U_FAILURE(error)) throw EnxBaseException(ErrorCode::kInvalidLocale, u_errorName(error));
}

Collator::~Collator() = default;

const LetterOrder& Collator::MakeLetters() const {
  const std::lock_guard lock(making_letters_);
  if (letters_ == nullptr) letters_ = std::make_unique<const LetterOrder>(*this);
  // Set only after letters_ is complete, so that a thread which reads true with acquire also sees
  // the finished order.
  has_letters_.store(true, std::memory_order_release);
  return *letters_;
}

int Collator::CompareLetters(Bytes a, Bytes b, const char16_t* characters, size_t same) const {
  constexpr uint32_t kFewPairs = 1000;
  // The counter gives its old value, so the calls that get 0 to 999 leave their pair to ICU. Once
  // the letters exist, the counter is not touched any more.
  const bool few = !has_letters_.load(std::memory_order_acquire) &&
                   compared_.fetch_add(1, std::memory_order_relaxed) < kFewPairs;
  return few ? 0 : Letters().Compare(a, b, characters, same);
}

int Collator::Collate(std::u16string_view a, std::u16string_view b) const {
  const auto same = static_cast<size_t>(std::ranges::mismatch(a, b).in1 - a.begin());
  // 0 means undecided here, not equal, so only ICU can call two texts equal.
  if (const int order =
          CompareLetters(std::as_bytes(std::span(a)), std::as_bytes(std::span(b)), nullptr, same))
    return order;
  UErrorCode error = U_ZERO_ERROR;
  const int order = collator_->compare(a.data(), static_cast<int32_t>(a.size()), b.data(),
                                       static_cast<int32_t>(b.size()), error);
  return OrderOf(order, error);
}

int Collator::CompareTerminated(const char16_t* a, const char16_t* b) const {
  UErrorCode error = U_ZERO_ERROR;
  // The length -1 makes ICU read up to the closing zero, which both texts must have.
  const int order = collator_->compare(a, -1, b, -1, error);
  return OrderOf(order, error);
}

std::vector<std::byte> Collator::SortKey(std::u16string_view text) const {
  std::vector<std::byte> key(4 * text.size() + 16);
  for (;;) {
    // Returns the size needed even when the buffer is too small. Ten units get 56 bytes; if the
    // key needs 70, the buffer grows to 70 and the second round fills it.
    const int32_t size = collator_->getSortKey(text.data(), static_cast<int32_t>(text.size()),
                                               reinterpret_cast<uint8_t*>(key.data()),
                                               static_cast<int32_t>(key.size()));
    if (size == 0) throw std::bad_alloc();  // every key has at least its end
    const bool fits = static_cast<size_t>(size) <= key.size();
    key.resize(static_cast<size_t>(size));
    if (!fits) continue;
    key.pop_back();  // a zero that ends every key
    return key;
  }
}

const std::vector<std::u16string>& Collator::Contractions() const {
  std::call_once(listed_, [this] {
    icu::UnicodeSet all;
    UErrorCode error = U_ZERO_ERROR;
    ucol_getContractionsAndExpansions(collator_->toUCollator(), all.toUSet(), nullptr, true,
                                      &error);
    if (U_FAILURE(error)) throw std::bad_alloc();
    for (icu::UnicodeSetIterator one(all); one.next();) {
      const icu::UnicodeString& text = one.getString();
      contractions_.emplace_back(text.getBuffer(), static_cast<size_t>(text.length()));
    }
  });
  return contractions_;
}

// An accent of its own completes nothing: a letter with it is another letter.
std::vector<std::u16string> Collator::Completions(std::u16string_view text) const {
  std::vector<std::u16string> completions;
  for (const std::u16string_view letter : Contractions()) {
    for (size_t begun = 1; begun < letter.size(); ++begun) {
      // With "ch" as a letter, "vc" ends in its first part and gives "vch". Empty text gives
      // nothing, as that part has at least one unit.
      if (text.ends_with(letter.substr(0, begun)) && u_isalpha(letter[begun]) != 0)
        completions.emplace_back(text) += letter.substr(begun);
    }
  }
  return completions;
}

uint32_t Collator::Version() const {
  UVersionInfo version;
  collator_->getVersion(version);
  return Load<uint32_t>(reinterpret_cast<const std::byte*>(version));
}

SortVersion CurrentSortVersion(LocaleId locale) {
  locale = ConvertDefaultLocale(locale);
  // ICU's version and kMapVersion stand apart, so that a change of either shows.
  return {Collator::For(locale, kCompareDefault).Version(), kMapVersion, locale, {}};
}

}  // namespace nx
