#include "server/seasons.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include "core/durations.h"

namespace server {

int Seasons::monthOf(double unixTime) {
  const int daysSince1970 = static_cast<int>(std::floor(unixTime / core::MS_IN_DAY));
  const std::chrono::year_month_day date = std::chrono::sys_days(std::chrono::days(daysSince1970));
  const int year = static_cast<int>(date.year());
  const unsigned monthOfYear = static_cast<unsigned>(date.month());  // 1 to 12
  return year * 12 + static_cast<int>(monthOfYear) - 1;
}

// Returns the Unix time at which a month begins. Months are counted from the year 0.
static double startOfMonth(int month) {
  const int year = month / 12;
  const int monthOfYear = month % 12 + 1;
  const std::chrono::sys_days firstDay = std::chrono::year(year) / monthOfYear / 1;
  const auto daysSince1970 = firstDay.time_since_epoch().count();
  return static_cast<double>(daysSince1970) * core::MS_IN_DAY;
}

Seasons::Seasons(int firstMonth, int monthsPerSeason, State state)
    : firstMonth_(firstMonth), monthsPerSeason_(std::max(monthsPerSeason, 1)), state_(state) {}

Seasons::TimeSpan Seasons::spanOf(int season) const {
  const int month = firstMonth_ + season * monthsPerSeason_;
  return {.start = startOfMonth(month), .end = startOfMonth(month + monthsPerSeason_)};
}

void Seasons::followClock(double now) {
  const bool isClockRightAgain = state_.interrupted > state_.current && hasBegun(state_.interrupted, now);
  if (isClockRightAgain) {
    state_.current = state_.interrupted;
    return;
  }

  const bool wasClockSetBack = state_.current > 0 && !hasBegun(state_.current, now);
  if (!wasClockSetBack) return;
  state_.interrupted = state_.current;
  while (state_.current > 0 && !hasBegun(state_.current, now)) --state_.current;
}

void Seasons::beginNext() {
  ++state_.current;
  // While the clock was ahead for a moment, season 7 may have begun and been interrupted. It is forgotten
  // when season 5 ends; otherwise it would continue later without ending season 6.
  state_.interrupted = 0;
}

}  // namespace server
