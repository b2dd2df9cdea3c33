#include "lobby/dialogs/item_icons.h"

#include "gui/card_icon.h"
#include "gui/symbol.h"
#include "gui_fixture.h"

namespace lobby {
namespace {

using gui::CardIcon, gui::Symbol;

// The pictures of the game, and a few small symbols.
class Icons : private LayoutFolder, public GuiFixture {
 protected:
  Icons() : GuiFixture("Linux", path) {
    writeLayout(
        "house",
        R"(<symbol size="90 60"><text name="lbl_title" text="House"/><box name="wg_door"/></symbol>)");
    writeLayout("flask", R"(<symbol size="40 80"/>)");
    writeLayout("asset_mc_clanshop_mrank_pad", R"(<symbol size="100 50"/>)");
    writeLayout("asset_mc_rank_title_stack", R"(<symbol size="9 9"><box name="r0..3" size="9 9"/></symbol>)");
    writeLayout("asset_mc_shop_faction_card",
                R"(<symbol size="200 300"><box name="wg_glow" at="20 40" size="60 80"/></symbol>)");
    unit.default_corners = {3, 0, 1, 5};
  }

  static runtime::Point sizeOf(const runtime::DisplayObject& icon) { return {icon.width(), icon.height()}; }
  ItemIcons icons{gui};
  InventoryUnitCardSKU unit{"c_red_knight"};
};

TEST_F(Icons, iconsOfOwnedItemsAreNotReused) {
  const auto get = [&](const InventoryItem* item, bool copy = false, double size = 170) {
    return copy ? icons.createIcon(unit, size, size, item) : icons.getIcon(unit, size, size, item);
  };
  const InventoryUnitCard owned(unit);
  const auto first = get(nullptr);
  EXPECT_NE(get(nullptr, true), first);
  EXPECT_EQ(get(nullptr), first);
  EXPECT_NE(get(nullptr, false, 90), first);
  const auto broken = get(nullptr, false, 90.5);
  EXPECT_NE(get(nullptr, false, 90.5), broken) << "only icons with whole sizes are reused";
  const auto ofOwned = get(&owned);
  EXPECT_NE(get(&owned), ofOwned);
  EXPECT_NE(get(nullptr), ofOwned);
}

TEST_F(Icons, iconsOfOwnedCardsShowTheirUpgrades) {
  const auto card = [&](const InventorySKU& kind, const InventoryItem* item = nullptr) {
    const auto icon = icons.getIcon(kind, 170, 150, item);
    EXPECT_EQ(sizeOf(*icon), (runtime::Point{170, 150})) << kind.id;
    return std::static_pointer_cast<CardIcon>(icon);
  };
  InventoryUnitCard knight(unit);
  EXPECT_EQ(card(unit, &knight)->skillMarks.numChildren(), 0);
  knight.fused_skill_level = 1;
  knight.corners_grind = {7, 0, 0, 0};
  EXPECT_EQ(card(unit, &knight)->skillMarks.numChildren(), 1);
  EXPECT_EQ(card(unit, &knight)->corners[0]->numChildren(), 2) << "10";
  EXPECT_EQ(card(unit)->corners[0]->numChildren(), 1) << "3";

  InventorySpecialCardSKU smash{"sp_red_smash"};
  InventorySpecialCard owned(smash);
  EXPECT_EQ(card(smash)->look.numberColor, 0xFF0000u);
  EXPECT_EQ(card(smash, &owned)->look.numberColor, 0xFFFFFFu);
  EXPECT_EQ(card(smash, &owned)->values.numChildren(), 1);
  owned.black = true;
  EXPECT_EQ(card(smash, &owned)->values.numChildren(), 0);
  EXPECT_EQ(card(smash, &owned)->skillMarks.numChildren(), 1);

  InventorySpellCardSKU spell{"d_red_flame"};
  InventoryWeaponCardSKU weapon{"w_blue_wand"};
  weapon.element_type = 1;
  EXPECT_EQ(card(spell)->look.element, "fire");
  EXPECT_EQ(card(weapon)->look.frameColor, bridge::colorOfElement("water"));
}

TEST_F(Icons, iconsOfItemsOtherThanCardsAreTheirSymbols) {
  InventoryBuildingSKU house{"bld_house"};
  house.icon_symbol = "house";
  const auto building = std::dynamic_pointer_cast<Symbol>(icons.getIcon(house, 10, 10));
  EXPECT_EQ(sizeOf(*building), (runtime::Point{90, 60})) << "in its own size";
  EXPECT_FALSE(building->displayObject("lbl_title").visible);

  InventoryElixirSKU elixir{"elixir_1"};
  InventoryVIPSKU vip{"vip_1"};
  elixir.icon_symbol = vip.icon_symbol = "flask";
  EXPECT_EQ(sizeOf(*icons.getIcon(elixir, 100, 100)), (runtime::Point{100, 100}));
  EXPECT_EQ(sizeOf(*icons.getIcon(vip, 100, 100)), (runtime::Point{50, 100}));

  InventoryMilitaryRankSKU rank{"mrank_2"};
  rank.rank = 2;
  const auto pad = std::dynamic_pointer_cast<Symbol>(icons.getIcon(rank, 9, 100));
  EXPECT_EQ(sizeOf(*pad), (runtime::Point{200, 100}));
  const auto& stack = dynamic_cast<const Symbol&>(pad->childAt(0));
  EXPECT_FALSE(stack.childAt(1).visible);
  EXPECT_TRUE(stack.childAt(2).visible);

  InventoryFactionCardShardSKU shard{"shrd_executor"};
  shard.unit_sku = &unit;
  const auto frame = std::dynamic_pointer_cast<Symbol>(icons.getIcon(shard, 100, 150));
  EXPECT_EQ(frame->childAt(1).position(), (runtime::Point{50, 80}));
  EXPECT_THROW(icons.getIcon(InventoryTrophySKU("tr_1"), 9, 9), std::exception);
}

}  // namespace
}  // namespace lobby
