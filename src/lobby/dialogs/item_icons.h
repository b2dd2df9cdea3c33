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

  // Caches the last icon of each kind, and returns it if the next call wants the same size (in whole numbers)
  // and neither call passes a `real_item`. Otherwise, or if `copy` is set, creates a new icon. Throws for
  // kinds without a picture.
  using Icon = std::shared_ptr<runtime::DisplayObject>;
  Icon getIcon(const InventorySKU& kind, double width, double height,
               const InventoryItem* real_item = nullptr, bool copy = false);
  void purgeIcon(const InventorySKU& kind) { cached_.erase(kind.id); }

 private:
  Icon make(const InventorySKU& kind, double width, double height, const InventoryItem* real_item);
  Icon makeCard(const InventoryCardSKU& kind, const InventoryItem* real_item);

  struct Cached {
    Icon icon;
    bool is_of_owned;
    double width, height;
  };
  gui::Gui& gui_;
  std::map<std::string, Cached> cached_;
};

}  // namespace lobby
