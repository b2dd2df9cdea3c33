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
  for (std::size_t i = digits.size(); i > 3;) digits.insert(i -= 3, separator);
  return digits;
}

std::string FormatIntegerWithTriplets(std::int32_t number) {
  const auto size = static_cast<std::uint32_t>(std::abs(std::int64_t{number}));
  return (number < 0 ? "-" : "") + FormatPrice(size);
}

std::string FormatAndFitValue(std::uint32_t value, std::size_t max_chars, ValueKind kind) {
  std::string whole = std::to_string(value);
  std::string first = kind == is_price ? FormatPrice(value) : whole;
  if (first.size() <= max_chars) return first;

  std::uint64_t unit = 1000;
  for (const char letter : {'K', 'M', 'B'}) {
    const std::uint64_t tenths = (std::uint64_t{value} * 10 + unit / 2) / unit;
    std::string exact = std::to_string(tenths / 10) + '.' + std::to_string(tenths % 10) + letter;
    if (exact.size() <= max_chars) return exact;
    std::string rough = std::to_string(value / unit) + letter;
    if (rough.size() <= max_chars) return rough;
    unit *= 1000;
  }
  return whole;
}

std::string OnTwoLines(std::string count) {
  const std::size_t blank = count.rfind(' ');
  if (blank != std::string::npos) count[blank] = '\n';
  return count;
}

std::string Zeropad(std::uint32_t value, std::size_t min_chars) {
  const std::string digits = std::to_string(value);
  return std::string(min_chars - std::min(min_chars, digits.size()), '0') + digits;
}

std::string FormatVerbalPrice(const Language& language, std::uint32_t currency, std::int32_t amount,
                              GrammaticalCase grammatical_case) {
  const bool nominative = grammatical_case == GrammaticalCase::nominative,
             accusative = grammatical_case == GrammaticalCase::accusative,
             genitive = !nominative && !accusative;
  if (currency == 0) {
    const std::string_view one = nominative ? "монета" : accusative ? "монету" : "монеты";
    return language.trCount(amount, {one, genitive ? "монет" : "монеты", "монет"},
                            {"coin", "coins", "coins"});
  }
  return language.trCount(
      amount, {genitive ? "изумруда" : "изумруд", genitive ? "изумрудов" : "изумруда", "изумрудов"},
      {"emerald", "emeralds", "emeralds"});
}

namespace {

// A duration, split into days, hours, minutes and seconds
struct Time {
  explicit Time(double ms) {
    // Limits the time, which may be infinite, so that it fits into integers.
    ms = std::clamp(std::isnan(ms) ? 0 : ms, 0., std::numeric_limits<std::uint32_t>::max() * 1000.);
    days = static_cast<std::uint32_t>(ms / MS_IN_DAY);
    allHours = static_cast<std::uint32_t>(ms / MS_IN_HOUR);
    hours = allHours % 24;
    minutes = static_cast<std::uint32_t>(ms / MS_IN_MINUTE) % 60;
    seconds = static_cast<std::uint32_t>(ms / 1000) % 60;
  }
  std::uint32_t days, allHours, hours, minutes, seconds;
};

constexpr Text DAYS{"Д", "D"}, HOURS{"Ч", "H"}, MINUTES{"М", "M"}, SECONDS{"С", "S"};

}  // namespace

std::string FormatRemainingTimeInShortForm(const Language& language, double ms, bool variant2) {
  const Time time(ms);
  const struct {
    std::uint32_t value;
    Text letter, word;
  } units[] = {{time.days, DAYS, {" д.", " d."}},
               {time.hours, HOURS, {" ч.", " h."}},
               {time.minutes, MINUTES, {" мин.", " min."}},
               {time.seconds, SECONDS, {" сек.", " sec."}}};
  const auto largest =
      std::find_if(units, std::end(units) - 1, [](const auto& unit) { return unit.value > 0; });
  return std::to_string(largest->value).append(language.tr(variant2 ? largest->word : largest->letter));
}

std::string FormatRemainingTimeInShortFormCeil(const Language& language, double ms) {
  if (!(ms > 0)) return std::string("0").append(language.tr(SECONDS));
  const Time time(std::ceil(ms / MS_IN_DAY) * MS_IN_DAY);
  return std::to_string(time.days).append(language.tr(DAYS));
}

std::string FormatTimeInterval(const Language& language, double ms) {
  const Time time(ms);
  if (time.days + time.hours + time.minutes == 0) {
    return " " + std::to_string(time.seconds + 1).append(language.tr("СЕК", "SEC"));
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
  std::vector<std::string> parts;
  for (const auto& [length, name] : units) {
    const double count = std::floor(ms / length);
    if (!(count > 0) || parts.size() == 2) continue;
    parts.push_back(language.tr({"%1", "%1"}, {static_cast<std::int64_t>(std::min(count, 1e15))})
                        .append(language.tr(name)));
    ms -= count * length;
  }
  return parts.empty() ? "-" : runtime::join(parts, " ");
}

std::string FormatClockTimeInterval(double ms, bool no_seconds) {
  if (std::isinf(ms) && ms > 0) return "--:--";
  const Time time(ms);
  std::string text;
  if (time.allHours) text = Zeropad(time.allHours, 2) + ":";
  text += Zeropad(time.minutes, 2);
  return time.allHours && no_seconds ? text : text + ":" + Zeropad(time.seconds, 2);
}

std::string FormatClockTimerShort(double seconds) {
  const Time time(seconds * 1000);
  return Zeropad(time.minutes, 2) + ":" + Zeropad(time.seconds, 2);
}

std::string TruncateNamePart(std::string_view name, std::size_t max_len) {
  ASSERT(max_len >= 3);
  return runtime::truncated(name, max_len);
}

std::string TruncateName(std::string_view first_name, std::string_view last_name, std::size_t max_len) {
  ASSERT(max_len >= 3);
  std::string full = std::string(first_name).append(" ").append(last_name);
  if (runtime::length(full) < max_len) return full;

  const bool hasFirst = runtime::length(first_name) >= 2, hasLast = runtime::length(last_name) >= 2;
  if (hasLast) {
    std::string withInitial(last_name);
    if (hasFirst) withInitial += " " + runtime::substring(first_name, 0, 1) + ".";
    if (runtime::length(withInitial) < max_len) return withInitial;
  }
  return runtime::substring(hasLast ? last_name : first_name, 0, max_len - 3) + "...";
}

std::string TruncateCompositeName(std::string_view name, std::size_t max_len) {
  const std::vector<std::string> words = runtime::split(name, " ");
  return words.size() > 1 ? TruncateName(words[0], words[1], max_len) : TruncateNamePart(name, max_len);
}

std::string DecompressString(std::string_view packed) {
  return runtime::inflate(runtime::fromBase64(packed));
}

runtime::Record DecompressJSON(std::string_view text) {
  return runtime::parse(text.starts_with('{') ? std::string(text) : DecompressString(text));
}

}  // namespace core
