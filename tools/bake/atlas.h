// Packs many pictures into one, with a table of where each is in it and where it is drawn.
#pragma once

#include <string>
#include <vector>

#include "drawing.h"

struct Atlas {
  Surface picture;
  std::string layout;  // in the format that core::FrameLayout reads
};

// `packAtlas` packs frames of equal size and cuts off their empty edges. If they still need more space than
// `maxWidth` by `maxHeight`, it shrinks all of them by the same factor. The atlas is as small as possible;
// with `powersOfTwo`, its sides are rounded up to powers of two.
struct AtlasFrame {
  std::string name;
  Surface picture;
};
Atlas packAtlas(const std::vector<AtlasFrame>& frames, int maxWidth, int maxHeight, double duration,
                bool powersOfTwo = false);
