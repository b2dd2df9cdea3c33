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
  for (int& corner : corners) corner = corner == 0 ? 0 : std::max(0, corner + level);
  return corners;
}

}  // namespace

CardObject* replaceCard(UICardsHub& hand, CardObject& old, const CardInfo& info, int level, bool isSkilled) {
  hand.currentSelected = &old;
  CardObject* card = hand.AddCard(&info, {.removeCurrentSelected = true});
  old.isReplacing = false;
  hand.game.scene.Remove(&old);
  if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
    unit->params = raisedCorners(info, level);
    unit->grinds.fill(level);
    unit->level = level + 1;
    unit->UpdateParamsTexts();
  }
  if (!isSkilled || info.id == CardInfo::ID_DEBUFF || info.id == CardInfo::ID_WEAPON) return card;
  card->isSkilled = true;
  if (auto* special = dynamic_cast<CardObjectSpecial*>(card)) special->CreateBlackFrame();
  card->CreateSkilledImages();
  return card;
}

WindowDebugCardSetter::WindowDebugCardSetter(Game& game, int team) : Window(game), team_(team) {
  isCollidable = true;
  setUpdatable(true);
}

void WindowDebugCardSetter::Added() {
  Window::Added();
  game.gui.CloseWindowsForMessageBox(this);
  if (game.gui.turnTime) game.gui.turnTime->Pause();
  auto& ground = make<runtime::Image>(game.texture("hud_elements_health_" + std::to_string(team_)));
  ground.smoothing = false;
  ground.alpha = 0.5;
  tiles_ = Add(game.make<UIComponent>());

  const auto add = [this](double y, const char* label, std::function<void()> press) {
    auto* button = game.make<DebugButton>(runtime::Point{60, y}, DebugButton::plate(100, 25), label, 20,
                                          std::move(press));
    Add(button);
  };
  const Cards& cards = game.cards;
  add(100, "UNITS", [this, &cards] { ShowSection(cards.CARDS_UNITS); });
  add(130, "SPELLS", [this, &cards] { ShowSection(cards.CARDS_DEBUFFS); });
  add(160, "WEAPONS", [this, &cards] { ShowSection(cards.CARDS_WEAPONS); });
  add(190, "SPECIALS", [this, &cards] { ShowSection(cards.CARDS_SPECIALS); });
  add(Game::screenBaseHeight - 20, "CLOSE", [this] {
    if (game.gui.turnTime) game.gui.turnTime->Resume();
    game.gui.CloseWindow(this);
  });
  ShowSection(cards.CARDS_UNITS);
  StageResized();
}

void WindowDebugCardSetter::Removed() {
  shown_.clear();
  tiles_ = nullptr;
  Window::Removed();
}

void WindowDebugCardSetter::StageResized() {
  setScale(game.screenScaleFactor);
  if (numChildren() == 0) return;
  runtime::DisplayObject& ground = childAt(0);
  ground.setPosition({-10, -10});
  ground.setWidth(game.screenWidth / scaleX + 20);
  ground.setHeight(game.screenHeight / scaleY + 20);
}

// Tiles

void WindowDebugCardSetter::ShowSection(const std::vector<const CardInfo*>& cards) {
  while (!shown_.empty()) {
    tiles_->Remove(shown_.back()->button);
    shown_.pop_back();
  }
  tiles_->y = 0;
  for (std::size_t i = 0; i < cards.size(); ++i) {
    AddTile(*cards[i], {375 + tilePitch * (i % columns), 200 + tilePitch * (i / columns)});
  }
}

void WindowDebugCardSetter::AddTile(const CardInfo& info, runtime::Point place) {
  Tile& tile = *shown_.emplace_back(std::make_unique<Tile>());
  tile.info = &info;
  tile.values = info.params;
  tile.button = game.make<UIButton>(place.x, place.y);
  tile.button->isMorvShape = true;
  tile.button->setScale(0.5);
  tile.button->callback = [this, &tile] { Pick(tile); };
  tiles_->Add(tile.button);
  Draw(tile);

  const auto add = [&](runtime::Point at, int width, const char* label, std::function<void()> press) {
    auto* button = game.make<DebugButton>(at, DebugButton::plate(width, 40), label, 30, std::move(press));
    button->alpha = 0.75;
    tile.button->Add(button);
  };
  const bool isUnit = info.id == CardInfo::ID_FIGHTER;
  if (isUnit) {
    add({-130, -130}, 40, "-", [this, &tile] { Raise(tile, -1); });
    add({130, -130}, 40, "+", [this, &tile] { Raise(tile, 1); });
  }
  if (isUnit ? !info.skillText.empty() : info.id == CardInfo::ID_SPECIAL) {
    add({0, 130}, 240, isUnit ? "TOGGLE SKILL" : "TOGGLE BLACK", [this, &tile] {
      tile.isSkilled = !tile.isSkilled;
      Draw(tile);
    });
  }
}

// The card's face is drawn behind the tile's buttons.
void WindowDebugCardSetter::Draw(const Tile& tile) {
  if (auto* last = tile.button->childByName("face")) last->removeFromParent();
  auto picture = std::make_shared<runtime::Container>();
  picture->name = "face";
  tile.button->addChildAt(picture, 0);
  auto& face = addBareFace(game, *picture, *tile.info, team_);
  if (tile.info->id == CardInfo::ID_FIGHTER) face.tintFrame(game.colorOfElement(tile.info->element));
  if (tile.isSkilled) face.showSkilled();
  face.showValues(tile.values);
  const auto& images = game.session.cardImages;  // contains all cards; the atlas only has those of the decks
  if (const auto image = images.find(tile.info->name); !face.portrait.texture && image != images.end()) {
    face.portrait.texture = std::make_shared<runtime::Texture>(image->second);
    face.portrait.center();
  }
  auto& name = AddText(runtime::toUpper(tile.info->name), {.size = 36}, picture.get());
  name.setPosition({-name.width() / 2, -205});
}

void WindowDebugCardSetter::Raise(Tile& tile, int by) {
  tile.level += by;
  tile.values = raisedCorners(*tile.info, tile.level);
  Draw(tile);
}

void WindowDebugCardSetter::Pick(const Tile& tile) {
  UICardsHub* hand = game.gui.hub(team_);
  if (scrolled_ > tapTolerance || !hand || !hand->currentSelected) return;
  const int place = hand->currentSelected->inHubID;
  replaceCard(*hand, *hand->currentSelected, *tile.info, tile.level, tile.isSkilled);
  if (!game.sendToPeer) return;
  game.sendToPeer(
      runtime::join({"COMMAND", "DEBUGCARD", tile.info->name, std::to_string(team_),
                     std::to_string(tile.level), tile.isSkilled ? "1" : "0", std::to_string(place)},
                    "*"));
}

void WindowDebugCardSetter::Update(double) {
  const int y = game.input.mouseY;
  if (game.input.mousePressed) {
    scrolled_ = 0;
    lastY_ = y;
  }
  const double way = (y - std::exchange(lastY_, y)) / scaleY;
  if (!game.input.mouseDown || way == 0 || shown_.empty()) return;
  scrolled_ += std::abs(way);
  const double height = tiles_->getBounds(tiles_).bottom();
  tiles_->y = std::clamp(tiles_->y + way, std::min(0.0, tilePitch - height),
                         std::max(0.0, game.screenHeight / scaleY - 2 * tilePitch));
}

}  // namespace battle
