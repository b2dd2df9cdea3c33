// Packs many pictures into one, with a table of where each is in it and where it is drawn.
#pragma once

#include <string>
#include <vector>

#include "drawing.h"

struct Atlas {
  Surface picture;
  std::string layout;  // in the format that core::FrameLayout reads
};

struct AtlasFrame {
  std::string name;
  Surface picture;
};

// Packs frames of equal size and cuts off their empty edges. If they still need more space than `maxWidth` by
// `maxHeight`, all of them are shrunk by the same factor. The atlas is as small as possible; with
// `powersOfTwo`, its sides are rounded up to powers of two. `duration` is that of the whole animation, in
// seconds. Throws if a frame is transparent, or if the frames don't fit.
Atlas packAtlas(const std::vector<AtlasFrame>& frames, int maxWidth, int maxHeight, double duration,
                bool powersOfTwo = false);
