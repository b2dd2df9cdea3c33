#include "battle/board/scene.h"

#include <algorithm>
#include <cmath>

#include "battle/board/card_cell.h"
#include "battle/board/grid.h"
#include "battle/board/surroundings.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/turn_banner.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "battle/input.h"
#include "battle/modes/game_mode.h"
#include "battle/modes/mode_base.h"
#include "battle/specials/special.h"
#include "battle/user.h"
#include "runtime/lists.h"

namespace battle {

namespace {

constexpr int framesBetweenFits = 30;
constexpr int framesBetweenGlows = 300;
constexpr double easing = 5;  // of zoom and pan, a second

}  // namespace

struct Scene::View {
  runtime::Container* world = nullptr;
  Surroundings surroundings;

  double desiredZoom = 1;
  int panX = 0, panY = 0, velocityX = 0, velocityY = 0;
  int framesToFit = 0;

  bool tickRises = true;
  int framesToGlow = 0;

  UIButton* pressed = nullptr;
  bool touchEnded = false;
};

Scene::Scene(Game& game) : game_(game), view_(std::make_shared<View>()) {}

// Life

void Scene::Create() {
  isPaused = false;
  canFitView = autoFitView = canPan = canZoom = true;
  *view_ = {};

  view_->surroundings.background = &make<runtime::Container>();
  runtime::Container& world = make<runtime::Container>();
  view_->world = &world;
  cellsContainer = &world.make<runtime::Container>();
  cardsContainer = &world.make<runtime::Container>();
  unitsContainer = &cardsContainer->make<runtime::Container>();
  spellsContainer = &cardsContainer->make<runtime::Container>();
  containerLights = &world.make<runtime::Container>();
  containerLights->blendMode = runtime::BlendMode::add;
  CONTAINER_EFFECTS = &world.make<runtime::Container>();

  game_.user.TakeStartHealth();
  game_.enemy.TakeStartHealth();
  CreateField();
  view_->surroundings.Create(game_, world);

  addChild(game_.gui);
  game_.gui.Create();
  if (game_.traits().tools != ToolSet::none) game_.gui.OpenWindow<WindowTools>();

  ModeBase& mode = *game_.mode;
  const bool isLiveDuel = game_.current == GameMode::PVP && !game_.inConnectEmulationMode;
  if (!isLiveDuel) mode.opponentReady = true;
  if (!game_.isDuel()) {
    mode.Start();
  } else if (mode.opponentReady) {
    game_.playerInput.isBlocked = true;
    game_.gui.OpenWindow<WindowTurnSelection>();
  } else {
    WaitForOpponent();
  }
  if (game_.isDestroyed()) return;

  game_.gui.CreateDebug();
  StageResized();
}

void Scene::WaitForOpponent() {
  WindowPlask::Settings box;
  box.titleType = "waiting";
  box.noHeader = true;
  box.descriptionText = game_.Text(TextBank::OPPONENT_WAITING);
  box.isInfoPlask = true;
  box.isExitButton = true;
  box.buttonsBlockDelay = 4000;
  box.cancelCallback = [&game = game_] {
    game.ClearAll();
    game.lobby.Leave(&Lobby::Commands::MultiplayerPvPSession_Retreat);
    game.lobby.Leave(&Lobby::Commands::MultiplayerPvPSession_OnFinish);
  };
  game_.gui.OpenWindow<WindowPlask>(std::move(box));
}

void Scene::CreateField(const std::string& mapName) {
  while (!cells.empty()) Remove(cells.back());
  game_.grid.Create(mapName);
  for (std::size_t i = 0; i < game_.grid.points.size(); ++i) {
    const CellData& point = game_.grid.points[i];
    auto* cell = game_.make<CardCell>(point.x, point.y, point.type, point.team);
    cell->element = point.element;
    cell->id = static_cast<int>(i);
    Add(cell, cellsContainer);
  }
}

void Scene::Destroy() {
  const auto listed = _ENTITY_LIST;
  for (Entity* entity : listed) {
    if (!entity->isRemoved) entity->Removed();
  }
  game_.user.Clear();
  game_.enemy.Clear();
  game_.gui.StopTurnTime();
  game_.gui.Clear();
  game_.grid.Destroy();

  _ENTITY_LIST.clear();
  _UPDATE_LIST.clear();
  cells.clear(), unitCells.clear(), supportCells.clear();
  cards.clear(), units.clear(), myUnits.clear(), enemyUnits.clear(), spells.clear();
  lastClickedEntity = nullptr;
  currentGlobalEffect = nullptr;
  removeChildren();
  cellsContainer = cardsContainer = unitsContainer = spellsContainer = containerLights = CONTAINER_EFFECTS =
      nullptr;
  *view_ = {};
}

// Entities

bool Scene::add(Entity* entity, runtime::Container* container) {
  if (!entity || !view_->world || game_.isDestroying() || game_.isDestroyed()) return false;
  (container ? *container : *view_->world).addChild(*entity);
  std::erase(_ENTITY_LIST, entity);
  _ENTITY_LIST.push_back(entity);
  entity->Added();
  if (entity->isUpdatable()) AddToUpdate(*entity);
  return true;
}

void Scene::Remove(Entity* entity) {
  if (!entity || game_.isDestroyed()) return;
  std::erase(_ENTITY_LIST, entity);
  entity->removeFromParent();
  RemoveFromUpdate(*entity);
  if (!entity->isRemoved) entity->Removed();
}

void Scene::Forget(const Entity& entity) {
  if (lastClickedEntity == &entity) lastClickedEntity = nullptr;
  if (view_->pressed == &entity) view_->pressed = nullptr;
}

void Scene::AddToUpdate(Entity& entity) { runtime::addOnce(_UPDATE_LIST, &entity); }

void Scene::RemoveFromUpdate(Entity& entity) { std::erase(_UPDATE_LIST, &entity); }

// The frame

void Scene::Update(double seconds) {
  View& view = *view_;
  if (!view.world) return;
  if (view.touchEnded) {
    game_.gui.isTouched = false;
    view.touchEnded = false;
  }
  Pulse(seconds);

  if (canZoom && std::abs(view.desiredZoom - zoom) > 0.001) {
    zoom += (view.desiredZoom - zoom) * std::min(1.0, seconds * easing);
    view.world->setScale(zoom);
  }
  if (autoFitView && view.framesToFit > 0 && view.framesToFit-- == framesBetweenFits) FitToView();

  // Entities that leave during the walk shorten the list; those that join wait for the next frame.
  for (std::size_t i = _UPDATE_LIST.size(); i-- > 0;) {
    if (i >= _UPDATE_LIST.size()) continue;
    Entity& entity = *_UPDATE_LIST[i];
    if (!isPaused || !entity.pausable) entity.Update(seconds);
    if (!view.world) return;  // the battle has ended in there
  }

  if (canPan) UpdatePan(seconds);
  if (game_.input.mousePressed || game_.input.mouseReleased) FindTouched();
}

void Scene::Pulse(double seconds) {
  View& view = *view_;
  tick += view.tickRises ? seconds : -seconds;
  if (view.tickRises ? tick >= 1 : tick <= 0) {
    tick = view.tickRises ? 1 : 0;
    view.tickRises = !view.tickRises;
  }
  if (cardMarkerGlowAlpha > 0) {
    cardMarkerGlowAlpha -= seconds;
  } else if (view.framesToGlow++ == framesBetweenGlows) {
    view.framesToGlow = 0;
    cardMarkerGlowAlpha = 1;
  }
}

// View

void Scene::UpdatePan(double seconds) {
  View& view = *view_;
  const auto step = [&](int& position, int& velocity, int limit) {
    if (const int next = position + velocity; next > -limit && next < limit) position = next;
    position = std::clamp(position, 0, limit);
    velocity = static_cast<int>(velocity - velocity * std::min(1.0, seconds * easing));
  };
  const int width = game_.screenWidth, height = game_.screenHeight;
  step(view.panX, view.velocityX, width);
  step(view.panY, view.velocityY, height);
  view.world->setPosition({double(view.panX), double(view.panY)});
  view.surroundings.Pan(view.panX, view.panY, width, height);
}

void Scene::SceneMoved(double dx, double dy) {
  if (game_.gui.isTouched) return;
  view_->velocityX = static_cast<int>(-dx);
  view_->velocityY = static_cast<int>(-dy);
}

runtime::Rectangle Scene::freeScreen() const {
  const runtime::Rectangle free = game_.gui.freeRectangle();
  return free.empty() ? runtime::Rectangle{0, 0, double(game_.screenWidth), double(game_.screenHeight)}
                      : free;
}

void Scene::FocusTo(int x, int y) {
  if (!view_->world) return;
  const runtime::Point middle = freeScreen().center();
  view_->panX = static_cast<int>(middle.x - x * zoom);
  view_->panY = static_cast<int>(middle.y - y * zoom);
  view_->world->setPosition({double(view_->panX), double(view_->panY)});
}

void Scene::ZoomTo(double value, bool immediately) {
  view_->desiredZoom = value;
  if (!immediately || !view_->world) return;
  zoom = value;
  view_->world->setScale(zoom);
}

void Scene::FitToView() {
  if (!canFitView || !view_->world || cells.empty()) return;
  constexpr double half = Game::MORV_SIZE / 2.0;
  runtime::Rectangle board;
  for (const CardCell* cell : cells) {
    board = board.united({cell->x - half, cell->y - half, 2 * half, 2 * half});
  }
  const runtime::Rectangle free = freeScreen();
  ZoomTo(std::min(free.width / board.width, free.height / board.height), true);
  if (auto* tools = game_.gui.GetWindow<WindowTools>()) tools->ResetZoomStep();
}

void Scene::StageResized() {
  if (!view_->world) return;
  view_->surroundings.Resize(game_);
  game_.gui.StageResized();
  if (autoFitView) {
    FitToView();
    FocusTo(0, 0);
  }
  if (view_->framesToFit <= 0) view_->framesToFit = framesBetweenFits;
  const auto listed = _ENTITY_LIST;
  for (auto entity = listed.rbegin(); entity != listed.rend(); ++entity) (*entity)->StageResized();
}

int Scene::worldX() const { return view_->world ? static_cast<int>(view_->world->x) : 0; }
int Scene::worldY() const { return view_->world ? static_cast<int>(view_->world->y) : 0; }

runtime::Point Scene::toWorld(runtime::Point stagePoint) const {
  return view_->world ? view_->world->globalToLocal(stagePoint) : stagePoint;
}
runtime::Point Scene::toStage(runtime::Point worldPoint) const {
  return view_->world ? view_->world->localToGlobal(worldPoint) : worldPoint;
}
runtime::Point Scene::cornerOf(int team) const { return toWorld({team == 0 ? 0.0 : game_.screenWidth, 0}); }

// Taps

void Scene::FindTouched() {
  View& view = *view_;
  const Input& input = game_.input;
  Entity* hit = nullptr;
  for (auto place = _ENTITY_LIST.rbegin(); place != _ENTITY_LIST.rend(); ++place) {
    Entity* entity = *place;
    if (!entity->isCollidable || !entity->stage() || entity->layer <= (hit ? hit->layer : -1)) continue;
    if (hit && hit->parent() == entity) continue;
    if (entity->HitTest(input.mouseX, input.mouseY)) hit = entity;
  }
  lastClickedEntity = hit;

  // A press belongs to the interface until the frame after its release, wherever the finger has gone by then.
  UIButton* pressed = view.pressed;
  if (input.mouseReleased) {
    view.pressed = nullptr;
    view.touchEnded = true;
  }
  auto* component = dynamic_cast<UIComponent*>(hit);
  auto* button = dynamic_cast<UIButton*>(hit);
  if (component && !game_.playerInput.isDrag) {
    const auto* card = dynamic_cast<CardObject*>(hit);
    if (input.mousePressed) {
      game_.gui.isTouched = !card || card->parentHub;
      view.pressed = button;
      if (button) button->Pressed();
    } else if (button) {
      button->Released();
    }
  }
  if (input.mouseReleased && pressed && pressed != button) pressed->isPressed = false;
}

void Scene::StageTouched() {
  if (game_.playerInput.isDrag || !game_.mode) return;
  game_.gui.HideTooltip();
  game_.gui.HideGlobalEffectHint();

  const UICardsHub* hand = game_.gui.myHub;
  if (!lastClickedEntity || game_.gui.isTouched || (hand && hand->isBlocked) || !game_.mode->isPlayerTurn)
    return;
  if (const auto* card = dynamic_cast<CardObject*>(lastClickedEntity)) {
    const bool selectedCanBePlaced = !hand || (hand->currentSelected && hand->currentSelected->canBePlaced);
    if (!card->canBePlaced || !selectedCanBePlaced) return;
  }
  game_.mode->UseCard(lastClickedEntity);
}

void Scene::ToggleCellsGlow(bool alloff, const std::vector<CardCell*>* listToGlow) {
  const auto* selected = dynamic_cast<CardObject*>(lastClickedEntity);
  if (selected && !selected->cardInfo) selected = nullptr;
  const bool started = game_.mode && game_.mode->isStarted;
  if (!selected && !alloff && !started) return;
  if (selected && !selected->canBePlaced) {
    for (CardCell* cell : cells) cell->Glow(false);
    return;
  }

  for (CardCell* cell : cells) {
    const bool admits = listToGlow ? runtime::holds(*listToGlow, cell)
                                   : selected && selected->cardInfo->id == cell->type &&
                                         cell->Admits(selected->cardInfo->element);
    cell->Glow(!alloff && started && admits);
  }

  const bool mayTarget =
      selected && (game_.inConnectEmulationMode || (game_.mode->isPlayerTurn && selected->team == 0));
  const int kind = selected ? selected->cardInfo->id : -1;
  for (CardObject* card : cards) {
    const bool isTarget = mayTarget && ModeBase::CheckCellAccessibility(*selected, card);
    const bool bySpecial = isTarget && kind == CardInfo::ID_SPECIAL;
    if (auto* unit = dynamic_cast<CardObjectUnit*>(card)) {
      unit->SpecialSelectorTarget(bySpecial);
      unit->WeaponSelectorTarget(isTarget && kind == CardInfo::ID_WEAPON && unit->weaponPower == 0);
    } else if (auto* spell = dynamic_cast<CardObjectSpell*>(card)) {
      spell->SpecialSelectorTarget(bySpecial);
    }
  }
}

}  // namespace battle
