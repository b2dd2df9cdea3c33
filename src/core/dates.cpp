#include "core/dates.h"

#include <array>
#include <cmath>
#include <ctime>

#include "core/formats.h"

namespace core {

// By `std::tm::tm_mon`, which is 0 in January
static constexpr std::array<Text, 12> months{{{"января", "January"},
                                              {"февраля", "February"},
                                              {"марта", "March"},
                                              {"апреля", "April"},
                                              {"мая", "May"},
                                              {"июня", "June"},
                                              {"июля", "July"},
                                              {"августа", "August"},
                                              {"сентября", "September"},
                                              {"октября", "October"},
                                              {"ноября", "November"},
                                              {"декабря", "December"}}};

static constexpr std::array<Text, 12> shortMonths{{{"янв.", "Jan"},
                                                   {"февр.", "Feb"},
                                                   {"мар.", "Mar"},
                                                   {"апр.", "Apr"},
                                                   {"мая", "May"},
                                                   {"июн.", "Jun"},
                                                   {"июл.", "Jul"},
                                                   {"авг.", "Aug"},
                                                   {"сент.", "Sep"},
                                                   {"окт.", "Oct"},
                                                   {"нояб.", "Nov"},
                                                   {"дек.", "Dec"}}};

static std::tm timeInUtc(double unixTime) {
  const auto seconds = static_cast<std::time_t>(std::floor(unixTime / 1000));
  std::tm utc{};
  gmtime_r(&seconds, &utc);
  return utc;
}

static std::tm localTime(double unixTime) {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return local;
}

// Returns a date such as "January 5, 2027".
static std::string withMonthInWords(const Language& language, const std::tm& date,
                                    const std::array<Text, 12>& monthNames) {
  const std::string_view month = language.tr(monthNames.at(date.tm_mon));
  const int year = date.tm_year + 1900;
  return language.tr("%2 %1 %3 г.", "%1 %2, %3", {month, date.tm_mday, year});
}

std::string FormatMediumDate(const Language& language, double unixTime) {
  return withMonthInWords(language, timeInUtc(unixTime), shortMonths);
}

std::string FormatLongDate(const Language& language, double unixTime) {
  return withMonthInWords(language, localTime(unixTime), months);
}

std::string FormatShortDate(const Language& language, double unixTime) {
  const std::tm date = localTime(unixTime);
  const auto day = static_cast<std::uint32_t>(date.tm_mday);
  const auto month = static_cast<std::uint32_t>(date.tm_mon) + 1;
  const auto yearOfCentury = static_cast<std::uint32_t>(date.tm_year % 100);
  const std::string year = Zeropad(yearOfCentury, 2);  // such as "27"
  const std::string russian = Zeropad(day, 2) + "." + Zeropad(month, 2) + "." + year;
  const std::string english = std::to_string(month) + "/" + std::to_string(day) + "/" + year;
  return std::string(language.tr(russian, english));
}

std::string FormatShortTime(const Language& language, double unixTime) {
  const std::tm time = localTime(unixTime);
  const std::string minutes = Zeropad(static_cast<std::uint32_t>(time.tm_min), 2);
  const std::string russian = std::to_string(time.tm_hour) + ":" + minutes;  // such as "18:30"

  int hour = time.tm_hour % 12;
  if (hour == 0) hour = 12;  // noon is 12 PM, and midnight 12 AM
  const char* halfOfDay = time.tm_hour < 12 ? " AM" : " PM";
  const std::string english = std::to_string(hour) + ":" + minutes + halfOfDay;
  return std::string(language.tr(russian, english));
}

}  // namespace core
