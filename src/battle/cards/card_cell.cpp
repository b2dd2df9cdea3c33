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
  while (!scene.cells.empty()) scene.Remove(scene.cells.back());
  game.grid.Create(mapName);
  for (std::size_t i = 0; i < game.grid.points.size(); ++i) {
    const CellData& point = game.grid.points[i];
    auto* cell = game.make<CardCell>(point.x, point.y, point.type, point.team);
    cell->element = point.element;
    cell->id = static_cast<int>(i);
    scene.Add(cell, scene.cellsContainer);
  }
  for (CardCell* cell : scene.cells) cell->AddLight();
}

CardCell::CardCell(Game& game, double x, double y, int type, int team)
    : Entity(game, x, y), type(type), team(team) {
  isCollidable = true;
  isMorvShape = true;
}

void CardCell::Added() {
  Entity::Added();
  name = "CardCell_" + std::to_string(id);
  for (const char* element : debuffElements) debuffs[element] = 0;

  frame = &make<runtime::Image>(game.texture(type == 0 ? "cell_unit" : "cell_spell")).center();
  if (!element.empty()) make<runtime::Image>(game.texture(element)).center();
  setScale(game.assetsScaleFactor);
  if (game.application.device.debug) {
    make<runtime::TextField>(game.font, std::to_string(id), runtime::TextField::Style{.size = 35});
  }

  game.scene.cells.push_back(this);
  (type == 0 ? game.scene.unitCells : game.scene.supportCells).push_back(this);
}

void CardCell::Removed() {
  std::erase(game.scene.cells, this);
  std::erase(game.scene.unitCells, this);
  std::erase(game.scene.supportCells, this);
  childCard = nullptr;
  frame = ground_ = elementGlow_ = nullptr;
  if (glow_) std::exchange(glow_, nullptr)->removeFromParent();
  Entity::Removed();
}

void CardCell::SetElement(const std::string& word) {
  element = word;
  frame->visible = false;
  if (ground_) ground_->removeFromParent();
  const auto ground = std::make_shared<runtime::Image>(game.texture("cell_" + word));
  ground_ = &ground->center();
  addChildAt(ground, 0);
}

void CardCell::FindNeighbours() {
  neighboursKnown_ = true;
  for (CardCell* other : game.scene.unitCells) {
    if (other == this || !withinReach(*this, *other)) continue;
    const int direction = y > other->y ? 0 : x < other->x ? 1 : y < other->y ? 2 : 3;
    connections[direction] = other;
    ++connectionsCount;
  }
}

void CardCell::UpdateState() {
  if (!neighboursKnown_) FindNeighbours();

  // Takes the directions from the cells, because the cards may be shaking or still moving.
  influencePlayer.fill(0);
  influenceEnemy.fill(0);
  influencedByPlayer = influencedByEnemy = false;
  for (int direction = 0; direction < 4; ++direction) {
    const CardObject* card = connections[direction] ? connections[direction]->childCard : nullptr;
    if (!card) continue;
    const int corner = card->params[(direction + 2) % 4];
    if (card->team == 0) {
      influencePlayer[direction] = corner;
      influencedByPlayer = true;
    } else {
      influenceEnemy[direction] = corner;
      influencedByEnemy = true;
    }
  }

  for (auto& [element, power] : debuffs) power = 0;
  debuffCards.clear();
  for (CardObjectSpell* spell : game.scene.spells) {
    if (!spell->parentCell || !withinReach(*spell->parentCell, *this)) continue;
    debuffs[spell->cardInfo->element] = spell->params[0];
    debuffCards.push_back(spell);
  }
  debuffed = !debuffCards.empty();
}

void CardCell::AddLight() {
  glow_ = std::make_shared<runtime::Image>(game.texture(type == 0 ? "cell_units_glow" : "cell_spells_glow"));
  glow_->center().setPosition(position());
  glow_->setScale(2 * game.assetsScaleFactor);
  glow_->visible = false;
  game.scene.cellsContainer->addChild(glow_);
}

void CardCell::Glow(bool on) {
  glowing_ = on && isCollidable && !childCard;
  if (!glowing_ || !glow_) return;
  setUpdatable(true);
  glow_->visible = true;
  rising_ = true;
}

void CardCell::GlowElement(bool on) {
  if (on && !elementGlow_ && !element.empty()) {
    elementGlow_ = &make<runtime::Image>(game.texture("ele_glow")).center();
    elementGlow_->setScale(2);
    elementGlow_->alpha = 0.5;
    elementGlow_->blendMode = runtime::BlendMode::add;
    elementGlow_->tint = game.colorOfElement(element.substr(element.find('_') + 1));
  } else if (!on && elementGlow_) {
    std::exchange(elementGlow_, nullptr)->removeFromParent();
  }
}

void CardCell::Update(double seconds) {
  if (!glow_) return;
  double& alpha = glow_->alpha;
  if (!glowing_) {
    alpha -= 2 * seconds;
    if (alpha > 0) return;
    alpha = 0;
    glow_->visible = false;
    setUpdatable(false);
  } else if (rising_) {
    alpha = std::min(1.0, alpha + (alpha < 0.75 ? 2 : 1) * seconds);
    rising_ = alpha < 1;
  } else {
    alpha = std::max(0.0, alpha - seconds);
    rising_ = alpha <= 0.75;
  }
}

}  // namespace battle
