#include "lobby/dialogs/item_icons.h"

#include <cmath>

#include "gui/card_icon.h"
#include "gui/symbol.h"
#include "gui/tools.h"
#include "lobby/rules/enums.h"

namespace lobby {

using gui::CardIcon, gui::Symbol;
using runtime::DisplayObject;

ItemIcons::Icon ItemIcons::getIcon(const InventorySKU& kind, double width, double height,
                                   const InventoryItem* real_item) {
  const auto known = cached_.find(kind.id);
  if (!real_item && known != cached_.end()) {
    const Cached& cached = known->second;
    if (!cached.is_of_owned && cached.width == width && cached.height == height) return cached.icon;
  }
  const Icon icon = createIcon(kind, width, height, real_item);
  cached_.insert_or_assign(kind.id,
                           Cached{icon, real_item != nullptr, std::trunc(width), std::trunc(height)});
  return icon;
}

ItemIcons::Icon ItemIcons::createIcon(const InventorySKU& kind, double width, double height,
                                      const InventoryItem* real_item) {
  const auto fill = [&](Icon icon) {
    icon->setWidth(width);
    icon->setHeight(height);
    return icon;
  };
  const auto fillHeight = [&](Icon icon) {
    gui::SetHeightProportionally(*icon, height);
    return icon;
  };

  if (const auto* card = dynamic_cast<const InventoryCardSKU*>(&kind))
    return fill(makeCard(*card, real_item));

  if (const auto* military = dynamic_cast<const InventoryMilitaryRankSKU*>(&kind)) {
    const auto pad = std::make_shared<Symbol>(gui_, "asset_mc_clanshop_mrank_pad");
    auto& rank = pad->make<Symbol>(gui_, "asset_mc_rank_title_stack");
    for (int i = 0; i < rank.numChildren(); ++i)
      rank.childAt(i).visible = i == static_cast<int>(military->rank);
    rank.setPosition({25, 23});
    rank.setWidth(63);
    rank.setHeight(63);
    return fillHeight(pad);
  }

  if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&kind)) {
    const auto frame = std::make_shared<Symbol>(gui_, "asset_mc_shop_faction_card");
    auto& picture = frame->make<runtime::Image>(gui_.picture(shard->id)).center();
    picture.setPosition(frame->displayObject("wg_glow").getBounds(frame.get()).center());
    return fill(frame);
  }

  const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&kind);
  ASSERT(generic, "this kind of item has no icon");
  const auto symbol = std::make_shared<Symbol>(gui_, generic->icon_symbol);
  if (dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    for (const char* name : {"lbl_title", "wg_title_plate", "wg_exclamation"}) {
      if (auto* child = symbol->find(name)) child->visible = false;
    }
    return symbol;
  }
  return dynamic_cast<const InventoryVIPSKU*>(&kind) ? fillHeight(symbol) : fill(symbol);
}

ItemIcons::Icon ItemIcons::makeCard(const InventoryCardSKU& kind, const InventoryItem* real_item) {
  bridge::CardLook look{.picture = kind.id};
  if (dynamic_cast<const InventorySpecialCardSKU*>(&kind)) {
    const auto* owned = dynamic_cast<const InventorySpecialCard*>(real_item);
    look.kind = bridge::CardLook::special;
    if (!owned) look.numbers = 0xFF0000;
    const auto icon = std::make_shared<CardIcon>(gui_, look);
    if (owned && owned->black) {
      icon->showSkilled();
    } else {
      icon->showAmount(owned ? static_cast<int>(owned->amount) : 0);
    }
    return icon;
  }

  const auto& elemental = dynamic_cast<const InventoryElementalAffectedCardSKU&>(kind);
  look.element = CardElementType::names.at(elemental.element_type).en;
  look.frame = look.spikes = bridge::colorOfElement(look.element);
  bridge::Corners values{};
  bool isSkilled = false;
  if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind)) {
    const auto* owned = dynamic_cast<const InventoryUnitCard*>(real_item);
    for (std::size_t i = 0; i < values.size(); ++i) {
      values[i] = static_cast<int>(unit->default_corners[i] + (owned ? owned->corners_grind[i] : 0));
    }
    isSkilled = owned && owned->fused_skill_level > 0;
  } else {
    const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind);
    const auto* owned = dynamic_cast<const InventoryCard*>(real_item);
    look.kind = spell ? bridge::CardLook::spell : bridge::CardLook::weapon;
    const std::uint32_t power =
        spell ? spell->spell_power : dynamic_cast<const InventoryWeaponCardSKU&>(kind).power;
    values[0] = static_cast<int>(power + (owned ? owned->level : 0));
  }
  const auto icon = std::make_shared<CardIcon>(gui_, look);
  icon->showValues(values);
  if (isSkilled) icon->showSkilled();
  return icon;
}

}  // namespace lobby
