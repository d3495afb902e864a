#pragma once

#include "engine/dictionary/fulltext/fulltext_descriptor.h"
#include "engine/dictionary/fulltext/token_key_descriptor.h"
#include "engine/server/tables_testing.h"

namespace nx {

// The columns "Id", "Title" and a memo "Text". The words of the last two are in the index "Words".
class SearchableLayout : public TestLayout {
 public:
  explicit SearchableLayout(LocaleId locale = 0, uint32_t flags = 0,
                            FieldSetup title = {TnxFieldType::nxtWideString, 100})
      : TestLayout({{"Id", {TnxFieldType::nxtWord32}},
                    {"Title", title},
                    {"Text", {TnxFieldType::nxtBlobWideMemo}}}),
        by_id(Index({"Id"}, TnxIndexDups::idNone)),
        words(IndicesDescriptor()->AddIndex("Words", 0, TnxIndexDups::idAll, "",
                                            TnxMainIndexTokenKeyDescriptor::kClass)),
        fulltext(TnxFulltextDescriptor::AddTo(*this).AddFulltextIndex()) {
    if (locale != 0) {
      AddLocaleDescriptor().SetLocale(locale);
      LocaleDescriptor()->SetFlags(flags);
    }
    for (const int32_t field : {1, 2}) fulltext.TokenExtractorHub().AddFieldTokenExtractor(field);
    fulltext.TokenFilterHub().AddTokenFilter("", TnxCategorySeparatorTokenFilterDescriptor::kClass);
    fulltext.TokenIndexHub().AddTokenIndex<TnxMainIndexTokenIndexDescriptor>("").SetMainIndexNumber(
        words.Number());
  }

  [[nodiscard]] TnxMainIndexTokenKeyDescriptor& WordKey() const {
    return static_cast<TnxMainIndexTokenKeyDescriptor&>(words.KeyDescriptor());
  }

  TnxIndexDescriptor& by_id;
  TnxIndexDescriptor& words;
  TnxFulltextIndexDescriptor& fulltext;
};

}  // namespace nx
