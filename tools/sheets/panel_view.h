// Draws panels of the interface as the battle does, with sample texts.
#pragma once

#include "canvas.h"

// Draws a sample of the message box at the end of a battle. `result` is "victory" or "defeat".
void drawMessage(Canvas& canvas, const std::string& result, double x, double y);

// Draws a sample of the plaque that describes a card, to show how its pictures look together. The texts are
// always the same; they are those of the phoenix.
void drawDescription(Canvas& canvas, const std::string& id, double x, double y);

// Draws a sample of what a battle shows around its board: health, names, the turn, emotes and buttons.
void drawStatus(Canvas& canvas, double x, double y);
