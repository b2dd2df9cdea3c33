// The result of a hit in the dungeon, as a text that rises from the unit.
#include <algorithm>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/effects/effect_base.h"
#include "runtime/filter.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

struct ResultLook {
  const char* text;  // key of the text; null if the damage is shown instead
  runtime::Rgb textColor, glowColor;
  double scale;  // of text and glow
};
constexpr ResultLook resultLooks[] = {
    // text                color   glow   scale
    {nullptr, white, green, 1},             // hit
    {"DUNGEON_HIT_TYPE_0", white, red, 1},  // block
    {"DUNGEON_HIT_TYPE_1", white, red, 1},  // miss
    {nullptr, yellow, red, 2},              // crit
    {"DUNGEON_HIT_TYPE_3", red, red, 1.5},  // kill
    {"DUNGEON_PASS", white, red, 1.5},      // pass
};
static_assert(std::size(resultLooks) == static_cast<int>(HitResult::pass) + 1);

// A text that rises from a unit. It follows the unit, but stays in place once the unit has been defeated.
class RisingWords : public EffectBase {
 public:
  using EffectBase::EffectBase;

  std::weak_ptr<runtime::DisplayObject> unit;
  const ResultLook* look = nullptr;
  int damage = 0;

  // Called in each frame. The text rises and fades out within a second.
  void Update(double seconds) override {
    const auto existingUnit = unit.lock();  // null if it has been freed
    const bool isUnitOnBoard = existingUnit && existingUnit->visible;
    if (isUnitOnBoard) unitPosition_ = existingUnit->position();

    height_ += 100 * seconds;
    setPosition(unitPosition_ - Point{0, height_});
    FadeOut(seconds);
  }

 protected:
  // Called before the first use. Adds the text and the glow behind it.
  void CreatePictures() override {
    glow_ = &AddImage("hp_glow_inc");
    glow_->setWidth(170);
    glow_->setHeight(420);
    glow_->rotation = 90 * FMath::RAD;

    text_ = &make<runtime::TextField>(game.font, "", runtime::TextField::Style{});  // see ShowText
    auto shade = std::make_shared<runtime::Glow>();  // keeps the text readable on any card
    shade->color = 0;
    shade->blurX = shade->blurY = 4;
    shade->strength = 6;
    text_->filters.push_back(shade);
  }
  // Called when the effect starts. Shows the result of the hit: a word, or the lost health.
  void Start() override {
    unitPosition_ = position();
    height_ = 0;
    setScale(look->scale);
    glow_->tint = look->glowColor;
    if (look->text) {
      ShowText(game.Text(look->text), wordScale);
    } else {
      const std::string lostHealth = std::to_string(-damage);  // such as "-20"
      ShowText(lostHealth, numberScale);
    }
  }

 private:
  static constexpr double wordScale = 3, numberScale = 4;

  // Shows the text centred on the effect's position, in a smaller font if it would be too wide for the board.
  void ShowText(std::string text, double textScale) {
    constexpr double fontSize = 30, boxWidth = 600, boxHeight = 120;  // before scaling
    text_->setStyle(runtime::TextField::Style::centered(fontSize, boxWidth, boxHeight, look->textColor));
    std::ranges::replace(text, ' ', '\n');  // one word per line
    text_->setText(text);
    text_->setScale(textScale);
    text_->setPosition({-boxWidth / 2 * textScale, -boxHeight / 2 * textScale});  // centres the scaled box

    constexpr double widestOnBoard = 1.6 * Game::MORV_SIZE;  // 1.6 cells: hardly covers the neighbouring ones
    const double scaleOnBoard = textScale * look->scale;
    text_->shrinkToFit(widestOnBoard / scaleOnBoard, boxHeight);  // the smaller text stays centred in its box
  }

  runtime::Image* glow_ = nullptr;
  runtime::TextField* text_ = nullptr;
  Point unitPosition_;  // the last one, if the unit has been defeated
  double height_ = 0;   // by how much the text has risen
};

}  // namespace

// Lets the result of a hit rise from the unit as a text.
EffectHandle EffectHitResultDungeon(CardObject& unit, HitResult result, int damage) {
  const ResultLook& look = resultLooks[static_cast<int>(result)];
  const auto prepare = [&](RisingWords& words) {
    words.unit = unit.weak_from_this();
    words.look = &look;
    words.damage = damage;
  };
  return Play<RisingWords>(unit.game, unit.position(), /*done=*/{}, prepare);
}

}  // namespace battle
