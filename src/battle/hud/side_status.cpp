#include "battle/hud/side_status.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/game.h"
#include "battle/hud/text_bank.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"
#include "battle/user.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr double barWidth = 35, barHeight = 235;
// Shorter than the strip behind the name, because the first card of the log covers the end of the strip.
constexpr double nameWidth = 235;
constexpr double healthGlowFading = 2;  // opacity per second
constexpr double brightestAvatarGlow = 0.5;

// Makes a text in a mirrored component readable again, in the same place.
void mirrorBack(runtime::TextField& text, double boxWidth) {
  text.scaleX = -1;
  text.x += boxWidth;
}

}  // namespace

// Health

UIHealthBar::UIHealthBar(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

void UIHealthBar::Added() {
  UIComponent::Added();
  if (team_ != 0) scaleX = -1;
  column_.emplace();
  make<runtime::Image>(game.texture("hud_element_health_field"));
  column_->layer = &make<runtime::Container>();
  column_->number =
      &AddText("", {.size = 25, .align = runtime::Align::center, .boxWidth = barWidth, .boxHeight = 30});
  column_->number->y = barHeight - 36;
  if (team_ != 0) mirrorBack(*column_->number, barWidth);
  ShowHealth();
}

void UIHealthBar::Removed() {
  column_.reset();
  UIComponent::Removed();
}

// Shows one piece for each point of health that the bar has ever shown. If there are more than eleven, they
// move closer together.
void UIHealthBar::ShowHealth() {
  Column& column = *column_;
  const int health = game.side(team_).health.value_or(0);
  while (static_cast<int>(column.pieces.size()) < health) {
    const std::string picture = "hud_elements_health_" + std::to_string(team_);
    auto& filled = column.layer->make<runtime::Image>(game.texture(picture)).center();
    auto& frame = column.layer->make<runtime::Image>(game.texture("hud_elements_health_frame")).center();
    column.pieces.push_back({&filled, &frame});
  }

  constexpr double highestY = 16, lowestY = barHeight - 50;  // of a piece's centre; the number is below
  const double numGaps = std::max(1.0, column.pieces.size() - 1.0);
  const double distance = std::min(16.0, (lowestY - highestY) / numGaps);
  for (std::size_t i = 0; i < column.pieces.size(); ++i) {
    const Column::Piece& piece = column.pieces[i];
    piece.filled->setPosition({barWidth / 2, lowestY - i * distance});
    piece.frame->setPosition(piece.filled->position());
    piece.filled->visible = static_cast<int>(i) < health;
  }
  column.number->setText(std::to_string(health));
}

void UIHealthBar::ShowChange(int change) {
  if (!column_) return;
  ShowHealth();
  const bool isGlowing = column_->glow != nullptr;
  if (isGlowing) return;
  column_->glow = &make<runtime::Image>(game.texture(change > 0 ? "hp_glow_inc" : "hp_glow_dec")).center();
  column_->glow->setScale(4);
  column_->glow->setPosition({barWidth / 2, barHeight / 2});
  column_->glow->blendMode = runtime::BlendMode::add;
  setUpdatable(true);
}

void UIHealthBar::Update(double seconds) {
  if (!column_ || !column_->glow) return;
  column_->glow->alpha -= healthGlowFading * seconds;
  if (column_->glow->alpha > 0) return;
  column_->glow->removeFromParent();
  column_->glow = nullptr;
  setUpdatable(false);
}

// Avatar

UIAvatar::UIAvatar(Game& game, double x, double y, int team)
    : UIComponent(game, x, y), team_(team), direction_(team == 0 ? 1 : -1) {}

void UIAvatar::Added() {
  UIComponent::Added();
  AddPicture();
  AddRating();
  glow_ = &make<runtime::Image>(game.texture("avatar_glow"));
  glow_->setScale(2);
  glow_->scaleX *= direction_;
  glow_->x = direction_ * 25;
  glow_->y = 25;
  glow_->blendMode = runtime::BlendMode::add;
  glow_->visible = false;
}

void UIAvatar::AddPicture() {
  runtime::PicturePtr picture = team_ == 0 ? game.session.my_avatar : game.session.enemy_avatar;
  if (const auto& replayed = game.replay.players[team_].avatar) picture = replayed;
  if (!picture) return;
  auto& image = make<runtime::Image>(std::make_shared<runtime::Texture>(picture));
  image.scaleX = direction_;
  image.x = direction_ * 35;
  image.y = 35;
}

// Adds the rating between the picture and the first card of the hand.
void UIAvatar::AddRating() {
  constexpr double middleX = 170, top = 38, textWidth = 58, textHeight = 24;
  constexpr double frameWidth = 90, frameHeight = 36;
  auto& frame = make<runtime::Image>(game.texture("timer_field")).center();
  frame.setWidth(frameWidth);
  frame.setHeight(frameHeight);
  frame.setPosition({direction_ * middleX, top + textHeight / 2});
  AddText("R" + std::to_string(game.side(team_).rating),
          runtime::TextField::Style::centered(25, textWidth, textHeight, 0xFF0000))
      .setPosition({direction_ * middleX - textWidth / 2, top});
}

void UIAvatar::Removed() {
  glow_ = nullptr;
  UIComponent::Removed();
}

void UIAvatar::ActivateGlow() {
  if (!glow_) return;
  glow_->visible = true;
  glow_->alpha = 0;
  setUpdatable(true);
}

void UIAvatar::DeactivateGlow() {
  if (glow_) glow_->visible = false;
  setUpdatable(false);
}

void UIAvatar::Update(double seconds) {
  if (!glow_) return;
  const double change = glowRises_ ? seconds : -seconds;
  glow_->alpha = std::clamp(glow_->alpha + change, 0.0, brightestAvatarGlow);
  if (glow_->alpha == 0) glowRises_ = true;
  if (glow_->alpha == brightestAvatarGlow) glowRises_ = false;
}

// Name

UIPlayerName::UIPlayerName(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

void UIPlayerName::Added() {
  UIComponent::Added();
  if (team_ != 0) scaleX = -1;
  AddStrip();

  // The lobby sends names as pictures, which can show every alphabet. The picture of the opponent's name is
  // already mirrored.
  const auto& images = game.session.gameplayImages;
  const auto namePicture = images.find(team_ == 0 ? "my_name" : "enemy_name");
  if (namePicture != images.end()) {
    make<runtime::Image>(std::make_shared<runtime::Texture>(namePicture->second)).setScale(0.5);
    return;
  }
  auto& text = AddText(runtime::toUpper(game.side(team_).name),
                       runtime::TextField::Style::centered(25, nameWidth, 35));
  if (team_ != 0) mirrorBack(text, nameWidth);
}

void UIPlayerName::AddStrip() {
  const auto strip = game.texture("hud_element_name_field");
  if (strip) {
    // The extension is the first column of the strip. StageResized stretches it.
    const runtime::Rectangle firstColumn{0, 0, 1, strip->height()};
    stripExtension_ = &make<runtime::Image>(std::make_shared<runtime::Texture>(*strip, firstColumn));
  }
  make<runtime::Image>(strip);
}

void UIPlayerName::Removed() {
  stripExtension_ = nullptr;
  UIComponent::Removed();
}

void UIPlayerName::StageResized() {
  if (!stripExtension_) return;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double width = (team_ == 0 ? leftInset : rightInset) / game.screenScaleFactor;
  stripExtension_->visible = width > 0;
  stripExtension_->setWidth(std::max(1.0, width));
  stripExtension_->x = -width;  // outwards on both sides, because the opponent's name is mirrored
}

// Counter of the power trial

UICounter::UICounter(Game& game, double x, double y) : UIComponent(game, x, y) { touchable = false; }

void UICounter::Added() {
  UIComponent::Added();
  make<runtime::Image>(game.texture("turnTextPlask")).center();
  text_ = &AddText("", runtime::TextField::Style::centered(30, 460, 60));
  text_->x = -230;
  text_->y = -30;
  ShowValue();
}

void UICounter::Increase() {
  ++value_;
  ShowValue();
}

void UICounter::ShowValue() {
  text_->setText(game.Text(TextBank::BATTLE_POWER_COUNTER_TEXT) + std::to_string(value_) + "/20");
}

void UICounter::StageResized() {
  setScale(game.screenScaleFactor);
  x = screenCentre().x;
  y = 30 * game.screenScaleFactor;
}

}  // namespace battle
