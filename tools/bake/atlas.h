// Packs many pictures into one, with a table of where each is in it and where it is drawn.
#pragma once

#include <string>
#include <vector>

#include "drawing.h"

struct Atlas {
  Surface picture;
  std::string layout;  // as core::FrameLayout reads it
};

// Frames have the same size. Their empty edges are cut off. If they still need more than `width` by `height`,
// all shrink by the same factor. The atlas is as small as possible, or has powers of two as its sides.
struct AtlasFrame {
  std::string name;
  Surface picture;
};
Atlas packAtlas(const std::vector<AtlasFrame>& frames, int width, int height, double duration,
                bool powersOfTwo = false);
