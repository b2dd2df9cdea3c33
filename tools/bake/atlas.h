// Many pictures on one, and the table that says where each lies and where it is drawn.
#pragma once

#include <string>
#include <vector>

#include "drawing.h"

struct Atlas {
  Surface picture;
  std::string layout;  // as core::FrameLayout reads it
};

// Frames are of one size. Each loses its empty edges; all shrink alike if they would need more room than
// that. The picture is no larger than they need, or has powers of two as its sides.
struct AtlasFrame {
  std::string name;
  Surface picture;
};
Atlas packAtlas(const std::vector<AtlasFrame>& frames, int width, int height, double duration,
                bool powersOfTwo = false);
