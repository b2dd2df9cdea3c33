#include "battle/hud/hints.h"

#include <algorithm>
#include <numeric>
#include <ranges>

#include "battle/board/scene.h"
#include "battle/cards/card_object_unit.h"
#include "battle/colors.h"
#include "battle/effects.h"
#include "battle/effects/effect_base.h"
#include "battle/game.h"
#include "battle/hud/card_texts.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr double hintFading = 10;                                // per second
constexpr double hintMarginX = 15, hintMarginY = 5;              // margins of the background
constexpr double widestHint = 500;                               // largest width of a paragraph
constexpr double titleSize = 24, ruleSize = 22, smallSize = 20;  // text sizes
constexpr runtime::Rgb hintGrey = 0xB0B0B0, orange = 0xFF774D;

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

// Called when the battle removes its interface.
void UIHint::Removed() {
  lines_ = nullptr;
  background_ = nullptr;
  UIComponent::Removed();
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
  background_->setWidth(bounds.width + 2 * hintMarginX);
  background_->setHeight(bounds.height + 2 * hintMarginY);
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

// Tooltip for a card on the board

// Describes the card: above it if there is enough room, otherwise beside it.
void UITooltip::Show(CardObject& card) {
  const bool hasElement = card.cardInfo && !card.cardInfo->element.empty();  // special cards have none
  if (!card.canShowHint || !hasElement) return;
  target = &card;
  ShowAt(Place::aboveCard, card, widestHint);
  const double upperEdge = y - height() / 2;  // because `y` is the tooltip's centre
  const bool fitsAboveCard = upperEdge >= 0;  // between the card and the top of the screen
  if (!fitsAboveCard) ShowBeside(card);
}

// Shows the tooltip on that side of the card where there is more room.
void UITooltip::ShowBeside(const CardObject& card) {
  // The tooltip must not cover the player's hand on the left, and the opponent's health on the right.
  constexpr double healthWidth = 40, narrowestTooltip = 200;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;  // of notches
  const double leftLimit = game.scene.freeScreen.x;
  const double rightLimit = game.screenWidth - rightInset - healthWidth * game.screenScaleFactor;

  const double cardX = game.scene.toStage(card.position()).x;
  const double roomOnTheLeft = cardX - halfCard() - leftLimit;
  const double roomOnTheRight = rightLimit - cardX - halfCard();
  const Place place = roomOnTheRight > roomOnTheLeft ? Place::rightOfCard : Place::leftOfCard;
  const double roomOnScreen = std::max(roomOnTheLeft, roomOnTheRight);
  const double room = roomOnScreen / scaleX;  // in the tooltip's coordinates
  const double roomForTexts = room - 2 * hintMarginX;
  ShowAt(place, card, /*maximumWidth=*/std::max(roomForTexts, narrowestTooltip));
}

// Fills the tooltip with texts about the card, and shows it at this place.
void UITooltip::ShowAt(Place place, const CardObject& card, double maximumWidth) {
  place_ = place;
  StartContent(maximumWidth);
  const CardInfo& info = *card.cardInfo;
  const std::string level = " " + game.Text(TextBank::CARD_LEVEL) + std::to_string(card.level);
  runtime::Container& title = AddLine();
  AddWords(title, runtime::toUpper(info.title), titleSize, game.colorOfElement(info.element));
  AddPicture(title, "element_" + info.element, /*scale=*/0.5);
  AddWords(title, level, smallSize, white);
  if (const auto* unit = dynamic_cast<const CardObjectUnit*>(&card)) {
    AddSkill(*unit);
    AddCurse(*unit);
    AddDebuffs(*unit);
  }
  UIHint::Show();
}

// Adds what the unit's skill does, or says that it is locked or that the unit has none.
void UITooltip::AddSkill(const CardObjectUnit& unit) {
  const CardInfo& info = *unit.cardInfo;
  const CardTexts texts = textsOf(game, info, unit.isSkilled);
  const bool hasActiveSkill = unit.isSkilled && !info.skillText.empty();
  if (hasActiveSkill) {
    AddParagraph(game.Text(TextBank::CARD_SKILL), smallSize, hintGrey);  // a heading
    AddParagraph(texts.rule, ruleSize, texts.ruleColor);
  } else {
    AddParagraph(texts.rule, smallSize, texts.ruleColor);
  }
}

// Names the weapon or the special card that affects the unit, if any. There is never more than one.
void UITooltip::AddCurse(const CardObjectUnit& unit) {
  if (unit.weaponPower > 0) {
    const CardInfo* weapon = game.cards.find(unit.weaponName);
    if (weapon) AddCause(*weapon, game.colorOfElement(weapon->element));
  } else if (unit.weaponPower == 0) {  // the unit has no weapon
    const CardInfo* special = specialWithWord(unit.specialName);
    if (!special) return;
    runtime::Container& line = AddCause(*special, yellow);
    AddPicture(line, "icon_special", /*scale=*/0.5);
  }
}

// Adds a line that names the card that affects the unit.
runtime::Container& UITooltip::AddCause(const CardInfo& cause, runtime::Rgb color) {
  runtime::Container& line = AddLine(/*gap=*/10);
  const std::string words = game.Text(TextBank::UNDER_CURSE_TEXT) + runtime::toUpper(cause.title);
  AddWords(line, words, smallSize, color);
  return line;
}

// Finds a special card by the word with which it marks its target, such as "mirror". Returns null if there is
// none, in particular for the empty word of an unmarked unit. If several cards have this word, the last one
// counts.
const CardInfo* UITooltip::specialWithWord(const std::string& word) const {
  for (const CardInfo* card : std::views::reverse(game.cards.CARDS_SPECIALS)) {
    if (card->word() == word) return card;
  }
  return nullptr;
}

// Says by how much spells have reduced the unit's corners, and shows the elements of these spells.
void UITooltip::AddDebuffs(const CardObjectUnit& unit) {
  const std::optional<Corners>& reductions = unit.debuffValues();  // not set if no spell has hit it
  if (!reductions) return;
  const int sum = std::accumulate(reductions->begin(), reductions->end(), 0);
  const bool isWeakened = sum > 0;
  if (!isWeakened) return;

  const int reduction = reductions->front();  // spells reduce all corners alike
  const std::string words = game.Text(TextBank::UNDER_DEBUFFS_TEXT) + std::to_string(reduction) +
                            game.Text(TextBank::UNDER_DEBUFFS_TEXT_ADD);
  runtime::Container& line = AddLine(/*gap=*/5);
  AddWords(line, words, smallSize, orange);
  for (const auto& [element, isInflicted] : unit.inflictedDebuffs) {
    if (isInflicted) AddPicture(line, "element_" + element, /*scale=*/0.4);
  }
}

double UITooltip::halfCard() const { return Game::MORV_SIZE / 2.0 * game.scene.zoom; }

// Called when the tooltip is shown, and then in each frame. Places it beside the card, which may be moving.
bool UITooltip::FollowTarget() {
  const bool isTargetVisible = target && target->visible && target->alpha != 0 && target->stage();
  if (!isTargetVisible) return false;

  // (x, y) is the tooltip's centre.
  const runtime::Point card = game.scene.toStage(target->position());
  const double halfWidth = width() / 2;
  const double halfHeight = height() / 2;
  const int direction = static_cast<int>(place_);  // -1: left of the card, 0: above it, 1: right of it
  const double wantedX = card.x + direction * (halfCard() + halfWidth);
  const double leftmostX = halfWidth;
  const double rightmostX = std::max(leftmostX, game.screenWidth - halfWidth);
  x = std::clamp(wantedX, leftmostX, rightmostX);
  if (place_ == Place::aboveCard) {
    y = card.y - halfCard() - halfHeight;
  } else {
    y = std::max(card.y, halfHeight);  // not beyond the top of the screen
  }
  return true;
}

// Skills that change the whole board

static constexpr double iconScale = 0.5;

UIGlobalIcon::UIGlobalIcon(Game& game, const CardInfo& card)
    : UIButton(game, 0, 0, game.texture(card.name + "_skill")), card(card) {
  callback = [this] { this->game.gui.ShowGlobalHint(this); };
}

// Called when the icon has been added to the scene. Places it, and shows an effect there.
void UIGlobalIcon::Added() {
  UIButton::Added();
  StageResized();
  EffectGlobalBuffChange(game, *parent(), position());
}

// Called in each frame. Lets the icon pulse.
void UIGlobalIcon::Update(double) {
  const double pulse = game.scene.tick;  // rises from 0 to 1, then falls back
  if (image) image->alpha = pulse;
  // Keeps its usual size, although a press makes buttons grow.
  setScale(iconScale * game.screenScaleFactor);
}

// Called when the size of the screen changes.
void UIGlobalIcon::StageResized() {
  constexpr double fromTop = 110;  // below the turn clock
  setScale(iconScale * game.screenScaleFactor);
  setPosition({screenCentre().x, fromTop * game.screenScaleFactor});
}

// Describes the skill of the icon's card.
void UIGlobalEffectHint::Show(UIGlobalIcon& icon) {
  target = &icon;
  StartContent(widestHint);
  const CardInfo& card = icon.card;
  runtime::Container& title = AddLine();
  AddWords(title, runtime::toUpper(card.skillName), titleSize, game.colorOfElement(card.element));
  AddParagraph(runtime::toUpper(card.skillText), smallSize, /*color=*/0xDDDDDD);
  UIHint::Show();
}

// Called when the hint is shown, and then in each frame.
bool UIGlobalEffectHint::FollowTarget() {
  const bool isTargetVisible = target && target->stage();
  if (!isTargetVisible) return false;
  const double distance = (target->height() + height()) / 2;
  setPosition({target->x, target->y + distance});  // directly below the icon
  return true;
}

}  // namespace battle
