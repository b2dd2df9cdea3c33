#include "battle/hud/window_debug_card_setter.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "battle/board/input.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_special.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/ui_turn_time.h"
#include "runtime/text.h"

namespace battle {

namespace {

constexpr double tilePitch = 180;
constexpr int columns = 4;
constexpr double tapTolerance = 10;  // pixels that a finger may move during a tap

// Returns the corners of a unit after this number of upgrades. It may be negative.
Corners raisedCorners(const CardInfo& info, int numUpgrades) {
  Corners corners = info.params;
  for (int& corner : corners) {
    const bool hasValue = corner != 0;
    if (hasValue) corner = std::max(0, corner + numUpgrades);
  }
  return corners;
}

// Activates the unit's skill, or makes a special card black. Other cards stay as they are.
void makeSkilled(CardObject& card) {
  const CardInfo::Kind kind = card.cardInfo->kind;
  const bool canBeSkilled = kind == CardInfo::ID_FIGHTER || kind == CardInfo::ID_SPECIAL;
  if (!canBeSkilled) return;
  card.isSkilled = true;
  auto* special = dynamic_cast<CardObjectSpecial*>(&card);
  if (special) special->CreateBlackFrame();  // skilled special cards are black
  card.CreateSkilledImages();
}

// A card that replaces another one
struct NewCard {
  const CardInfo& info;
  int level;  // the number of upgrades, if it is a unit
  bool isSkilled;
};

void replaceCard(UICardsHub& hand, CardObject& old, const NewCard& newCard) {
  hand.RemoveCard(&old, /*addNew=*/false);
  CardObject* card = hand.AddCard(&newCard.info);
  hand.game.scene.Remove(&old);

  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->params = raisedCorners(newCard.info, newCard.level);
    unit->grinds.fill(newCard.level);  // the upgrades that `params` contains
    unit->level = newCard.level + 1;   // cards without upgrades have level 1
    unit->UpdateParamsTexts();
  }
  if (newCard.isSkilled) makeSkilled(*card);
}

}  // namespace

WindowDebugCardSetter::WindowDebugCardSetter(Game& game, int team) : Window(game), team_(team) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

// Called when the window opens. Pauses the turn clock, and shows all units first.
void WindowDebugCardSetter::Added() {
  Window::Added();
  game.gui.CloseWindowsForMessageBox(/*except=*/this);
  if (game.gui.turnTime()) game.gui.turnTime()->Pause();
  const std::string picture = "hud_elements_health_" + std::to_string(team_);  // in the colour of the side
  background_ = &make<runtime::Image>(game.texture(picture));                  // StageResized stretches it
  background_->smoothing = false;
  background_->alpha = 0.5;
  tileLayer_ = Add(game.make<UIComponent>());
  AddMenu();
  ShowSection(game.cards.CARDS_UNITS);
  StageResized();
}

// Adds the buttons at the left edge: one for each kind of card, and one that closes the window.
void WindowDebugCardSetter::AddMenu() {
  const auto addButton = [this](double y, const char* label, std::function<void()> press) {
    const runtime::Point place{60, y};
    const runtime::PicturePtr picture = DebugButton::plate(/*width=*/100, /*height=*/25);
    Add(game.make<DebugButton>(place, picture, label, /*textSize=*/20, std::move(press)));
  };
  const Cards& cards = game.cards;
  addButton(100, "UNITS", [this, &cards] { ShowSection(cards.CARDS_UNITS); });
  addButton(130, "SPELLS", [this, &cards] { ShowSection(cards.CARDS_DEBUFFS); });
  addButton(160, "WEAPONS", [this, &cards] { ShowSection(cards.CARDS_WEAPONS); });
  addButton(190, "SPECIALS", [this, &cards] { ShowSection(cards.CARDS_SPECIALS); });

  const auto close = [this] {
    if (game.gui.turnTime()) game.gui.turnTime()->Resume();
    game.gui.CloseWindow(this);
  };
  addButton(Game::screenBaseHeight - 20, "CLOSE", close);
}

// Called when the window has been closed.
void WindowDebugCardSetter::Removed() {
  tiles_.clear();
  tileLayer_ = nullptr;
  background_ = nullptr;
  Window::Removed();
}

// Called when the size of the screen changes. Lets the background cover the whole screen.
void WindowDebugCardSetter::StageResized() {
  setScale(game.screenScaleFactor);
  if (!background_) return;  // the window isn't open yet
  constexpr double margin = 10;
  background_->setPosition({-margin, -margin});
  background_->setWidth(game.screenWidth / scaleX + 2 * margin);
  background_->setHeight(game.screenHeight / scaleY + 2 * margin);
}

// Tiles

// Replaces the tiles by those of these cards.
void WindowDebugCardSetter::ShowSection(const std::vector<const CardInfo*>& cards) {
  while (!tiles_.empty()) {
    tileLayer_->Remove(tiles_.back()->button);
    tiles_.pop_back();
  }
  tileLayer_->y = 0;  // scrolls back to the first row
  for (std::size_t i = 0; i < cards.size(); ++i) {
    const std::size_t column = i % columns;
    const std::size_t row = i / columns;
    const runtime::Point place{375 + tilePitch * column, 200 + tilePitch * row};
    AddTile(*cards[i], place);
  }
}

// Adds a card that the developer can pick.
void WindowDebugCardSetter::AddTile(const CardInfo& info, runtime::Point place) {
  Tile& tile = *tiles_.emplace_back(std::make_unique<Tile>());
  tile.info = &info;
  tile.values = info.params;
  tile.button = game.make<UIButton>(place.x, place.y);
  tile.button->isMorvShape = true;  // only reacts within the card's diamond
  tile.button->setScale(0.5);
  tile.button->callback = [this, &tile] { Pick(tile); };
  tileLayer_->Add(tile.button);
  Draw(tile);
  AddTileButtons(tile);
}

// Adds the buttons that change the card before it is picked. Spells and weapons have none.
void WindowDebugCardSetter::AddTileButtons(Tile& tile) {
  const auto addButton = [&](runtime::Point place, int width, const char* label,
                             std::function<void()> press) {
    const runtime::PicturePtr picture = DebugButton::plate(width, /*height=*/40);
    auto* button = game.make<DebugButton>(place, picture, label, /*textSize=*/30, std::move(press));
    button->alpha = 0.75;
    tile.button->Add(button);
  };
  const auto toggleSkilled = [this, &tile] {
    tile.isSkilled = !tile.isSkilled;
    Draw(tile);
  };
  const CardInfo& card = *tile.info;
  if (card.isUnit()) {
    const bool hasSkill = !card.skillText.empty();
    addButton({-130, -130}, /*width=*/40, "-", [this, &tile] { ChangeLevel(tile, /*by=*/-1); });
    addButton({130, -130}, /*width=*/40, "+", [this, &tile] { ChangeLevel(tile, /*by=*/1); });
    if (hasSkill) addButton({0, 130}, /*width=*/240, "TOGGLE SKILL", toggleSkilled);
  } else if (card.kind == CardInfo::ID_SPECIAL) {
    // `isSkilled` marks the black version of a special card.
    addButton({0, 130}, /*width=*/240, "TOGGLE BLACK", toggleSkilled);
  }
}

// Shows the card in its current state, with its id above it. Replaces the picture of the previous state.
void WindowDebugCardSetter::Draw(const Tile& tile) {
  constexpr const char* faceName = "face";
  runtime::DisplayObject* oldPicture = tile.button->childByName(faceName);
  if (oldPicture) oldPicture->removeFromParent();
  const auto picture = std::make_shared<runtime::Container>();
  picture->name = faceName;
  tile.button->addChildAt(picture, /*index=*/0);  // behind the tile's buttons

  const CardInfo& card = *tile.info;
  CardFace& face = addBareFace(game, *picture, card, team_);
  if (card.isUnit()) face.tintFrame(game.colorOfElement(card.element));
  if (tile.isSkilled) face.showSkilled();
  face.showValues(tile.values);

  runtime::TextField& label = AddText(runtime::toUpper(card.name), {.size = 36}, picture.get());
  label.setPosition({-label.width() / 2, -205});
}

// Changes the number of the unit's upgrades by `by`.
void WindowDebugCardSetter::ChangeLevel(Tile& tile, int by) {
  tile.level += by;
  tile.values = raisedCorners(*tile.info, tile.level);
  Draw(tile);
}

void WindowDebugCardSetter::Pick(const Tile& tile) {
  const bool wasScrolling = scrolledDistance_ > tapTolerance;
  if (wasScrolling) return;
  UICardsHub* hand = game.gui.side(team_).hub;
  CardObject* selected = hand ? hand->currentSelected() : nullptr;
  if (!selected) return;

  const int handIndex = selected->inHubID;  // read first, because replaceCard changes it
  replaceCard(*hand, *selected, {*tile.info, tile.level, tile.isSkilled});
  const bool isInHarness = game.sendToPeer != nullptr;
  if (isInHarness) SendToPeer(tile, handIndex);
}

// The harness

// In the developers' harness, the other battle has to replace the same card. The message contains the card,
// the side, the level, whether the card is skilled, and its index in the hand. The relay removes the side,
// because the receiver only replaces cards of its opponent:
//
//   sent:     COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3
//   received: COMMAND*DEBUGCARD*c_red_pirate*2*1*3
void WindowDebugCardSetter::SendToPeer(const Tile& tile, int handIndex) const {
  const std::string side = std::to_string(team_);
  const std::string level = std::to_string(tile.level);
  const std::string isSkilled = tile.isSkilled ? "1" : "0";
  const std::string index = std::to_string(handIndex);
  const std::string message =
      runtime::join({"COMMAND", "DEBUGCARD", tile.info->name, side, level, isSkilled, index}, "*");
  game.sendToPeer(message);
}

// Reads the received form of the message.
void ReplaceCardOfOpponent(Game& game, const std::vector<std::string>& message) {
  enum { COMMAND, KIND, CARD, LEVEL, IS_SKILLED, HAND_INDEX };
  const CardInfo* newCard = game.cards.find(message.at(CARD));
  if (!newCard || !game.gui.enemyHub()) throw std::runtime_error("unknown card");
  const int level = runtime::toInteger(std::string_view(message.at(LEVEL)));
  const bool isSkilled = message.at(IS_SKILLED) != "0";
  const int handIndex = runtime::toInteger(std::string_view(message.at(HAND_INDEX)));

  UICardsHub& hand = *game.gui.enemyHub();
  CardObject* oldCard = hand.list().at(handIndex);  // throws if there is no such card
  replaceCard(hand, *oldCard, {*newCard, level, isSkilled});
}

// Scrolling

// Called in each frame. Scrolls the tiles while the pointer is dragged.
void WindowDebugCardSetter::Update(double) {
  const int y = game.input.mouseY;
  if (game.input.mousePressed()) {  // only true in the first frame of a press
    scrolledDistance_ = 0;
    previousY_ = y;
  }
  const double movement = (y - previousY_) / scaleY;
  previousY_ = y;
  const bool isDragged = game.input.mouseDown() && movement != 0;
  if (!isDragged || tiles_.empty()) return;
  scrolledDistance_ += std::abs(movement);
  ScrollBy(movement);
}

// Moves the tiles, but not so far that all of them leave the screen.
void WindowDebugCardSetter::ScrollBy(double movement) {
  const double tilesBottom = tileLayer_->getBounds(tileLayer_).bottom();
  constexpr double firstRowBottom = 2 * tilePitch;  // in the layer, like `tilesBottom`
  const double screenBottom = game.screenHeight / scaleY;
  // The tiles can be moved up until only the last row is visible, and down until only the first one is.
  const double highestY = std::min(0.0, tilePitch - tilesBottom);       // the last row at the screen's top
  const double lowestY = std::max(0.0, screenBottom - firstRowBottom);  // the first row at its bottom
  tileLayer_->y = std::clamp(tileLayer_->y + movement, highestY, lowestY);
}

}  // namespace battle
