// Cleans texts that players have entered, since clients split lists and records at control characters.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace server {

// Returns the text as one line of at most `longest` characters. Removes control characters, marks that change
// the writing direction, and all but two accents on each letter. Returns "" if nothing would be visible.
std::string cleaned(std::string_view text, std::size_t longest = std::string_view::npos);

// For the log: one line of JSON with at most `longest` characters
std::string quote(const runtime::Record& words, std::size_t longest = 80);
// The error's message, cleaned for the log, since it may quote a request
std::string messageForLog(const std::exception& error);

}  // namespace server
