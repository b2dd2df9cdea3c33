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

// Directions are 0 up, 1 right, 2 down, 3 left, like the corners of a unit. The corner that faces back is
// (direction + 2) % 4.
class CardCell : public Entity {
 public:
  CardCell(Game& game, double x, double y, int type, int team);

  const int type;  // 0 takes units, 1 takes spells
  int team;        // the owner, in modes with fixed sides
  std::string element;
  void SetElement(const std::string& word);
  bool Admits(const std::string& unitsElement) const { return element.empty() || element == unitsElement; }
  CardObject* childCard = nullptr;
  runtime::Image* frame = nullptr;

  // Surroundings, brought up to date by UpdateState; support cells have none.
  std::array<CardCell*, 4> connections{};
  int connectionsCount = 0;
  std::array<int, 4> influencePlayer{}, influenceEnemy{};  // facing corners of each side's neighbours
  bool influencedByPlayer = false, influencedByEnemy = false;
  std::map<std::string, int> debuffs;  // element to the power of a spell within reach
  std::vector<CardObjectSpell*> debuffCards;
  bool debuffed = false;
  void UpdateState();

  // The light of a cell that the selected card may take. It lies above all cells, so that those are drawn
  // once.
  void AddLight();
  void Glow(bool on);
  bool isGlowed() const { return glowing_; }
  void GlowElement(bool on);  // in the colour of the cell's own element

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;

 private:
  void FindNeighbours();  // once: cells never move

  std::shared_ptr<runtime::Image> glow_;
  runtime::Image* ground_ = nullptr;  // of an element that the cell has taken on
  runtime::Image* elementGlow_ = nullptr;
  bool glowing_ = false, rising_ = false, neighboursKnown_ = false;
};

// The field of a map, in place of the last one; without a name the mode or the session chooses.
void LayCells(Game& game, const std::string& mapName = "");

CardObjectUnit* unitOn(const CardCell* cell);                  // none also for no cell
bool withinReach(const CardCell& one, const CardCell& other);  // for neighbours and spells

}  // namespace battle
