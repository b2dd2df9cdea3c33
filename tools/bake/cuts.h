// What becomes of a portrait outside of its card.
#pragma once

#include "drawing.h"
#include "manifest.h"

// In the middle of a larger picture, at its own size.
Surface cardIn(const Picture& picture, const Drawing& portrait);

// Its face, which lies about 0 -12 of a drawing of 224 units: in a square, or in a triangle with its right
// angle at the upper left.
Surface cutFace(const Picture& picture, const Drawing& portrait);

// A splinter with the card's edge at its upper left.
Surface cutShard(const Picture& picture, const Drawing& portrait);
