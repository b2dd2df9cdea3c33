// Conversions to numbers that give a defined result for every text and every real number.
#pragma once

#include <cstdint>
#include <string_view>

namespace runtime {

// Returns 0 unless the whole text is one number, decimal or hexadecimal with "0x". White space around it is
// ignored.
double toNumber(std::string_view text);

// These truncate toward zero, and then keep the lowest 32 bits. So seeds and colours are read correctly
// whether they were stored as signed or as unsigned numbers. Infinity and NaN give 0.
std::int32_t toInteger(double value);
std::uint32_t toUnsigned(double value);
std::int32_t toInteger(std::string_view text);

}  // namespace runtime
