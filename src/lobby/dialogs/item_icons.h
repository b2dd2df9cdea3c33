// The icons of items, in any size. An icon can depend on what the player owns of the item.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "gui/gui.h"
#include "lobby/rules/inventory_item.h"

namespace lobby {

class ItemIcons {
 public:
  explicit ItemIcons(gui::Gui& gui) : gui_(gui) {}

  using Icon = std::shared_ptr<runtime::DisplayObject>;
  // Creates a new icon. `real_item` is the player's own item, null to show the kind in general. Buildings
  // keep their own size. Throws for kinds without a picture.
  Icon createIcon(const InventorySKU& kind, double width, double height,
                  const InventoryItem* real_item = nullptr);
  Icon createBuildingIcon(const InventoryBuildingSKU& kind);
  // Like createIcon, but the last icon of each kind is cached, and returned again for the same size. Icons
  // for a `real_item` or with a fraction of a pixel are never reused.
  Icon getIcon(const InventorySKU& kind, double width, double height,
               const InventoryItem* real_item = nullptr);
  void purgeIcon(const InventorySKU& kind) { cached_.erase(kind.id); }

 private:
  Icon cachedIcon(const std::string& id, double width, double height) const;
  Icon createCardIcon(const InventoryCardSKU& kind, const InventoryCard* owned);
  Icon createUnitIcon(const InventoryUnitCardSKU& kind, const InventoryUnitCard* owned);
  Icon createSpecialCardIcon(const std::string& id, const InventorySpecialCard* owned);
  Icon createRankIcon(const InventoryMilitaryRankSKU& kind);
  Icon createShardIcon(const InventoryFactionCardShardSKU& kind);

  struct Cached {
    Icon icon;
    double width, height;
  };
  gui::Gui& gui_;
  std::map<std::string, Cached> cached_;
};

}  // namespace lobby
