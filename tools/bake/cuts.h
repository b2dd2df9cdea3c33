// What becomes of portraits outside of their cards, and of the battles' settings outside of battles.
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

// A strip of a setting, as the room in which a screen stands: dark enough for texts, and in another light if
// the manifest names its colour.
Surface cutRoom(const Picture& picture, const Drawing& setting);
