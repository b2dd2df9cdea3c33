// The file format JPEG.
#pragma once

#include <optional>
#include <string>

#include "runtime/picture.h"

namespace runtime {

bool isJpeg(const std::string& bytes);
// Not set if the header is unreadable or the file is truncated. Other faults are accepted, because cameras
// produce them, too.
std::optional<Picture::Size> sizeOfJpeg(const std::string& bytes);
// Decodes a file into a picture of its size, as far as it is intact. Returns false if nothing could be
// decoded.
bool decodeJpeg(const std::string& bytes, Picture& picture);
std::string encodeJpeg(const Picture& picture, int quality);  // see Picture::encodeJpeg

}  // namespace runtime
