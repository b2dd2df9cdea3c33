// What players write, before anybody else gets it. Lists and texts that clients take apart are made of it.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "runtime/record.h"

namespace server {

// One line without control characters and marks that turn the direction of writing; of accents piled on a
// letter two stay. No more than `longest` characters, and "" if there is nothing to see.
std::string cleaned(std::string_view text, std::size_t longest);

// For the log: one line, as JSON, that shows no more than `longest` characters
std::string quote(const runtime::Record& words, std::size_t longest = 80);
std::string faultOf(const std::exception& error);  // likewise: what is said of a request may quote it

}  // namespace server
