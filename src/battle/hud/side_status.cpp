#include "battle/hud/side_status.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/colors.h"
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

// Called when the battle shows its interface.
void UIHealthBar::Added() {
  UIComponent::Added();
  const bool isMirrored = team_ != 0;  // the opponent's bar
  if (isMirrored) scaleX = -1;
  column_.emplace();
  make<runtime::Image>(game.texture("hud_element_health_field"));  // the background
  column_->layer = &make<runtime::Container>();
  column_->number =
      &AddText("", {.size = 25, .align = runtime::Align::center, .boxWidth = barWidth, .boxHeight = 30});
  column_->number->y = barHeight - 36;
  if (isMirrored) mirrorBack(*column_->number, barWidth);
  ShowHealth();
}

// Called when the battle removes its interface.
void UIHealthBar::Removed() {
  column_.reset();
  UIComponent::Removed();
}

// Shows one piece for each point of health that the bar has ever shown. Lost points are empty frames.
void UIHealthBar::ShowHealth() {
  Column& column = *column_;
  const int health = game.side(team_).health.value_or(0);
  while (static_cast<int>(column.pieces.size()) < health) AddPiece();
  ArrangePieces();
  for (std::size_t i = 0; i < column.pieces.size(); ++i) {
    const bool isLost = static_cast<int>(i) >= health;
    column.pieces[i].filled->visible = !isLost;
  }
  column.number->setText(std::to_string(health));
}

// Adds the next piece of the column, which stands for one point of health. ArrangePieces places it.
void UIHealthBar::AddPiece() {
  const std::string picture = "hud_elements_health_" + std::to_string(team_);  // in the colour of the side
  runtime::Container& layer = *column_->layer;
  auto& filled = layer.make<runtime::Image>(game.texture(picture)).center();
  auto& frame = layer.make<runtime::Image>(game.texture("hud_elements_health_frame")).center();
  column_->pieces.push_back({&filled, &frame});
}

// Places the pieces one above another. If there are more than eleven, they move closer together.
void UIHealthBar::ArrangePieces() {
  const std::vector<Column::Piece>& pieces = column_->pieces;
  constexpr double highestY = 16, lowestY = barHeight - 50;  // of a piece's centre; the number is below
  constexpr double usualDistance = 16;
  const double numGaps = std::max(1.0, pieces.size() - 1.0);
  const double largestDistance = (lowestY - highestY) / numGaps;
  const double distance = std::min(usualDistance, largestDistance);
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const runtime::Point place{barWidth / 2, lowestY - i * distance};
    pieces[i].filled->setPosition(place);
    pieces[i].frame->setPosition(place);
  }
}

void UIHealthBar::ShowChange(int change) {
  if (!column_) return;
  ShowHealth();
  const bool isGlowing = column_->glow != nullptr;
  if (isGlowing) return;

  // Lets the bar glow for a moment.
  const char* picture = change > 0 ? "hp_glow_inc" : "hp_glow_dec";
  column_->glow = &make<runtime::Image>(game.texture(picture)).center();
  column_->glow->setScale(4);
  column_->glow->setPosition({barWidth / 2, barHeight / 2});
  column_->glow->blendMode = runtime::BlendMode::add;
  setUpdatable(true);
}

// Called in each frame while the bar glows. Lets the glow fade.
void UIHealthBar::Update(double seconds) {
  if (!column_ || !column_->glow) return;
  column_->glow->alpha -= healthGlowFading * seconds;
  const bool isStillVisible = column_->glow->alpha > 0;
  if (isStillVisible) return;

  column_->glow->removeFromParent();
  column_->glow = nullptr;
  setUpdatable(false);
}

// Avatar

UIAvatar::UIAvatar(Game& game, double x, double y, int team)
    : UIComponent(game, x, y), team_(team), direction_(team == 0 ? 1 : -1) {}

// Called when the battle shows its interface. The glow stays hidden until `ActivateGlow`.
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

// Adds the portrait. A replay shows those of the recorded players.
void UIAvatar::AddPicture() {
  runtime::PicturePtr picture = team_ == 0 ? game.session.my_avatar : game.session.enemy_avatar;
  const runtime::PicturePtr& pictureInReplay = game.replay.players[team_].avatar;
  if (pictureInReplay) picture = pictureInReplay;
  if (!picture) return;
  auto& image = make<runtime::Image>(std::make_shared<runtime::Texture>(picture));
  image.scaleX = direction_;
  image.x = direction_ * 35;
  image.y = 35;
}

// Adds the rating between the picture and the first card of the hand.
void UIAvatar::AddRating() {
  constexpr double distanceFromEdge = 170, top = 38, textWidth = 58, textHeight = 24;
  constexpr double frameWidth = 90, frameHeight = 36;
  const double middleX = direction_ * distanceFromEdge;
  auto& frame = make<runtime::Image>(game.texture("timer_field")).center();
  frame.setWidth(frameWidth);
  frame.setHeight(frameHeight);
  frame.setPosition({middleX, top + textHeight / 2});

  const std::string rating = "R" + std::to_string(game.side(team_).rating);
  const auto style = runtime::TextField::Style::centered(/*size=*/25, textWidth, textHeight, red);
  AddText(rating, style).setPosition({middleX - textWidth / 2, top});
}

// Called when the battle removes its interface.
void UIAvatar::Removed() {
  glow_ = nullptr;
  UIComponent::Removed();
}

void UIAvatar::ActivateGlow() {
  if (!glow_) return;
  glow_->visible = true;
  glow_->alpha = 0;
  setUpdatable(true);  // lets Update change the brightness
}

void UIAvatar::DeactivateGlow() {
  if (glow_) glow_->visible = false;
  setUpdatable(false);
}

// Called in each frame while the glow is active. Lets it get brighter and darker in turn.
void UIAvatar::Update(double seconds) {
  if (!glow_) return;
  const double change = glowRises_ ? seconds : -seconds;
  glow_->alpha = std::clamp(glow_->alpha + change, 0.0, brightestAvatarGlow);
  if (glow_->alpha == 0) glowRises_ = true;
  if (glow_->alpha == brightestAvatarGlow) glowRises_ = false;
}

// Name

UIPlayerName::UIPlayerName(Game& game, double x, double y, int team) : UIComponent(game, x, y), team_(team) {}

// Called when the battle shows its interface.
void UIPlayerName::Added() {
  UIComponent::Added();
  const bool isMirrored = team_ != 0;  // the opponent's name
  if (isMirrored) scaleX = -1;
  AddStrip();

  // The lobby sends names as pictures, which can show every alphabet. The picture of the opponent's name is
  // already mirrored.
  const auto& pictures = game.session.gameplayImages;
  const auto namePicture = pictures.find(team_ == 0 ? "my_name" : "enemy_name");
  if (namePicture != pictures.end()) {
    const auto texture = std::make_shared<runtime::Texture>(namePicture->second);
    make<runtime::Image>(texture).setScale(0.5);
    return;
  }

  // Without a picture, the name is written in the battle's font.
  const std::string name = runtime::toUpper(game.side(team_).name);
  const auto style = runtime::TextField::Style::centered(/*size=*/25, nameWidth, /*boxHeight=*/35);
  runtime::TextField& text = AddText(name, style);
  if (isMirrored) mirrorBack(text, nameWidth);
}

// Adds the strip behind the name.
void UIPlayerName::AddStrip() {
  const runtime::TexturePtr strip = game.texture("hud_element_name_field");
  if (strip) {
    // The extension is the first column of the strip. StageResized stretches it.
    const runtime::Rectangle firstColumn{0, 0, 1, strip->height()};
    const auto extension = std::make_shared<runtime::Texture>(*strip, firstColumn);
    stripExtension_ = &make<runtime::Image>(extension);
  }
  make<runtime::Image>(strip);
}

// Called when the battle removes its interface.
void UIPlayerName::Removed() {
  stripExtension_ = nullptr;
  UIComponent::Removed();
}

// Called when the size of the screen changes. Extends the strip to the edge of the screen.
void UIPlayerName::StageResized() {
  if (!stripExtension_) return;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const unsigned inset = team_ == 0 ? leftInset : rightInset;  // the width of the notch, in pixels
  const double width = inset / game.screenScaleFactor;
  stripExtension_->visible = width > 0;
  stripExtension_->setWidth(std::max(1.0, width));
  stripExtension_->x = -width;  // outwards on both sides, because the opponent's name is mirrored
}

// Counter of the power trial

UICounter::UICounter(Game& game, double x, double y) : UIComponent(game, x, y) { touchable = false; }

// Called when the trial begins.
void UICounter::Added() {
  UIComponent::Added();
  make<runtime::Image>(game.texture("turnTextPlask")).center();
  constexpr double textWidth = 460, textHeight = 60;
  text_ = &AddText("", runtime::TextField::Style::centered(/*size=*/30, textWidth, textHeight));
  text_->setPosition({-textWidth / 2, -textHeight / 2});
  ShowValue();
}

void UICounter::Increase() {
  ++value_;
  ShowValue();
}

void UICounter::ShowValue() {
  const std::string caption = game.Text(TextBank::BATTLE_POWER_COUNTER_TEXT);
  text_->setText(caption + std::to_string(value_) + "/20");
}

// Called when the size of the screen changes. Places the counter at the upper edge.
void UICounter::StageResized() {
  setScale(game.screenScaleFactor);
  x = screenCentre().x;
  y = 30 * game.screenScaleFactor;
}

}  // namespace battle
