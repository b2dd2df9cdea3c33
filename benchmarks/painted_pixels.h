// Counts the pixels that the whole program paints. Where pictures overlap, the pixels of each count.
#pragma once

extern bool countsPixels;  // off by default because counting is slow
extern double paintedPixels;
