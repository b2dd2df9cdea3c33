// Formats durations for players. Negative ones count as 0.
#pragma once

#include <string>

#include "core/language.h"

namespace core {

constexpr double MS_IN_MINUTE = 60e3, MS_IN_HOUR = 3600e3, MS_IN_DAY = 86400e3, MS_IN_MONTH = 2627999424.,
                 MS_IN_YEAR = 31536e6;

// What each function returns for     2 days, 3 hours, 5 minutes, 7 seconds    65 seconds
// FormatRemainingTimeInShortForm     "2D", or "2 d." with `longUnits`          "1M"
// FormatRemainingTimeInShortFormCeil "3D", since it rounds up to days          "1D"
// FormatTimeInterval                 "2D 3H 5M"                                " 1M", with a blank
// FormatTimeIntervalInLongForm       "2d. 3h."                                 "1min. 5sec."
// FormatClockTimeInterval            "51:05:07", or "51:05" with `noSeconds`   "01:05"
// FormatClockTimerShort              "05:07", since it never shows hours       "01:05"
std::string FormatRemainingTimeInShortForm(const Language& language, double ms, bool longUnits = false);
std::string FormatRemainingTimeInShortFormCeil(const Language& language, double ms);
std::string FormatTimeInterval(const Language& language, double ms);
std::string FormatTimeIntervalInLongForm(const Language& language, double ms);
std::string FormatClockTimeInterval(double ms, bool noSeconds = false);  // infinity is "--:--"
std::string FormatClockTimerShort(double seconds);

}  // namespace core
