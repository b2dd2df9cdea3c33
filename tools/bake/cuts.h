// Pictures that are made from the portraits of cards and from the settings of battles.
#pragma once

#include "drawing.h"
#include "manifest.h"

// The portrait in the middle of a larger picture, at its own size.
Surface cardIn(const Picture& picture, const Drawing& portrait);

// The portrait's face, whose centre is 12 units above that of the drawing: in a square, or in a triangle with
// its right angle at the upper left.
Surface cutFace(const Picture& picture, const Drawing& portrait);

// A splinter of a card, with the card's edge at its upper left.
Surface cutShard(const Picture& picture, const Drawing& portrait);

// A strip of a battle's setting as the background of a screen: dark enough for texts, and tinted if the
// manifest names a colour.
Surface cutRoom(const Picture& picture, const Drawing& setting);
