#include "core/language.h"

#include "core/formats.h"

namespace core {

Language Language::of(std::string_view code) {
  return Language(code == "ru" || code.starts_with("ru-") ? russian : english);
}

std::string Language::tr(Text text, std::initializer_list<Argument> values) const {
  const std::string_view pattern = tr(text);
  std::string result;
  result.reserve(pattern.size() + 16);
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const char following = i + 1 < pattern.size() ? pattern[i + 1] : '\0';
    const bool isPlaceholder = pattern[i] == '%' && following >= '1' && following <= '9';
    if (!isPlaceholder) {
      result += pattern[i];
      continue;
    }
    const auto index = static_cast<std::size_t>(following - '1');
    if (index < values.size()) {
      result += values.begin()[index].text();
    } else {
      result.append("$(%").append(1, following).append(")");  // a placeholder without a value stays visible
    }
    ++i;  // skips the digit
  }
  return result;
}

// In Russian, the last digit decides, except for 11 to 14: 21 is followed by the form for 1.
static std::string_view russianForm(std::int32_t quantity, const Plural& forms) {
  const int lastTwoDigits = quantity % 100, lastDigit = quantity % 10;
  if ((lastTwoDigits >= 11 && lastTwoDigits <= 14) || lastDigit == 0 || lastDigit >= 5) return forms.five;
  return lastDigit == 1 ? forms.one : forms.two;
}

std::string Language::trCount(std::int32_t quantity, const Plural& ru, const Plural& en) const {
  const std::string_view englishForm = quantity == 1 ? en.one : en.two;
  const std::string_view form = index_ == russian ? russianForm(quantity, ru) : englishForm;
  return FormatIntegerWithTriplets(quantity).append(1, ' ').append(form);
}

}  // namespace core
