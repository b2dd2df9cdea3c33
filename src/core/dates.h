// Formats dates and times for players.
#pragma once

#include <string>

#include "core/language.h"

namespace core {

// All take Unix time in milliseconds. This gives the day in UTC:
std::string FormatMediumDate(const Language& language, double unixTime);  // "Jan 5, 2027"
// These give local time:
std::string FormatShortDate(const Language& language, double unixTime);  // "1/5/27"
std::string FormatLongDate(const Language& language, double unixTime);   // "January 5, 2027"
std::string FormatShortTime(const Language& language, double unixTime);  // "6:30 PM"

}  // namespace core
