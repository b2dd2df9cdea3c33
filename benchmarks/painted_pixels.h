// Counts the pixels that the whole program draws. Where pictures overlap, a pixel counts once for each of
// them.
#pragma once

extern bool countsPixels;  // off by default because counting is slow
extern double paintedPixels;
