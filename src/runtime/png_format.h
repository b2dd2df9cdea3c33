// The file format PNG.
#pragma once

#include <optional>
#include <string>

#include "runtime/picture.h"

namespace runtime {

std::optional<Picture::Size> sizeOfPng(const std::string& bytes);  // not set if the file isn't intact
// Decodes an intact file into a picture of its size. Returns false if that fails.
bool decodePng(const std::string& bytes, Picture& picture);
std::string encodePng(const Picture& picture, const std::string& name);  // the name is for error messages

}  // namespace runtime
