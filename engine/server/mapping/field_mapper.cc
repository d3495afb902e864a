#include "engine/server/mapping/field_mapper.h"

#include <algorithm>
#include <cstring>

#include "engine/base/locale/code_page.h"
#include "engine/base/locale/format_settings.h"
#include "engine/dictionary/descriptor/field_descriptor.h"
#include "engine/server/mapping/routines.h"

namespace nx {
namespace {

using enum TnxFieldType;
using namespace mapping;

constexpr FieldTypeSet kNumbers =
    FieldTypes({nxtByte, nxtWord16, nxtWord32, nxtInt8, nxtInt16, nxtInt32, nxtInt64, nxtAutoInc,
                nxtRecRev, nxtSingle, nxtDouble, nxtExtended, nxtCurrency, nxtBCD});
constexpr FieldTypeSet kCharacters = FieldTypes({nxtChar, nxtWideChar});
constexpr FieldTypeSet kStrings = FieldTypes({nxtShortString, nxtNullString, nxtWideString});
constexpr FieldTypeSet kTimes = FieldTypes({nxtDate, nxtTime, nxtDateTime});
constexpr FieldTypeSet kBoolean = FieldTypes({nxtBoolean});
constexpr FieldTypeSet kBytes = FieldTypes({nxtByteArray});
constexpr FieldTypeSet kGuid = FieldTypes({nxtGuid});
constexpr FieldTypeSet kPlain = kNumbers | kBoolean | kCharacters | kStrings | kBytes;

// The conversion matrix. A pair that no row has can't be mapped, unless the two are alike.
constexpr struct {
  FieldTypeSet sources;
  FieldTypeSet targets;
  Routine (*choose)(const FieldPair& pair);
} kMatrix[] = {
    {kBoolean, kPlain, ChooseForBoolean},
    {kNumbers, kPlain, ChooseForNumber},
    {FieldTypes({nxtFmtBCD}), FieldTypes({nxtFmtBCD}), ChooseForPackedDecimal},
    {kTimes, kTimes | kStrings | kBytes, ChooseForTime},
    {FieldTypes({nxtDouble}), FieldTypes({nxtDateTime}), ChooseForTime},
    {FieldTypes({nxtDateTime}), FieldTypes({nxtDouble}), ChooseForTime},
    {kCharacters, kPlain, ChooseForCharacter},
    {kStrings, kStrings, ChooseBetweenTexts},
    {kStrings, kNumbers | kBoolean | kCharacters | kTimes | kBytes | kGuid, ChooseForParsing},
    {kBytes, kBytes | kGuid | kStrings, ChooseForBytes},
    {kGuid, kBytes | kGuid | kStrings, ChooseForGuid},
    {kBlobTypes, kBlobTypes | kStrings, ChooseForBlob},
    {kStrings, kBlobTypes, ChooseForBlob},
};

FieldPair::End Describe(const TnxFieldDescriptor& field, TnxServerBaseCursor* cursor) {
  const FieldShape shape = field.Shape();
  const TnxLocaleDescriptor* locale = field.UsedLocaleDescriptor();
  const LocaleId id = locale == nullptr ? kSystemDefaultLocale : locale->Locale();
  return {shape, &field, &CodePage::For(shape.code_page),
          &nxLocaleFormatSettings(ConvertDefaultLocale(id)), cursor};
}

}  // namespace

Mapped mapping::CopyBytes(const FieldPair& pair, const std::byte* source, std::byte* target) {
  std::memcpy(target, source, std::min(pair.source.shape.length, pair.target.shape.length));
  return Mapped::kStored;
}

std::optional<TnxFieldMapper> TnxFieldMapper::CreateMapper(const TnxFieldDescriptor& source,
                                                           TnxServerBaseCursor* source_cursor,
                                                           const TnxFieldDescriptor& target,
                                                           TnxServerBaseCursor* target_cursor,
                                                           TnxDataLossAction action) {
  FieldPair pair{Describe(source, source_cursor), Describe(target, target_cursor),
                 action == TnxDataLossAction::dlaBestFit};
  // Without a code page of its own, a byte array has text in that of the target.
  if (source.FieldType() == nxtByteArray && pair.source.shape.code_page == 0)
    pair.source.page = pair.target.page;
  // A field that stays as it is keeps whatever it holds, also where the matrix has no routine.
  if (pair.source.shape == pair.target.shape && !IsBlobType(source.FieldType()))
    return TnxFieldMapper(pair, CopyBytes);
  for (const auto& row : kMatrix) {
    if ((row.sources & FieldTypes({source.FieldType()})) == 0 ||
        (row.targets & FieldTypes({target.FieldType()})) == 0)
      continue;
    if (const Routine routine = row.choose(pair)) return TnxFieldMapper(pair, routine);
  }
  return std::nullopt;
}

bool TnxFieldMapper::CopiesBytes() const {
  return routine_ == CopyBytes && pair_.source.shape.length == pair_.target.shape.length;
}

}  // namespace nx
