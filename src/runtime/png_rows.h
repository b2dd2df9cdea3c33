// Decodes the pixels of PNG files that this program has written. Those are most of its files, and it only
// takes a third of libpng's time.
#pragma once

#include <string>

#include "runtime/picture.h"

namespace runtime {

// A PNG file stores each row of pixels after a filter, which replaces them by their differences to others.
// `rows` contains all rows of the picture, compressed, with 8 bits for each channel. Returns false if they
// are broken, or use other filters than those that `encodePng` chooses: none, "sub" and "up".
bool decodePngRows(const std::string& rows, Picture& picture);

}  // namespace runtime
