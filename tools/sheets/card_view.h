// Draws cards as the battle does.
#pragma once

#include "canvas.h"

// An assembled card: shadow, frame, portrait, spikes and values, 360 wide around the point.
void drawCard(Canvas& canvas, const std::string& id, double x, double y, double scale, bool enemy = false);

// A spell on the board: without its frame, under glass.
void drawSpellInCell(Canvas& canvas, const std::string& id, double x, double y);

// The colour of the element that a card id names.
unsigned elementColour(const std::string& id);
