// Encodings of any bytes as plain text: Base64, basE91, and escaping for URLs.
#pragma once

#include <string>
#include <string_view>

namespace runtime {

std::string toBase64(std::string_view bytes);
// For URLs and file names: the result has "-" and "_" instead of "+" and "/", and no padding.
std::string toBase64Url(std::string_view bytes);
// Accepts several padded results of `toBase64` in a row. Stops at the first character that isn't Base64.
std::string fromBase64(std::string_view text);

// basE91 is shorter than Base64, for tables in the source code. `fromBase91` ignores line breaks and blanks.
std::string toBase91(std::string_view bytes);
std::string fromBase91(std::string_view text);

std::string encodeUriComponent(std::string_view text);  // escapes a value for use in a URL

}  // namespace runtime
