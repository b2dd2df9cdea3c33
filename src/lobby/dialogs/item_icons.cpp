#include "lobby/dialogs/item_icons.h"

#include "gui/card_icon.h"
#include "gui/symbol.h"
#include "gui/tools.h"
#include "lobby/rules/enums.h"

namespace lobby {

using gui::CardIcon, gui::Symbol;
using runtime::DisplayObject;

ItemIcons::Icon ItemIcons::getIcon(const InventorySKU& kind, double width, double height,
                                   const InventoryItem* real_item) {
  const auto cached = cached_.find(kind.id);
  if (!real_item && cached != cached_.end()) {
    const auto& [icon, whole_width, whole_height] = cached->second;
    // Sizes with a fraction never match, so their icons are always created again.
    if (whole_width == width && whole_height == height) return icon;
  }

  const Icon icon = createIcon(kind, width, height, real_item);
  // Only the last icon of each kind can be reused, and only if it doesn't depend on an item that may change.
  purgeIcon(kind);
  if (!real_item) cached_[kind.id] = {icon, static_cast<int>(width), static_cast<int>(height)};
  return icon;
}

ItemIcons::Icon ItemIcons::createIcon(const InventorySKU& kind, double width, double height,
                                      const InventoryItem* real_item) {
  const auto stretchToBox = [&](Icon icon) {
    icon->setWidth(width);
    icon->setHeight(height);
    return icon;
  };
  const auto scaleToHeight = [&](Icon icon) {
    gui::SetHeightProportionally(*icon, height);
    return icon;
  };

  if (const auto* card = dynamic_cast<const InventoryCardSKU*>(&kind))
    return stretchToBox(createCardIcon(*card, real_item));
  if (const auto* rank = dynamic_cast<const InventoryMilitaryRankSKU*>(&kind))
    return scaleToHeight(createRankIcon(*rank));
  if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&kind))
    return stretchToBox(createShardIcon(*shard));

  const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&kind);
  ASSERT(generic, "this kind of item has no icon");
  const auto symbol = std::make_shared<Symbol>(gui_, generic->icon_symbol);
  if (dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    for (const char* part_for_board : {"lbl_title", "wg_title_plate", "wg_exclamation"}) {
      if (auto* child = symbol->find(part_for_board)) child->visible = false;
    }
    return symbol;  // in its own size, since the dialogs of buildings scale it
  }
  return dynamic_cast<const InventoryVIPSKU*>(&kind) ? scaleToHeight(symbol) : stretchToBox(symbol);
}

ItemIcons::Icon ItemIcons::createRankIcon(const InventoryMilitaryRankSKU& kind) {
  constexpr double left = 25, top = 23, size = 63;
  const auto pad = std::make_shared<Symbol>(gui_, "asset_mc_clanshop_mrank_pad");
  auto& icons_of_all_ranks = pad->make<Symbol>(gui_, "asset_mc_rank_title_stack");
  for (int i = 0; i < icons_of_all_ranks.numChildren(); ++i)
    icons_of_all_ranks.childAt(i).visible = i == static_cast<int>(kind.rank);
  icons_of_all_ranks.setPosition({left, top});
  icons_of_all_ranks.setWidth(size);
  icons_of_all_ranks.setHeight(size);
  return pad;
}

ItemIcons::Icon ItemIcons::createShardIcon(const InventoryFactionCardShardSKU& kind) {
  const auto frame = std::make_shared<Symbol>(gui_, "asset_mc_shop_faction_card");
  auto& picture = frame->make<runtime::Image>(gui_.picture(kind.id)).center();
  picture.setPosition(frame->displayObject("wg_glow").getBounds(frame.get()).center());
  return frame;
}

ItemIcons::Icon ItemIcons::createSpecialCardIcon(const std::string& id, const InventorySpecialCard* owned) {
  bridge::CardLook look{.kind = bridge::CardLook::special, .picture = id};
  if (!owned) look.numberColor = 0xFF0000;  // the amount 0 is red
  const auto icon = std::make_shared<CardIcon>(gui_, look);
  if (owned && owned->black) {
    icon->showSkilled();  // marks it as black; it has no amount, since it isn't used up
  } else {
    icon->showAmount(owned ? static_cast<int>(owned->amount) : 0);
  }
  return icon;
}

// Creates the icon of a unit, spell or weapon, in the colour of its element.
static std::shared_ptr<CardIcon> createElementalIcon(gui::Gui& gui, bridge::CardLook::Kind type,
                                                     const InventoryElementalAffectedCardSKU& kind,
                                                     const bridge::Corners& values) {
  const std::string element(CardElementType::names.at(kind.element_type).en);  // such as "fire"
  const runtime::Rgb color = bridge::colorOfElement(element);
  const bridge::CardLook look{
      .kind = type, .picture = kind.id, .element = element, .frameColor = color, .spikeColor = color};
  const auto icon = std::make_shared<CardIcon>(gui, look);
  icon->showValues(values);
  return icon;
}

ItemIcons::Icon ItemIcons::createUnitIcon(const InventoryUnitCardSKU& kind, const InventoryUnitCard* owned) {
  bridge::Corners values{};
  for (std::size_t i = 0; i < values.size(); ++i) {
    const std::uint32_t added_by_level = owned ? owned->corners_grind[i] : 0;
    values[i] = static_cast<int>(kind.default_corners[i] + added_by_level);
  }
  const auto icon = createElementalIcon(gui_, bridge::CardLook::unit, kind, values);
  if (owned && owned->fused_skill_level > 0) icon->showSkilled();
  return icon;
}

ItemIcons::Icon ItemIcons::createCardIcon(const InventoryCardSKU& kind, const InventoryItem* real_item) {
  if (dynamic_cast<const InventorySpecialCardSKU*>(&kind))
    return createSpecialCardIcon(kind.id, dynamic_cast<const InventorySpecialCard*>(real_item));
  if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind))
    return createUnitIcon(*unit, dynamic_cast<const InventoryUnitCard*>(real_item));

  // Spells and weapons only have one value, to which each level adds 1.
  const auto* owned = dynamic_cast<const InventoryCard*>(real_item);
  const std::uint32_t level = owned ? owned->level : 0;
  if (const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind)) {
    const int power = static_cast<int>(spell->spell_power + level);
    return createElementalIcon(gui_, bridge::CardLook::spell, *spell, {power});
  }
  const auto& weapon = dynamic_cast<const InventoryWeaponCardSKU&>(kind);
  const int power = static_cast<int>(weapon.power + level);
  return createElementalIcon(gui_, bridge::CardLook::weapon, weapon, {power});
}

}  // namespace lobby
