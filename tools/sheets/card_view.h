// Draws cards as the battle does.
#pragma once

#include "canvas.h"

enum class Owner { player, enemy };

// Draws an assembled card, centred on (x, y): shadow, frame, portrait, spikes and values. It is 360 units
// wide at scale 1.
void drawCard(Canvas& canvas, const std::string& id, double x, double y, double scale,
              Owner owner = Owner::player);

// Draws a spell as it lies on the board: without its frame, under glass.
void drawSpellInCell(Canvas& canvas, const std::string& id, double x, double y);

// The colour of the element that a card id names.
unsigned elementColour(const std::string& id);
