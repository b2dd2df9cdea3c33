// Every view of the lobby, as a player would see it.
#include "allocations.h"
#include "checker.h"
#include "gui/card_icon.h"
#include "gui_fixture.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_skill_unlock.h"
#include "sample_lobby.h"
#include "tests/folders.h"

namespace {

using testing::IsEmpty;

// Carries only the language. Each TEST_P of this suite runs once for every value listed in
// INSTANTIATE_TEST_SUITE_P below and reads it with GetParam(). The class holds no application or
// lobby, so each test builds its own and can't see what another one changed.
class Views : public testing::TestWithParam<core::Language::Index> {};

TEST_P(Views, ViewsShowAllTheirTextsAndButtonsAndDistortNoPicture) {
  runtime::Application application({.folder = applicationFolder()});
  // The lobby is built on the application, so it has to be declared after it: locals are destroyed
  // in reverse order, and the lobby goes first.
  SampleLobby lobby(application, /*language=*/GetParam());
  for (const std::string& name : lobby.names()) {
    for (const double height : {720, 960}) {  // the heights of displays with 16:9 and 4:3
      const gui::Symbol& view = lobby.show(name, height);
      // The height is passed on because the same view is checked on both displays. EXPECT lets the
      // loops go on after a failure, so one run reports all faulty views.
      EXPECT_THAT(faultsOf(view, height), IsEmpty()) << name << ", " << height << " high";
    }
  }
}

// A dialog that is shown again still has its last position and scale. These shouldn't change the building's
// place on its pad.
TEST(Buildings, BuildingsStandOnTheirPads) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  for (const char* name : {"dlg_missing_building", "dlg_building"}) {
    gui::Symbol& dialog = lobby.show(name);
    // Any position and scale other than the initial ones will do. They have to be set between the
    // two calls of show(), because the second call is the one under test.
    dialog.setPosition({300, 200});
    dialog.setScale(0.5);
    lobby.show(name);

    const runtime::DisplayObject& picture = dialog.displayObject("wg_picture");
    // The building and its pad are both measured in the dialog's own coordinates. So the dialog's
    // position and its scale of 0.5 don't enter the comparison, and only a shift of the building
    // within the dialog can fail the test.
    const runtime::Point middleOfBuilding = picture.getBounds(&dialog).center();
    const runtime::Rectangle pad = dialog.displayObject("wg_pad").getBounds(&dialog);
    EXPECT_TRUE(pad.contains(middleOfBuilding)) << name;
    const runtime::DisplayObject& frame = dialog.displayObject("wg_pad_frame");
    // Children with a higher index are drawn later, and so on top of those with a lower one.
    EXPECT_GT(dialog.childIndex(picture), dialog.childIndex(frame))
        << name << ": the building is behind the frame";
  }
}

// The player leads a clan. Its citadel and its obelisk have level 2, its masonry has level 1.
TEST(Buildings, ClanBuildingsAreUpgradedByTheLeaderUpToTheCitadelsLevel) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby::Clan& clan = *lobby.session.user_clan();
  lobby::Dialog_BuildingInfo& dialog = lobby.dialogs.get<lobby::Dialog_BuildingInfo>();
  // Refills the dialog on each call, so the answer reflects the clan as it is at that moment. That
  // is why the change of the leader below takes effect.
  const auto canUpgrade = [&](const char* building) {
    dialog.fillup(lobby.icons, lobby.session, *clan.inventoryBuilding(building), &clan);
    return dialog.btn_upgrade.enabled();
  };
  // The masonry would go from level 1 to 2, which the citadel's level 2 still allows. The obelisk
  // would go from 2 to 3.
  EXPECT_TRUE(canUpgrade("bld_clanmasonry"));
  EXPECT_FALSE(canUpgrade("bld_clanobelisk")) << "its level would exceed that of the citadel";

  // Any id that isn't the player's will do. The masonry could be upgraded a moment ago, so the
  // leader is the only thing that has changed.
  clan.leader_qvuid = "se@vera";
  EXPECT_FALSE(canUpgrade("bld_clanmasonry")) << "the player no longer leads the clan";
  // This check and the next one read what the last call of canUpgrade() left in the dialog, so
  // they have to follow it directly.
  EXPECT_EQ(dialog.textField("lbl_error").text(), "Only the clan's leader can upgrade buildings.");
  EXPECT_FALSE(dialog.displayObject("wg_upgrade_time").visible) << "clans don't wait for upgrades";
}

TEST(Buildings, ShownReasonAgainstAnUpgradeSaysWhatHelps) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby::Dialog_BuildingInfo& dialog = lobby.dialogs.get<lobby::Dialog_BuildingInfo>();
  // Gives the text that the player can read after a refill. A hidden field counts as no reason,
  // whatever text it still holds.
  const auto shownReason = [&](const lobby::InventoryBuilding* building, const lobby::Clan* clan) {
    dialog.fillup(lobby.icons, lobby.session, *building, clan);
    const runtime::TextField& reason = dialog.textField("lbl_error");
    return reason.visible ? reason.text() : "";
  };

  const lobby::Clan* clan = lobby.session.user_clan();
  // Levels are stored from 0 but shown from 1. The obelisk has the stored level 2, so its next one
  // is 3, which needs a citadel of level 3, shown as 4.
  EXPECT_EQ(shownReason(clan->inventoryBuilding("bld_clanobelisk"), clan), "Citadel level 4 required.");
  EXPECT_EQ(shownReason(clan->inventoryBuilding("bld_clangates"), clan), "") << "gates have one level";
  EXPECT_EQ(shownReason(clan->inventoryBuilding("bld_clancitadel"), clan), "Altar level 3 required.");

  // Only a citadel is put into this clan. The altar that it asks for depends on the citadel's own
  // level: 1 here, but 3 for the citadel of level 2 above.
  lobby::Clan newClan(lobby.session);
  newClan.putNewInventoryBuilding(*lobby.session.items.find<lobby::InventoryBuildingSKU>("bld_clancitadel"));
  EXPECT_EQ(shownReason(newClan.inventoryBuilding("bld_clancitadel"), &newClan), "Altar level 1 required.");

  lobby::User& player = lobby.session.user;
  player.inventoryBuilding("bld_castle")->setLevel(2);
  EXPECT_EQ(shownReason(player.inventoryBuilding("bld_clanhall"), /*clan=*/nullptr), "")
      << "the clan hall has reached its highest level";

  lobby::InventoryBuilding* forge = player.inventoryBuilding("bld_smith");
  forge->setLevel(0);  // shown as 1
  player.adjustLeague(lobby::LeagueType::NOVICES);
  EXPECT_EQ(shownReason(forge, /*clan=*/nullptr), "Level 2 is for the Silver League.");
  // The league's message only informs. Unlike the reasons against clan upgrades, it leaves the
  // button enabled.
  EXPECT_TRUE(dialog.btn_upgrade.enabled());
  // Only the league changes here, while the forge keeps its level. So the message can only vanish
  // because of the league.
  player.adjustLeague(lobby::LeagueType::EXPERIENCED);
  EXPECT_EQ(shownReason(forge, /*clan=*/nullptr), "") << "the player has entered the Silver League";
}

TEST(Ranking, OnlyTheFirstPageOfTheRankingHighlightsTheBestThree) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  // Each object has its own visible flag, and a visible row inside a hidden group can't be seen.
  // So both the group and its first row are checked.
  const auto isFirstRowHighlighted = [&](const char* page) {
    const gui::Symbol& ranking = lobby.show(page);
    const bool areHighlightsVisible = ranking.displayObject("wg_top_hilight").visible;
    return areHighlightsVisible && ranking.displayObject("wg_top_hilight.wg_row1").visible;
  };
  EXPECT_TRUE(isFirstRowHighlighted("screen_ranking"));
  EXPECT_FALSE(isFirstRowHighlighted("screen_ranking.page2"));
  EXPECT_FALSE(isFirstRowHighlighted("screen_ranking.loading")) << "there is no table yet";
}

// GoogleTest creates this fixture anew for each test, so changes to a card don't leak into the
// next one. The members are initialised in the order of their declaration, and each needs the one
// before it.
struct CardDialog : testing::Test {
  runtime::Application application{{.folder = applicationFolder()}};
  SampleLobby lobby{application, core::Language::english};
  lobby::Dialog_CardInfo& dialog = lobby.dialogs.get<lobby::Dialog_CardInfo>();

  // Shows a card that the player owns.
  void show(const lobby::InventoryCard& card) {
    dialog.fillup(lobby.icons, lobby.session, {.sku = card.sku(), .item = &card, .raise_limit_price = 5});
  }
  // The id has to be that of a card in the player's inventory, since the result is dereferenced
  // unchecked. The reference leads to the player's own card, so tests can change it.
  lobby::InventoryCard& ownedCard(const char* id) { return *lobby.session.user.inventoryCard(id); }
};

TEST_F(CardDialog, AltarOfAFireClanRejectsWaterCards) {
  // The fire card comes first to prove that the button can be visible at all. Otherwise a button
  // that is always hidden would pass.
  show(ownedCard("c_red_knight"));
  EXPECT_TRUE(dialog.btn_altar.visible);
  show(ownedCard("c_blue_archont"));
  EXPECT_FALSE(dialog.btn_altar.visible);
}

TEST_F(CardDialog, LimitOfACardCanBeRaisedOnce) {
  lobby::InventoryCard& knight = ownedCard("c_red_knight");
  show(knight);
  EXPECT_TRUE(dialog.btn_increase_limit.visible);
  knight.limit_bonus = 1;
  // The button is only updated when the dialog is filled, so the card has to be shown again after
  // its bonus has changed.
  show(knight);
  EXPECT_FALSE(dialog.btn_increase_limit.visible);
}

TEST_F(CardDialog, ArrowAfterAnUpgradeIsBesideTheNumberOfASpellOrWeapon) {
  auto& result = lobby.dialogs.get<lobby::Dialog_UpgradedUnitCardInfo>();
  for (const char* id : {"d_red_arrow", "w_blue_wand"}) {
    const lobby::InventoryCard& card = ownedCard(id);
    result.fillup2(lobby.icons, lobby.session, card.sku(), card, /*downgraded=*/false);
    // A cast to a reference throws if the icon has another type, so the test fails here instead of
    // going on with a null pointer.
    const auto& icon = dynamic_cast<const gui::CardIcon&>(result.displayObject("wg_icon"));
    const runtime::Rectangle number = icon.values().childAt(0).getBounds(&result);
    for (const char* name : {"wg_arrow1_green", "wg_arrow2_green", "wg_arrow3_green", "wg_arrow4_green"}) {
      const runtime::DisplayObject& arrow = result.displayObject(name);
      const bool isBesideNumber = arrow.getBounds(&result).intersects(number);
      // The equality works both ways: an arrow that is shown away from the number fails, and so
      // does a hidden arrow whose place is beside it.
      EXPECT_EQ(arrow.visible, isBesideNumber) << id << ", " << name;
    }
  }
}

TEST(Recipes, RecipesCanOnlyBeUsedWithAllIngredients) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby::Dialog_Recipe& dialog = lobby.dialogs.get<lobby::Dialog_Recipe>();
  const auto& titan = *lobby.session.items.find<lobby::InventoryUnitCardSKU>("c_blue_titan");
  // This is a copy, so the flags set below change neither the player nor the items. The lambda
  // captures it by reference and sees each change.
  lobby::FuseRecipe recipe = *lobby::fuseRecipe(lobby.session.user, lobby.session.server_vars, titan);
  const auto canBeUsed = [&] {
    dialog.fillup(lobby.icons, lobby.session.items, titan, recipe);
    return dialog.btn_goto_fuse.enabled();
  };
  recipe.has_base = recipe.has_special = recipe.has_lab = true;
  EXPECT_TRUE(canBeUsed());
  // Takes away one ingredient at a time and puts it back afterwards, so each refusal is due to
  // that ingredient alone.
  for (bool* ingredient : {&recipe.has_base, &recipe.has_special, &recipe.has_lab}) {
    *ingredient = false;
    EXPECT_FALSE(canBeUsed());
    *ingredient = true;
  }
}

TEST(Resources, ResourcesHaveIconsAndNames) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::russian);
  for (const lobby::Resource& resource : lobby::resources) {
    EXPECT_TRUE(lobby.gui.picture(resource.icon)) << resource.name;
    // Russian has three plural forms, as for 1, 2 and 5 things. The English names are stored in
    // the same structure and have to fill all three as well.
    for (const core::Plural& forms : {resource.ru, resource.en}) {
      EXPECT_FALSE(forms.one.empty()) << resource.name;
      EXPECT_FALSE(forms.two.empty()) << resource.name;
      EXPECT_FALSE(forms.five.empty()) << resource.name;
    }
    const bool isExplained = !resource.help.ru.empty() && !resource.help.en.empty();
    // Works both ways: a resource in the inventory needs help in both languages, and one that
    // isn't there mustn't have both.
    EXPECT_EQ(resource.isInInventory(), isExplained)
        << resource.name << ": the inventory should explain what it is for";
  }
}

TEST_P(Views, TextsOfEachCardFitIntoTheCardsDialog) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, /*language=*/GetParam());
  const lobby::AllItemsDatabase& items = lobby.session.items;
  lobby::Dialog_CardInfo& dialog = lobby.dialogs.get<lobby::Dialog_CardInfo>();
  const auto checkDialogOf = [&](const lobby::InventoryCard& card) {
    const lobby::InventoryCardSKU& kind = card.sku();
    constexpr std::uint32_t anyPrice = 9;
    dialog.fillup(lobby.icons, lobby.session, {.sku = kind, .item = &card, .raise_limit_price = anyPrice});
    EXPECT_THAT(faultsOf(dialog), IsEmpty()) << kind.id;
  };

  for (const std::string& id : items.unit_cards) {
    // The player needn't own these cards, because each is created just for the check. The
    // temporary lives until the call ends, so the pointer to it in the dialog's arguments stays
    // valid that long.
    checkDialogOf(lobby::InventoryUnitCard(*items.find<lobby::InventoryUnitCardSKU>(id)));
  }
  for (const std::string& id : items.special_cards) {
    checkDialogOf(lobby::InventorySpecialCard(*items.find<lobby::InventorySpecialCardSKU>(id)));
  }
  for (const lobby::ItemIds& ids : {items.spell_cards, items.weapon_cards}) {
    for (const std::string& id : ids) {
      const lobby::InventoryCard* card = lobby.session.user.inventoryCard(id);
      // Has to be an ASSERT, because the next line dereferences the pointer.
      ASSERT_TRUE(card) << "every player owns all spells and weapons, but not " << id;
      checkDialogOf(*card);
    }
  }
}

TEST_P(Views, TextsOfEachUnitFitIntoTheScreenThatUnlocksItsSkill) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, /*language=*/GetParam());
  lobby::Screen_SkillUnlock& screen = lobby.screens.get<lobby::Screen_SkillUnlock>();
  for (const std::string& id : lobby.session.items.unit_cards) {
    const lobby::InventoryUnitCard card(*lobby.session.items.find<lobby::InventoryUnitCardSKU>(id));
    screen.fillup(lobby.icons, card, /*upgrade_price=*/75, /*tomes=*/4, /*max_tomes=*/5);
    EXPECT_THAT(faultsOf(screen), IsEmpty()) << id;
  }
}

// The position in this list becomes the end of a test's name: /0 is Russian, /1 is English.
INSTANTIATE_TEST_SUITE_P(InRussianAndEnglish, Views,
                         testing::Values(core::Language::russian, core::Language::english));

// GoogleTest requires all tests of a suite to share one fixture class. So tests that run in a
// single language can't be added to Views with TEST and have a suite of their own.
TEST(ViewsTogether, ShardsOfEachTierlessUnitHaveAPicture) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  for (const std::string& id : lobby.session.items.unit_cards) {
    const auto* unit = lobby.session.items.find<lobby::InventoryUnitCardSKU>(id);
    if (unit->tierless()) {
      EXPECT_TRUE(lobby.gui.picture(unit->card_shard_id)) << id;
    }
  }
}

TEST(ViewsTogether, EveryItemThatCanBeBoughtOrBuiltHasAnIcon) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  const lobby::AllItemsDatabase& items = lobby.session.items;
  const auto expectIcons = [&](const lobby::ItemIds& ids) {
    for (const std::string& id : ids) {
      const auto icon = lobby.icons.getIcon(*items.find(id), /*width=*/170, /*height=*/170);
      // An icon object alone proves nothing, since an empty one is at most one pixel wide.
      EXPECT_GT(icon->width(), 1) << id << ": the icon is empty";
    }
  };
  // Pointers are listed because an initializer list would copy the catalogues themselves.
  for (const lobby::CatalogueList* list :
       {&items.boosters, &items.catalysts, &items.chests, &items.vips, &items.elixirs, &items.respotions,
        &items.factioncardshards, &items.military_ranks, &items.buildings}) {
    expectIcons(*list);
  }
  // Packs and heroes are in none of these lists.
  expectIcons(
      {"ratingpack", "fuse1pack", "fuse2pack", "dhero_fire", "dhero_water", "dhero_earth", "dhero_air"});
}

// The limits are a little higher than what the lobby and its largest view need today. So the test fails if a
// view suddenly loads much larger pictures. Each pixel takes 4 bytes of memory.
TEST(ViewsTogether, NeitherTheLobbyNorAnyViewLoadsTooManyPictures) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby.gui.picture("asset_morvane_background_jpg");  // loads the picture behind all screens
  lobby.show("panel_lobby_top");
  lobby.show("screen_lobby");
  // 8 million pixels take 32 MB.
  EXPECT_LT(lobby.gui.pictures.loadedPixels(), 8'000'000);

  for (const std::string& name : lobby.names()) {
    // The difference only contains what this view adds. Pictures still loaded from the lobby or
    // from earlier views aren't counted again, so the result depends on the order of the names.
    // The limit of 5 million pixels is 20 MB.
    const long pixelsBefore = lobby.gui.pictures.loadedPixels();
    lobby.show(name);
    const long pixelsOfView = lobby.gui.pictures.loadedPixels() - pixelsBefore;
    EXPECT_LT(pixelsOfView, 5'000'000) << name;
  }
}

TEST_F(GuiFixture, RefillingAViewWithTheSameTextsNeitherAllocatesNorRedraws) {
  const auto box = std::make_shared<lobby::Dialog_ConfirmationMsgBox>(gui);
  application.stage.addChild(box);
  // Both texts are created before the counting starts and are too long for a string's internal
  // buffer. So any copy made while refilling would need the heap and be counted.
  const std::optional<std::string> title = "A title that is long enough for the heap";
  const std::string message =
      "And a message that takes more than one line, because it goes on and on and on.";
  box->fillup(title, message);
  runFrame();
  // The counters are read after the first filling has been drawn, since that one may allocate and
  // has to draw.
  const int framesBefore = application.framesDrawn();
  const int allocationsBefore = allocations;  // counts those of the whole program

  box->fillup(title, message);
  // Checked before the next frame runs, so that only the allocations of fillup() count.
  EXPECT_EQ(allocations, allocationsBefore);
  runFrame();
  EXPECT_EQ(application.framesDrawn(), framesBefore);
}

}  // namespace
