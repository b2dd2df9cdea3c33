#include "bridge/card_face.h"

#include <utility>

namespace bridge {

namespace {

constexpr double valueDistance = 142;  // from the card's centre to each value of a unit
constexpr int directions[4][2] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
constexpr const char* frames[] = {"corner_fighter", "corner_debuff", "corner_special", "corner_weapon"};
static_assert(std::size(frames) == CardLook::weapon + 1);

void centre(runtime::Container& group) {
  const runtime::Rectangle bounds = group.getBounds(&group);
  group.pivotX = bounds.center().x;
  group.pivotY = bounds.center().y;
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
  for (const int right : {-1, 1}) {
    for (const int down : {-1, 1}) {
      auto& quadrant = group.make<runtime::Image>(texture);
      quadrant.tint = tint;
      if (!texture) continue;
      quadrant.scaleX = -right;
      quadrant.scaleY = -down;
      quadrant.x = right * (texture->width() - 1);
      quadrant.y = down * (texture->height() - 1);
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
      find_(std::move(find)) {
  auto& shadow = frame.make<runtime::Image>(find_("card_shadow")).center();
  shadow.setScale(4.2);
  edges_ = &addFourQuadrants(frame, find_(frames[this->look.kind]), this->look.frameColor);
  portrait.texture = find_(this->look.picture);
  portrait.center();
}

void CardFace::tintFrame(runtime::Rgb color) {
  for (const auto& quadrant : edges_->children()) static_cast<runtime::Image&>(*quadrant).tint = color;
}

void CardFace::showSkilled() {
  skillMarks.removeChildren();
  if (look.kind == CardLook::unit) {
    addFourQuadrants(skillMarks, find_("card_skill_spikes"), look.spikeColor);
  } else if (look.kind == CardLook::special) {
    for (const auto& quadrant : edges_->children()) {
      static_cast<runtime::Image&>(*quadrant).texture = find_("corner_special_black");
    }
    auto& disc = skillMarks.make<runtime::Image>(find_("field_spell")).center();
    disc.setScale(3.5);
    disc.alpha = 0.25;
  }
}

void CardFace::drawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint) {
  double x = 0;
  for (const char character : number) {
    const char* sign = character == '-' ? "minus" : character == '+' ? "plus" : nullptr;
    auto& glyph = group.make<runtime::Image>(find_("params_" + (sign ? sign : std::string(1, character))));
    glyph.tint = tint;
    glyph.x = x;
    if (character == '-') glyph.y = 10;
    if (glyph.texture) x += 0.7 * glyph.texture->width();
  }
}

void CardFace::addPlaque(const char* picture, double y, const std::string& number, runtime::Rgb color) {
  auto& plaque = values.make<runtime::Container>();
  plaque.y = y;
  plaque.make<runtime::Image>(find_(picture)).center();
  auto& group = plaque.make<runtime::Container>();
  drawNumber(group, number, color);
  group.setScale(0.8);
  centre(group);
}

void CardFace::markValues(runtime::Rgb color) {
  for (const auto& direction : directions) {
    const auto glow = std::make_shared<runtime::Image>(find_("glow_effect"));
    glow->center();
    glow->setPosition({direction[0] * valueDistance, direction[1] * valueDistance});
    glow->tint = color;
    glow->alpha = 0.35;
    values.addChildAt(glow, 0);
  }
}

void CardFace::showValues(const Corners& numbers) {
  switch (look.kind) {
    case CardLook::unit:
      for (int direction = 0; direction < 4; ++direction) {
        runtime::Container*& group = corners[direction];
        if (!group) {
          group = &values.make<runtime::Container>();
          group->x = directions[direction][0] * valueDistance;
          group->y = directions[direction][1] * valueDistance;
        }
        group->removeChildren();
        drawNumber(*group, std::to_string(numbers[direction]), look.numberColor);
        centre(*group);
      }
      break;
    case CardLook::spell: {
      values.removeChildren();
      addPlaque("field_spell", -valueDistance, "-" + std::to_string(numbers[0]));
      auto& sign = values.make<runtime::Container>();
      sign.y = valueDistance;
      sign.make<runtime::Image>(find_("field_spell")).center();
      sign.make<runtime::Image>(find_("element_" + look.element)).center().setScale(0.7);
      break;
    }
    case CardLook::weapon:
      values.removeChildren();
      addPlaque("weapon_parameter_field", valueDistance, "+" + std::to_string(numbers[0]));
      break;
    case CardLook::special:
      break;
  }
}

void CardFace::showAmount(int amount) {
  values.removeChildren();
  addPlaque("field_spell", valueDistance, std::to_string(amount), look.numberColor);
}

}  // namespace bridge
