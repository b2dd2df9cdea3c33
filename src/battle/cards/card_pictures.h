// Collects the pictures that the battle's cards need, and packs them into two atlases.
#pragma once

#include <string>
#include <vector>

#include "bridge/battle_assets.h"

namespace battle {

struct CardInfo;
class Game;

class CardPictures {
 public:
  explicit CardPictures(Game& game);  // starts with the pictures that every battle needs
  void add(const CardInfo& card);     // adds the card's picture and others that it needs
  // Sets the game's atlases. Reuses those of an earlier battle in `cache` if they contain all pictures, or
  // else replaces them there.
  void PackAtlases(bridge::BattleAssets& cache) const;

 private:
  using Names = std::vector<std::string>;
  using Atlas = std::shared_ptr<const runtime::TextureAtlas>;
  void addPicture(const std::string& name, bool isUnitOrWeapon);
  Atlas ReuseOrPackAtlas(const Names& names, const Atlas& earlierAtlas) const;

  Game& game_;
  // Each name once, in the order in which it was first needed
  Names ATLAS_CLASSES_CARDS_UW;  // units and weapons
  Names ATLAS_CLASSES_CARDS_DC;  // spells and special cards
};

}  // namespace battle
