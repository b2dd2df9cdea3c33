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

// Called when the dungeon starts.
void DungeonCurtain::Added() {
  UIComponent::Added();
  using Style = runtime::TextField::Style;
  constexpr double textSize = 25;
  const Style roomStyle = Style::centered(textSize, lineWidth, lineHeight);
  const Style promptStyle = Style::centered(textSize, lineWidth, lineHeight, 0xF46B42);
  darkness_ = &make<runtime::Shape>();
  plate_ = &make<runtime::Image>(game.texture("turnTextPlask"));
  roomNumber_ = &AddText("", roomStyle);
  prompt_ = &AddText(game.Text(TextBank::DUNGEON_PHASE), promptStyle);  // "ATTACK"
  prompt_->visible = false;
  StageResized();  // places everything
  setUpdatable(true);
}

// Update darkens the screen while `onDark_` is set.
void DungeonCurtain::Darken(std::function<void()> onDark) { onDark_ = std::move(onDark); }

// Makes the screen black at once. Update then brightens it.
void DungeonCurtain::Brighten() { darkness_->alpha = 1; }

void DungeonCurtain::ShowRoom(int number) {
  roomNumber_->setText(game.Text(TextBank::DUNGEON_ROOM) + std::to_string(number));
}

void DungeonCurtain::ShowPrompt(bool on) { prompt_->visible = on; }

// Called in each frame. Darkens or brightens the screen.
void DungeonCurtain::Update(double seconds) {
  const bool isDarkening = onDark_ != nullptr;
  const double speed = isDarkening ? fadingSpeed : -fadingSpeed;
  const double newAlpha = darkness_->alpha + speed * seconds;
  darkness_->alpha = std::clamp(newAlpha, 0.0, 1.0);

  const bool isBlack = darkness_->alpha == 1;
  if (isDarkening && isBlack) {
    const std::function<void()> onDark = onDark_;
    onDark_ = nullptr;  // the screen brightens from now on
    onDark();
  }
}

// Called when the size of the screen has changed. Places the texts in the upper right corner, one below the
// other, and the plate centred behind them.
void DungeonCurtain::StageResized() {
  const double screenWidth = game.screenWidth, screenHeight = game.screenHeight;
  darkness_->clear();
  darkness_->rectangle({0, 0, screenWidth, screenHeight}, /*color=*/0);

  const double scale = game.screenScaleFactor;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double rightEdge = screenWidth - double(rightInset);
  constexpr double textToRightEdge = lineWidth + lineMargin;  // from the left end of the texts
  constexpr double plateToRightEdge = textToRightEdge + (plateWidth - lineWidth) / 2;  // centred on the texts
  const double plateX = rightEdge - plateToRightEdge * scale;
  plate_->setWidth(plateWidth * scale);
  plate_->setHeight(plateHeight * scale);
  plate_->setPosition({plateX, 0});

  const double textX = rightEdge - textToRightEdge * scale;
  roomNumber_->setScale(scale);
  prompt_->setScale(scale);
  roomNumber_->setPosition({textX, lineMargin * scale});
  prompt_->setPosition({textX, (lineMargin + lineHeight) * scale});
}

}  // namespace battle
