#include "lobby/dialogs/item_icons.h"

#include <algorithm>
#include <cmath>

#include "gui/card_icon.h"
#include "gui/placement.h"
#include "gui/symbol.h"
#include "lobby/rules/enums.h"

namespace lobby {

using gui::CardIcon, gui::Symbol;
using runtime::DisplayObject;

ItemIcons::Icon ItemIcons::getIcon(const InventorySKU& kind, double width, double height,
                                   const InventoryItem* real_item) {
  if (!real_item) {
    const Icon cached = cachedIcon(kind.id, width, height);
    if (cached) return cached;
  }

  const Icon icon = createIcon(kind, width, height, real_item);
  purgeIcon(kind);  // only the last icon of each kind can be reused
  const bool has_whole_size = width == std::floor(width) && height == std::floor(height);
  const bool can_be_reused = !real_item && has_whole_size;  // the player's own item may change
  if (can_be_reused) cached_[kind.id] = {icon, width, height};
  return icon;
}

// Returns null if the kind's last icon had another size.
ItemIcons::Icon ItemIcons::cachedIcon(const std::string& id, double width, double height) const {
  const auto found = cached_.find(id);
  if (found == cached_.end()) return nullptr;
  const Cached& cached = found->second;
  const bool has_same_size = cached.width == width && cached.height == height;
  return has_same_size ? cached.icon : nullptr;
}

static ItemIcons::Icon stretchedIcon(const ItemIcons::Icon& icon, double width, double height) {
  icon->setWidth(width);
  icon->setHeight(height);
  return icon;
}

// Scales the icon to this height, and keeps its proportions.
static ItemIcons::Icon proportionalIcon(const ItemIcons::Icon& icon, double height) {
  gui::SetHeightProportionally(*icon, height);
  return icon;
}

// The kinds of items are also used by the game server, so they don't know their icons themselves.
ItemIcons::Icon ItemIcons::createIcon(const InventorySKU& kind, double width, double height,
                                      const InventoryItem* real_item) {
  if (const auto* card = dynamic_cast<const InventoryCardSKU*>(&kind)) {
    const auto* owned = dynamic_cast<const InventoryCard*>(real_item);
    return stretchedIcon(createCardIcon(*card, owned), width, height);
  }
  if (const auto* rank = dynamic_cast<const InventoryMilitaryRankSKU*>(&kind)) {
    return proportionalIcon(createRankIcon(*rank), height);
  }
  if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&kind)) {
    return stretchedIcon(createShardIcon(*shard), width, height);
  }
  if (const auto* building = dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    return createBuildingIcon(*building);  // in its own size, since the dialogs of buildings scale it
  }

  const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&kind);
  ASSERT(generic, "this kind of item has no icon");
  const auto symbol = std::make_shared<Symbol>(gui_, generic->icon_symbol);
  const bool is_vip = dynamic_cast<const InventoryVIPSKU*>(&kind);
  if (is_vip) return proportionalIcon(symbol, height);
  return stretchedIcon(symbol, width, height);
}

// Returns the building as it is on the board, but without the parts that only the board needs.
ItemIcons::Icon ItemIcons::createBuildingIcon(const InventoryBuildingSKU& kind) {
  const auto symbol = std::make_shared<Symbol>(gui_, kind.icon_symbol);
  for (const char* part_for_board : {"lbl_title", "wg_title_plate", "wg_exclamation"}) {
    DisplayObject* part = symbol->find(part_for_board);
    if (part) part->visible = false;
  }
  return symbol;
}

// Shows the rank on a pad.
ItemIcons::Icon ItemIcons::createRankIcon(const InventoryMilitaryRankSKU& kind) {
  const auto pad = std::make_shared<Symbol>(gui_, "asset_mc_clanshop_mrank_pad");
  auto& icons_of_all_ranks = pad->make<Symbol>(gui_, "asset_mc_rank_title_stack");
  for (int rank = 0; rank < icons_of_all_ranks.numChildren(); ++rank) {
    icons_of_all_ranks.childAt(rank).visible = rank == static_cast<int>(kind.rank);
  }
  constexpr double left = 25, top = 23, size = 63;
  icons_of_all_ranks.setPosition({left, top});
  icons_of_all_ranks.setWidth(size);
  icons_of_all_ranks.setHeight(size);
  return pad;
}

// Shows the shard in the middle of a glowing frame.
ItemIcons::Icon ItemIcons::createShardIcon(const InventoryFactionCardShardSKU& kind) {
  const auto frame = std::make_shared<Symbol>(gui_, "asset_mc_shop_faction_card");
  auto& picture = frame->make<runtime::Image>(gui_.picture(kind.id));
  picture.center();  // its position is that of its centre now
  const runtime::Rectangle glow = frame->displayObject("wg_glow").getBounds(frame.get());
  picture.setPosition(glow.center());
  return frame;
}

// Shows a golden or black card with the amount that the player owns. `owned` is null if there is none.
ItemIcons::Icon ItemIcons::createSpecialCardIcon(const std::string& id, const InventorySpecialCard* owned) {
  bridge::CardLook look{.kind = bridge::SPECIALS, .picture = id};
  if (!owned) look.numberColor = 0xFF0000;  // the amount 0 is red
  const auto icon = std::make_shared<CardIcon>(gui_, look);
  if (!owned) {
    icon->showAmount(0);
  } else if (owned->black) {
    icon->showSkilled();  // marks it as black; it has no amount, since it isn't used up
  } else {
    icon->showAmount(static_cast<int>(owned->amount));
  }
  return icon;
}

// Creates the icon of a unit, spell or weapon, in the colour of its element.
static std::shared_ptr<CardIcon> createElementalIcon(gui::Gui& gui, bridge::CardKind type,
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

// `owned` is null to show the unit without upgrades.
ItemIcons::Icon ItemIcons::createUnitIcon(const InventoryUnitCardSKU& kind, const InventoryUnitCard* owned) {
  const std::array<std::uint32_t, 4> corners = owned ? owned->corners() : kind.default_corners;
  bridge::Corners values{};  // top, right, bottom, left
  std::ranges::copy(corners, values.begin());
  const auto icon = createElementalIcon(gui_, bridge::UNITS, kind, values);
  if (owned && owned->fused_skill_level > 0) icon->showSkilled();
  return icon;
}

// `owned` is null to show the card without upgrades.
ItemIcons::Icon ItemIcons::createCardIcon(const InventoryCardSKU& kind, const InventoryCard* owned) {
  // Spells and weapons only have one value, to which each level adds 1.
  const std::uint32_t added_by_level = owned ? owned->level() : 0;
  switch (kind.category()) {
    case CardCategoryType::UNIT: {
      const auto& unit = dynamic_cast<const InventoryUnitCardSKU&>(kind);
      return createUnitIcon(unit, dynamic_cast<const InventoryUnitCard*>(owned));
    }
    case CardCategoryType::SPELL: {
      const auto& spell = dynamic_cast<const InventorySpellCardSKU&>(kind);
      const int power = static_cast<int>(spell.spell_power + added_by_level);
      return createElementalIcon(gui_, bridge::SPELLS, spell, /*values=*/{power});
    }
    case CardCategoryType::WEAPON: {
      const auto& weapon = dynamic_cast<const InventoryWeaponCardSKU&>(kind);
      const int power = static_cast<int>(weapon.power + added_by_level);
      return createElementalIcon(gui_, bridge::WEAPONS, weapon, /*values=*/{power});
    }
    default:
      return createSpecialCardIcon(kind.id, dynamic_cast<const InventorySpecialCard*>(owned));
  }
}

}  // namespace lobby
