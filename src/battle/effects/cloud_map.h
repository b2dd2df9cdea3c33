// A map of clouds for runtime::Displacement, which lets a picture ripple.
#pragma once

#include "runtime/picture.h"

namespace battle {

// Fills the picture. Its red and green channels move the pixels of the rippling picture in x and y.
void paintCloudMap(runtime::Picture& map);

}  // namespace battle
