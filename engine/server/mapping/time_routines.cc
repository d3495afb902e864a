#include <algorithm>
#include <cmath>
#include <string>

#include "engine/base/value/date_time.h"
#include "engine/base/value/value_text.h"
#include "engine/server/mapping/routines.h"

namespace nx::mapping {
namespace {

using enum TnxFieldType;

constexpr int64_t kDay = kMillisecondsPerDay;
// In milliseconds since the start of day 0: the years 1 to 9999.
constexpr int64_t kFirstMoment = kDay;
constexpr int64_t kLastMoment = 3'652'060 * kDay - 1;

// The source in these milliseconds, which may be anything in a damaged record.
double LoadMoment(TnxFieldType type, const std::byte* source) {
  switch (type) {
    case nxtDate:
      return 1.0 * Load<int32_t>(source) * kDay;
    case nxtTime:
      return 1.0 * kVariantDateStart * kDay + Load<int32_t>(source);
    case nxtDateTime:
      return Load<double>(source);
    default: {
      // A VariantDate counts its days from the middle, its time of day always forward.
      const auto days = Load<double>(source);
      const double day = std::trunc(days);
      return (day + kVariantDateStart) * kDay + std::nearbyint(std::fabs(days - day) * kDay);
    }
  }
}

std::u16string ToText(const FieldPair& pair, VariantDate date) {
  const FormatSettings& format = *pair.target.format;
  if (pair.source.shape.type == nxtDate) return nxDateToStr(date, format);
  if (pair.source.shape.type == nxtTime) return nxTimeToStr(date, format);
  return nxDateTimeToStr(date, format);
}

Mapped MapMoment(const FieldPair& pair, const std::byte* source, std::byte* target) {
  const TnxFieldType type = pair.target.shape.type;
  const double given = LoadMoment(pair.source.shape.type, source);
  // A time alone may stand on day 0, which no calendar shows.
  const double first = type == nxtDouble || IsString(type) ? kFirstMoment : 0;
  const double inside = given >= first ? std::min<double>(given, kLastMoment) : first;
  if (inside != given && !pair.best_fit) return Mapped::kLost;

  const auto moment = static_cast<int64_t>(inside);
  const TimeStamp stamp{static_cast<int32_t>(moment / kDay), static_cast<int32_t>(moment % kDay)};
  switch (type) {
    case nxtDate:
      Store<int32_t>(target, stamp.day);
      return Stored(pair, stamp.milliseconds == 0);
    case nxtTime:
      Store<int32_t>(target, stamp.milliseconds);
      return Stored(pair, stamp.day == 0);
    case nxtDateTime:
      Store<double>(target, inside);
      return Mapped::kStored;
    case nxtDouble:
      Store<double>(target, ToVariantDate(stamp).days);
      return Mapped::kStored;
    default:
      return StoreText(pair, ToText(pair, ToVariantDate(stamp)), target);
  }
}

}  // namespace

Routine ChooseForTime(const FieldPair& pair) {
  const TnxFieldType source = pair.source.shape.type;
  const TnxFieldType target = pair.target.shape.type;
  if (source == target) return CopyBytes;
  if (target == nxtByteArray)
    return pair.target.shape.length >= sizeof(double) ? CopyBytes : nullptr;
  const bool unrelated =
      (source == nxtTime && !IsString(target)) || (source == nxtDate && target == nxtTime);
  return unrelated && !pair.best_fit ? nullptr : MapMoment;
}

}  // namespace nx::mapping
