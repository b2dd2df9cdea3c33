#include "core/dates.h"

#include <array>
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

static std::tm localTime(double unixTime) {
  const auto seconds = static_cast<std::time_t>(unixTime / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return local;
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
