// Days and times of the calendar, as people write them.
#pragma once

#include <string>

#include "core/language.h"

namespace core {

// Both take Unix time in milliseconds and give local time.
std::string FormatLongDate(const Language& language, double unixTime);   // "January 5, 2027"
std::string FormatShortTime(const Language& language, double unixTime);  // "6:30 PM"

}  // namespace core
