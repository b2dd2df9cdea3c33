#include "battle/cards/card_cell.h"

#include <algorithm>
#include <utility>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/cell_light.h"
#include "battle/game.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

constexpr std::array elementsOfSpells{Element::AIR, Element::FIRE, Element::WATER, Element::EARTH};

}  // namespace

CardObjectUnit* unitOn(const CardCell* cell) {
  if (!cell) return nullptr;
  return dynamic_cast<CardObjectUnit*>(cell->childCard);  // null for a spell
}

bool withinReach(const CardCell& one, const CardCell& other) {
  const int distance = FMath::Dist(one.x, one.y, other.x, other.y);
  return distance <= Game::CARD_CARD_TEST_SIZE;  // a bit more than the distance between neighbouring cells
}

void LayCells(Game& game, const std::string& mapName) {
  Scene& scene = game.scene;
  while (!scene.cells.empty()) {
    CardCell* oldCell = scene.cells.back();
    scene.Remove(oldCell);  // also removes it from `scene.cells`
  }

  game.grid.Create(mapName);  // reads the map into `points`
  const std::vector<CellData>& points = game.grid.points;
  for (std::size_t index = 0; index < points.size(); ++index) {
    auto* cell = game.make<CardCell>(points[index]);
    cell->id = static_cast<int>(index);
    scene.Add(cell, scene.cellsContainer);
  }

  // The lights are added last, so that they are in front of all cells.
  for (CardCell* cell : scene.cells) cell->AddLight();
}

CardCell::CardCell(Game& game, const CellData& data)
    : Entity(game, data.x, data.y),
      team(data.team),
      element(data.element),
      isForUnits_(data.type == CellData::FOR_UNITS) {
  isCollidable = true;  // can be tapped
  isMorvShape = true;   // a diamond
}

// Called when the cell has been added to the scene. Creates its pictures, and adds it to the lists of cells.
void CardCell::Added() {
  Entity::Added();
  name = "CardCell_" + std::to_string(id);
  for (const char* spellElement : elementsOfSpells) debuffs[spellElement] = 0;  // no spell reaches it yet

  const char* framePicture = isForUnits() ? "cell_unit" : "cell_spell";
  frame = &make<runtime::Image>(game.texture(framePicture)).center();
  const bool hasElement = !element.empty();
  if (hasElement) make<runtime::Image>(game.texture("ele_" + element)).center();
  setScale(game.assetsScaleFactor);
  if (game.application.device.debug) {  // developers also see the id
    make<runtime::TextField>(game.font, std::to_string(id), runtime::TextField::Style{.size = 35});
  }

  game.scene.cells.push_back(this);
  if (isForUnits()) {
    game.scene.unitCells.push_back(this);
  } else {
    game.scene.supportCells.push_back(this);
  }
}

// Called when the cell has been removed from the scene, for example before another map is laid.
void CardCell::Removed() {
  std::erase(game.scene.cells, this);
  std::erase(game.scene.unitCells, this);
  std::erase(game.scene.supportCells, this);
  childCard = nullptr;
  frame = elementGround_ = elementGlow_ = nullptr;  // Entity::Removed removes these pictures
  if (light_) light_->removeFromParent();           // the light isn't one of the cell's children
  light_ = nullptr;
  Entity::Removed();
}

void CardCell::SetElement(const std::string& newElement) {
  element = newElement;
  frame->visible = false;  // replaced by the picture of the ground
  if (elementGround_) elementGround_->removeFromParent();
  const auto ground = std::make_shared<runtime::Image>(game.texture("cell_" + newElement));
  elementGround_ = &ground->center();
  addChildAt(ground, /*index=*/0);  // behind the cell's other pictures
}

// The neighbourhood

void CardCell::UpdateState() {
  if (!areNeighboursKnown_) FindNeighbours();
  UpdateInfluences();
  UpdateDebuffs();
}

// Fills `connections`. Called only once, because cells never move.
void CardCell::FindNeighbours() {
  areNeighboursKnown_ = true;
  for (CardCell* other : game.scene.unitCells) {
    const bool isNeighbour = other != this && withinReach(*this, *other);
    if (!isNeighbour) continue;
    const Direction direction = directionTo(*other);
    connections[direction] = other;
    ++connectionsCount;
  }
}

// Returns on which side of this cell the neighbouring cell is.
CardCell::Direction CardCell::directionTo(const CardCell& neighbour) const {
  if (neighbour.y < y) return up;  // y increases downwards
  if (neighbour.x > x) return right;
  if (neighbour.y > y) return down;
  return left;
}

// Finds the corners with which the neighbouring cards face this cell. Takes the directions from the cells,
// because the cards may be shaking or still moving.
void CardCell::UpdateInfluences() {
  influencePlayer.fill(0);
  influenceEnemy.fill(0);
  influencedByPlayer = influencedByEnemy = false;
  for (int direction = 0; direction < 4; ++direction) {
    const CardCell* neighbour = connections[direction];
    const CardObject* card = neighbour ? neighbour->childCard : nullptr;
    if (!card) continue;

    const int corner = card->params[facingCorner(direction)];
    if (card->isPlayers()) {
      influencePlayer[direction] = corner;
      influencedByPlayer = true;
    } else {
      influenceEnemy[direction] = corner;
      influencedByEnemy = true;
    }
  }
}

// Finds the spells that reach this cell.
void CardCell::UpdateDebuffs() {
  for (auto& [spellElement, power] : debuffs) power = 0;
  debuffCards.clear();
  for (CardObjectSpell* spell : game.scene.spells) {
    const CardCell* cellOfSpell = spell->parentCell;  // null if the spell is about to leave the board
    const bool reachesThisCell = cellOfSpell && withinReach(*cellOfSpell, *this);
    if (!reachesThisCell) continue;

    const int power = spell->params[0];
    debuffs[spell->cardInfo->element] = power;  // replaces that of an earlier spell of the same element
    debuffCards.push_back(spell);
  }
  debuffed = !debuffCards.empty();
}

// Lights

// The light is drawn in front of all cells, so that the cells needn't be redrawn when it changes.
void CardCell::AddLight() {
  const char* picture = isForUnits() ? "cell_units_glow" : "cell_spells_glow";
  light_ = std::make_shared<CellLight>(game.texture(picture));
  light_->center().setPosition(position());
  light_->setScale(2 * game.assetsScaleFactor);  // the picture has half the size of a cell
  game.scene.cellsContainer->addChild(light_);
}

bool CardCell::isGlowed() const { return light_ && light_->isOn(); }

void CardCell::Glow(bool on) {
  if (!light_) return;
  const bool canBeTapped = isCollidable;
  const bool isFree = childCard == nullptr;
  if (on && canBeTapped && isFree) {
    light_->SwitchOn();
    setUpdatable(true);  // lets Update change the brightness in each frame
  } else {
    light_->SwitchOff();
  }
}

void CardCell::GlowElement(bool on) {
  if (!on) {
    if (elementGlow_) elementGlow_->removeFromParent();
    elementGlow_ = nullptr;
    return;
  }
  const bool isOnAlready = elementGlow_ != nullptr;
  const bool hasElement = !element.empty();
  if (isOnAlready || !hasElement) return;

  elementGlow_ = &make<runtime::Image>(game.texture("ele_glow")).center();
  elementGlow_->setScale(2);
  elementGlow_->alpha = 0.5;
  elementGlow_->blendMode = runtime::BlendMode::add;
  elementGlow_->tint = game.colorOfElement(element);
}

// Called in each frame while the light is on or fading out.
void CardCell::Update(double seconds) {
  if (!light_) return;
  light_->Update(seconds);
  if (!light_->visible) setUpdatable(false);  // there is nothing to do until the light is switched on again
}

}  // namespace battle
