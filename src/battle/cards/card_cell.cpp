#include "battle/cards/card_cell.h"

#include <algorithm>
#include <utility>

#include "battle/board/grid.h"
#include "battle/board/scene.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/game.h"
#include "runtime/text_field.h"

namespace battle {

namespace {

constexpr std::array debuffElements{Element::AIR, Element::FIRE, Element::WATER, Element::EARTH};

}  // namespace

CardObjectUnit* unitOn(const CardCell* cell) {
  return cell ? dynamic_cast<CardObjectUnit*>(cell->childCard) : nullptr;
}

bool withinReach(const CardCell& one, const CardCell& other) {
  return FMath::Dist(one.x, one.y, other.x, other.y) <= Game::CARD_CARD_TEST_SIZE;
}

void LayCells(Game& game, const std::string& mapName) {
  Scene& scene = game.scene;
  while (!scene.cells.empty()) scene.Remove(scene.cells.back());  // removed cells leave the list
  game.grid.Create(mapName);
  for (std::size_t i = 0; i < game.grid.points.size(); ++i) {
    const CellData& point = game.grid.points[i];
    auto* cell = game.make<CardCell>(point.x, point.y, point.type, point.team);
    cell->element = point.element;
    cell->id = static_cast<int>(i);
    scene.Add(cell, scene.cellsContainer);
  }
  // The lights are added last, so that they are in front of all cells.
  for (CardCell* cell : scene.cells) cell->AddLight();
}

CardCell::CardCell(Game& game, double x, double y, int type, int team)
    : Entity(game, x, y), type(type), team(team) {
  isCollidable = true;
  isMorvShape = true;  // a diamond
}

void CardCell::Added() {
  Entity::Added();
  name = "CardCell_" + std::to_string(id);
  for (const char* debuffElement : debuffElements) debuffs[debuffElement] = 0;

  frame = &make<runtime::Image>(game.texture(isForUnits() ? "cell_unit" : "cell_spell")).center();
  if (!element.empty()) make<runtime::Image>(game.texture(element)).center();
  setScale(game.assetsScaleFactor);
  if (game.application.device.debug) {
    make<runtime::TextField>(game.font, std::to_string(id), runtime::TextField::Style{.size = 35});
  }

  game.scene.cells.push_back(this);
  (isForUnits() ? game.scene.unitCells : game.scene.supportCells).push_back(this);
}

void CardCell::Removed() {
  std::erase(game.scene.cells, this);
  std::erase(game.scene.unitCells, this);
  std::erase(game.scene.supportCells, this);
  childCard = nullptr;
  frame = elementGround_ = elementGlow_ = nullptr;
  if (light_) light_->removeFromParent();
  light_ = nullptr;
  Entity::Removed();
}

void CardCell::SetElement(const std::string& newElement) {
  element = newElement;
  frame->visible = false;  // replaced by the picture of the ground
  if (elementGround_) elementGround_->removeFromParent();
  const auto ground = std::make_shared<runtime::Image>(game.texture("cell_" + newElement));
  elementGround_ = &ground->center();
  addChildAt(ground, 0);  // behind the cell's other pictures
}

CardCell::Direction CardCell::directionTo(const CardCell& neighbour) const {
  if (neighbour.y < y) return up;
  if (neighbour.x > x) return right;
  if (neighbour.y > y) return down;
  return left;
}

// Called only once, because cells never move.
void CardCell::FindNeighbours() {
  areNeighboursKnown_ = true;
  for (CardCell* other : game.scene.unitCells) {
    if (other == this || !withinReach(*this, *other)) continue;
    connections[directionTo(*other)] = other;
    ++connectionsCount;
  }
}

void CardCell::UpdateState() {
  if (!areNeighboursKnown_) FindNeighbours();
  UpdateInfluences();
  UpdateDebuffs();
}

// Finds the corners with which the neighbouring cards face this cell. Takes the directions from the cells,
// because the cards may be shaking or still moving.
void CardCell::UpdateInfluences() {
  influencePlayer.fill(0);
  influenceEnemy.fill(0);
  influencedByPlayer = influencedByEnemy = false;
  for (int direction = 0; direction < 4; ++direction) {
    const CardObject* card = connections[direction] ? connections[direction]->childCard : nullptr;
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
  for (auto& [debuffElement, power] : debuffs) power = 0;
  debuffCards.clear();
  for (CardObjectSpell* spell : game.scene.spells) {
    if (!spell->parentCell || !withinReach(*spell->parentCell, *this)) continue;
    debuffs[spell->cardInfo->element] = spell->params[0];
    debuffCards.push_back(spell);
  }
  debuffed = !debuffCards.empty();
}

void CardCell::AddLight() {
  const char* picture = isForUnits() ? "cell_units_glow" : "cell_spells_glow";
  light_ = std::make_shared<runtime::Image>(game.texture(picture));
  light_->center().setPosition(position());
  light_->setScale(2 * game.assetsScaleFactor);  // the picture has half the size of a cell
  light_->visible = false;
  game.scene.cellsContainer->addChild(light_);
}

void CardCell::Glow(bool on) {
  const bool canTakeCard = isCollidable && !childCard;
  isGlowing_ = on && canTakeCard;
  if (!isGlowing_ || !light_) return;  // Update fades the light out

  setUpdatable(true);
  light_->visible = true;
  isBrightening_ = true;
}

void CardCell::GlowElement(bool on) {
  if (!on) {
    if (elementGlow_) elementGlow_->removeFromParent();
    elementGlow_ = nullptr;
    return;
  }
  if (elementGlow_ || element.empty()) return;

  elementGlow_ = &make<runtime::Image>(game.texture("ele_glow")).center();
  elementGlow_->setScale(2);
  elementGlow_->alpha = 0.5;
  elementGlow_->blendMode = runtime::BlendMode::add;
  const std::string elementName = element.substr(element.find('_') + 1);  // "fire" if `element` is "ele_fire"
  elementGlow_->tint = game.colorOfElement(elementName);
}

void CardCell::Update(double seconds) {
  if (!light_) return;
  if (isGlowing_) {
    PulseLight(seconds);
  } else {
    FadeLightOut(seconds);
  }
}

void CardCell::FadeLightOut(double seconds) {
  light_->alpha -= 2 * seconds;
  if (light_->alpha > 0) return;
  light_->alpha = 0;
  light_->visible = false;
  setUpdatable(false);
}

// Brightens the light, then lets it pulse between `dimmest` and full brightness.
void CardCell::PulseLight(double seconds) {
  constexpr double dimmest = 0.75;
  double& alpha = light_->alpha;
  if (isBrightening_) {
    const double speed = alpha < dimmest ? 2 : 1;
    alpha = std::min(1.0, alpha + speed * seconds);
    isBrightening_ = alpha < 1;
  } else {
    alpha = std::max(0.0, alpha - seconds);
    isBrightening_ = alpha <= dimmest;
  }
}

}  // namespace battle
