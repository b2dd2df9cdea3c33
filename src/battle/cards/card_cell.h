// A place on the board for one card.
#pragma once

#include <array>
#include <map>
#include <string>
#include <vector>

#include "battle/board/entity.h"
#include "runtime/image.h"

namespace battle {

class CardObject;
class CardObjectSpell;
class CardObjectUnit;
class CellLight;
struct CellData;

// Returns the index of the corner with which a neighbouring unit in this direction faces the cell. For
// example, the unit above a cell faces it with its lower corner.
constexpr int facingCorner(int direction) { return (direction + 2) % 4; }

class CardCell : public Entity {
 public:
  enum Direction { up, right, down, left };  // also the order of a unit's corners
  CardCell(Game& game, const CellData& data);

  bool isForUnits() const { return isForUnits_; }  // otherwise it is a support cell, for spells
  int team;                                        // the owner, in modes with fixed sides
  // Such as "fire"; empty for most cells. Only units of this element can be placed here. Riddles of the
  // dungeon ask for it, too.
  std::string element;
  void SetElement(const std::string& newElement);  // also shows the ground of this element
  bool Admits(const std::string& unitsElement) const { return element.empty() || element == unitsElement; }
  CardObject* childCard = nullptr;
  runtime::Image* frame = nullptr;

  // The cell's neighbourhood, updated by UpdateState. Support cells have none.
  std::array<CardCell*, 4> connections{};  // the neighbouring cell in each direction, or null
  int connectionsCount = 0;
  // For each direction, the corner value with which a neighbouring unit of the player, or of the enemy, faces
  // this cell
  std::array<int, 4> influencePlayer{}, influenceEnemy{};
  bool influencedByPlayer = false, influencedByEnemy = false;
  std::map<std::string, int> debuffs;  // by element: the power of a spell that reaches this cell
  std::vector<CardObjectSpell*> debuffCards;
  bool debuffed = false;
  void UpdateState();  // finds the cards around this cell

  void AddLight();     // adds the light that shows where the selected card can be placed
  void Glow(bool on);  // switches this light on or off; it stays off if no card can be placed here
  bool isGlowed() const;
  void GlowElement(bool on);  // switches a glow in the colour of the cell's element

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void FindNeighbours();
  Direction directionTo(const CardCell& neighbour) const;
  void UpdateInfluences();
  void UpdateDebuffs();

  const bool isForUnits_;
  std::shared_ptr<CellLight> light_;
  runtime::Image* elementGround_ = nullptr;  // the picture of the ground for the cell's element
  runtime::Image* elementGlow_ = nullptr;
  bool areNeighboursKnown_ = false;
};

// Replaces the board's cells with those of a map. Without a name, the mode or the session chooses the map.
void LayCells(Game& game, const std::string& mapName = "");

CardObjectUnit* unitOn(const CardCell* cell);  // null if the cell is null or has no unit
// Whether the cells are neighbours, or one is within reach of a spell in the other
bool withinReach(const CardCell& one, const CardCell& other);

}  // namespace battle
