// Pictures that are made from the portraits of cards and from the settings of battles.
#pragma once

#include "drawing.h"
#include "manifest.h"

// Draws a card's portrait in the middle of a larger picture, without scaling it.
Surface cardIn(const Picture& picture, const Drawing& portrait);

// Cuts the face out of a card's portrait: a square, or a triangle with its right angle at the upper left.
Surface cutFace(const Picture& picture, const Drawing& portrait);

// Draws a splinter of a card's portrait, with the card's golden edge at its upper left.
Surface cutShard(const Picture& picture, const Drawing& portrait);

// Draws a strip of a battle's setting as the background of a screen. It is dark enough for texts, and tinted
// if the manifest names a colour.
Surface cutRoom(const Picture& picture, const Drawing& setting);
