#include "core/formats.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <nlohmann/json.hpp>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace core {

std::string FormatDigitGroups(std::uint32_t number, std::string_view separator) {
  std::string digits = std::to_string(number);
  std::size_t position = digits.size();
  while (position > 3) {
    position -= 3;
    digits.insert(position, separator);
  }
  return digits;
}

std::string FormatIntegerWithTriplets(std::int32_t number) {
  const auto magnitude = static_cast<std::uint32_t>(std::abs(std::int64_t{number}));
  return (number < 0 ? "-" : "") + FormatDigitGroups(magnitude, " ");
}

std::string FormatAndFitValue(std::uint32_t value, std::size_t max_chars, ValueKind kind) {
  std::string digits = std::to_string(value);
  std::string in_full = kind == is_price ? FormatPrice(value) : digits;
  if (in_full.size() <= max_chars) return in_full;

  std::uint64_t unit = 1000;
  for (const char letter : {'K', 'M', 'B'}) {
    const std::uint64_t rounded_tenths = (std::uint64_t{value} * 10 + unit / 2) / unit;
    std::string with_decimal =
        std::to_string(rounded_tenths / 10) + '.' + std::to_string(rounded_tenths % 10) + letter;
    if (with_decimal.size() <= max_chars) return with_decimal;

    std::string whole_units = std::to_string(value / unit) + letter;  // always rounded down
    if (whole_units.size() <= max_chars) return whole_units;
    unit *= 1000;
  }
  return digits;  // nothing fits
}

std::string OnTwoLines(std::string count) {
  const std::size_t blank = count.rfind(' ');
  if (blank != std::string::npos) count[blank] = '\n';
  return count;
}

std::string Zeropad(std::uint32_t value, std::size_t min_chars) {
  const std::string digits = std::to_string(value);
  const std::size_t zeros = digits.size() < min_chars ? min_chars - digits.size() : 0;
  return std::string(zeros, '0') + digits;
}

std::string FormatVerbalPrice(const Language& language, std::uint32_t currency, std::int32_t amount,
                              GrammaticalCase grammatical_case) {
  constexpr std::uint32_t coins = 0;  // the other currency is emeralds
  const Plural english =
      currency == coins ? Plural{"coin", "coins", "coins"} : Plural{"emerald", "emeralds", "emeralds"};
  Plural russian;
  switch (grammatical_case) {
    case GrammaticalCase::nominative:
      russian = currency == coins ? Plural{"монета", "монеты", "монет"}
                                  : Plural{"изумруд", "изумруда", "изумрудов"};
      break;
    case GrammaticalCase::accusative:
      russian = currency == coins ? Plural{"монету", "монеты", "монет"}
                                  : Plural{"изумруд", "изумруда", "изумрудов"};
      break;
    default:  // the genitive
      russian = currency == coins ? Plural{"монеты", "монет", "монет"}
                                  : Plural{"изумруда", "изумрудов", "изумрудов"};
  }
  return language.trCount(amount, russian, english);
}

namespace {

// A duration, split into days, hours, minutes and seconds
struct SplitTime {
  explicit SplitTime(double ms) {
    // Limits the time, which may be infinite, so that it fits into integers.
    ms = std::clamp(std::isnan(ms) ? 0 : ms, 0., std::numeric_limits<std::uint32_t>::max() * 1000.);
    days = static_cast<std::uint32_t>(ms / MS_IN_DAY);
    totalHours = static_cast<std::uint32_t>(ms / MS_IN_HOUR);
    hours = totalHours % 24;
    minutes = static_cast<std::uint32_t>(ms / MS_IN_MINUTE) % 60;
    seconds = static_cast<std::uint32_t>(ms / 1000) % 60;
  }
  std::uint32_t days, totalHours, hours, minutes, seconds;
};

constexpr Text DAYS{"Д", "D"}, HOURS{"Ч", "H"}, MINUTES{"М", "M"}, SECONDS{"С", "S"};

}  // namespace

std::string FormatRemainingTimeInShortForm(const Language& language, double ms, bool variant2) {
  const SplitTime time(ms);
  const struct {
    std::uint32_t value;
    Text letter, word;
  } units[] = {{time.days, DAYS, {" д.", " d."}},
               {time.hours, HOURS, {" ч.", " h."}},
               {time.minutes, MINUTES, {" мин.", " min."}},
               {time.seconds, SECONDS, {" сек.", " sec."}}};
  const auto* const secondsUnit = std::end(units) - 1;  // shown if all larger units are 0
  const auto* const shown = std::find_if(units, secondsUnit, [](const auto& unit) { return unit.value > 0; });
  return std::to_string(shown->value).append(language.tr(variant2 ? shown->word : shown->letter));
}

std::string FormatRemainingTimeInShortFormCeil(const Language& language, double ms) {
  if (!(ms > 0)) return std::string("0").append(language.tr(SECONDS));
  const SplitTime wholeDays(std::ceil(ms / MS_IN_DAY) * MS_IN_DAY);
  return std::to_string(wholeDays.days).append(language.tr(DAYS));
}

// All parts except the days begin with a blank. Callers trim the text.
std::string FormatTimeInterval(const Language& language, double ms) {
  const SplitTime time(ms);
  if (time.days + time.hours + time.minutes == 0) {
    const std::uint32_t startedSeconds = time.seconds + 1;  // a countdown ends without showing 0
    return " " + std::to_string(startedSeconds).append(language.tr("СЕК", "SEC"));
  }
  std::string text;
  if (time.days) text = std::to_string(time.days).append(language.tr(DAYS));
  if (time.days || time.hours) text += " " + std::to_string(time.hours).append(language.tr(HOURS));
  return text + " " + std::to_string(time.minutes).append(language.tr(MINUTES));
}

std::string FormatTimeIntervalInLongForm(const Language& language, double ms) {
  constexpr struct {
    double length;
    Text name;
  } units[] = {{MS_IN_YEAR, {" г.", "y."}}, {MS_IN_MONTH, {" мес.", "mo."}},   {MS_IN_DAY, {" д.", "d."}},
               {MS_IN_HOUR, {" ч.", "h."}}, {MS_IN_MINUTE, {" мин.", "min."}}, {1000, {" сек.", "sec."}}};
  constexpr std::size_t mostParts = 2;
  std::vector<std::string> parts;
  for (const auto& [length, name] : units) {
    const double count = std::floor(ms / length);
    if (!(count > 0) || parts.size() == mostParts) continue;
    const auto number = static_cast<std::int64_t>(std::min(count, 1e15));  // it may be infinite
    parts.push_back(std::to_string(number).append(language.tr(name)));
    ms -= count * length;
  }
  return parts.empty() ? "-" : runtime::join(parts, " ");
}

std::string FormatClockTimeInterval(double ms, bool no_seconds) {
  if (std::isinf(ms) && ms > 0) return "--:--";
  const SplitTime time(ms);
  const std::string minutes = Zeropad(time.minutes, 2), seconds = Zeropad(time.seconds, 2);
  if (time.totalHours == 0) return minutes + ":" + seconds;  // `no_seconds` only shortens longer times

  const std::string text = Zeropad(time.totalHours, 2) + ":" + minutes;
  return no_seconds ? text : text + ":" + seconds;
}

std::string FormatClockTimerShort(double seconds) {
  const SplitTime time(seconds * 1000);
  return Zeropad(time.minutes, 2) + ":" + Zeropad(time.seconds, 2);
}

std::string TruncateNamePart(std::string_view name, std::size_t max_len) {
  ASSERT(max_len >= 3);
  return runtime::truncated(name, max_len);
}

std::string TruncateName(std::string_view first_name, std::string_view last_name, std::size_t max_len) {
  ASSERT(max_len >= 3);
  std::string full = std::string(first_name).append(" ").append(last_name);
  if (runtime::length(full) < max_len) return full;  // one of exactly `max_len` letters is shortened, too

  // A single letter doesn't count as a name.
  const bool hasFirst = runtime::length(first_name) >= 2, hasLast = runtime::length(last_name) >= 2;
  if (hasLast) {
    std::string withInitial(last_name);  // such as "Smith J."
    if (hasFirst) withInitial += " " + runtime::substring(first_name, 0, 1) + ".";
    if (runtime::length(withInitial) < max_len) return withInitial;
  }
  const std::string_view shownName = hasLast ? last_name : first_name;
  return runtime::substring(shownName, 0, max_len - 3) + "...";
}

std::string TruncateCompositeName(std::string_view name, std::size_t max_len) {
  const std::vector<std::string> words = runtime::split(name, " ");
  return words.size() > 1 ? TruncateName(words[0], words[1], max_len) : TruncateNamePart(name, max_len);
}

std::string DecompressString(std::string_view packed) {
  return runtime::inflate(runtime::fromBase64(packed));
}

runtime::Record DecompressJSON(std::string_view text) {
  const bool isPlainJson = text.starts_with('{');
  return runtime::parse(isPlainJson ? std::string(text) : DecompressString(text));
}

}  // namespace core
