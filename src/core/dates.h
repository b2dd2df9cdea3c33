// Formats dates and times for players.
#pragma once

#include <string>

#include "core/language.h"

namespace core {

// Times are Unix times in milliseconds. This function returns the date in UTC.
std::string FormatMediumDate(const Language& language, double unixTime);  // "Jan 5, 2027"
// These return local dates and times.
std::string FormatShortDate(const Language& language, double unixTime);  // "1/5/27"
std::string FormatLongDate(const Language& language, double unixTime);   // "January 5, 2027"
std::string FormatShortTime(const Language& language, double unixTime);  // "6:30 PM"

}  // namespace core
