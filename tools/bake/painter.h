// The pictures that code paints.
#pragma once

#include <cairo.h>

#include <span>

// Draws frame `frame` of `count` on a canvas of width by height.
using Paint = void (*)(cairo_t* canvas, double width, double height, int frame, int count);

struct Painter {
  const char* name;  // the clip's prefix or the picture's name
  Paint paint;
};

// Frame animations and particles of the battle's effects: a file of painters/ for each subject, so that a
// change paints only its own pictures again.
std::span<const Painter> firePainters(), icePainters(), earthPainters(), airPainters(), lightPainters(),
    thingsPainters();
