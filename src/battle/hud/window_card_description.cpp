#include "battle/hud/window_card_description.h"

#include <algorithm>
#include <utility>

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
constexpr double left = -15, top = -102, bottom = 172, descriptionWidth = 380;  // area for the texts
constexpr double largest = 30, jokeSize = 20, jokeHeight = 110, gap = 16;
constexpr runtime::Rgb ruleGrey = 0xCCCCCC;

}  // namespace

// The common base

void CardPlaque::Added() {
  PanelWindow::Added();
  AddBody();
  texts_ = &panel_->make<runtime::Container>();
  pictures_ = &make<runtime::Container>();
  panel_->alpha = darkness_->alpha = 0;
  StageResized();
  setUpdatable(false);
}

void CardPlaque::Removed() {
  texts_ = pictures_ = nullptr;
  picture_ = nullptr;
  PanelWindow::Removed();
}

void CardPlaque::StageResized() {
  if (!pictures_) return;
  const double alpha = panel_->alpha;
  PanelWindow::StageResized();
  panel_->alpha = alpha;
  pictures_->setPosition(panel_->position());
  pictures_->setScale(panel_->scaleX);
}

void CardPlaque::Fill(const CardInfo& info, int team, bool isSkilled) {
  pictures_->removeChildren();
  picture_ = &addFace(game, *pictures_, info, team, isSkilled);
  picture_->x = pictureX;
  if (info.id == CardInfo::ID_SPECIAL) picture_->skillMarks.visible = false;
  texts_->removeChildren();
  AddTexts(info, isSkilled);
}

void CardPlaque::AddTexts(const CardInfo& info, bool isSkilled) {
  const bool isSpecial = info.id == CardInfo::ID_SPECIAL;
  const runtime::Rgb color = !isSpecial ? game.colorOfElement(info.element) : isSkilled ? ruleGrey : yellow;
  const std::string element = isSpecial ? Element::CURSE : info.element;

  AddTitle(runtime::toUpper(info.title), -210, 40, color, texts_);
  const std::string word = isSpecial && isSkilled
                               ? game.Text(TextBank::CARD_ELEMENT_BLACK)
                               : game.Text(TextBank::CARD_ELEMENT + runtime::toUpper(element));
  AddText(game.Text(TextBank::CARD_TYPES + std::to_string(info.id)) + ", " + word,
          {.size = 20, .boxWidth = 340, .boxHeight = 30}, texts_)
      .setPosition({left, -140});

  // The rule's text gets the space that the joke doesn't need.
  const CardTexts texts = textsOf(game, info, isSkilled);
  double ruleHeight = bottom - top;
  if (!texts.joke.empty()) {
    auto& joke = AddText(texts.joke,
                         {.size = jokeSize,
                          .color = 0xA8A098,
                          .verticalAlign = runtime::VerticalAlign::bottom,
                          .boxWidth = descriptionWidth,
                          .boxHeight = jokeHeight},
                         texts_);
    joke.setPosition({left, bottom - jokeHeight});
    ruleHeight -= joke.textSize().y + gap;
  }
  AddText(texts.rule,
          {.size = largest, .color = texts.ruleColor, .boxWidth = descriptionWidth, .boxHeight = ruleHeight},
          texts_)
      .setPosition({left, top});

  auto& sign = texts_->make<runtime::Container>();
  sign.setPosition({-72, -145});
  for (const std::string& picture : {std::string("field_spell"), "element_" + element}) {
    sign.make<runtime::Image>(game.cardTexture(info.id, picture)).center();
  }

  if (!isSkilled || info.id != CardInfo::ID_FIGHTER) return;
  // The skill's picture is placed low enough that it doesn't overlap the card.
  constexpr double skillY = 126;
  auto& skill = texts_->make<runtime::Image>(game.texture(info.name + "_skill")).center();
  skill.setScale(0.7);
  skill.setPosition({-72, skillY});
}

void CardPlaque::Show() {
  fading_ = 1;
  setUpdatable(true);
}

void CardPlaque::Hide() {
  pictures_->removeChildren();
  picture_ = nullptr;
  fading_ = -1;
  setUpdatable(true);
}

void CardPlaque::Update(double seconds) {
  panel_->alpha = darkness_->alpha = std::clamp(panel_->alpha + fading_ * panelFading * seconds, 0.0, 1.0);
  const bool isDone = panel_->alpha == (fading_ > 0 ? 1 : 0);
  if (!isDone) return;
  setUpdatable(false);
  fading_ > 0 ? Shown() : Hidden();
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
  isFlying_ = true;
  setUpdatable(true);
}

void WindowCardDescription::Update(double seconds) {
  if (!isFlying_) return CardPlaque::Update(seconds);
  const runtime::Point way = runtime::Point{pictureX, 0} - picture_->position();
  isFlying_ = way.length() > 1;
  const double share = isFlying_ ? std::min(1.0, flightSpeed * seconds) : 1;
  picture_->setPosition(picture_->position() + way * share);
  picture_->setScale(picture_->scaleX + (1 - picture_->scaleX) * share);
  if (!isFlying_) Show();
}

void WindowCardDescription::Close() {
  if (!picture_) return;
  isFlying_ = false;
  Hide();
}

void WindowCardDescription::Hidden() { game.gui.CloseWindow(this); }

// Description of a card in the log

void WindowCardLogDescription::Added() {
  CardPlaque::Added();
  close_ = AddCloseButton([this] { Close(); });
}

void WindowCardLogDescription::Removed() {
  currentSelected = nullptr;
  close_ = nullptr;
  CardPlaque::Removed();
}

void WindowCardLogDescription::Set(UICardLoged& entry) {
  if (currentSelected) currentSelected->visible = true;
  currentSelected = &entry;
  entry.visible = false;
  Fill(*entry.cardInfo, entry.team, entry.isSkilled);
  visible = true;
  TakeTouches(true);
  Show();
}

void WindowCardLogDescription::Close() {
  if (!currentSelected) return;
  std::exchange(currentSelected, nullptr)->visible = true;
  Hide();
}

void WindowCardLogDescription::Hidden() {
  visible = false;
  TakeTouches(false);
}

void WindowCardLogDescription::TakeTouches(bool takes) { isCollidable = close_->isCollidable = takes; }

}  // namespace battle
