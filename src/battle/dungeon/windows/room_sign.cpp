#include "battle/dungeon/windows/room_sign.h"

#include "battle/game.h"
#include "battle/hud/text_bank.h"

namespace battle {

namespace {

// Before the sign is scaled to the screen
constexpr double plateWidth = 220, plateHeight = 52;
constexpr double lineWidth = 150, lineHeight = 35;
constexpr double firstLineY = 10;
constexpr double visibleWidth = 195;  // the plate's right end is beyond the edge of the screen

}  // namespace

// Called when the dungeon starts.
void RoomSign::Added() {
  UIComponent::Added();
  auto& plate = make<runtime::Image>(game.texture("turnTextPlask"));
  plate.setWidth(plateWidth);
  plate.setHeight(plateHeight);

  using Style = runtime::TextField::Style;
  constexpr double textSize = 25;
  constexpr double textX = (plateWidth - lineWidth) / 2;
  roomNumber_ = &AddText("", Style::centered(textSize, lineWidth, lineHeight));
  roomNumber_->setPosition({textX, firstLineY});
  const std::string attack = game.Text(TextBank::DUNGEON_PHASE);
  prompt_ = &AddText(attack, Style::centered(textSize, lineWidth, lineHeight, 0xF46B42));
  prompt_->setPosition({textX, firstLineY + lineHeight});
  prompt_->visible = false;
  StageResized();  // places the sign
}

void RoomSign::ShowRoom(int number) {
  roomNumber_->setText(game.Text(TextBank::DUNGEON_ROOM) + std::to_string(number));
}

void RoomSign::ShowPrompt(bool on) { prompt_->visible = on; }

// Called when the size of the screen has changed.
void RoomSign::StageResized() {
  const double scale = game.screenScaleFactor;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double rightEdge = game.screenWidth - double(rightInset);
  setScale(scale);
  setPosition({rightEdge - visibleWidth * scale, 0});
}

}  // namespace battle
