#include "battle/dungeon/windows/dungeon_curtain.h"

#include <algorithm>
#include <utility>

#include "battle/game.h"
#include "battle/hud/text_bank.h"
#include "runtime/shape.h"

namespace battle {

namespace {

constexpr double fallSpeed = 2;  // per second: darkening and brightening take half a second each
constexpr double lineWidth = 150, lineHeight = 35, lineMargin = 10;
constexpr double plateWidth = 220, plateHeight = 52;

}  // namespace

void DungeonCurtain::Added() {
  UIComponent::Added();
  darkness_ = &make<runtime::Shape>();
  plate_ = &make<runtime::Image>(game.texture("turnTextPlask"));
  room_ = &AddText("", runtime::TextField::Style::centered(25, lineWidth, lineHeight));
  prompt_ = &AddText(game.Text(TextBank::DUNGEON_PHASE),
                     runtime::TextField::Style::centered(25, lineWidth, lineHeight, 0xF46B42));
  prompt_->visible = false;
  StageResized();
  setUpdatable(true);
}

void DungeonCurtain::Fall(std::function<void()> fallen) { fallen_ = std::move(fallen); }

void DungeonCurtain::Rise() { darkness_->alpha = 1; }

void DungeonCurtain::ShowRoom(int number) {
  room_->setText(game.Text(TextBank::DUNGEON_ROOM) + std::to_string(number));
}

void DungeonCurtain::ShowPrompt(bool on) { prompt_->visible = on; }

void DungeonCurtain::Update(double seconds) {
  darkness_->alpha = std::clamp(darkness_->alpha + (fallen_ ? fallSpeed : -fallSpeed) * seconds, 0.0, 1.0);
  if (fallen_ && darkness_->alpha == 1) std::exchange(fallen_, nullptr)();
}

void DungeonCurtain::StageResized() {
  darkness_->clear();
  darkness_->rectangle({0, 0, double(game.screenWidth), double(game.screenHeight)}, 0);
  const double scale = game.screenScaleFactor;
  const double right = game.screenWidth - double(game.session.safeAreaInsets[2]);
  plate_->setWidth(plateWidth * scale);
  plate_->setHeight(plateHeight * scale);
  plate_->setPosition({right - (lineMargin + (lineWidth + plateWidth) / 2) * scale, 0});
  int line = 0;
  for (runtime::TextField* text : {room_, prompt_}) {
    text->setScale(scale);
    text->setPosition({right - (lineWidth + lineMargin) * scale, (lineMargin + lineHeight * line++) * scale});
  }
}

}  // namespace battle
