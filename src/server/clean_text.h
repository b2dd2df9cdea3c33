// Cleans texts that players have entered, before others get them: clients split lists and records at control
// characters.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace server {

// One line without control characters and marks that change the writing direction, with at most two accents
// on a letter. At most `longest` characters; "" if nothing would be visible.
std::string cleaned(std::string_view text, std::size_t longest);

// For the log: one line of JSON with at most `longest` characters
std::string quote(const runtime::Record& words, std::size_t longest = 80);
std::string faultOf(const std::exception& error);  // its message for the log, cleaned: it may quote requests

}  // namespace server
