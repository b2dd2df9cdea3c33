// Formats dates and times for players.
#pragma once

#include <string>

#include "core/language.h"

namespace core {

// `unixTime` is in milliseconds. These return the date and time on the player's clock.
std::string FormatShortDate(const Language& language, double unixTime);  // "1/5/27"
std::string FormatLongDate(const Language& language, double unixTime);   // "January 5, 2027"
std::string FormatShortTime(const Language& language, double unixTime);  // "6:30 PM"

// Returns the date in UTC, for periods that begin and end on the same day for all players, such as those of a
// ranking.
std::string FormatMediumDate(const Language& language, double unixTime);  // "Jan 5, 2027"

}  // namespace core
