// The icons of items, as large as a view wants them. What the player owns of an item can change its picture.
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

  // Each kind keeps one icon. Asked again at the same whole size and for nothing owned, it gives that one;
  // otherwise, or for a copy, it makes a new one. Kinds without a picture throw.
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
