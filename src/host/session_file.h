// Reads a battle's session from a JSON file.
#pragma once

#include <filesystem>

#include "bridge/session.h"

namespace host {

// Each key of the file replaces one value of the session; the others stay. Pictures and sounds can't be set.
// Throws std::runtime_error that names the file and the key.
void readSessionFile(const std::filesystem::path& file, bridge::Session& session);
void readSession(const runtime::Record& record, const std::string& source, bridge::Session& session);

}  // namespace host
