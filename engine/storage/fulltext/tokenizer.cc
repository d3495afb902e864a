/*
 * Turns the text fields of a record into tokens. The constructor flattens the tree of extractors
 * into a list, in which each field has its slot and its complete chain of filters. Tokenize reads
 * one field after the other, begins with its whole text as a single token, lets the filters split
 * or respell it, and appends what is left to the result. Filters are functions that change the
 * tokens in place and use a second object as working memory.
 */
#include "engine/storage/fulltext/tokenizer.h"

#include <algorithm>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/text_mapping.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/dictionary/descriptor/fields_descriptor.h"
#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/storage/table/sub_engine.h"

namespace nx {
namespace {

using enum TnxFieldType;

// Only the list changes; the text keeps its separators. Empty pieces are dropped: "a,,bc" split at
// commas gives the pieces at 0 with size 1 and at 3 with size 2.
template <typename IsSeparator>
auto Splitting(IsSeparator is_separator) {
  return [is_separator](Tokens& tokens, Tokens& spare) {
    spare.list.clear();
    const char16_t* const text = tokens.text.data();
    for (const Tokens::Token& token : tokens.list) {
      const size_t end = token.start + token.size;
      for (size_t at = token.start; at < end; ++at) {
        const size_t start = at;
        while (at < end && !is_separator(text[at])) ++at;
        if (at > start) spare.list.push_back({start, at - start, token.field});
      }
    }
    tokens.list.swap(spare.list);
  };
}

std::function<void(Tokens&, Tokens&)> Spelling(const SpellingTokenFilterDescriptor& filter) {
  const uint32_t flags = filter.Flags();
  // Checked while the chain is built, so that bad flags fail there and not at the first record.
  filter.Folds() ? CheckFoldFlags(flags) : CheckMapFlags(flags);
  // Another case leaves each character in its place.
  if (!filter.Folds() && (flags == kMapLowercase || flags == kMapUppercase))
    return [flags](Tokens& tokens, Tokens&) { tokens.text = MapText(tokens.text, flags); };
  // Other mappings may change the length of a token, so each is mapped by itself and the text is
  // put together again. Afterwards the tokens adjoin: "ab" and "cd" lie in "abcd" at 0 and 2. The
  // function copies the flags and the locale's number and doesn't need the descriptor later.
  const TnxLocaleDescriptor* locale = filter.UsedLocaleDescriptor();
  return [flags, folds = filter.Folds(), id = locale == nullptr ? 0 : locale->Locale()](
             Tokens& tokens, Tokens& spare) {
    spare.Clear();
    for (const Tokens::Token& token : tokens.list) {
      const std::u16string_view text = tokens.TextOf(token);
      spare.Add(folds ? FoldText(text, flags) : MapText(text, flags, id), token.field);
    }
    std::swap(tokens, spare);
  };
}

// Without a code page each byte stands for the character of its number.
void Decode(const FieldShape& shape, Bytes stored, std::u16string& text) {
  // Copies bytes, so the stored text needs no alignment. An odd last byte is dropped: 5 bytes give
  // 2 characters.
  if (shape.type == nxtWideString || shape.type == nxtBlobWideMemo) {
    text.resize(stored.size() / 2);
    std::copy_n(stored.data(), 2 * text.size(), reinterpret_cast<std::byte*>(text.data()));
    return;
  }
  // Makes room for one unit per byte; decoding with a code page then cuts the text to the units it
  // has written.
  text.resize(stored.size());
  if (shape.code_page != 0) return text.resize(CodePage::For(shape.code_page).Decode(stored, text));
  std::ranges::transform(stored, text.begin(),
                         [](std::byte byte) { return std::to_integer<char16_t>(byte); });
}

// Leaves the text empty for a field that has none.
void ReadText(const FieldSlot& slot, const std::byte* record, BlobReader read_blob,
              std::u16string& text) {
  // Nothing here clears the text, so the caller must pass it empty.
  if (slot.IsNull(record)) return;
  const TnxFieldType type = slot.shape.type;
  if (type == nxtShortString || type == nxtNullString || type == nxtWideString) {
    Decode(slot.shape, FieldText(type, slot.Value(record)), text);
  } else if (type == nxtBlobMemo || type == nxtBlobWideMemo) {
    // The record holds only the number of the BLOB, and 0 means that there is none. One that can't
    // be read counts as empty and raises no error. Fields of other types give no text either.
    const auto blob = Load<RefNr>(record + slot.offset);
    TnxMemoryStream content;
    if (blob != 0 && read_blob(blob, content)) Decode(slot.shape, content.Memory(), text);
  }
}

}  // namespace

void RaiseUnknownStage(std::string_view family, std::string_view descriptor_class) {
  RaiseUnknownEngine(family, nxEngineClassName(descriptor_class, "TableEngine"));
}

void TokenFilters::Append(const TnxBaseTokenFilterDescriptor& filter) {
  using ByCharacter = TnxWideCharSeparatorTokenFilterDescriptor;
  using ByCategory = TnxCategorySeparatorTokenFilterDescriptor;
  if (const auto* hub = dynamic_cast<const TnxTokenFilterHubDescriptor*>(&filter)) {
    // The inner filters join this chain in their order, however deep the hubs are nested.
    for (const auto& inner : hub->Stages()) Append(*inner);
  } else if (const auto* by_character = dynamic_cast<const ByCharacter*>(&filter)) {
    filters_.emplace_back(Splitting(
        [separator = by_character->SeparatorChar](char16_t c) { return c == separator; }));
  } else if (const auto* by_category = dynamic_cast<const ByCategory*>(&filter)) {
    filters_.emplace_back(
        Splitting([table = CategoryTable(), set = by_category->SeparatorCategories](char16_t c) {
          // A character separates if it has at least one of the categories in the set. Each UTF-16
          // unit is looked up by itself.
          return (table[c] & set) != 0;
        }));
  } else if (const auto* spelling = dynamic_cast<const SpellingTokenFilterDescriptor*>(&filter)) {
    filters_.push_back(Spelling(*spelling));
  } else {
    RaiseUnknownStage("TokenFilter", filter.ClassName());
  }
}

// Each filter works on the result of the one before, so the order of appending matters. What the
// spare holds afterwards means nothing.
void TokenFilters::Apply(Tokens& tokens, Tokens& spare) const {
  for (const auto& filter : filters_) filter(tokens, spare);
}

Tokenizer::Tokenizer(const TnxFulltextIndexDescriptor& index) {
  const TnxTokenExtractorHubDescriptor& hub = index.TokenExtractorHub();
  // The field number comes from the outermost extractor, so all extractors nested in it share that
  // number.
  for (const auto& extractor : hub.Stages())
    AddExtractor(*extractor, static_cast<int16_t>(extractor->Number()),
                 {&index.TokenFilterHub(), &hub.TokenFilterHub()});
}

void Tokenizer::AddExtractor(const TnxBaseTokenExtractorDescriptor& extractor, int16_t field,
                             Around around) {
  // The list is this call's own copy, so the filters of one extractor don't reach its siblings.
  around.push_back(&extractor.TokenFilterHub());
  if (const auto* hub = dynamic_cast<const TnxTokenExtractorHubDescriptor*>(&extractor)) {
    for (const auto& inner : hub->Stages()) AddExtractor(*inner, field, around);
    return;
  }
  const auto* of_field = dynamic_cast<const TnxFieldTokenExtractorDescriptor*>(&extractor);
  if (of_field == nullptr) RaiseUnknownStage("TokenExtractor", extractor.ClassName());
  const TnxFieldDescriptor& source = of_field->Field();
  Extractor added{extractor.Fields()->SlotAt(source.Number()), field, {}};
  added.slot.shape.code_page = source.UsedStorageCodePage();
  // Runs from the inside out: the extractor's own filters, then those of the hubs around it, and
  // those of the index last.
  for (auto filters = around.rbegin(); filters != around.rend(); ++filters)
    added.filters.Append(**filters);
  extractors_.push_back(std::move(added));
}

// The condition has to match the last case of Decode. Wide fields don't count, because they are
// read without a code page anyway.
bool Tokenizer::WidensBytes() const {
  return std::ranges::any_of(extractors_, [](const Extractor& extractor) {
    const FieldShape& shape = extractor.slot.shape;
    return shape.code_page == 0 && (shape.type == nxtShortString || shape.type == nxtNullString ||
                                    shape.type == nxtBlobMemo);
  });
}

void Tokenizer::Tokenize(const std::byte* record, BlobReader read_blob, Tokens& tokens) {
  tokens.Clear();
  if (record == nullptr) return;
  for (const Extractor& extractor : extractors_) {
    // ReadText relies on this, as the last field's text would otherwise remain for a field that is
    // null.
    of_field_.Clear();
    ReadText(extractor.slot, record, read_blob, of_field_.text);
    if (of_field_.text.empty()) continue;
    of_field_.list.push_back({0, of_field_.text.size(), extractor.field});
    extractor.filters.Apply(of_field_, spare_);
    // Shifts each token by the text gathered so far, so this must come before the text is
    // appended. After 5 characters of earlier fields, a token at 2 is stored at 7.
    for (const Tokens::Token& token : of_field_.list)
      tokens.list.push_back({tokens.text.size() + token.start, token.size, token.field});
    tokens.text += of_field_.text;
  }
}

}  // namespace nx
