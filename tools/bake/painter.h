// Pictures that are painted by code.
#pragma once

#include <cairo.h>

#include <span>

// Draws frame `frame` of `count` on a canvas of width by height.
using Paint = void (*)(cairo_t* canvas, double width, double height, int frame, int count);

struct Painter {
  const char* name;  // the clip's prefix or the picture's name
  Paint paint;
};

// Frame animations and particles of the battle's effects. Each subject has a file in painters/, so that a
// change repaints only its own pictures.
std::span<const Painter> firePainters(), icePainters(), earthPainters(), airPainters(), lightPainters(),
    thingsPainters();
