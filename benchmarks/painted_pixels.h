// Counts the pixels that the whole program has painted, more than once where pictures lie over each other.
#pragma once

extern bool countsPixels;  // off at first: it takes its time
extern double paintedPixels;
