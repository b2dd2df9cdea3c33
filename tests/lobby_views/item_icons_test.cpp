/*
 * Checks which icons `ItemIcons` shares between requests, what size they get, and what they show
 * for each kind of item. The fixture writes small layouts with simple sizes, so that the expected
 * measures can be worked out by hand. Tests of cards mostly go through `cardIcon`, which requests
 * a fixed size, checks it, and gives access to the parts of the icon. The other tests request an
 * icon directly and examine its size or its children. Upgrades are set on an owned card, which
 * then has to be passed along with its kind.
 */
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
  // `LayoutFolder` is the first base class, so `path` is ready when `GuiFixture` receives it.
  Icons() : GuiFixture("Linux", path) {
    // The members are constructed before this body runs, so `icons` already exists when the
    // layouts are written. They have to be there before a test requests an icon that uses them.
    writeLayout(
        "house",
        R"(<symbol size="90 60"><text name="lbl_title" text="House"/><box name="wg_door"/></symbol>)");
    writeLayout("flask", R"(<symbol size="40 80"/>)");
    writeLayout("asset_mc_clanshop_mrank_pad", R"(<symbol size="100 50"/>)");
    // This single entry stands for a series of signs, from which the test of the ranks picks
    // children 1 and 2.
    writeLayout("asset_mc_rank_title_stack", R"(<symbol size="9 9"><box name="r0..3" size="9 9"/></symbol>)");
    writeLayout("asset_mc_shop_faction_card",
                R"(<symbol size="200 300"><box name="wg_glow" at="20 40" size="60 80"/></symbol>)");
    unit.default_corners = {3, 0, 1, 5};
  }

  static runtime::Point sizeOf(const runtime::DisplayObject& icon) { return {icon.width(), icon.height()}; }
  // The icon of the card that a player owns, or that of its kind in general
  std::shared_ptr<CardIcon> cardIcon(const InventorySKU& kind, const InventoryItem* owned = nullptr) {
    const auto icon = icons.getIcon(kind, 170, 150, owned);
    EXPECT_EQ(sizeOf(*icon), (runtime::Point{170, 150})) << kind.id;
    // This cast checks nothing at run time, so only kinds whose icon is a `CardIcon` may be passed
    // to this method.
    return std::static_pointer_cast<CardIcon>(icon);
  }
  ItemIcons icons{gui};
  InventoryUnitCardSKU unit{"c_red_knight"};
};

TEST_F(Icons, iconsAreReusedUnlessTheyShowAnOwnedItem) {
  const auto iconOfSize = [&](double size) { return icons.getIcon(unit, size, size); };
  // The icons are compared by address. They are kept in variables because the address of a
  // released icon could be given to the next one, which would then look like the same icon.
  const auto first = iconOfSize(170);
  EXPECT_NE(icons.createIcon(unit, 170, 170), first) << "createIcon always creates a new icon";
  EXPECT_EQ(iconOfSize(170), first) << "getIcon returns the same icon again";
  EXPECT_NE(iconOfSize(90), first);
  const auto iconWithFraction = iconOfSize(90.5);
  EXPECT_NE(iconOfSize(90.5), iconWithFraction) << "only icons with whole sizes are reused";

  const InventoryUnitCard owned(unit);
  const auto iconOfOwned = icons.getIcon(unit, 170, 170, &owned);
  EXPECT_NE(icons.getIcon(unit, 170, 170, &owned), iconOfOwned) << "the card may have changed";
  // The size is the same as that of the icon for the owned card, so this would fail if that icon
  // had been stored for later requests.
  EXPECT_NE(iconOfSize(170), iconOfOwned) << "an icon without an item shouldn't show this card's upgrades";
}

// An icon shows each number as one picture for each digit. The knight's first corner is 3.
TEST_F(Icons, iconsOfOwnedCardsShowTheirUpgrades) {
  InventoryUnitCard knight(unit);
  EXPECT_EQ(cardIcon(unit, &knight)->skillMarks().numChildren(), 0) << "the skill is locked";

  knight.fused_skill_level = 1;  // unlocks the skill
  // These values are added to the default corners 3, 0, 1 and 5, so the first corner becomes 10
  // and the others stay as they are.
  knight.corners_grind = {7, 0, 0, 0};
  EXPECT_EQ(cardIcon(unit, &knight)->skillMarks().numChildren(), 1);
  EXPECT_EQ(cardIcon(unit, &knight)->cornerValue(0)->numChildren(), 2) << "3 + 7 has two digits";
  // The same kind without the owned card still has its plain 3, although the upgraded card was
  // drawn just before.
  EXPECT_EQ(cardIcon(unit)->cornerValue(0)->numChildren(), 1) << "3 has one digit";
}

TEST_F(Icons, numbersOfACardAreOnItsFrame) {
  const auto icon = cardIcon(unit);
  // The frame and the numbers are measured in the coordinates of the icon, so that one can contain
  // the other. Only the middle of a number has to be on the frame, and its edges may stick out.
  const runtime::Rectangle frame = icon->frame().getBounds(icon.get());
  for (int corner = 0; corner < 4; ++corner) {
    const runtime::Rectangle number = icon->cornerValue(corner)->getBounds(icon.get());
    EXPECT_TRUE(frame.contains(number.center())) << "corner " << corner;
  }
}

// A special card is used up in battles unless it is black. An icon shows each number as one picture for each
// digit.
TEST_F(Icons, iconsOfSpecialCardsShowTheirAmountUnlessTheyAreBlack) {
  constexpr runtime::Rgb red = 0xFF0000, white = 0xFFFFFF;
  InventorySpecialCardSKU smash{"sp_red_smash"};
  EXPECT_EQ(cardIcon(smash)->look().numberColor, red) << "the player has none";

  InventorySpecialCard owned(smash);
  owned.amount = 3;
  EXPECT_EQ(cardIcon(smash, &owned)->look().numberColor, white);
  EXPECT_EQ(cardIcon(smash, &owned)->values().numChildren(), 1) << "3 has one digit";

  // The amount remains 3, so it's only the black card that makes the number disappear. The change
  // is visible at once because icons of owned items aren't reused.
  owned.black = true;
  EXPECT_EQ(cardIcon(smash, &owned)->values().numChildren(), 0) << "the amount should be hidden";
  EXPECT_EQ(cardIcon(smash, &owned)->skillMarks().numChildren(), 1)
      << "the mark of an unlocked skill also marks black cards";
}

TEST_F(Icons, iconsOfSpellsAndWeaponsShowTheirElement) {
  constexpr std::uint32_t fire = 0, water = 1;
  InventorySpellCardSKU spell{"d_red_flame"};
  spell.element_type = fire;
  EXPECT_EQ(cardIcon(spell)->look().element, "fire");

  InventoryWeaponCardSKU weapon{"w_blue_wand"};
  weapon.element_type = water;
  EXPECT_EQ(cardIcon(weapon)->look().frameColor, bridge::colorOfElement("water"));

  const core::Language russian(core::Language::russian);
  // This shares everything with the usual `gui` except for the language, so a different colour
  // could only come from there.
  gui::Gui russianGui(application, http, loop, russian);
  const auto icon = ItemIcons(russianGui).createIcon(weapon, 170, 150);
  EXPECT_EQ(dynamic_cast<const CardIcon&>(*icon).look().frameColor, bridge::colorOfElement("water"))
      << "the colour shouldn't depend on the language";
}

TEST_F(Icons, iconsOfBuildingsKeepTheirSizeAndHideTheirTitle) {
  InventoryBuildingSKU house{"bld_house"};
  house.icon_symbol = "house";  // 90 by 60
  const auto building = std::dynamic_pointer_cast<Symbol>(icons.getIcon(house, 10, 10));
  // The requested 10 by 10 is ignored.
  EXPECT_EQ(sizeOf(*building), (runtime::Point{90, 60})) << "in its own size";
  EXPECT_FALSE(building->displayObject("lbl_title").visible);
}

TEST_F(Icons, iconsOfElixirsAreStretchedAndThoseOfVipKeepTheirProportions) {
  InventoryElixirSKU elixir{"elixir_1"};
  elixir.icon_symbol = "flask";  // 40 by 80
  // Width and height are scaled separately here, by 100 / 40 = 2.5 and 100 / 80 = 1.25.
  EXPECT_EQ(sizeOf(*icons.getIcon(elixir, 100, 100)), (runtime::Point{100, 100}));

  InventoryVIPSKU vip{"vip_1"};
  vip.icon_symbol = "flask";
  // One factor is used for both directions, the smaller of 2.5 and 1.25, so that the picture fits:
  // 40 * 1.25 = 50 and 80 * 1.25 = 100.
  EXPECT_EQ(sizeOf(*icons.getIcon(vip, 100, 100)), (runtime::Point{50, 100}));
}

// The icon contains the signs of all ranks in their order, beginning with rank 0. Only the requested height
// counts, not the width.
TEST_F(Icons, iconOfARankShowsOnlyItsOwnSign) {
  InventoryMilitaryRankSKU rank{"mrank_2"};
  rank.rank = 2;
  const auto icon = std::dynamic_pointer_cast<Symbol>(icons.getIcon(rank, /*width=*/9, /*height=*/100));
  // The pad in the layout is 100 by 50. The height of 100 doubles it, and the width follows.
  EXPECT_EQ(sizeOf(*icon), (runtime::Point{200, 100})) << "twice as wide as high, like its symbol";
  const auto& signsOfAllRanks = dynamic_cast<const Symbol&>(icon->childAt(0));
  EXPECT_FALSE(signsOfAllRanks.childAt(1).visible) << "the sign of rank 1";
  EXPECT_TRUE(signsOfAllRanks.childAt(2).visible) << "the sign of rank 2";
}

// In the icon's layout, the glow is at (20, 40), and has a size of 60 by 80.
TEST_F(Icons, iconOfAShardShowsItsPictureInTheMiddleOfTheGlow) {
  InventoryFactionCardShardSKU shard{"shrd_executor"};
  // The shard only points to the knight of the fixture, which outlives it.
  shard.unit_sku = &unit;
  const auto frame = std::dynamic_pointer_cast<Symbol>(icons.getIcon(shard, 100, 150));
  const runtime::DisplayObject& picture = frame->childAt(1);  // after the glow
  // This gives (50, 80). The position is relative to the frame and in the units of its layout, so
  // it stays the same although the icon is requested at half the size of its symbol.
  EXPECT_EQ(picture.position(), (runtime::Point{20 + 60 / 2, 40 + 80 / 2}))
      << "the position of this picture is that of its middle";
}

TEST_F(Icons, trophyChestsHaveNoIcon) {
  const InventoryTrophySKU chest("tr_1");
  // Any exception derived from `std::exception` is accepted, so the test doesn't depend on how the
  // request is refused.
  EXPECT_THROW(icons.getIcon(chest, /*width=*/9, /*height=*/9), std::exception);
}

}  // namespace
}  // namespace lobby
