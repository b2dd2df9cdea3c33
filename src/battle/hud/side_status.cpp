#include "battle/hud/side_status.h"

#include <algorithm>
#include <vector>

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
constexpr double glowSpeed = 2, avatarGlow = 0.5;

// Makes a text in a mirrored component readable again, in the same place.
void mirrorBack(runtime::TextField& text, double boxWidth) {
  text.scaleX = -1;
  text.x += boxWidth;
}

}  // namespace

// Health

struct UIHealthBar::Column {
  struct Piece {
    runtime::Image* filled;
    runtime::Image* frame;
  };
  std::vector<Piece> pieces;  // from bottom to top
  runtime::Container* layer = nullptr;
  runtime::TextField* number = nullptr;
  runtime::Image* glow = nullptr;
};

UIHealthBar::UIHealthBar(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

void UIHealthBar::Added() {
  UIComponent::Added();
  if (team_ != 0) scaleX = -1;
  column_ = std::make_shared<Column>();
  make<runtime::Image>(game.texture("hud_element_health_field"));
  column_->layer = &make<runtime::Container>();
  column_->number =
      &AddText("", {.size = 25, .align = runtime::Align::center, .boxWidth = barWidth, .boxHeight = 30});
  column_->number->y = barHeight - 36;
  if (team_ != 0) mirrorBack(*column_->number, barWidth);
  Show();
}

void UIHealthBar::Removed() {
  column_.reset();
  UIComponent::Removed();
}

// Shows one piece for each point of health that the bar has ever shown. If there are more than eleven, they
// move closer together.
void UIHealthBar::Show() {
  Column& column = *column_;
  const int points = game.side(team_).health.value_or(0);
  while (static_cast<int>(column.pieces.size()) < points) {
    const std::string picture = "hud_elements_health_" + std::to_string(team_);
    auto& filled = column.layer->make<runtime::Image>(game.texture(picture)).center();
    auto& frame = column.layer->make<runtime::Image>(game.texture("hud_elements_health_frame")).center();
    column.pieces.push_back({&filled, &frame});
  }
  constexpr double lowest = barHeight - 50, room = barHeight - 66;
  const double step = column.pieces.size() < 2 ? 16 : std::min(16.0, room / (column.pieces.size() - 1.0));
  for (std::size_t i = 0; i < column.pieces.size(); ++i) {
    const Column::Piece& piece = column.pieces[i];
    piece.filled->setPosition({barWidth / 2, lowest - i * step});
    piece.frame->setPosition(piece.filled->position());
    piece.filled->visible = static_cast<int>(i) < points;
  }
  column.number->setText(std::to_string(points));
}

void UIHealthBar::ShowChange(int change) {
  if (!column_) return;
  Show();
  if (column_->glow) return;
  column_->glow = &make<runtime::Image>(game.texture(change > 0 ? "hp_glow_inc" : "hp_glow_dec")).center();
  column_->glow->setScale(4);
  column_->glow->setPosition({barWidth / 2, barHeight / 2});
  column_->glow->blendMode = runtime::BlendMode::add;
  setUpdatable(true);
}

void UIHealthBar::Update(double seconds) {
  if (!column_ || !column_->glow) return;
  column_->glow->alpha -= glowSpeed * seconds;
  if (column_->glow->alpha > 0) return;
  column_->glow->removeFromParent();
  column_->glow = nullptr;
  setUpdatable(false);
}

// Avatar

UIAvatar::UIAvatar(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

void UIAvatar::Added() {
  UIComponent::Added();
  runtime::PicturePtr picture = team_ == 0 ? game.session.my_avatar : game.session.enemy_avatar;
  if (const auto& replayed = game.replay.players[team_].avatar) picture = replayed;
  const double side = team_ == 0 ? 1 : -1;
  if (picture) {
    auto& image = make<runtime::Image>(std::make_shared<runtime::Texture>(picture));
    image.scaleX = side;
    image.x = side * 35;
    image.y = 35;
  }
  // The rating, between the picture and the first card of the hand
  constexpr double ratingX = 170, ratingWidth = 58, ratingHeight = 24, ratingY = 38;
  constexpr double frameWidth = 90, frameHeight = 36;
  auto& frame = make<runtime::Image>(game.texture("timer_field")).center();
  frame.setWidth(frameWidth);
  frame.setHeight(frameHeight);
  frame.setPosition({side * ratingX, ratingY + ratingHeight / 2});
  AddText("R" + std::to_string(game.side(team_).rating),
          runtime::TextField::Style::centered(25, ratingWidth, ratingHeight, 0xFF0000))
      .setPosition({side * ratingX - ratingWidth / 2, ratingY});

  glow_ = &make<runtime::Image>(game.texture("avatar_glow"));
  glow_->setScale(2);
  glow_->scaleX *= side;
  glow_->x = side * 25;
  glow_->y = 25;
  glow_->blendMode = runtime::BlendMode::add;
  glow_->visible = false;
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
  glow_->alpha = std::clamp(glow_->alpha + (glowRises_ ? seconds : -seconds), 0.0, avatarGlow);
  if (glow_->alpha == 0 || glow_->alpha == avatarGlow) glowRises_ = glow_->alpha == 0;
}

// Name

UIPlayerName::UIPlayerName(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

void UIPlayerName::Added() {
  UIComponent::Added();
  if (team_ != 0) scaleX = -1;
  const auto field = game.texture("hud_element_name_field");
  if (field) {
    // On phones with a notch, the strip is extended to the edge of the screen by stretching its first column.
    const runtime::Rectangle column{0, 0, 1, field->height()};
    extension_ = &make<runtime::Image>(std::make_shared<runtime::Texture>(*field, column));
  }
  make<runtime::Image>(field);

  // The lobby sends names as pictures, which can show every alphabet. The picture of the opponent's name is
  // already mirrored.
  const auto& images = game.session.gameplayImages;
  const auto drawn = images.find(team_ == 0 ? "my_name" : "enemy_name");
  if (drawn != images.end()) {
    make<runtime::Image>(std::make_shared<runtime::Texture>(drawn->second)).setScale(0.5);
    return;
  }
  auto& text = AddText(runtime::toUpper(game.side(team_).name),
                       runtime::TextField::Style::centered(25, nameWidth, 35));
  if (team_ != 0) mirrorBack(text, nameWidth);
}

void UIPlayerName::Removed() {
  extension_ = nullptr;
  UIComponent::Removed();
}

void UIPlayerName::StageResized() {
  if (!extension_) return;
  const double width = game.session.safeAreaInsets[team_ == 0 ? 0 : 2] / game.screenScaleFactor;
  extension_->visible = width > 0;
  extension_->setWidth(std::max(1.0, width));
  extension_->x = -width;
}

// Counter of the power trial

UICounter::UICounter(Game& game, double x, double y) : UIComponent(game, x, y) { touchable = false; }

void UICounter::Added() {
  UIComponent::Added();
  make<runtime::Image>(game.texture("turnTextPlask")).center();
  text_ = &AddText("", runtime::TextField::Style::centered(30, 460, 60));
  text_->x = -230;
  text_->y = -30;
  Show();
}

void UICounter::Increase() {
  ++value_;
  Show();
}

void UICounter::Show() {
  text_->setText(game.Text(TextBank::BATTLE_POWER_COUNTER_TEXT) + std::to_string(value_) + "/20");
}

void UICounter::StageResized() {
  setScale(game.screenScaleFactor);
  x = screenCentre().x;
  y = 30 * game.screenScaleFactor;
}

}  // namespace battle
