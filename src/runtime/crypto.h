// Digests, signatures and random ids.
#pragma once

#include <string>
#include <string_view>

namespace runtime {

// All results are hexadecimal digits in lower case.

std::string md5(std::string_view bytes);
std::string sha256(std::string_view bytes);
std::string signature(std::string_view text, std::string_view secret);  // HMAC-SHA256

std::string randomHexDigits();  // 32 digits that nobody can guess, for unique ids

}  // namespace runtime
