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

// Returns the element of a card, such as fire for "c_red_phoenix". Cards without one count as fire.
const Element& elementOf(const std::string& id) {
  for (const Element& element : ELEMENTS) {
    if (id.find(element.colourWord) != std::string::npos) return element;
  }
  return ELEMENTS[0];
}

// Draws a number such as "-3", centred on (x, y), with a picture for each character.
void drawValue(Canvas& canvas, const std::string& text, double x, double y, const Look& look = {}) {
  const double step = 0.7 * 44;  // the pictures are 44 units wide and overlap by a third
  const double distanceOfEnds = step * (text.size() - 1);  // from the first character to the last one
  double characterX = x - distanceOfEnds / 2 * look.scale;
  for (const char character : text) {
    if (character == '-') {
      canvas.centred("params_minus", characterX, y + 10 * look.scale, look);
    } else if (character == '+') {
      canvas.centred("params_plus", characterX, y, look);
    } else {
      canvas.centred(std::string("params_") + character, characterX, y, look);  // such as "params_3"
    }
    characterX += step * look.scale;
  }
}

// Draws two discs: a sample of a spell's power at the top, and its element at the bottom.
void drawPowerAndElement(Canvas& canvas, const std::string& id) {
  constexpr double top = -142;
  constexpr double bottom = 142;
  canvas.centred("field_spell", 0, top);
  drawValue(canvas, "-3", 0, top, {.scale = 0.8});
  canvas.centred("field_spell", 0, bottom);
  canvas.centred(std::string("element_") + elementOf(id).name, 0, bottom, {.scale = 0.7});
}

// Draws a unit with a sample value at each of its corners.
void drawUnit(Canvas& canvas, const std::string& id, Owner owner) {
  const Look inElementColour{.tint = elementColour(id)};
  canvas.wholeFromQuarter("corner_fighter", 0, 0, inElementColour);
  canvas.centred(id, 0, 0);
  canvas.wholeFromQuarter("card_skill_spikes", 0, 0, inElementColour);

  const size_t hash = std::hash<std::string>()(id);  // for sample values instead of the card's own
  const Look inOwnerColour{.tint = owner == Owner::enemy ? 0xFF0000u : 0xFFFFFFu};
  for (int corner = 0; corner < 4; ++corner) {                          // top, right, bottom, left
    const size_t randomNumber = hash >> 5 * corner;                     // another one for each corner
    const std::string sampleValue = std::to_string(randomNumber % 11);  // 0 to 10
    const double angle = corner * M_PI / 2;
    const double x = 142 * std::sin(angle);
    const double y = -142 * std::cos(angle);
    drawValue(canvas, sampleValue, x, y, inOwnerColour);
  }
}

}  // namespace

unsigned elementColour(const std::string& id) { return elementOf(id).colour; }

void drawCard(Canvas& canvas, const std::string& id, double x, double y, double scale, Owner owner) {
  const bool isUnit = id.starts_with("c_");
  const bool isGolden = id.starts_with("sp_");
  const bool isWeapon = id.starts_with("w_");
  canvas.enter(x, y, scale);
  canvas.centred("card_shadow", 0, 0, {.scale = 4.2});
  if (isUnit) {
    drawUnit(canvas, id, owner);
  } else if (isGolden) {
    canvas.wholeFromQuarter("corner_special", 0, 0);
    canvas.centred(id, 0, 0);
    canvas.wholeFromQuarter("special_gold_effect", 0, 0, {.scale = 1.05, .alpha = 0.5});
  } else if (isWeapon) {
    canvas.wholeFromQuarter("corner_weapon", 0, 0, {.tint = elementColour(id)});
    canvas.centred(id, 0, 0);
    canvas.centred("weapon_parameter_field", 0, 142);
    drawValue(canvas, "+3", 0, 142, {.scale = 0.8});
  } else {  // a spell
    canvas.wholeFromQuarter("corner_debuff", 0, 0, {.tint = elementColour(id)});
    canvas.centred(id, 0, 0);
    drawPowerAndElement(canvas, id);
  }
  canvas.leave();
}

void drawSpellInCell(Canvas& canvas, const std::string& id, double x, double y) {
  canvas.enter(x, y, /*scale=*/1);
  canvas.centred(id, 0, 0);
  drawPowerAndElement(canvas, id);
  canvas.centred("card_spells_cell_glass", 0, 0);
  canvas.leave();
}
