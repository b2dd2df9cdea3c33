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
    const char digit = pattern[i] == '%' && i + 1 < pattern.size() ? pattern[i + 1] : '\0';
    if (digit < '1' || digit > '9') {
      result += pattern[i];
      continue;
    }
    const auto index = static_cast<std::size_t>(digit - '1');
    if (index < values.size()) {
      result += values.begin()[index].text();
    } else {
      result.append("$(%").append(1, digit).append(")");  // a placeholder without a value stays visible
    }
    ++i;
  }
  return result;
}

std::string Language::trCount(std::int32_t quantity, const Plural& ru, const Plural& en) const {
  const Plural& forms = index_ == russian ? ru : en;
  const int hundredth = quantity % 100, tenth = quantity % 10;
  std::string_view form = forms.two;
  if (index_ == english) {
    if (quantity == 1) form = forms.one;
  } else if ((hundredth >= 5 && hundredth <= 20) || tenth == 0 || tenth >= 5) {
    form = forms.five;
  } else if (tenth == 1) {
    form = forms.one;
  }
  return FormatIntegerWithTriplets(quantity).append(1, ' ').append(form);
}

}  // namespace core
