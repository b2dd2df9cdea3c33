// Scales pictures.
#pragma once

#include "runtime/picture.h"

namespace runtime {

// Fills `target` with the source, scaled to its size. The source mustn't be empty.
void scale(const Picture& source, Picture& target);

}  // namespace runtime
