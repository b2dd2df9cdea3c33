// The player's language. The code contains every text in two languages: first in Russian, then in English.
#pragma once

#include <array>
#include <charconv>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

namespace core {

struct Text {
  constexpr Text() = default;
  constexpr Text(std::string_view ru, std::string_view en) : ru(ru), en(en) {}
  // For texts of the card database
  Text(const std::array<std::string, 2>& pair) : ru(pair[0]), en(pair[1]) {}

  std::string_view ru, en;
};

// A noun's forms after 1, 2 and 5
struct Plural {
  std::string_view one, two, five;
};

// A value for a placeholder: a text or a number.
class Argument {
 public:
  Argument(std::string_view text) : text_(text) {}
  Argument(const std::string& text) : text_(text) {}
  Argument(const char* text) : text_(text) {}
  template <class Number>
  requires std::integral<Number> || std::floating_point<Number> Argument(Number number) {
    char* const bufferEnd = digits_ + sizeof digits_;
    std::to_chars_result written;
    if constexpr (std::floating_point<Number>) {
      // Most numbers are written without an exponent: 100000 instead of 1e+05.
      const bool fitsWithoutExponent = number == 0 || (std::abs(number) >= 1e-6 && std::abs(number) < 1e21);
      const auto format = fitsWithoutExponent ? std::chars_format::fixed : std::chars_format::general;
      written = std::to_chars(digits_, bufferEnd, number, format);
    } else {
      written = std::to_chars(digits_, bufferEnd, number);
    }
    numDigits_ = written.ptr - digits_;
  }

  std::string_view text() const {
    const bool isNumber = numDigits_ > 0;
    if (isNumber) return {digits_, numDigits_};
    return text_;
  }

 private:
  std::string_view text_;
  char digits_[32];
  std::size_t numDigits_ = 0;  // 0 for a text
};

class Language {
 public:
  enum Index { russian, english };
  explicit Language(Index index) : index_(index) {}
  static Language of(std::string_view code);  // Russian for "ru" and "ru-RU", English for any other code

  Index index() const { return index_; }
  std::string_view code() const { return index_ == russian ? "ru" : "en"; }

  // Returns the text in the player's language. If there are values, they replace %1 to %9 in order.
  std::string_view tr(Text text) const { return index_ == russian ? text.ru : text.en; }
  std::string_view tr(std::string_view ru, std::string_view en) const { return tr(Text(ru, en)); }
  std::string tr(Text text, std::initializer_list<Argument> values) const;
  std::string tr(std::string_view ru, std::string_view en, std::initializer_list<Argument> values) const {
    return tr(Text(ru, en), values);
  }

  // "5 cards", "20 000 cards": the number and the noun's matching form
  std::string trCount(std::int32_t quantity, const Plural& ru, const Plural& en) const;

 private:
  Index index_;
};

}  // namespace core
