#include "battle/hud/card_plaque.h"

#include <algorithm>

#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/card_texts.h"
#include "battle/hud/text_bank.h"
#include "runtime/text.h"

namespace battle {

namespace {

// The area for the rule, and below it the joke
constexpr double textsLeft = -15, textsTop = -102, textsBottom = 172, textsWidth = 380;
constexpr double largestRuleSize = 30, jokeSize = 20, jokeHeight = 110, jokeGap = 16;
constexpr double signX = -72;  // x of the element's sign, and of the skill's picture
constexpr runtime::Rgb blackCardGrey = 0xCCCCCC;

bool isSpecialCard(const CardInfo& info) { return info.kind == CardInfo::ID_SPECIAL; }

// Special cards have no element. They are described as curses instead.
std::string elementOrCurse(const CardInfo& info) {
  if (isSpecialCard(info)) return Element::CURSE;
  return info.element;
}

// Skilled special cards are black.
bool isBlackCard(const CardInfo& info, bool isSkilled) { return isSpecialCard(info) && isSkilled; }

runtime::Rgb colorOfTitle(const Game& game, const CardInfo& info, bool isSkilled) {
  if (isBlackCard(info, isSkilled)) return blackCardGrey;
  if (isSpecialCard(info)) return yellow;
  return game.colorOfElement(info.element);
}

// Returns the name of the card's element, or what a special card has in its place.
std::string nameOfElement(const Game& game, const CardInfo& info, bool isSkilled) {
  if (isBlackCard(info, isSkilled)) return game.Text(TextBank::CARD_ELEMENT_BLACK);
  return game.Text(TextBank::CARD_ELEMENT + runtime::toUpper(elementOrCurse(info)));
}

}  // namespace

// Called when the window opens. Its parts are still invisible, until `Show` fades them in.
void CardPlaque::Added() {
  PanelWindow::Added();
  AddBody();
  texts_ = &panel_->make<runtime::Container>();
  pictureLayer_ = &make<runtime::Container>();
  panel_->alpha = 0;
  SetDarkness(0);
  StageResized();
  setUpdatable(false);  // `Show` starts the fading
}

// Called when the window has been closed.
void CardPlaque::Removed() {
  texts_ = pictureLayer_ = nullptr;
  picture_ = nullptr;
  PanelWindow::Removed();
}

// Called when the size of the screen changes. The card's picture keeps its place on the panel.
void CardPlaque::StageResized() {
  const bool isAdded = pictureLayer_ != nullptr;
  if (!isAdded) return;
  PanelWindow::StageResized();
  pictureLayer_->setPosition(panel_->position());
  pictureLayer_->setScale(panel_->scaleX);
}

// Shows the card's picture, and texts about it.
void CardPlaque::Fill(const CardInfo& info, int team, bool isSkilled, const Corners& values) {
  pictureLayer_->removeChildren();
  picture_ = &addFace(game, *pictureLayer_, info, team, isSkilled, values);
  picture_->x = pictureX;
  if (isSpecialCard(info)) picture_->skillMarks().visible = false;

  texts_->removeChildren();
  AddHeading(info, isSkilled);
  AddRuleAndJoke(info, isSkilled);
  AddElementSign(info);
  if (isSkilled && info.isUnit()) AddSkillPicture(info);
}

// Adds the card's title, and below it the card's type and element.
void CardPlaque::AddHeading(const CardInfo& info, bool isSkilled) {
  AddTitle(runtime::toUpper(info.title), {.color = colorOfTitle(game, info, isSkilled)}, *texts_);

  const std::string element = nameOfElement(game, info, isSkilled);
  const std::string type = game.Text(TextBank::CARD_TYPES + std::to_string(info.kind));
  runtime::TextField& line =
      AddText(type + ", " + element, {.size = 20, .boxWidth = 340, .boxHeight = 30}, texts_);
  line.setPosition({textsLeft, -140});
}

// Adds the rule at the top, and the joke at the bottom. The rule gets the space that the joke doesn't need.
void CardPlaque::AddRuleAndJoke(const CardInfo& info, bool isSkilled) {
  const CardTexts texts = textsOf(game, info, isSkilled);
  double ruleHeight = textsBottom - textsTop;
  if (!texts.joke.empty()) {
    const runtime::TextField& joke = AddJoke(texts.joke);
    ruleHeight -= joke.textSize().y + jokeGap;
  }

  runtime::TextField::Style style;
  style.size = largestRuleSize;  // AddText reduces the size until the text fits
  style.color = texts.ruleColor;
  style.boxWidth = textsWidth;
  style.boxHeight = ruleHeight;
  AddText(texts.rule, style, texts_).setPosition({textsLeft, textsTop});
}

// Adds the joke at the lower edge.
runtime::TextField& CardPlaque::AddJoke(const std::string& joke) {
  runtime::TextField::Style style;
  style.size = jokeSize;
  style.color = 0xA8A098;
  style.verticalAlign = runtime::VerticalAlign::bottom;
  style.boxWidth = textsWidth;
  style.boxHeight = jokeHeight;
  runtime::TextField& text = AddText(joke, style, texts_);
  text.setPosition({textsLeft, textsBottom - jokeHeight});
  return text;
}

// Adds the symbol of the card's element on a small field.
void CardPlaque::AddElementSign(const CardInfo& info) {
  const runtime::TexturePtr field = game.cardTexture(info.kind, "field_spell");
  const runtime::TexturePtr symbol = game.cardTexture(info.kind, "element_" + elementOrCurse(info));
  auto& sign = texts_->make<runtime::Container>();
  sign.setPosition({signX, -145});
  sign.make<runtime::Image>(field).center();
  sign.make<runtime::Image>(symbol).center();
}

// Adds the picture of the unit's skill, below the symbol of its element.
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

// Called in each frame while the panel fades in or out.
void CardPlaque::Update(double seconds) {
  constexpr double fadingRate = 5;  // opacity per second
  const double change = isFadingIn_ ? fadingRate * seconds : -fadingRate * seconds;
  const double opacity = std::clamp(panel_->alpha + change, 0.0, 1.0);
  panel_->alpha = opacity;
  SetDarkness(opacity);
  const bool hasFadedIn = isFadingIn_ && opacity == 1;
  const bool hasFadedOut = !isFadingIn_ && opacity == 0;
  if (hasFadedIn) {
    setUpdatable(false);
    Shown();
  } else if (hasFadedOut) {
    setUpdatable(false);
    Hidden();
  }
}

}  // namespace battle
