#include "battle/hud/window_card_description.h"

#include <algorithm>

#include "battle/cards/card_object.h"
#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/card_texts.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/ui_card_loged.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr double panelFading = 5, flightSpeed = 16;  // opacity per second; easing rate
// The area for the rule, and below it the joke
constexpr double textsLeft = -15, textsTop = -102, textsBottom = 172, textsWidth = 380;
constexpr double largestRuleSize = 30, jokeSize = 20, jokeHeight = 110, jokeGap = 16;
constexpr double signX = -72;  // x of the element's sign, and of the skill's picture
constexpr runtime::Rgb blackCardGrey = 0xCCCCCC;

// Special cards have no element. They are described as curses instead.
std::string elementOrCurse(const CardInfo& info) {
  return info.id == CardInfo::ID_SPECIAL ? Element::CURSE : info.element;
}

}  // namespace

// The common base

void CardPlaque::Added() {
  PanelWindow::Added();
  AddBody();
  texts_ = &panel_->make<runtime::Container>();
  pictureLayer_ = &make<runtime::Container>();
  panel_->alpha = 0;
  darkness_->alpha = 0;
  StageResized();
  setUpdatable(false);
}

void CardPlaque::Removed() {
  texts_ = pictureLayer_ = nullptr;
  picture_ = nullptr;
  PanelWindow::Removed();
}

void CardPlaque::StageResized() {
  const bool isAdded = pictureLayer_ != nullptr;
  if (!isAdded) return;
  const double alpha = panel_->alpha;  // kept, because this panel fades by itself
  PanelWindow::StageResized();
  panel_->alpha = alpha;
  pictureLayer_->setPosition(panel_->position());
  pictureLayer_->setScale(panel_->scaleX);
}

void CardPlaque::Fill(const CardInfo& info, int team, bool isSkilled) {
  pictureLayer_->removeChildren();
  picture_ = &addFace(game, *pictureLayer_, info, team, isSkilled);
  picture_->x = pictureX;
  if (info.id == CardInfo::ID_SPECIAL) picture_->skillMarks.visible = false;

  texts_->removeChildren();
  AddHeading(info, isSkilled);
  AddRuleAndJoke(info, isSkilled);
  AddElementSign(info);
  if (isSkilled && info.id == CardInfo::ID_FIGHTER) AddSkillPicture(info);
}

// Adds the card's title, and below it the card's type and element.
void CardPlaque::AddHeading(const CardInfo& info, bool isSkilled) {
  const bool isSpecial = info.id == CardInfo::ID_SPECIAL;
  const bool isBlack = isSpecial && isSkilled;  // skilled special cards are black
  runtime::Rgb color = isBlack ? blackCardGrey : yellow;
  if (!isSpecial) color = game.colorOfElement(info.element);
  AddTitle(runtime::toUpper(info.title), {.color = color}, *texts_);

  const std::string element =
      game.Text(isBlack ? TextBank::CARD_ELEMENT_BLACK
                        : TextBank::CARD_ELEMENT + runtime::toUpper(elementOrCurse(info)));
  const std::string type = game.Text(TextBank::CARD_TYPES + std::to_string(info.id));
  AddText(type + ", " + element, {.size = 20, .boxWidth = 340, .boxHeight = 30}, texts_)
      .setPosition({textsLeft, -140});
}

// Adds the rule at the top, and the joke at the bottom. The rule gets the space that the joke doesn't need.
void CardPlaque::AddRuleAndJoke(const CardInfo& info, bool isSkilled) {
  const CardTexts texts = textsOf(game, info, isSkilled);
  double ruleHeight = textsBottom - textsTop;
  if (!texts.joke.empty()) {
    auto& joke = AddText(texts.joke,
                         {.size = jokeSize,
                          .color = 0xA8A098,
                          .verticalAlign = runtime::VerticalAlign::bottom,
                          .boxWidth = textsWidth,
                          .boxHeight = jokeHeight},
                         texts_);
    joke.setPosition({textsLeft, textsBottom - jokeHeight});
    ruleHeight -= joke.textSize().y + jokeGap;
  }
  AddText(
      texts.rule,
      {.size = largestRuleSize, .color = texts.ruleColor, .boxWidth = textsWidth, .boxHeight = ruleHeight},
      texts_)
      .setPosition({textsLeft, textsTop});
}

void CardPlaque::AddElementSign(const CardInfo& info) {
  auto& sign = texts_->make<runtime::Container>();
  sign.setPosition({signX, -145});
  sign.make<runtime::Image>(game.cardTexture(info.id, "field_spell")).center();
  sign.make<runtime::Image>(game.cardTexture(info.id, "element_" + elementOrCurse(info))).center();
}

void CardPlaque::AddSkillPicture(const CardInfo& info) {
  constexpr double skillY = 126;  // low enough that the picture doesn't overlap the card
  auto& skill = texts_->make<runtime::Image>(game.texture(info.name + "_skill")).center();
  skill.setScale(0.7);
  skill.setPosition({signX, skillY});
}

void CardPlaque::Show() {
  isFadingIn_ = true;
  setUpdatable(true);
}

void CardPlaque::Hide() {
  pictureLayer_->removeChildren();
  picture_ = nullptr;
  isFadingIn_ = false;
  setUpdatable(true);
}

void CardPlaque::Update(double seconds) {
  const double change = isFadingIn_ ? panelFading * seconds : -panelFading * seconds;
  const double opacity = std::clamp(panel_->alpha + change, 0.0, 1.0);
  panel_->alpha = opacity;
  darkness_->alpha = opacity;
  if (isFadingIn_ && opacity == 1) {
    setUpdatable(false);
    Shown();
  } else if (!isFadingIn_ && opacity == 0) {
    setUpdatable(false);
    Hidden();
  }
}

// Description of a card in the hand

void WindowCardDescription::Added() {
  CardPlaque::Added();
  if (!game.isTutorial()) AddCloseButton([this] { Close(); });
}

void WindowCardDescription::Set(const CardObject& card) {
  Fill(*card.cardInfo, card.team, card.isSkilled);
  picture_->setPosition(picture_->parent()->globalToLocal(card.localToGlobal({})));
  picture_->setScale(0.5);
  isPictureFlying_ = true;
  setUpdatable(true);
}

// Moves the picture to its place first. Then the panel fades in.
void WindowCardDescription::Update(double seconds) {
  if (isPictureFlying_) {
    FlyToPlace(seconds);
  } else {
    CardPlaque::Update(seconds);
  }
}

void WindowCardDescription::FlyToPlace(double seconds) {
  const runtime::Point way = runtime::Point{pictureX, 0} - picture_->position();
  const bool arrives = way.length() <= 1;
  const double share = arrives ? 1 : std::min(1.0, flightSpeed * seconds);
  picture_->setPosition(picture_->position() + way * share);
  picture_->setScale(picture_->scaleX + (1 - picture_->scaleX) * share);
  if (!arrives) return;
  isPictureFlying_ = false;
  Show();
}

void WindowCardDescription::Close() {
  const bool isClosing = picture_ == nullptr;
  if (isClosing) return;
  isPictureFlying_ = false;
  Hide();
}

void WindowCardDescription::Hidden() { game.gui.CloseWindow(this); }

// Description of a card in the log

void WindowCardLogDescription::Added() {
  CardPlaque::Added();
  closeButton_ = AddCloseButton([this] { Close(); });
}

void WindowCardLogDescription::Removed() {
  currentSelected = nullptr;
  closeButton_ = nullptr;
  CardPlaque::Removed();
}

// Shows the entry's card. Its small picture is hidden in the log meanwhile.
void WindowCardLogDescription::Set(UICardLoged& entry) {
  if (currentSelected) currentSelected->visible = true;
  currentSelected = &entry;
  entry.visible = false;
  Fill(*entry.cardInfo, entry.team, entry.isSkilled);
  visible = true;
  SetTouchable(true);
  Show();
}

void WindowCardLogDescription::Close() {
  if (!currentSelected) return;
  currentSelected->visible = true;
  currentSelected = nullptr;
  Hide();
}

void WindowCardLogDescription::Hidden() {
  visible = false;
  SetTouchable(false);
}

void WindowCardLogDescription::SetTouchable(bool isTouchable) {
  isCollidable = isTouchable;
  closeButton_->isCollidable = isTouchable;
}

}  // namespace battle
