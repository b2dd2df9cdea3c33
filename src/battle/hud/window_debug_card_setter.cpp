#include "battle/hud/window_debug_card_setter.h"

#include <algorithm>
#include <cmath>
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

Corners raisedCorners(const CardInfo& info, int level) {
  Corners corners = info.params;
  for (int& corner : corners) {
    if (corner != 0) corner = std::max(0, corner + level);  // upgrades leave out corners without a value
  }
  return corners;
}

}  // namespace

CardObject* replaceCard(UICardsHub& hand, CardObject& old, const CardInfo& info, int level, bool isSkilled) {
  hand.RemoveCard(&old, /*addNew=*/false);
  CardObject* card = hand.AddCard(&info);
  // Remove doesn't clean up cards with `isReplacing`, because these only move to another layer.
  old.isReplacing = false;
  hand.game.scene.Remove(&old);
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->params = raisedCorners(info, level);
    unit->grinds.fill(level);  // the upgrades that `params` contains
    unit->level = level + 1;   // cards without upgrades have level 1
    unit->UpdateParamsTexts();
  }
  const bool canBeSkilled = info.id == CardInfo::ID_FIGHTER || info.id == CardInfo::ID_SPECIAL;
  if (!isSkilled || !canBeSkilled) return card;
  card->isSkilled = true;
  if (auto* special = dynamic_cast<CardObjectSpecial*>(card)) special->CreateBlackFrame();
  card->CreateSkilledImages();
  return card;
}

WindowDebugCardSetter::WindowDebugCardSetter(Game& game, int team) : Window(game), team_(team) {
  isCollidable = true;  // taps don't reach what is behind it
  setUpdatable(true);
}

void WindowDebugCardSetter::Added() {
  Window::Added();
  game.gui.CloseWindowsForMessageBox(this);
  if (game.gui.turnTime) game.gui.turnTime->Pause();
  // The background has the colour of the side.
  auto& background = make<runtime::Image>(game.texture("hud_elements_health_" + std::to_string(team_)));
  background.smoothing = false;
  background.alpha = 0.5;
  tileLayer_ = Add(game.make<UIComponent>());

  const auto addButton = [this](double y, const char* label, std::function<void()> press) {
    auto* button = game.make<DebugButton>(runtime::Point{60, y}, DebugButton::plate(100, 25), label, 20,
                                          std::move(press));
    Add(button);
  };
  const Cards& cards = game.cards;
  addButton(100, "UNITS", [this, &cards] { ShowSection(cards.CARDS_UNITS); });
  addButton(130, "SPELLS", [this, &cards] { ShowSection(cards.CARDS_DEBUFFS); });
  addButton(160, "WEAPONS", [this, &cards] { ShowSection(cards.CARDS_WEAPONS); });
  addButton(190, "SPECIALS", [this, &cards] { ShowSection(cards.CARDS_SPECIALS); });
  addButton(Game::screenBaseHeight - 20, "CLOSE", [this] {
    if (game.gui.turnTime) game.gui.turnTime->Resume();
    game.gui.CloseWindow(this);
  });
  ShowSection(cards.CARDS_UNITS);
  StageResized();
}

void WindowDebugCardSetter::Removed() {
  tiles_.clear();
  tileLayer_ = nullptr;
  Window::Removed();
}

void WindowDebugCardSetter::StageResized() {
  setScale(game.screenScaleFactor);
  if (numChildren() == 0) return;
  constexpr double margin = 10;
  runtime::DisplayObject& background = childAt(0);
  background.setPosition({-margin, -margin});
  background.setWidth(game.screenWidth / scaleX + 2 * margin);
  background.setHeight(game.screenHeight / scaleY + 2 * margin);
}

// Tiles

void WindowDebugCardSetter::ShowSection(const std::vector<const CardInfo*>& cards) {
  while (!tiles_.empty()) {
    tileLayer_->Remove(tiles_.back()->button);
    tiles_.pop_back();
  }
  tileLayer_->y = 0;
  for (std::size_t i = 0; i < cards.size(); ++i) {
    AddTile(*cards[i], {375 + tilePitch * (i % columns), 200 + tilePitch * (i / columns)});
  }
}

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

void WindowDebugCardSetter::AddTileButtons(Tile& tile) {
  const auto add = [&](runtime::Point at, int width, const char* label, std::function<void()> press) {
    auto* button = game.make<DebugButton>(at, DebugButton::plate(width, 40), label, 30, std::move(press));
    button->alpha = 0.75;
    tile.button->Add(button);
  };
  const auto toggleSkilled = [this, &tile] {
    tile.isSkilled = !tile.isSkilled;
    Draw(tile);
  };
  if (tile.info->id == CardInfo::ID_FIGHTER) {
    add({-130, -130}, 40, "-", [this, &tile] { ChangeLevel(tile, -1); });
    add({130, -130}, 40, "+", [this, &tile] { ChangeLevel(tile, 1); });
    if (!tile.info->skillText.empty()) add({0, 130}, 240, "TOGGLE SKILL", toggleSkilled);
  } else if (tile.info->id == CardInfo::ID_SPECIAL) {
    add({0, 130}, 240, "TOGGLE BLACK", toggleSkilled);  // `isSkilled` marks the black version of a special
  }
}

// The card's face is drawn behind the tile's buttons.
void WindowDebugCardSetter::Draw(const Tile& tile) {
  if (auto* oldPicture = tile.button->childByName("face")) oldPicture->removeFromParent();
  auto picture = std::make_shared<runtime::Container>();
  picture->name = "face";
  tile.button->addChildAt(picture, 0);
  auto& face = addBareFace(game, *picture, *tile.info, team_);
  if (tile.info->id == CardInfo::ID_FIGHTER) face.tintFrame(game.colorOfElement(tile.info->element));
  if (tile.isSkilled) face.showSkilled();
  face.showValues(tile.values);
  // The atlas only has the portraits of cards in the decks; the session has all.
  const auto& portraits = game.session.cardImages;
  const auto portrait = portraits.find(tile.info->name);
  if (!face.portrait.texture && portrait != portraits.end()) {
    face.portrait.texture = std::make_shared<runtime::Texture>(portrait->second);
    face.portrait.center();
  }
  auto& label = AddText(runtime::toUpper(tile.info->name), {.size = 36}, picture.get());
  label.setPosition({-label.width() / 2, -205});
}

void WindowDebugCardSetter::ChangeLevel(Tile& tile, int by) {
  tile.level += by;
  tile.values = raisedCorners(*tile.info, tile.level);
  Draw(tile);
}

void WindowDebugCardSetter::Pick(const Tile& tile) {
  UICardsHub* hand = game.gui.hub(team_);
  const bool wasScrolling = scrolledDistance_ > tapTolerance;
  if (wasScrolling || !hand || !hand->currentSelected) return;
  const int handIndex = hand->currentSelected->inHubID;
  replaceCard(*hand, *hand->currentSelected, *tile.info, tile.level, tile.isSkilled);
  if (!game.sendToPeer) return;
  // The other battle of the harness has to replace the same card. The message is such as
  // "COMMAND*DEBUGCARD*c_red_pirate*0*2*1*3". The relay removes the side, here 0, from the message.
  game.sendToPeer(
      runtime::join({"COMMAND", "DEBUGCARD", tile.info->name, std::to_string(team_),
                     std::to_string(tile.level), tile.isSkilled ? "1" : "0", std::to_string(handIndex)},
                    "*"));
}

// Scrolls the tiles while the pointer is dragged.
void WindowDebugCardSetter::Update(double) {
  const int y = game.input.mouseY;
  if (game.input.mousePressed) {  // only true in the first frame of a press
    scrolledDistance_ = 0;
    previousY_ = y;
  }
  const double movement = (y - previousY_) / scaleY;
  previousY_ = y;
  if (!game.input.mouseDown || movement == 0 || tiles_.empty()) return;
  scrolledDistance_ += std::abs(movement);

  const double tilesBottom = tileLayer_->getBounds(tileLayer_).bottom();
  constexpr double firstRowBottom = 2 * tilePitch;  // in the layer, like `tilesBottom`
  const double screenBottom = game.screenHeight / scaleY;
  // The tiles can be moved up until only the last row is visible, and down until only the first one is.
  const double highestY = std::min(0.0, tilePitch - tilesBottom);       // the last row at the screen's top
  const double lowestY = std::max(0.0, screenBottom - firstRowBottom);  // the first row at its bottom
  tileLayer_->y = std::clamp(tileLayer_->y + movement, highestY, lowestY);
}

}  // namespace battle
