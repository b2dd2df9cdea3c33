#include "battle/dungeon/windows/dungeon_curtain.h"

#include <algorithm>
#include <utility>

#include "battle/game.h"
#include "battle/hud/text_bank.h"
#include "runtime/shape.h"

namespace battle {

namespace {

constexpr double fadingSpeed = 2;  // per second: darkening and brightening take half a second each
constexpr double lineWidth = 150, lineHeight = 35, lineMargin = 10;
constexpr double plateWidth = 220, plateHeight = 52;

}  // namespace

void DungeonCurtain::Added() {
  UIComponent::Added();
  darkness_ = &make<runtime::Shape>();
  plate_ = &make<runtime::Image>(game.texture("turnTextPlask"));
  roomNumber_ = &AddText("", runtime::TextField::Style::centered(25, lineWidth, lineHeight));
  prompt_ = &AddText(game.Text(TextBank::DUNGEON_PHASE),
                     runtime::TextField::Style::centered(25, lineWidth, lineHeight, 0xF46B42));
  prompt_->visible = false;
  StageResized();
  setUpdatable(true);
}

void DungeonCurtain::Darken(std::function<void()> onDark) { onDark_ = std::move(onDark); }

void DungeonCurtain::Brighten() { darkness_->alpha = 1; }

void DungeonCurtain::ShowRoom(int number) {
  roomNumber_->setText(game.Text(TextBank::DUNGEON_ROOM) + std::to_string(number));
}

void DungeonCurtain::ShowPrompt(bool on) { prompt_->visible = on; }

void DungeonCurtain::Update(double seconds) {
  const bool isDarkening = onDark_ != nullptr;
  const double change = (isDarkening ? fadingSpeed : -fadingSpeed) * seconds;
  darkness_->alpha = std::clamp(darkness_->alpha + change, 0.0, 1.0);
  if (isDarkening && darkness_->alpha == 1) {
    const auto onDark = std::exchange(onDark_, nullptr);
    onDark();
  }
}

void DungeonCurtain::StageResized() {
  darkness_->clear();
  darkness_->rectangle({0, 0, double(game.screenWidth), double(game.screenHeight)}, /*color=*/0);

  // The texts are in the upper right corner, one below the other, and the plate is centred behind them.
  constexpr double textToRightEdge = lineWidth + lineMargin;  // from the left end of the texts
  constexpr double plateToRightEdge = textToRightEdge + (plateWidth - lineWidth) / 2;
  const double scale = game.screenScaleFactor;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double rightEdge = game.screenWidth - double(rightInset);
  plate_->setWidth(plateWidth * scale);
  plate_->setHeight(plateHeight * scale);
  plate_->setPosition({rightEdge - plateToRightEdge * scale, 0});
  for (runtime::TextField* text : {roomNumber_, prompt_}) text->setScale(scale);
  const double textX = rightEdge - textToRightEdge * scale;
  roomNumber_->setPosition({textX, lineMargin * scale});
  prompt_->setPosition({textX, (lineMargin + lineHeight) * scale});
}

}  // namespace battle
