#include "battle/cards/card_face.h"

#include "battle/game.h"
#include "battle/modes/game_mode.h"

namespace battle {

namespace {

constexpr double valueDistance = 142;  // of a value from the card's centre
constexpr int directions[4][2] = {{0, -1}, {1, 0}, {0, 1}, {-1, 0}};
constexpr runtime::Rgb enemyValues = 0xFF0000;

void centre(runtime::Container& group) {
  const runtime::Rectangle bounds = group.getBounds(&group);
  group.pivotX = bounds.center().x;
  group.pivotY = bounds.center().y;
}

}  // namespace

runtime::Container& addFourQuadrants(runtime::Container& parent, const runtime::TexturePtr& texture,
                                     std::optional<runtime::Rgb> tint) {
  auto& group = parent.make<runtime::Container>();
  for (const int right : {-1, 1}) {
    for (const int down : {-1, 1}) {
      auto& quadrant = group.make<runtime::Image>(texture);
      if (!texture) continue;
      quadrant.scaleX = -right;
      quadrant.scaleY = -down;
      quadrant.x = right * (texture->width() - 1);
      quadrant.y = down * (texture->height() - 1);
      if (tint) quadrant.tint = *tint;
    }
  }
  return group;
}

CardFace::CardFace(Game& game, const CardInfo* info, int team, bool isSkipped)
    : frame(make<runtime::Container>()),
      portrait(make<runtime::Image>()),
      skillMarks(make<runtime::Container>()),
      values(make<runtime::Container>()),
      game_(game),
      info_(info),
      team_(team) {
  auto& shadow = frame.make<runtime::Image>(texture("card_shadow")).center();
  shadow.setScale(4.2);

  if (!info) {
    edges_ = &addFourQuadrants(frame, texture("corner_debuff"));
    portrait.texture = texture(isSkipped ? "log_skip_icon" : "log_pass_icon");
    portrait.setScale(2);
  } else {
    std::optional<runtime::Rgb> tint;
    if (info->id == CardInfo::ID_FIGHTER) {
      tint = SideColour(game.traits().frameByElement);
    } else if (info->id != CardInfo::ID_SPECIAL) {
      tint = game.colorOfElement(info->element);
    }
    edges_ = &addFourQuadrants(frame, texture("corner_" + info->type), tint);
    portrait.texture = texture(info->name);
  }
  portrait.center();
}

runtime::TexturePtr CardFace::texture(const std::string& name) const {
  return game_.cardTexture(info_ ? info_->id : CardInfo::ID_DEBUFF, name);
}

runtime::Rgb CardFace::SideColour(bool byElement) const {
  return game_.colorOfElement(byElement ? info_->element : team_ == 0 ? Element::WATER : Element::FIRE);
}

void CardFace::Tint(runtime::Rgb color) {
  for (const auto& quadrant : edges_->children()) static_cast<runtime::Image&>(*quadrant).tint = color;
}

void CardFace::ShowSkilled(bool isBlack) {
  skillMarks.removeChildren();
  if (info_->id == CardInfo::ID_FIGHTER) {
    addFourQuadrants(skillMarks, texture("card_skill_spikes"), SideColour(game_.traits().spikesByElement));
  } else if (info_->id == CardInfo::ID_SPECIAL && isBlack) {
    for (const auto& quadrant : edges_->children()) {
      static_cast<runtime::Image&>(*quadrant).texture = texture("corner_special_black");
    }
    auto& disc = skillMarks.make<runtime::Image>(texture("field_spell")).center();
    disc.setScale(3.5);
    disc.alpha = 0.25;
  }
}

void CardFace::DrawNumber(runtime::Container& group, const std::string& number, runtime::Rgb tint) {
  double x = 0;
  for (const char character : number) {
    const char* sign = character == '-' ? "minus" : character == '+' ? "plus" : nullptr;
    auto& glyph = group.make<runtime::Image>(texture("params_" + (sign ? sign : std::string(1, character))));
    glyph.tint = tint;
    glyph.x = x;
    if (character == '-') glyph.y = 10;
    if (glyph.texture) x += 0.7 * glyph.texture->width();
  }
}

runtime::Container& CardFace::AddPlaque(const char* picture, double y) {
  auto& plaque = values.make<runtime::Container>();
  plaque.y = y;
  plaque.make<runtime::Image>(texture(picture)).center();
  return plaque;
}

void CardFace::MarkValues(runtime::Rgb color) {
  for (const auto& direction : directions) {
    const auto glow = std::make_shared<runtime::Image>(texture("glow_effect"));
    glow->center();
    glow->setPosition({direction[0] * valueDistance, direction[1] * valueDistance});
    glow->tint = color;
    glow->alpha = 0.35;
    values.addChildAt(glow, 0);
  }
}

void CardFace::ShowValues(const Corners& numbers) {
  const auto drawPower = [&](runtime::Container& plaque, const std::string& power) {
    auto& group = plaque.make<runtime::Container>();
    DrawNumber(group, power, 0xFFFFFF);
    group.setScale(0.8);
    centre(group);
  };

  switch (info_->id) {
    case CardInfo::ID_FIGHTER:
      for (int direction = 0; direction < 4; ++direction) {
        runtime::Container*& group = corners[direction];
        if (!group) {
          group = &values.make<runtime::Container>();
          group->x = directions[direction][0] * valueDistance;
          group->y = directions[direction][1] * valueDistance;
        }
        group->removeChildren();
        DrawNumber(*group, std::to_string(numbers[direction]), team_ == 0 ? 0xFFFFFF : enemyValues);
        centre(*group);
      }
      break;
    case CardInfo::ID_DEBUFF: {
      values.removeChildren();
      drawPower(AddPlaque("field_spell", -valueDistance), "-" + std::to_string(numbers[0]));
      auto& sign =
          AddPlaque("field_spell", valueDistance).make<runtime::Image>(texture("element_" + info_->element));
      sign.center();
      sign.setScale(0.7);
      break;
    }
    case CardInfo::ID_WEAPON:
      values.removeChildren();
      drawPower(AddPlaque("weapon_parameter_field", valueDistance), "+" + std::to_string(numbers[0]));
      break;
    default:
      break;
  }
}

}  // namespace battle
