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

static std::chrono::year_month_day dayOf(double unixTime) {
  return std::chrono::sys_days(std::chrono::days(static_cast<int>(std::floor(unixTime / MS_IN_DAY))));
}

std::string FormatMediumDate(const Language& language, double unixTime) {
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
  const std::chrono::year_month_day date = dayOf(unixTime);
  return language.tr("%2 %1 %3 г.", "%1 %2, %3",
                     {language.tr(shortMonths[static_cast<unsigned>(date.month()) - 1]),
                      static_cast<unsigned>(date.day()), static_cast<int>(date.year())});
}

static std::tm localTime(double unixTime) {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return local;
}

std::string FormatShortDate(const Language& language, double unixTime) {
  const std::tm date = localTime(unixTime);
  const int month = date.tm_mon + 1;
  const std::string year = Zeropad(static_cast<std::uint32_t>(date.tm_year % 100), 2);
  return language.code() == "ru" ? Zeropad(static_cast<std::uint32_t>(date.tm_mday), 2) + "." +
                                       Zeropad(static_cast<std::uint32_t>(month), 2) + "." + year
                                 : std::to_string(month) + "/" + std::to_string(date.tm_mday) + "/" + year;
}

std::string FormatLongDate(const Language& language, double unixTime) {
  const std::tm date = localTime(unixTime);
  const std::string_view month = language.tr(months.at(date.tm_mon));
  const int year = date.tm_year + 1900;
  return language.code() == "ru" ? language.tr("%1 %2 %3 г.", "", {date.tm_mday, month, year})
                                 : language.tr("", "%1 %2, %3", {month, date.tm_mday, year});
}

std::string FormatShortTime(const Language& language, double unixTime) {
  const std::tm time = localTime(unixTime);
  const std::string minutes = ":" + Zeropad(static_cast<std::uint32_t>(time.tm_min), 2);
  if (language.code() == "ru") return std::to_string(time.tm_hour) + minutes;
  return std::to_string((time.tm_hour + 11) % 12 + 1) + minutes + (time.tm_hour < 12 ? " AM" : " PM");
}

}  // namespace core
