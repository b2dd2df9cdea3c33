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
  const auto cached = cached_.find(kind.id);
  const bool isReusable = !real_item && cached != cached_.end() && cached->second.width == width &&
                          cached->second.height == height;
  if (isReusable) return cached->second.icon;

  const Icon icon = createIcon(kind, width, height, real_item);
  purgeIcon(kind);  // only the last icon of each kind can be reused
  const bool canChange = real_item != nullptr;
  if (!canChange) {
    // Truncated, so that requests for a fractional size never match
    cached_[kind.id] = {.icon = icon, .width = std::trunc(width), .height = std::trunc(height)};
  }
  return icon;
}

ItemIcons::Icon ItemIcons::createIcon(const InventorySKU& kind, double width, double height,
                                      const InventoryItem* real_item) {
  const auto fillBox = [&](Icon icon) {
    icon->setWidth(width);
    icon->setHeight(height);
    return icon;
  };
  const auto fillHeight = [&](Icon icon) {
    gui::SetHeightProportionally(*icon, height);
    return icon;
  };

  if (const auto* card = dynamic_cast<const InventoryCardSKU*>(&kind))
    return fillBox(createCardIcon(*card, real_item));
  if (const auto* rank = dynamic_cast<const InventoryMilitaryRankSKU*>(&kind))
    return fillHeight(createRankIcon(*rank));
  if (const auto* shard = dynamic_cast<const InventoryFactionCardShardSKU*>(&kind))
    return fillBox(createShardIcon(*shard));

  const auto* generic = dynamic_cast<const InventoryGenericSKU*>(&kind);
  ASSERT(generic, "this kind of item has no icon");
  const auto symbol = std::make_shared<Symbol>(gui_, generic->icon_symbol);
  if (dynamic_cast<const InventoryBuildingSKU*>(&kind)) {
    for (const char* name : {"lbl_title", "wg_title_plate", "wg_exclamation"}) {
      if (auto* child = symbol->find(name)) child->visible = false;
    }
    return symbol;
  }
  return dynamic_cast<const InventoryVIPSKU*>(&kind) ? fillHeight(symbol) : fillBox(symbol);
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

ItemIcons::Icon ItemIcons::createCardIcon(const InventoryCardSKU& kind, const InventoryItem* real_item) {
  if (dynamic_cast<const InventorySpecialCardSKU*>(&kind))
    return createSpecialCardIcon(kind.id, dynamic_cast<const InventorySpecialCard*>(real_item));

  const auto& elemental = dynamic_cast<const InventoryElementalAffectedCardSKU&>(kind);
  bridge::CardLook look{.picture = kind.id};
  look.element = CardElementType::names.at(elemental.element_type).en;
  look.frameColor = look.spikeColor = bridge::colorOfElement(look.element);  // spikes mark skilled units
  bridge::Corners values{};  // units have four, other cards only the first
  bool isSkilled = false;
  if (const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&kind)) {
    const auto* owned = dynamic_cast<const InventoryUnitCard*>(real_item);
    for (std::size_t i = 0; i < values.size(); ++i) {
      const std::uint32_t upgrade = owned ? owned->corners_grind[i] : 0;  // what the level adds
      values[i] = static_cast<int>(unit->default_corners[i] + upgrade);
    }
    isSkilled = owned && owned->fused_skill_level > 0;
  } else {
    const auto* spell = dynamic_cast<const InventorySpellCardSKU*>(&kind);
    const auto* owned = dynamic_cast<const InventoryCard*>(real_item);
    look.kind = spell ? bridge::CardLook::spell : bridge::CardLook::weapon;
    const std::uint32_t power =
        spell ? spell->spell_power : dynamic_cast<const InventoryWeaponCardSKU&>(kind).power;
    const std::uint32_t upgrade = owned ? owned->level : 0;
    values[0] = static_cast<int>(power + upgrade);
  }
  const auto icon = std::make_shared<CardIcon>(gui_, look);
  icon->showValues(values);
  if (isSkilled) icon->showSkilled();
  return icon;
}

}  // namespace lobby
