#include "core/language.h"

#include "core/formats.h"

namespace core {

Language Language::of(std::string_view code) {
  const bool isRussian = code == "ru" || code.starts_with("ru-");
  return Language(isRussian ? russian : english);
}

std::string Language::tr(Text text, std::initializer_list<Argument> values) const {
  const std::string_view pattern = tr(text);
  std::string result;
  result.reserve(pattern.size() + 16);  // a guess, which avoids most reallocations
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    const char next = i + 1 < pattern.size() ? pattern[i + 1] : '\0';
    const bool isPlaceholder = pattern[i] == '%' && next >= '1' && next <= '9';
    if (!isPlaceholder) {
      result += pattern[i];
      continue;
    }
    const auto index = static_cast<std::size_t>(next - '1');  // %1 stands for the first value
    if (index < values.size()) {
      result += values.begin()[index].text();
    } else {
      result.append("$(%").append(1, next).append(")");  // a placeholder without a value stays visible
    }
    ++i;  // skips the digit
  }
  return result;
}

// In Russian, the last digit decides, except for 11 to 14: 21 is followed by the form for 1.
static std::string_view russianForm(std::int32_t quantity, const Plural& forms) {
  const int lastTwoDigits = quantity % 100;
  if (lastTwoDigits >= 11 && lastTwoDigits <= 14) return forms.five;

  const int lastDigit = quantity % 10;  // 0 or less for negative numbers
  if (lastDigit == 1) return forms.one;
  if (lastDigit == 0 || lastDigit >= 5) return forms.five;
  return forms.two;
}

std::string Language::trCount(std::int32_t quantity, const Plural& ru, const Plural& en) const {
  std::string_view noun;
  if (index_ == russian) {
    noun = russianForm(quantity, ru);
  } else {
    noun = quantity == 1 ? en.one : en.two;
  }
  return FormatIntegerWithTriplets(quantity).append(" ").append(noun);
}

}  // namespace core
