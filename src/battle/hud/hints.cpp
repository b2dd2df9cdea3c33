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

constexpr double hintFading = 10;           // per second
constexpr double hintMargin = 15, low = 5;  // horizontal and vertical margin of the background
constexpr double widestHint = 500;          // largest width of a paragraph
constexpr double titleSize = 24, ruleSize = 22, smallest = 20;  // text sizes
constexpr runtime::Rgb hintGrey = 0xB0B0B0, orange = 0xFF774D;

// A dark background with soft edges
runtime::TexturePtr softGround() {
  constexpr int size = 240, edge = 6;
  const auto paint = [](runtime::Picture& picture) {
    runtime::Picture::Pixel* pixel = picture.pixels();
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) {
        const int inside = std::min({x + 1, y + 1, size - x, size - y, edge});
        *pixel++ = static_cast<runtime::Picture::Pixel>(255 * inside / edge) << 24;
      }
    }
  };
  return std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(size, size, paint));
}

}  // namespace

void UIHint::Added() {
  UIComponent::Added();
  ground_ = &make<runtime::Image>(softGround()).center();
  ground_->alpha = 0.85;
  lines_ = &make<runtime::Container>();
  visible = false;
  StageResized();
}

void UIHint::Removed() {
  lines_ = nullptr;
  ground_ = nullptr;
  UIComponent::Removed();
}

// A hint doesn't shrink with the screen, because its texts are small.
void UIHint::StageResized() { setScale(std::max(1.0, game.screenScaleFactor)); }

// Content

void UIHint::Clear(double width) {
  lines_->removeChildren();
  width_ = std::min(width, widestHint);
}

runtime::Container& UIHint::AddLine(double gap) {
  const double y = lines_->numChildren() > 0 ? lines_->getBounds(lines_).height + gap : 0;
  auto& line = lines_->make<runtime::Container>();
  line.y = y;
  return line;
}

void UIHint::AddWords(runtime::Container& line, const std::string& words, double size, runtime::Rgb color) {
  const double x = line.width();
  AddText(words, {.size = size, .color = color}, &line).x = x;
}

void UIHint::AddPicture(runtime::Container& line, const std::string& name, double scale) {
  const double x = line.width();
  const auto ofCards = game.cardTexture(CardInfo::ID_FIGHTER, name);
  auto& picture = line.make<runtime::Image>(ofCards ? ofCards : game.texture(name));
  picture.setScale(scale);
  picture.x = x + 4;
}

void UIHint::AddParagraph(const std::string& words, double size, runtime::Rgb color) {
  auto& text = AddText(
      words, {.size = size, .color = color, .align = runtime::Align::center, .boxWidth = width_}, &AddLine());
  auto style = text.style();
  style.boxWidth = text.textSize().x;
  text.setStyle(style);
}

void UIHint::Show() {
  const runtime::Rectangle bounds = lines_->getBounds(lines_);
  for (const auto& child : lines_->children()) {
    const auto& line = static_cast<const runtime::Container&>(*child);
    const double height = line.height();
    for (const auto& part : line.children()) part->y = (height - part->height()) / 2;
    child->x = -child->width() / 2;
  }
  lines_->y = -bounds.height / 2;
  ground_->setWidth(bounds.width + 2 * hintMargin);
  ground_->setHeight(bounds.height + 2 * low);
  alpha = 0;
  visible = true;
  isHidden_ = false;
  setUpdatable(true);
  FollowTarget();
}

void UIHint::Update(double seconds) {
  if (!FollowTarget()) Hide();
  alpha = std::clamp(alpha + (isHidden_ ? -hintFading : hintFading) * seconds, 0.0, 1.0);
  if (!isHidden_ || alpha > 0) return;
  visible = false;
  setUpdatable(false);
  Hidden();
}

// Tooltip for a card on the board

void UITooltip::Show(CardObject& card) {
  if (!card.canShowHint || !card.cardInfo || card.cardInfo->element.empty()) return;
  target = &card;
  side_ = 0;
  Write(card, widestHint);
  if (y >= height() / 2) return;

  // There is no room above the card, so the tooltip is placed beside it, between the player's hand and the
  // opponent's health.
  constexpr double healthWidth = 40, narrowest = 200;
  const double x = game.scene.toStage(card.position()).x, reach = reachOfCards();
  const double right =
      game.screenWidth - game.session.safeAreaInsets[2] - healthWidth * game.screenScaleFactor;
  const double before = x - reach - game.scene.freeScreen.x, behind = right - x - reach;
  side_ = behind > before ? 1 : -1;
  Write(card, std::max(std::max(before, behind) / scaleX - 2 * hintMargin, narrowest));
}

void UITooltip::Write(const CardObject& card, double width) {
  Clear(width);
  auto& title = AddLine();
  AddWords(title, runtime::toUpper(card.cardInfo->title), titleSize,
           game.colorOfElement(card.cardInfo->element));
  AddPicture(title, "element_" + card.cardInfo->element, 0.5);
  AddWords(title, " " + game.Text(TextBank::CARD_LEVEL) + std::to_string(card.level), smallest, white);
  if (const auto* unit = dynamic_cast<const CardObjectUnit*>(&card)) AddUnit(*unit);
  UIHint::Show();
}

void UITooltip::AddUnit(const CardObjectUnit& unit) {
  const CardInfo& info = *unit.cardInfo;
  const CardTexts texts = textsOf(game, info, unit.isSkilled);
  const bool hasRule = unit.isSkilled && !info.skillText.empty();
  if (hasRule) AddParagraph(game.Text(TextBank::CARD_SKILL), smallest, hintGrey);
  AddParagraph(texts.rule, hasRule ? ruleSize : smallest, texts.ruleColor);

  const CardInfo* weapon = unit.weaponPower > 0 ? game.cards.find(unit.weaponName) : nullptr;
  const auto& specials = game.cards.CARDS_SPECIALS;
  const auto special = std::find_if(specials.rbegin(), specials.rend(),
                                    [&](const CardInfo* card) { return card->word() == unit.specialName; });
  if (weapon || (unit.weaponPower == 0 && special != specials.rend())) {
    const CardInfo& cause = weapon ? *weapon : **special;
    auto& line = AddLine(10);
    AddWords(line, game.Text(TextBank::UNDER_CURSE_TEXT) + runtime::toUpper(cause.title), smallest,
             weapon ? game.colorOfElement(cause.element) : yellow);
    if (!weapon) AddPicture(line, "icon_special", 0.5);
  }

  const auto& weakened = unit.debuffValues();
  if (!weakened || std::accumulate(weakened->begin(), weakened->end(), 0) <= 0) return;
  auto& line = AddLine(5);
  AddWords(line,
           game.Text(TextBank::UNDER_DEBUFFS_TEXT) + std::to_string((*weakened)[0]) +
               game.Text(TextBank::UNDER_DEBUFFS_TEXT_ADD),
           smallest, orange);
  for (const auto& [element, isInflicted] : unit.inflictedDebuffs) {
    if (isInflicted) AddPicture(line, "element_" + element, 0.4);
  }
}

double UITooltip::reachOfCards() const { return Game::MORV_SIZE / 2.0 * game.scene.zoom; }

bool UITooltip::FollowTarget() {
  if (!target || !target->visible || target->alpha == 0 || !target->stage()) return false;
  // Places the tooltip above the card, where the finger doesn't cover it, or beside the card if there is no
  // room above.
  const runtime::Point place = game.scene.toStage(target->position());
  const double halfWidth = width() / 2, halfHeight = height() / 2;
  x = std::clamp(place.x + side_ * (reachOfCards() + halfWidth), halfWidth,
                 std::max(halfWidth, game.screenWidth - halfWidth));
  y = side_ == 0 ? place.y - reachOfCards() - halfHeight : std::max(place.y, halfHeight);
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
  if (image) image->alpha = game.scene.tick;
  setScale(iconScale * game.screenScaleFactor);  // set in every frame, because a press makes the button grow
}

void UIGlobalIcon::StageResized() {
  constexpr double fromTop = 110;  // below the turn clock
  setScale(iconScale * game.screenScaleFactor);
  setPosition({screenCentre().x, fromTop * game.screenScaleFactor});
}

void UIGlobalEffectHint::Show(UIGlobalIcon& icon) {
  target = &icon;
  Clear(widestHint);
  AddWords(AddLine(), runtime::toUpper(icon.card.skillName), titleSize,
           game.colorOfElement(icon.card.element));
  AddParagraph(runtime::toUpper(icon.card.skillText), smallest, 0xDDDDDD);
  UIHint::Show();
}

bool UIGlobalEffectHint::FollowTarget() {
  if (!target || !target->stage()) return false;
  setPosition({target->x, target->y + (target->height() + height()) / 2});
  return true;
}

}  // namespace battle
