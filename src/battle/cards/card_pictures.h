// Lists the pictures for the battle's two card atlases.
#pragma once

#include <string>
#include <vector>

namespace battle {

struct CardInfo;
class Game;

class CardPictures {
 public:
  explicit CardPictures(const Game& game);  // starts with the pictures that every battle needs
  void add(const CardInfo& card);           // adds the card's picture and others that it needs

  // Each name once, in the order in which it was first needed
  std::vector<std::string> ATLAS_CLASSES_CARDS_UW;  // units and weapons
  std::vector<std::string> ATLAS_CLASSES_CARDS_DC;  // spells and special cards

 private:
  void addPicture(const std::string& name, bool isUnitOrWeapon);

  const Game& game_;
};

}  // namespace battle
