#include "bridge/card_face.h"

#include <utility>

namespace bridge {

namespace {

constexpr double valueDistance = 142;  // from the card's centre to each value of a unit
constexpr int directions[4][2] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};  // x and y, in the order of `Corners`
constexpr const char* framesByKind[] = {"corner_fighter", "corner_debuff", "corner_special", "corner_weapon"};
static_assert(std::size(framesByKind) == CardLook::weapon + 1);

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

runtime::Container& addFourQuadrants(runtime::Container& parent, const runtime::TexturePtr& texture,
                                     runtime::Rgb tint) {
  auto& group = parent.make<runtime::Container>();
  for (const int sideX : {-1, 1}) {    // left, right
    for (const int sideY : {-1, 1}) {  // top, bottom
      auto& quadrant = group.make<runtime::Image>(texture);
      quadrant.tint = tint;
      if (!texture) continue;  // the picture is missing

      // The texture shows the upper left quadrant. The others are mirrored by a negative scale.
      quadrant.scaleX = -sideX;
      quadrant.scaleY = -sideY;
      quadrant.x = sideX * (texture->width() - 1);  // one pixel less, so that the quadrants overlap
      quadrant.y = sideY * (texture->height() - 1);
    }
  }
  return group;
}

CardFace::CardFace(CardLook look, FindPicture find)
    : look(std::move(look)),
      frame(make<runtime::Container>()),
      portrait(make<runtime::Image>()),
      skillMarks(make<runtime::Container>()),
      values(make<runtime::Container>()),
      findPicture_(std::move(find)) {
  auto& shadow = frame.make<runtime::Image>(findPicture_("card_shadow")).center();
  shadow.setScale(4.2);  // extends beyond the frame
  // The member, since the parameter `look` has been moved
  const char* framePicture = framesByKind[this->look.kind];
  frameQuadrants_ = &addFourQuadrants(frame, findPicture_(framePicture), this->look.frameColor);
  portrait.texture = findPicture_(this->look.picture);
  portrait.center();
}

void CardFace::tintFrame(runtime::Rgb color) {
  for (const auto& child : frameQuadrants_->children()) {
    auto& quadrant = static_cast<runtime::Image&>(*child);
    quadrant.tint = color;
  }
}

void CardFace::showSkilled() {
  skillMarks.removeChildren();
  if (look.kind == CardLook::unit) {
    addFourQuadrants(skillMarks, findPicture_("card_skill_spikes"), look.spikeColor);
  } else if (look.kind == CardLook::special) {
    const runtime::TexturePtr blackCorner = findPicture_("corner_special_black");
    for (const auto& child : frameQuadrants_->children()) {
      auto& quadrant = static_cast<runtime::Image&>(*child);
      quadrant.texture = blackCorner;
    }
    auto& disc = skillMarks.make<runtime::Image>(findPicture_("field_spell")).center();
    disc.setScale(3.5);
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
    if (glyph.texture) x += 0.7 * glyph.texture->width();  // the pictures overlap
  }
}

// Adds a number on a plaque. `y` is the distance from the card's centre, and negative above it.
void CardFace::addPlaque(const char* picture, double y, const std::string& number, runtime::Rgb color) {
  auto& plaque = values.make<runtime::Container>();
  plaque.y = y;
  plaque.make<runtime::Image>(findPicture_(picture)).center();
  auto& group = plaque.make<runtime::Container>();
  drawNumber(group, number, color);
  group.setScale(0.8);
  centre(group);
}

void CardFace::markValues(runtime::Rgb color) {
  for (const auto& [directionX, directionY] : directions) {
    const auto glow = std::make_shared<runtime::Image>(findPicture_("glow_effect"));
    glow->center();
    glow->setPosition({directionX * valueDistance, directionY * valueDistance});
    glow->tint = color;
    glow->alpha = 0.35;
    values.addChildAt(glow, 0);  // behind the values
  }
}

// Special cards show no values.
void CardFace::showValues(const Corners& numbers) {
  const int power = numbers[0];  // the only value of a spell or weapon
  if (look.kind == CardLook::unit) {
    showCorners(numbers);
  } else if (look.kind == CardLook::spell) {
    values.removeChildren();
    addPlaque("field_spell", -valueDistance, "-" + std::to_string(power));
    addElementSymbol();
  } else if (look.kind == CardLook::weapon) {
    values.removeChildren();
    addPlaque("weapon_parameter_field", valueDistance, "+" + std::to_string(power));
  }
}

// Shows the four values of a unit. Those that were shown before are replaced.
void CardFace::showCorners(const Corners& numbers) {
  for (int direction = 0; direction < 4; ++direction) {
    const bool isFirstCall = corners[direction] == nullptr;
    if (isFirstCall) {
      const auto& [directionX, directionY] = directions[direction];
      corners[direction] = &values.make<runtime::Container>();
      corners[direction]->setPosition({directionX * valueDistance, directionY * valueDistance});
    }
    runtime::Container& group = *corners[direction];
    group.removeChildren();
    drawNumber(group, std::to_string(numbers[direction]), look.numberColor);
    centre(group);
  }
}

// A spell shows which element it belongs to, since it weakens units of the others.
void CardFace::addElementSymbol() {
  auto& symbol = values.make<runtime::Container>();
  symbol.y = valueDistance;
  symbol.make<runtime::Image>(findPicture_("field_spell")).center();
  auto& picture = symbol.make<runtime::Image>(findPicture_("element_" + look.element));
  picture.center();
  picture.setScale(0.7);
}

void CardFace::showAmount(int amount) {
  values.removeChildren();
  addPlaque("field_spell", valueDistance, std::to_string(amount), look.numberColor);
}

}  // namespace bridge
