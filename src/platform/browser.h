// Opens web pages in the system's browser.
#pragma once

#include <string>

namespace platform {

// Only opens addresses with http or https. Returns false if no browser could be started.
bool openInBrowser(const std::string& address);

}  // namespace platform
