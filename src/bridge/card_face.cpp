#include "bridge/card_face.h"

#include <utility>

namespace bridge {

namespace {

constexpr double valueDistance = 142;  // from the card's centre to each value of a unit
constexpr int directions[4][2] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};  // x and y, in the order of `Corners`
constexpr const char* framesByKind[] = {"corner_fighter", "corner_debuff", "corner_special", "corner_weapon"};
static_assert(std::size(framesByKind) == WEAPONS + 1);

// Some pictures are drawn in another size than they are shown in.
constexpr double shadowScale = 4.2;         // a blurred picture needs few pixels
constexpr double discScale = 3.5;           // the field of a spell's power, enlarged to fill a special card
constexpr double plaqueNumberScale = 0.8;   // relative to the values of a unit
constexpr double elementSymbolScale = 0.7;  // so that it fits into the field of a number

// Puts the group's centre at the group's position. Otherwise its upper left corner would be there.
void centre(runtime::Container& group) {
  const runtime::Rectangle bounds = group.getBounds(&group);
  const runtime::Point middle = bounds.center();
  group.pivotX = middle.x;
  group.pivotY = middle.y;
}

}  // namespace

runtime::Rgb colorOfElement(const std::string& element) {
  if (element == "fire") return 0xFF0A24;
  if (element == "air") return 0xFF9F17;
  if (element == "water") return 0x0081FF;
  if (element == "earth") return 0x30D41E;
  return 0xFFFF00;
}

CardFace::CardFace(CardLook look, FindPicture find)
    : look_(std::move(look)),
      findPicture_(std::move(find)),
      frame_(make<runtime::Container>()),
      portrait_(make<runtime::Image>()),
      skillMarks_(make<runtime::Container>()),
      values_(make<runtime::Container>()) {
  auto& shadow = frame_.make<runtime::Image>(findPicture_("card_shadow")).center();
  shadow.setScale(shadowScale);
  const char* framePicture = framesByKind[look_.kind];
  coloredFrame_ = &frame_.make<FourQuadrants>(findPicture_(framePicture), look_.frameColor);
  portrait_.texture = findPicture_(look_.picture);
  portrait_.center();
}

void CardFace::setLook(CardLook look) { look_ = std::move(look); }

void CardFace::tintFrame(runtime::Rgb color) { coloredFrame_->setTint(color); }

// Spells and weapons have no skills.
void CardFace::showSkilled() {
  skillMarks_.removeChildren();
  if (look_.kind == UNITS) {
    skillMarks_.make<FourQuadrants>(findPicture_("card_skill_spikes"), look_.spikeColor);
  } else if (look_.kind == SPECIALS) {
    coloredFrame_->setTexture(findPicture_("corner_special_black"));
    auto& disc = skillMarks_.make<runtime::Image>(findPicture_("field_spell")).center();
    disc.setScale(discScale);
    disc.alpha = 0.25;
  }
}

// Each character of a number is a picture, such as "params_7".
static std::string pictureOfCharacter(char character) {
  if (character == '-') return "params_minus";
  if (character == '+') return "params_plus";
  return std::string("params_") + character;
}

// Adds a picture for each character of the number to the group.
void CardFace::drawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint) {
  double x = 0;
  for (const char character : number) {
    auto& glyph = group.make<runtime::Image>(findPicture_(pictureOfCharacter(character)));
    glyph.tint = tint;
    glyph.x = x;
    if (character == '-') glyph.y = 10;
    constexpr double spacing = 0.7;  // the pictures overlap, since they have wide margins
    if (glyph.texture) x += spacing * glyph.texture->width();
  }
}

// Adds a number on a plaque. `y` is the distance from the card's centre, and negative above it.
void CardFace::addPlaque(const char* picture, double y, const std::string& number, runtime::Rgb color) {
  auto& plaque = values_.make<runtime::Container>();
  plaque.y = y;
  plaque.make<runtime::Image>(findPicture_(picture)).center();
  auto& group = plaque.make<runtime::Container>();
  drawNumber(group, number, color);
  group.setScale(plaqueNumberScale);
  centre(group);
}

void CardFace::markValues(runtime::Rgb color) {
  for (const auto& [directionX, directionY] : directions) {
    const auto glow = std::make_shared<runtime::Image>(findPicture_("glow_effect"));
    glow->center();
    glow->setPosition({directionX * valueDistance, directionY * valueDistance});
    glow->tint = color;
    glow->alpha = 0.35;
    values_.addChildAt(glow, 0);  // behind the values
  }
}

void CardFace::showValues(const Corners& numbers) {
  const int power = numbers[0];  // the only value of a spell or weapon
  switch (look_.kind) {
    case UNITS:
      return showCornerValues(numbers);
    case SPELLS:
      return showSpellPower(power);
    case WEAPONS:
      return showWeaponPower(power);
    case SPECIALS:
      return;  // they have no values
  }
}

// Shows the four values of a unit. Those that were shown before are replaced.
void CardFace::showCornerValues(const Corners& numbers) {
  for (int corner = 0; corner < 4; ++corner) {
    runtime::Container*& group = cornerValues_[corner];
    const bool isFirstCall = group == nullptr;
    if (isFirstCall) {
      const auto& [directionX, directionY] = directions[corner];
      group = &values_.make<runtime::Container>();
      group->setPosition({directionX * valueDistance, directionY * valueDistance});
    }
    group->removeChildren();
    drawNumber(*group, std::to_string(numbers[corner]), look_.numberColor);
    centre(*group);
  }
}

// A spell reduces the values of units.
void CardFace::showSpellPower(int power) {
  values_.removeChildren();
  addPlaque("field_spell", -valueDistance, "-" + std::to_string(power));
  addElementSymbol();
}

// A weapon increases the values of a unit.
void CardFace::showWeaponPower(int power) {
  values_.removeChildren();
  addPlaque("weapon_parameter_field", valueDistance, "+" + std::to_string(power));
}

// A spell shows which element it belongs to, since it weakens units of the others.
void CardFace::addElementSymbol() {
  auto& symbol = values_.make<runtime::Container>();
  symbol.y = valueDistance;
  symbol.make<runtime::Image>(findPicture_("field_spell")).center();
  auto& picture = symbol.make<runtime::Image>(findPicture_("element_" + look_.element));
  picture.center();
  picture.setScale(elementSymbolScale);
}

void CardFace::showAmount(int amount) {
  values_.removeChildren();
  addPlaque("field_spell", valueDistance, std::to_string(amount), look_.numberColor);
}

}  // namespace bridge
