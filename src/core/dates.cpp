#include "core/dates.h"

#include <array>
#include <chrono>
#include <cmath>
#include <ctime>

#include "core/formats.h"

namespace core {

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

static std::chrono::year_month_day dateInUtc(double unixTime) {
  const double daysSince1970 = std::floor(unixTime / MS_IN_DAY);
  return std::chrono::sys_days(std::chrono::days(static_cast<int>(daysSince1970)));
}

std::string FormatMediumDate(const Language& language, double unixTime) {
  const std::chrono::year_month_day date = dateInUtc(unixTime);
  const auto monthNumber = static_cast<unsigned>(date.month());  // 1 to 12
  const std::string_view month = language.tr(shortMonths[monthNumber - 1]);
  const auto day = static_cast<unsigned>(date.day());
  const auto year = static_cast<int>(date.year());
  return language.tr("%2 %1 %3 г.", "%1 %2, %3", {month, day, year});
}

static std::tm localTime(double unixTime) {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return local;
}

std::string FormatShortDate(const Language& language, double unixTime) {
  const std::tm date = localTime(unixTime);
  const auto day = static_cast<std::uint32_t>(date.tm_mday);
  const auto month = static_cast<std::uint32_t>(date.tm_mon) + 1;  // `tm_mon` is 0 in January
  const auto yearOfCentury = static_cast<std::uint32_t>(date.tm_year % 100);
  const std::string year = Zeropad(yearOfCentury, 2);  // such as "27"
  if (language.code() == "ru") return Zeropad(day, 2) + "." + Zeropad(month, 2) + "." + year;
  return std::to_string(month) + "/" + std::to_string(day) + "/" + year;
}

std::string FormatLongDate(const Language& language, double unixTime) {
  const std::tm date = localTime(unixTime);
  const std::string_view month = language.tr(months.at(date.tm_mon));
  const int year = date.tm_year + 1900;
  return language.tr("%2 %1 %3 г.", "%1 %2, %3", {month, date.tm_mday, year});
}

std::string FormatShortTime(const Language& language, double unixTime) {
  const std::tm time = localTime(unixTime);
  const std::string minutes = Zeropad(static_cast<std::uint32_t>(time.tm_min), 2);
  if (language.code() == "ru") return std::to_string(time.tm_hour) + ":" + minutes;  // such as "18:30"

  int hour = time.tm_hour % 12;
  if (hour == 0) hour = 12;  // noon is 12 PM, and midnight 12 AM
  const char* halfOfDay = time.tm_hour < 12 ? " AM" : " PM";
  return std::to_string(hour) + ":" + minutes + halfOfDay;
}

}  // namespace core
