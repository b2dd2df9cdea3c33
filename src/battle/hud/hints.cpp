#include "battle/hud/hints.h"

#include <algorithm>
#include <numeric>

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

runtime::TexturePtr blackWithSoftEdges() {
  static constexpr int size = 240, edge = 6;
  const auto paint = [](runtime::Picture& picture) {
    runtime::Picture::Pixel* pixel = picture.pixels();
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) {
        const int distanceToEdge = std::min({x + 1, y + 1, size - x, size - y});
        const int opacity = 255 * std::min(distanceToEdge, edge) / edge;
        *pixel = static_cast<runtime::Picture::Pixel>(opacity) << 24;
        ++pixel;
      }
    }
  };
  return std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(size, size, paint));
}

}  // namespace

void UIHint::Added() {
  UIComponent::Added();
  background_ = &make<runtime::Image>(blackWithSoftEdges()).center();
  background_->alpha = 0.85;
  lines_ = &make<runtime::Container>();
  visible = false;
  StageResized();
}

void UIHint::Removed() {
  lines_ = nullptr;
  background_ = nullptr;
  UIComponent::Removed();
}

// A hint doesn't shrink with the screen, because its texts are small.
void UIHint::StageResized() { setScale(std::max(1.0, game.screenScaleFactor)); }

// Content

void UIHint::StartContent(double maximumWidth) {
  lines_->removeChildren();
  paragraphWidth_ = std::min(maximumWidth, widestHint);
}

runtime::Container& UIHint::AddLine(double gap) {
  const double y = lines_->numChildren() > 0 ? lines_->getBounds(lines_).height + gap : 0;
  auto& line = lines_->make<runtime::Container>();
  line.y = y;
  return line;
}

void UIHint::AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color) {
  const double x = line.width();  // measured first, because the new text widens the line
  AddText(words, {.size = size, .color = color}, &line).x = x;
}

void UIHint::AddPicture(runtime::Container& line, const std::string& name, double scale) {
  constexpr double gap = 4;
  const double x = line.width() + gap;  // measured first, because the new picture widens the line
  const auto partOfCard = game.cardTexture(CardInfo::ID_FIGHTER, name);
  auto& picture = line.make<runtime::Image>(partOfCard ? partOfCard : game.texture(name));
  picture.setScale(scale);
  picture.x = x;
}

void UIHint::AddParagraph(const std::string& words, double size, runtime::Rgb color) {
  auto& text = AddText(
      words, {.size = size, .color = color, .align = runtime::Align::center, .boxWidth = paragraphWidth_},
      &AddLine());
  // Shrinks the text's box to its longest line, because the background is as wide as the widest box.
  auto style = text.style();
  style.boxWidth = text.textSize().x;
  text.setStyle(style);
}

// Centres the lines, and their parts vertically. Fits the background to them.
void UIHint::ArrangeLines() {
  const runtime::Rectangle bounds = lines_->getBounds(lines_);
  for (const auto& child : lines_->children()) {
    auto& line = static_cast<runtime::Container&>(*child);
    const double lineHeight = line.height();
    for (const auto& part : line.children()) part->y = (lineHeight - part->height()) / 2;
    line.x = -line.width() / 2;
  }
  lines_->y = -bounds.height / 2;
  background_->setWidth(bounds.width + 2 * hintMarginX);
  background_->setHeight(bounds.height + 2 * hintMarginY);
}

void UIHint::Show() {
  ArrangeLines();
  alpha = 0;
  visible = true;
  isFadingOut_ = false;
  setUpdatable(true);
  FollowTarget();
}

void UIHint::Update(double seconds) {
  if (!FollowTarget()) Hide();
  const double change = isFadingOut_ ? -hintFading : hintFading;
  alpha = std::clamp(alpha + change * seconds, 0.0, 1.0);
  const bool hasFadedOut = isFadingOut_ && alpha == 0;
  if (!hasFadedOut) return;
  visible = false;
  setUpdatable(false);
  OnFadedOut();
}

// Tooltip for a card on the board

void UITooltip::Show(CardObject& card) {
  if (!card.canShowHint || !card.cardInfo || card.cardInfo->element.empty()) return;
  target = &card;
  ShowAt(Place::aboveCard, card, widestHint);
  const double upperEdge = y - height() / 2;  // because `y` is the tooltip's centre
  if (upperEdge >= 0) return;                 // it fits between the card and the top of the screen

  // Beside the card, there is room between the player's hand and the opponent's health.
  constexpr double healthWidth = 40, narrowest = 200;
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  const double leftLimit = game.scene.freeScreen.x;
  const double rightLimit = game.screenWidth - rightInset - healthWidth * game.screenScaleFactor;
  const double cardX = game.scene.toStage(card.position()).x;
  const double roomLeft = cardX - halfCard() - leftLimit, roomRight = rightLimit - cardX - halfCard();
  const Place place = roomRight > roomLeft ? Place::rightOfCard : Place::leftOfCard;
  const double room = std::max(roomLeft, roomRight) / scaleX;  // in the tooltip's coordinates
  ShowAt(place, card, std::max(room - 2 * hintMarginX, narrowest));
}

void UITooltip::ShowAt(Place place, const CardObject& card, double maximumWidth) {
  place_ = place;
  StartContent(maximumWidth);
  auto& title = AddLine();
  AddWords(title, runtime::toUpper(card.cardInfo->title), titleSize,
           game.colorOfElement(card.cardInfo->element));
  AddPicture(title, "element_" + card.cardInfo->element, 0.5);
  AddWords(title, " " + game.Text(TextBank::CARD_LEVEL) + std::to_string(card.level), smallSize, white);
  if (const auto* unit = dynamic_cast<const CardObjectUnit*>(&card)) {
    AddSkill(*unit);
    AddCurse(*unit);
    AddDebuffs(*unit);
  }
  UIHint::Show();
}

void UITooltip::AddSkill(const CardObjectUnit& unit) {
  const CardInfo& info = *unit.cardInfo;
  const CardTexts texts = textsOf(game, info, unit.isSkilled);
  const bool hasActiveSkill = unit.isSkilled && !info.skillText.empty();
  if (hasActiveSkill) AddParagraph(game.Text(TextBank::CARD_SKILL), smallSize, hintGrey);
  AddParagraph(texts.rule, hasActiveSkill ? ruleSize : smallSize, texts.ruleColor);
}

// Names the weapon or the special card that the unit is under, if any. It is never under both. Its
// `specialName` is the word of a special card, such as "mirror", or empty.
void UITooltip::AddCurse(const CardObjectUnit& unit) {
  const auto addLineAbout = [this](const CardInfo& cause, runtime::Rgb color) -> runtime::Container& {
    auto& line = AddLine(10);
    AddWords(line, game.Text(TextBank::UNDER_CURSE_TEXT) + runtime::toUpper(cause.title), smallSize, color);
    return line;
  };
  if (unit.weaponPower > 0) {
    if (const CardInfo* weapon = game.cards.find(unit.weaponName)) {
      addLineAbout(*weapon, game.colorOfElement(weapon->element));
    }
  } else if (unit.weaponPower == 0) {
    // If several special cards have this word, the last one counts.
    const auto& specials = game.cards.CARDS_SPECIALS;
    const auto special = std::find_if(specials.rbegin(), specials.rend(),
                                      [&](const CardInfo* card) { return card->word() == unit.specialName; });
    if (special == specials.rend()) return;
    auto& line = addLineAbout(**special, yellow);
    AddPicture(line, "icon_special", 0.5);
  }
}

void UITooltip::AddDebuffs(const CardObjectUnit& unit) {
  const auto& reductions = unit.debuffValues();  // by corner, but spells reduce all corners alike
  const bool isWeakened = reductions && std::accumulate(reductions->begin(), reductions->end(), 0) > 0;
  if (!isWeakened) return;
  auto& line = AddLine(5);
  AddWords(line,
           game.Text(TextBank::UNDER_DEBUFFS_TEXT) + std::to_string((*reductions)[0]) +
               game.Text(TextBank::UNDER_DEBUFFS_TEXT_ADD),
           smallSize, orange);
  for (const auto& [element, isInflicted] : unit.inflictedDebuffs) {
    if (isInflicted) AddPicture(line, "element_" + element, 0.4);
  }
}

double UITooltip::halfCard() const { return Game::MORV_SIZE / 2.0 * game.scene.zoom; }

bool UITooltip::FollowTarget() {
  const bool isTargetVisible = target && target->visible && target->alpha != 0 && target->stage();
  if (!isTargetVisible) return false;
  const runtime::Point card = game.scene.toStage(target->position());
  const double halfWidth = width() / 2, halfHeight = height() / 2;
  const int direction = static_cast<int>(place_);  // -1: left of the card, 0: above it, 1: right of it
  x = std::clamp(card.x + direction * (halfCard() + halfWidth), halfWidth,
                 std::max(halfWidth, game.screenWidth - halfWidth));
  y = place_ == Place::aboveCard ? card.y - halfCard() - halfHeight : std::max(card.y, halfHeight);
  return true;
}

// Skills that change the whole board

static constexpr double iconScale = 0.5;

UIGlobalIcon::UIGlobalIcon(Game& game, const CardInfo& card)
    : UIButton(game, 0, 0, game.texture(card.name + "_skill")), card(card) {
  callback = [this] { this->game.gui.ShowGlobalHint(this); };
}

void UIGlobalIcon::Added() {
  UIButton::Added();
  StageResized();
  EffectGlobalBuffChange(game, *parent(), position());
}

void UIGlobalIcon::Update(double) {
  const double pulse = game.scene.tick;  // rises from 0 to 1, then falls back
  if (image) image->alpha = pulse;
  setScale(iconScale * game.screenScaleFactor);  // set in every frame, because a press makes the button grow
}

void UIGlobalIcon::StageResized() {
  constexpr double fromTop = 110;  // below the turn clock
  setScale(iconScale * game.screenScaleFactor);
  setPosition({screenCentre().x, fromTop * game.screenScaleFactor});
}

void UIGlobalEffectHint::Show(UIGlobalIcon& icon) {
  target = &icon;
  StartContent(widestHint);
  AddWords(AddLine(), runtime::toUpper(icon.card.skillName), titleSize,
           game.colorOfElement(icon.card.element));
  AddParagraph(runtime::toUpper(icon.card.skillText), smallSize, 0xDDDDDD);
  UIHint::Show();
}

bool UIGlobalEffectHint::FollowTarget() {
  if (!target || !target->stage()) return false;
  const double distance = (target->height() + height()) / 2;
  setPosition({target->x, target->y + distance});  // directly below the icon
  return true;
}

}  // namespace battle
