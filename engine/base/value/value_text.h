#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "engine/base/locale/format_settings.h"
#include "engine/base/value/variant.h"

namespace nx {

// Values as text for people, written and read as format settings say. SQL literals, which look the
// same everywhere, stand in date_time.h.

// In general form with up to 15 significant digits: "0.1", "1.5E20".
std::u16string nxFloatToStr(double value, const FormatSettings& settings);
std::u16string nxDateToStr(VariantDate date, const FormatSettings& settings);
std::u16string nxTimeToStr(VariantDate date, const FormatSettings& settings);
// The time is left out at midnight.
std::u16string nxDateTimeToStr(VariantDate date, const FormatSettings& settings);
// The value in the form that fits its kind; empty for null and empty variants.
std::u16string nxVariantToStr(const Variant& value, const FormatSettings& settings);

// A value as messages and logs show it: text in single quotes, NULL, EMPTY, or why it can't be
// shown.
std::string nxVariantToMessage(const Variant& value);

// A whole number with separators between its thousands, as the server's region writes it.
std::string nxFormatThousands(int64_t value);

// Nothing when the text, without the blanks around it, isn't wholly what was asked for. A date may
// lack its year, which is the current one then, or have two digits of it; a time may end after any
// of its parts and may come in either form of the day; a date with time may be only one of both.
std::optional<double> nxTryStrToFloat(std::u16string_view text, const FormatSettings& settings);
std::optional<VariantDate> nxTryStrToDate(std::u16string_view text, const FormatSettings& settings);
std::optional<VariantDate> nxTryStrToTime(std::u16string_view text, const FormatSettings& settings);
std::optional<VariantDate> nxTryStrToDateTime(std::u16string_view text,
                                              const FormatSettings& settings);

}  // namespace nx
