#include "battle/hud/ui_hint.h"

#include <algorithm>

#include "battle/card_info.h"
#include "battle/game.h"

namespace battle {

namespace {

constexpr double hintFading = 10;  // per second

// Paints the background of a hint.
runtime::TexturePtr blackWithSoftEdges() {
  static constexpr int size = 240, edge = 6;
  const auto paint = [](runtime::Picture& picture) {
    runtime::Picture::Pixel* pixel = picture.pixels();
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) {
        const int distanceToEdge = std::min({x + 1, y + 1, size - x, size - y});
        const int opacity = 255 * std::min(distanceToEdge, edge) / edge;  // 255 inside, less at the edges
        *pixel = static_cast<runtime::Picture::Pixel>(opacity) << 24;     // black with this opacity
        ++pixel;
      }
    }
  };
  const auto picture = std::make_shared<runtime::Picture>(size, size, paint);
  return std::make_shared<runtime::Texture>(picture);
}

}  // namespace

// Called when the battle shows its interface. The hint stays hidden until `Show`.
void UIHint::Added() {
  UIComponent::Added();
  background_ = &make<runtime::Image>(blackWithSoftEdges()).center();
  background_->alpha = 0.85;
  lines_ = &make<runtime::Container>();
  visible = false;
  StageResized();
}

// Called when the size of the screen changes. A hint grows with the screen, but doesn't shrink with it,
// because its texts are small.
void UIHint::StageResized() { setScale(std::max(1.0, game.screenScaleFactor)); }

// Content

void UIHint::StartContent(double maximumWidth) {
  lines_->removeChildren();
  paragraphWidth_ = std::min(maximumWidth, widestHint);
}

runtime::Container& UIHint::AddLine(double gap) {
  double y = 0;
  const bool isFirstLine = lines_->numChildren() == 0;
  if (!isFirstLine) {
    const double heightOfLines = lines_->getBounds(lines_).height;
    y = heightOfLines + gap;
  }
  auto& line = lines_->make<runtime::Container>();
  line.y = y;
  return line;
}

// Adds a text at the right end of the line.
void UIHint::AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color) {
  const double x = line.width();  // measured first, because the new text widens the line
  runtime::TextField& text = AddText(words, {.size = size, .color = color}, &line);
  text.x = x;
}

void UIHint::AddPicture(runtime::Container& line, const std::string& name, double scale) {
  constexpr double gap = 4;
  const double x = line.width() + gap;  // measured first, because the new picture widens the line
  runtime::TexturePtr texture = game.cardTexture(CardInfo::ID_FIGHTER, name);
  const bool isPartOfCard = texture != nullptr;
  if (!isPartOfCard) texture = game.texture(name);
  auto& picture = line.make<runtime::Image>(texture);
  picture.setScale(scale);
  picture.x = x;
}

// Adds a text that is broken into several lines if it is long.
void UIHint::AddParagraph(const std::string& words, double size, runtime::Rgb color) {
  runtime::TextField::Style style;
  style.size = size;
  style.color = color;
  style.align = runtime::Align::center;
  style.boxWidth = paragraphWidth_;
  runtime::TextField& text = AddText(words, style, &AddLine());

  // Shrinks the text's box to its longest line, because the background is as wide as the widest box.
  runtime::TextField::Style narrowStyle = text.style();
  narrowStyle.boxWidth = text.textSize().x;
  text.setStyle(narrowStyle);
}

// Centres the lines horizontally, and the parts of each line vertically. Fits the background to the lines.
void UIHint::ArrangeLines() {
  const runtime::Rectangle bounds = lines_->getBounds(lines_);
  for (const auto& child : lines_->children()) {
    auto& line = static_cast<runtime::Container&>(*child);
    const double lineHeight = line.height();
    for (const auto& part : line.children()) {
      const double freeHeight = lineHeight - part->height();
      part->y = freeHeight / 2;
    }
    line.x = -line.width() / 2;
  }
  lines_->y = -bounds.height / 2;
  background_->setWidth(bounds.width + 2 * marginX);
  background_->setHeight(bounds.height + 2 * marginY);
}

void UIHint::Show() {
  ArrangeLines();
  alpha = 0;  // Update fades the hint in
  visible = true;
  isFadingOut_ = false;
  setUpdatable(true);
  FollowTarget();
}

// Called in each frame while the hint is shown. Moves it with its target, and fades it in or out.
void UIHint::Update(double seconds) {
  const bool isTargetVisible = FollowTarget();
  if (!isTargetVisible) Hide();
  const double change = isFadingOut_ ? -hintFading : hintFading;
  alpha = std::clamp(alpha + change * seconds, 0.0, 1.0);
  const bool hasFadedOut = isFadingOut_ && alpha == 0;
  if (!hasFadedOut) return;

  visible = false;
  setUpdatable(false);
  OnFadedOut();
}

}  // namespace battle
