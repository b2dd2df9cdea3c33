// Which pictures the two card atlases of a battle hold.
#pragma once

#include <string>
#include <vector>

namespace battle {

struct CardInfo;
class Game;

class CardPictures {
 public:
  explicit CardPictures(const Game& game);  // begins with those that every battle needs
  void add(const CardInfo& card);           // of a deck, with the pictures that it brings along

  // Each name once, in the order in which it was first needed
  std::vector<std::string> ATLAS_CLASSES_CARDS_UW;  // units and weapons
  std::vector<std::string> ATLAS_CLASSES_CARDS_DC;  // spells and specials

 private:
  const Game& game_;
};

}  // namespace battle
