#include "card_view.h"

#include <cmath>

namespace {

struct Element {
  const char* colourWord;
  const char* name;
  unsigned colour;
};
constexpr Element ELEMENTS[] = {
    {"_red_", "fire", 0xFF0A24},
    {"_blue_", "water", 0x0081FF},
    {"_green_", "earth", 0x30D41E},
    {"_yellow_", "air", 0xFF9F17},
};

const Element& elementOf(const std::string& id) {
  for (const Element& element : ELEMENTS)
    if (id.find(element.colourWord) != std::string::npos) return element;
  return ELEMENTS[0];
}

// Draws a number such as "-3", centred on (x, y), with a picture for each character.
void drawValue(Canvas& canvas, const std::string& text, double x, double y, const Look& look = {}) {
  const double step = 0.7 * 44;  // the pictures are 44 units wide and overlap by a third
  double characterX = x - step * (text.size() - 1) / 2 * look.scale;
  for (const char character : text) {
    if (character == '-')
      canvas.centred("params_minus", characterX, y + 10 * look.scale, look);
    else if (character == '+')
      canvas.centred("params_plus", characterX, y, look);
    else
      canvas.centred(std::string("params_") + character, characterX, y, look);
    characterX += step * look.scale;
  }
}

// Draws two discs: a sample of a spell's power at the top, and its element at the bottom.
void drawPowerAndElement(Canvas& canvas, const std::string& id) {
  canvas.centred("field_spell", 0, -142);
  drawValue(canvas, "-3", 0, -142, {.scale = 0.8});
  canvas.centred("field_spell", 0, 142);
  canvas.centred(std::string("element_") + elementOf(id).name, 0, 142, {.scale = 0.7});
}

void drawUnit(Canvas& canvas, const std::string& id, Owner owner) {
  canvas.wholeFromQuarter("corner_fighter", 0, 0, {.tint = elementColour(id)});
  canvas.centred(id, 0, 0);
  canvas.wholeFromQuarter("card_skill_spikes", 0, 0, {.tint = elementColour(id)});
  const size_t hash = std::hash<std::string>()(id);  // for sample values instead of the card's own
  for (int side = 0; side < 4; ++side) {
    const size_t randomNumber = hash >> 5 * side;                       // another one for each side
    const std::string sampleValue = std::to_string(randomNumber % 11);  // 0 to 10
    const double angle = side * M_PI / 2, x = 142 * std::sin(angle), y = -142 * std::cos(angle);
    drawValue(canvas, sampleValue, x, y, {.tint = owner == Owner::enemy ? 0xFF0000u : 0xFFFFFFu});
  }
}

}  // namespace

unsigned elementColour(const std::string& id) { return elementOf(id).colour; }

void drawCard(Canvas& canvas, const std::string& id, double x, double y, double scale, Owner owner) {
  canvas.enter(x, y, scale);
  canvas.centred("card_shadow", 0, 0, {.scale = 4.2});
  if (id.starts_with("c_")) {
    drawUnit(canvas, id, owner);
  } else if (id.starts_with("sp_")) {
    canvas.wholeFromQuarter("corner_special", 0, 0);
    canvas.centred(id, 0, 0);
    canvas.wholeFromQuarter("special_gold_effect", 0, 0, {.scale = 1.05, .alpha = 0.5});
  } else if (id.starts_with("w_")) {
    canvas.wholeFromQuarter("corner_weapon", 0, 0, {.tint = elementColour(id)});
    canvas.centred(id, 0, 0);
    canvas.centred("weapon_parameter_field", 0, 142);
    drawValue(canvas, "+3", 0, 142, {.scale = 0.8});
  } else {
    canvas.wholeFromQuarter("corner_debuff", 0, 0, {.tint = elementColour(id)});
    canvas.centred(id, 0, 0);
    drawPowerAndElement(canvas, id);
  }
  canvas.leave();
}

void drawSpellInCell(Canvas& canvas, const std::string& id, double x, double y) {
  canvas.enter(x, y, 1);
  canvas.centred(id, 0, 0);
  drawPowerAndElement(canvas, id);
  canvas.centred("card_spells_cell_glass", 0, 0);
  canvas.leave();
}
