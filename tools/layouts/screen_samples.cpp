/*
 * Puts sample data into the lobby's screens: `screenSamples` maps a view's name to a function that
 * fetches the screen and calls its methods with made-up values or those of the session. An entry
 * for another state of a view often runs the plain entry first, through `screenSamples.at`, and
 * then changes a detail. The functions above the table hold the steps that several entries share.
 * Entries work on the session, clock and screens of the lobby they are given, and may run many
 * times, once for each display for instance. Changes therefore stay for later entries unless an
 * entry takes them back.
 */
#include <nlohmann/json.hpp>

#include "core/dates.h"
#include "core/formats.h"
#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/notifications.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_arena.h"
#include "lobby/screens/screen_bank.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_clanaltar.h"
#include "lobby/screens/screen_clancreate.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clanlog.h"
#include "lobby/screens/screen_clansearch.h"
#include "lobby/screens/screen_clanshop.h"
#include "lobby/screens/screen_clantreasury.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby/screens/screen_library.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_matchmaking.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_playerinfo.h"
#include "lobby/screens/screen_portal.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_ranking.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_skill_unlock.h"
#include "lobby/screens/screen_trophies.h"
#include "lobby/screens/screen_warlock_event.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/screens/screen_worldmap_clanwar.h"
#include "platform/social_network.h"
#include "sample_lobby.h"

using namespace lobby;

// Shows the warlock's cups after they were mixed. If `isWon` is set, the player has chosen one.
static void playCups(SampleLobby& lobby, std::optional<bool> isWon = {}) {
  Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
  // Moves the clock first and updates the screen afterwards, so that the screen sees the new time.
  // The clock isn't set back: one call of `playCups` leaves it 11 seconds later, 10 for the mixing
  // and 1 at the end.
  const auto passTime = [&](double seconds) {
    lobby.loop.clock.advance(seconds);
    screen.update(/*catalysts=*/1234);
  };
  const auto& items = lobby.session.items;
  // The card database must contain at least one warlock card, since the first one is used without
  // a check.
  const auto* card = items.find<InventoryUnitCardSKU>(items.warlock_cards[0]);
  screen.showOffer(*card, /*price=*/3);
  // The game is started by a direct call here and not by a click, so the button is hidden by hand.
  screen.btn_gamble.visible = false;
  screen.animateGamble();
  passTime(10);  // until the cups are mixed
  // Tests whether there is a result, not whether it is a win: with `false` the cup is still
  // revealed, as a loss. Without a value the cups stay closed. The second that passes next shows a
  // moment after the reveal began, not its first instant.
  if (isWon) screen.reveal(/*cup=*/0, *isWon, /*on_close=*/[] {});
  passTime(1);
}

// Hides a view's buttons for reward videos, as the lobby does while no video is ready.
static void hideVideos(std::initializer_list<gui::Button*> buttons) {
  // A view is created once and then reused, so its buttons may still be visible from an earlier
  // `showVideos`. Samples that show no videos must hide them on each run.
  for (gui::Button* button : buttons) button->visible = false;
}

// Fills a view and shows its buttons for reward videos, which are hidden without advertisements.
static void showVideos(SampleLobby& lobby, const char* view, std::initializer_list<gui::Button*> buttons) {
  // Fills the view before touching the buttons, because the plain sample may hide them itself, as
  // that of "screen_raid" does. `at` throws if the table has no such view. The table can be used
  // here although it is defined further down, since samples run after it has been built.
  const auto& fillView = screenSamples.at(view);
  fillView(lobby);
  for (gui::Button* button : buttons) button->visible = true;
}

// The id of a war contains both clans, see ClanWarId.
static const char* const sampleWar =
    "WWWWWWWWWWWWWWW@41000@20744@DRAGON WARRIORS@39500@4291@grass@12@1700000000";

// Returns a clan war with five fighters on each side.
enum class WarStage { running, finished };
// Builds the war as a record like the server's and lets ClanWar read it. The fighters have the ids
// "se@0" to "se@9"; the first five belong to team 0, the others to team 1.
static ClanWar clanWar(WarStage stage) {
  using runtime::Record;
  // Both teams use these five names. They include the longest possible one and one in Chinese
  // characters, which need room and a suitable font.
  static constexpr const char* names[] = {"Wolfgangus Montgomery", SampleLobby::longName, "Finn", "Vera",
                                          "李雷"};
  Record players = Record::array();
  Record states = Record::array();  // of the players, in the same order
  for (int i = 0; i < 10; ++i) {
    // Integer division makes the teams: 0 to 4 give 0, and 5 to 9 give 1. For i = 7 the fighter is
    // in team 1, has the id "se@7" and the name "Finn", stands on cell 7, 7 and has done 8750
    // damage.
    const int team = i / 5;
    const std::string id = "se@" + std::to_string(i);
    players.push_back({{"team", team}, {"qvuid", id}, {"name", names[i % 5]}});
    // `nx` and `ny` are the cell to which the player moves next: here the current one.
    states.push_back({{"hp", 4000}, {"x", i}, {"y", i}, {"nx", i}, {"ny", i}, {"dmg", 1250 * i}});
  }
  // The two tags repeat those in `sampleWar`, and the team size is that of the loop above, so
  // change them together. The damage of the fighters adds up to 1250 * (0+1+2+3+4) = 12500 for the
  // first team and 1250 * (5+6+7+8+9) = 43750 for the second, the totals used in `results` and in
  // `showField`.
  Record snapshot = {{"team_size", 5},
                     {"clan1_tag", SampleLobby::longTag},
                     {"turn", 8},
                     {"clan2_tag", "DRAGON WARRIORS"},
                     {"total_turns", 12},
                     {"turn_duration_ms", 1800000},
                     {"players_info", players},
                     {"players_state", states}};
  if (stage == WarStage::finished) {
    // The results are a text that contains JSON, not a nested record. A running war has no such
    // field, which is the sole difference between the two stages here.
    snapshot["results"] = R"({"winner": 1, "turns": 12, "team_damage": [12500, 43750]})";
  }
  return ClanWar({{"id", sampleWar}, {"snapshot", snapshot}});
}

// Shows the battlefield of a clan war. By default, the player can still take all actions in this turn.
static void showField(SampleLobby& lobby, Screen_WorldMap_ClanWar::State state,
                      const Screen_WorldMap_ClanWar::Actions& possibleActions = {true, true, true}) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto emptyMap = std::make_shared<runtime::Container>();  // becomes a child of the screen
  screen.fillup(*emptyMap, clanWar(WarStage::running), /*action_reward=*/5, possibleActions);
  screen.btn_latest.setText(lobby.language.tr("ВАШ ХОД", "YOUR TURN"));
  // These turns are given directly and don't come from the snapshot, which says 8 of 12. Turn 11
  // of 12 is close to the end and has two digits on both sides.
  screen.showTurn(/*turn=*/11, /*last=*/12);
  screen.setState(state);
  // The damage equals the sums of the fighters in `clanWar`. 3725000 ms are 1 hour, 2 minutes and
  // 5 seconds, so minutes and seconds both have a single digit, which shows whether a countdown
  // pads them.
  screen.update(/*team1_damage=*/12500, /*team2_damage=*/43750, /*next_turn_ms=*/3725000);
}

// Opens the shop with the given goods in one category. The screen is filled from the session
// first, then switched to the category. The callbacks stay empty, because the tool draws the shop
// or, in its window, gives the screen's buttons an action of its own.
static void showShop(SampleLobby& lobby, ShopItemType category, const ItemIds& goods) {
  Screen_Shop& screen = lobby.screens.get<Screen_Shop>();
  screen.fillup(lobby.session, lobby.icons, /*on_purchase_click_fn=*/{}, /*on_item_info_click_fn=*/{});
  screen.activateCategory(category, goods);
}

// Does for the clan's shop what `showShop` does for the normal one, with a discount of 10 percent.
// The amount of honor is written straight into its label and isn't the player's real one.
static void showClanShop(SampleLobby& lobby, ClanShopItemType category, const ItemIds& goods) {
  Screen_Clanshop& screen = lobby.screens.get<Screen_Clanshop>();
  screen.fillup(lobby.session, lobby.icons, /*discount_perc=*/10, /*on_purchase_click_fn=*/{},
                /*on_item_info_click_fn=*/{});
  screen.lbl_honor.setText("640");
  screen.activateCategory(category, goods);
}

// Returns the server's text for the ranking: "id\nname\bvalue\r" for each player.
static std::string rankingTable() {
  // The names mix Latin, Cyrillic, Chinese and Arabic letters, the last of which run from right to
  // left, and include the longest name. With six names and a hundred players, each name comes back
  // every sixth row.
  static constexpr const char* names[] = {"Wolfgangus Montgomery", "Vera", "Елизавета Воронцова", "李雷",
                                          SampleLobby::longName,   "محمد"};
  std::string table;
  for (int i = 0; i < 100; ++i) {
    const char* const platform = i % 2 == 0 ? "vk@" : "fb@";
    std::string id = platform + std::to_string(i);
    std::string name = names[i % 6];
    // The seventh row becomes the player's own. Its id must equal the `own_qvuid` that the sample
    // "screen_ranking" passes, or the screen can't find the player in the table.
    const bool isOwnRow = i == 6;
    if (isOwnRow) {
      id = "se@rich";
      name = "Marta";
    }
    // Dividing by the position keeps the table sorted from best to worst, and makes numbers of
    // different lengths: 1234567 for the first player, 617283 for the second, 176366 for the
    // player's own row and 12345 for the last.
    const int rating = 1234567 / (i + 1);
    // Control characters separate the fields, so names can contain spaces and punctuation without
    // breaking a row.
    table += id + "\n" + name + "\b" + std::to_string(rating) + "\r";
  }
  return table;
}

// The map sorts its entries by name, so their order here has no effect. If a name appears twice,
// the first entry is kept and the second is dropped without a warning. The `extern` declaration in
// the header makes this constant visible to other files; a constant is private to its file
// otherwise.
const Samples screenSamples = {
    {"screen_mine",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_Mine>().fillup(lobby.session, "bld_goldmine",
                                               /*on_assign_miner_click_fn=*/{});
     }},
    {"screen_mine.working",
     [](SampleLobby& lobby) {
       // Differs from the entry above in the building alone. Whether somebody works there comes
       // from the player's data for this building, so the sample depends on server.json.
       lobby.screens.get<Screen_Mine>().fillup(lobby.session, "bld_catalystmine",
                                               /*on_assign_miner_click_fn=*/{});
     }},
    {"screen_trophies",
     [](SampleLobby& lobby) { lobby.screens.get<Screen_Trophies>().fillup(lobby.session, /*actions=*/{}); }},
    {"screen_library",
     [](SampleLobby& lobby) {
       Screen_Library& screen = lobby.screens.get<Screen_Library>();
       screen.fillup(lobby.session);
       // Replaces the number of scrolls after the screen has been filled, so that it doesn't
       // depend on the player's data.
       screen.lbl_scrolls_amount.setText("85");
     }},
    {"panel_lobby_top",
     [](SampleLobby& lobby) {
       Panel_LobbyTop& panel = lobby.screens.get<Panel_LobbyTop>();
       // Painter::addTopPanel stretches this same panel to the width of other displays. Setting
       // the width here keeps the sample independent of what was drawn before.
       panel.stretch(/*width=*/1280, /*left=*/0, /*display=*/1280);
       panel.setScreenName(lobby.language.tr("КОРОЛЕВСТВО", "KINGDOM"));
       panel.fillup(lobby.session);
       panel.fillupPlayerBlock(lobby.session.user);
       // A name of ordinary length. "panel_lobby_top.long_name" runs this entry and then replaces
       // the name with the longest one.
       panel.fillupUserName("Wolfgangus Montgomery");
       panel.replaceAvatar(lobby.session.user);
     }},
    {"panel_lobby_top.long_name",
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("panel_lobby_top");
       fillView(lobby);
       lobby.screens.get<Panel_LobbyTop>().fillupUserName(SampleLobby::longName);
     }},
    {"panel_lobby_top.clan",
     [](SampleLobby& lobby) {
       Panel_LobbyTop& panel = lobby.screens.get<Panel_LobbyTop>();
       panel.stretch(/*width=*/1280, /*left=*/0, /*display=*/1280);
       panel.setScreenName(lobby.language.tr("КАЗНА КЛАНА", "CLAN TREASURY"));
       panel.fillup(lobby.session);
       // This entry needs a player who is in a clan, as the rich one is expected to be.
       panel.fillupClanBlock(*lobby.session.user_clan());
     }},
    {"panel_lobby_top.more_points",  // the clan has won some while the panel shows it
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("panel_lobby_top.clan");
       fillView(lobby);
       Clan& clan = *lobby.session.user_clan();
       clan.points += 150;
       // The entry above has filled the block with the usual points already. This second call
       // gives the same panel 150 more, so it can show the gain and not just a new total.
       lobby.screens.get<Panel_LobbyTop>().fillupClanBlock(clan);
       clan.points -= 150;  // other views show the usual ones
     }},
    {"screen_lobby",
     [](SampleLobby& lobby) {
       // The notifications keep pointers to the session and the lesson. `lobby` owns the session, so this
       // pointer mustn't delete it.
       static std::shared_ptr<GameSession> session;
       // Set anew on each run, because drawAllViews fills the views of two lobbies in turn, and
       // the pointer must lead to the session of the current one.
       session.reset(&lobby.session, [](GameSession*) {});
       const auto noLesson = [] { return std::string(); };

       Screen_Lobby& screen = lobby.screens.get<Screen_Lobby>();
       // The bar belongs to the screen and outlasts this call. Without clearing it, drawing the
       // lobby on three displays would list the notifications three times.
       screen.notification_bar.clearNotifications();
       for (auto& notification : lobbyNotifications(lobby.gui, session, /*with_lottery=*/true, noLesson)) {
         screen.notification_bar.appendNotification(std::move(notification));
       }
       // Gives the screen a defined size before it is filled. SampleLobby::show lays it out again
       // afterwards for the height that the caller wants.
       screen.layoutControls(/*height=*/720);
       screen.fillup(lobby.session, /*social_capabilities=*/0);
       screen.update(lobby.session, /*tutorialRuns=*/false);
       // Comes after `fillup` and `update`, so that the mark is visible whatever these two decide
       // from the player's data.
       screen.wg_clanhall_exclamation.visible = true;
     }},
    {"screen_lobby.friends",  // the player's social network supports invitations
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("screen_lobby");
       fillView(lobby);
       platform::SocialNetworkUser vera;
       vera.uid = "vera";
       // The same person is in both lists: among the friends who play and among all friends. The
       // session keeps her, so views that are filled later in this lobby have this friend too.
       lobby.session.setFriends(/*players=*/{vera}, /*all=*/{vera});
       Screen_Lobby& screen = lobby.screens.get<Screen_Lobby>();
       // Fills the screen a second time, because the plain entry did so without social
       // capabilities. The ribbon is rebuilt after that from the friends set above.
       screen.fillup(lobby.session, platform::SocialNetworkCapabilities::FRIENDS_INVITATION);
       screen.friends_ribbon.reconstructAppfriendsRibbon(lobby.session);
     }},
    {"screen_deck",
     [](SampleLobby& lobby) {
       Screen_Deck& screen = lobby.screens.get<Screen_Deck>();
       // The return type must be written out: without it, the lambda would return a copy of the
       // session and not the session itself.
       const auto session = [&lobby]() -> GameSession& { return lobby.session; };
       screen.fillup(lobby.icons, session, /*display_card_info_fn=*/{},
                     /*display_special_card_notice_fn=*/{});
       // Portraits are read within a limit of time. The limit of 1000 seconds makes one call
       // sufficient, where the lobby could spread the work over several; `update` follows when
       // they are there.
       screen.readPortraits(/*milliseconds=*/1e6);  // enough time for all
       screen.update();
     }},
    {"screen_cardupgrade",
     [](SampleLobby& lobby) {
       // The player must own this card, since it is taken from the inventory and used without a
       // check. The price and chances below are made up and don't depend on the card's level.
       const InventoryCard& card = *lobby.session.user.inventoryCard("d_red_arrow");
       Screen_CardUpgrade& screen = lobby.screens.get<Screen_CardUpgrade>();
       screen.fillup(lobby.icons, lobby.session.server_vars, card,
                     {.price = 12500, .chance = 95, .downgrade_chance = 25, .catalysts = 3});
       // Shows the state after the player has added the catalysts. It is set after `fillup`, which
       // gives the screen the card and the values of the upgrade.
       screen.setCatalystUsed(true);
       hideVideos({&screen.btn_catalysts_rewads, &screen.btn_scrolls_rewads});
       screen.setBalances(12345, 12345);
     }},
    {"screen_cardupgrade.highest_level",
     [](SampleLobby& lobby) {
       const InventoryCard& card = *lobby.session.user.inventoryCard("c_red_alchemist");
       Screen_CardUpgrade& screen = lobby.screens.get<Screen_CardUpgrade>();
       // Here the values are calculated from the card, unlike those in the entry above, so the
       // screen gets just what the lobby's own function returns when no further upgrade exists.
       const CardUpgrade noUpgrade = cardUpgrade(lobby.session, card);  // the card has its highest level
       screen.fillup(lobby.icons, lobby.session.server_vars, card, noUpgrade);
       hideVideos({&screen.btn_catalysts_rewads, &screen.btn_scrolls_rewads});
       screen.setBalances(12345, 12345);
     }},
    {"screen_cardupgrade.videos",
     [](SampleLobby& lobby) {
       Screen_CardUpgrade& screen = lobby.screens.get<Screen_CardUpgrade>();
       showVideos(lobby, "screen_cardupgrade", {&screen.btn_catalysts_rewads, &screen.btn_scrolls_rewads});
     }},
    {"screen_skillupgrade",
     [](SampleLobby& lobby) {
       const InventoryCard& knight = *lobby.session.user.inventoryCard("c_red_knight");
       // The inventory returns a general card. The cast to a reference throws if the card is not a
       // unit, so the id must be that of one.
       const auto& unit = dynamic_cast<const InventoryUnitCard&>(knight);
       Screen_SkillUnlock& screen = lobby.screens.get<Screen_SkillUnlock>();
       // The player has 12 tomes, more than the maximum of 5, and has put down 2. So the picture
       // shows places that are filled beside others that are still empty.
       screen.fillup(lobby.icons, unit, /*upgrade_price=*/75, /*tomes=*/12, /*max_tomes=*/5);
       screen.setTomesPutDown(2);
     }},
    {"screen_fusing",
     [](SampleLobby& lobby) {
       const AllItemsDatabase& items = lobby.session.items;
       // The cards are made from the card database and not taken from the inventory, so this
       // sample works whether or not the player owns them.
       const InventoryUnitCard unit(*items.find<InventoryUnitCardSKU>("c_red_knight"));
       InventorySpecialCard special(*items.find<InventorySpecialCardSKU>("sp_red_banish"));
       special.amount = 5;
       const auto* fused = items.find<InventoryUnitCardSKU>("c_red_mekka");
       Screen_Fusing& screen = lobby.screens.get<Screen_Fusing>();
       screen.fillup(lobby.icons, unit, special, *fused, /*price=*/5000, /*already_have=*/false);
     }},
    {"screen_fusing.finished",
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("screen_fusing");
       fillView(lobby);
       // The end of the fusion is reported directly, without a click or an answer from the server.
       // The screen must have been filled by the plain entry before, because this call brings no
       // cards of its own.
       lobby.screens.get<Screen_Fusing>().onFusingComplete();
     }},
    {"screen_booster.opening",  // the cards have appeared, but are still face down
     [](SampleLobby& lobby) {
       const AllItemsDatabase& items = lobby.session.items;
       std::vector<const InventorySpecialCardSKU*> cards;
       for (const char* id : {"sp_red_banish", "sp_blue_clone", "sp_yellow_deathcall", "sp_green_voodoo",
                              "sp_blue_antimagic"}) {
         cards.push_back(items.find<InventorySpecialCardSKU>(id));
       }
       const auto* booster = items.find<InventoryBoosterSKU>("booster_3");
       Screen_Booster& screen = lobby.screens.get<Screen_Booster>();
       // The callbacks are functions that do nothing, where other entries pass empty ones, so they
       // can be called while the booster opens.
       screen.fillup(
           lobby.icons, *booster, cards, /*card_click_fn=*/[](std::size_t) {}, /*on_open=*/[] {});
       screen.startAnimation();
       // No frames pass while a sample runs, so the animation is moved on by hand: first the
       // clock, then the tasks that wait in the loop. The time decides which moment the picture
       // shows; after 2.45 seconds the cards are there but not yet turned over.
       lobby.loop.clock.advance(/*seconds=*/2.45);
       lobby.loop.task.executeAll();
     }},
    {"screen_booster",
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("screen_booster.opening");
       fillView(lobby);
       // Turns the cards over at once. It relies on the opening having been played first, which
       // the entry above does on each run.
       lobby.screens.get<Screen_Booster>().showAll();
     }},
    {"screen_ranking",
     [](SampleLobby& lobby) {
       Screen_Ranking& screen = lobby.screens.get<Screen_Ranking>();
       const std::string table = rankingTable();
       screen.layoutControls(/*height=*/720);
       screen.setActiveCategory(ScoreTableType::RATING_CURRENT);
       // The id is that of the row which `rankingTable` gives to Marta, so the screen can treat it
       // as the player's own.
       screen.fillup(table, /*own_qvuid=*/"se@rich", /*on_entry_click_fn=*/{});

       // Both times are in milliseconds and fixed, not taken from the clock, so the picture stays
       // the same from day to day. They are 2e9 ms or about 23 days apart, which gives two
       // different dates.
       const std::string firstDay = core::FormatMediumDate(lobby.language, 1.7e12);
       const std::string lastDay = core::FormatMediumDate(lobby.language, 1.702e12);
       screen.lbl_season.setText(lobby.language.tr("Сезон #%1", "Season #%1", {12}));
       screen.lbl_season_info.setText(firstDay + " -\n" + lastDay);
     }},
    {"screen_ranking.page2", [](SampleLobby& lobby) { lobby.showSecondPage("screen_ranking"); }},
    {"screen_ranking.loading",
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("screen_ranking");
       fillView(lobby);
       // The table is filled first, so the picture also shows what becomes of rows that are
       // already there when loading begins.
       lobby.screens.get<Screen_Ranking>().showLoading();
     }},
    {"screen_clansearch",
     [](SampleLobby& lobby) {
       Screen_ClanSearch& screen = lobby.screens.get<Screen_ClanSearch>();
       screen.fillup(/*search_price=*/100, /*on_slot_chosen=*/{});
       Clan& clan = *lobby.session.user_clan();
       // The three variants are the same clan, the player's own. SampleLobby's constructor has
       // given it the longest tag, so each place is tested with the widest text.
       screen.setVariants(Screen_ClanSearch::Clans{&clan, &clan, &clan});
     }},
    {"screen_clancreate", [](SampleLobby& lobby) { lobby.screens.get<Screen_ClanCreate>().fillup(); }},
    {"screen_clanhall",
     [](SampleLobby& lobby) { lobby.screens.get<Screen_Clanhall>().fillup(lobby.session); }},
    {"screen_clantreasury",
     [](SampleLobby& lobby) {
       const std::uint32_t pendingHonor = lobby.session.user.pendingHonor();
       Screen_ClanTreasury& screen = lobby.screens.get<Screen_ClanTreasury>();
       screen.fillup(lobby.session.server_vars.honor_pricelist, pendingHonor, /*on_purchase_fn=*/{});
       // These labels get finished text, with spaces between groups of three digits. They
       // therefore show neither the player's real amounts nor the lobby's own formatting of
       // numbers.
       screen.lbl_honor.setText("12 640");
       screen.lbl_deposit.setText("12 345 678");
     }},
    {"screen_clantreasury.collected",
     [](SampleLobby& lobby) {
       const auto& fillView = screenSamples.at("screen_clantreasury");
       fillView(lobby);
       // The plain entry shows the honor that the player can still collect. Setting it to 0
       // afterwards gives the state in which nothing is left.
       lobby.screens.get<Screen_ClanTreasury>().showPendingHonor(0);
     }},
    {"screen_claninfo",
     [](SampleLobby& lobby) {
       Clan& clan = *lobby.session.user_clan();
       // Copies the second member, who has the longest name, and repeats him until the clan has
       // 12. The copy is needed because a reference into the list could become invalid when the
       // list grows. On later runs the clan has 12 members already and nothing is added, but other
       // views of this lobby see the longer list.
       const auto member = clan.members->at(1);
       while (clan.members->size() < 12) clan.members->push_back(member);
       lobby.screens.get<Screen_ClanInfo>().fillup(lobby.session, clan, /*on_member_profile_click_fn=*/{});
     }},
    {"screen_clanlog",
     [](SampleLobby& lobby) {
       const double now = lobby.session.device.unixTime();
       const auto entry = [now](const char* type, double hoursAgo, runtime::Record values) {
         // Times are in milliseconds and count back from now: 0.2 hours are 720000 ms, so that
         // entry is 12 minutes old.
         const double time = now - hoursAgo * 3600e3;
         values.update({{"type", type}, {"unixtime_ms", time}});
         return values;
       };
       // The entries run from the newest to the oldest, from this moment to 200 hours ago, so the
       // ages cover minutes, hours and days. "screen_clanlog.page2" turns to the second page of
       // this list, so it must stay long enough to have one.
       const runtime::Record entries = {
           entry("DEPOSIT", 0, {{"qvuid", "se@rich"}, {"dispname", "Marta"}, {"amount", 20000}}),
           entry("UPGRADE_COMPLETE", 0.2,
                 {{"dispname", SampleLobby::longName},
                  {"building", "bld_clantreasury"},
                  {"level", 3},
                  {"price", 150000}}),
           entry("MEMBER_JOIN", 2, {{"dispname", "Finn"}}),
           entry("UNKNOWN", 3, {}),  // such entries aren't shown
           entry("RANK_PURCHASED", 20, {{"dispname", "Vera"}, {"rank", 9}}),
           entry("WAR_VICTORY", 50, {{"tag", SampleLobby::longTag}, {"treasury_reward", 50000}}),
           entry("WAR_DEFEAT", 80, {{"tag", SampleLobby::longTag}}),
           entry("WAR_STARTED", 99, {{"enemy", SampleLobby::longTag}}),
           entry("MEMBER_LEFT", 200, {{"dispname", "Nobody"}})};
       lobby.screens.get<Screen_ClanLog>().fillup(lobby.session, entries, /*on_entry_button_click_fn=*/{});
     }},
    {"screen_clanlog.page2", [](SampleLobby& lobby) { lobby.showSecondPage("screen_clanlog"); }},
    {"screen_clanshop",
     [](SampleLobby& lobby) {
       // Three ranks are picked by hand. The entries for vials and cards below pass the whole list
       // from the card database instead, and so change with it.
       showClanShop(lobby, ClanShopItemType::CATEGORY_MILITARYRANK, {"mrank_10", "mrank_11", "mrank_12"});
     }},
    {"screen_clanshop.vials",
     [](SampleLobby& lobby) {
       showClanShop(lobby, ClanShopItemType::CATEGORY_RESPOTIONS, lobby.session.items.respotions);
     }},
    {"screen_clanshop.cards",
     [](SampleLobby& lobby) {
       showClanShop(lobby, ClanShopItemType::CATEGORY_FACTIONCARD, lobby.session.items.factioncardshards);
     }},
    {"screen_clanshop.heroes",
     [](SampleLobby& lobby) {
       showClanShop(lobby, ClanShopItemType::CATEGORY_DUNGEONHERO, {"dhero_fire", "dhero_water"});
     }},
    {"screen_clanaltar",
     [](SampleLobby& lobby) {
       // Gives null if the player doesn't own the card or if it is not a unit. The golem is used
       // as a reference at once, so the player must own it. The victims are passed on as pointers.
       const auto ownedUnit = [&](const char* id) {
         return dynamic_cast<const InventoryUnitCard*>(lobby.session.user.inventoryCard(id));
       };
       const InventoryUnitCard& golem = *ownedUnit("c_green_golem");
       const Screen_ClanAltar::Victims victims{ownedUnit("c_red_knight"), ownedUnit("c_blue_archont"),
                                               ownedUnit("c_yellow_revenant")};
       Screen_ClanAltar& screen = lobby.screens.get<Screen_ClanAltar>();
       screen.lbl_honor.setText("640");
       screen.fillup(lobby.icons, golem, victims, lobby.session.server_vars.ALTAR_PRICELIST, /*max_level=*/8);
     }},
    {"screen_clanwarlist",
     [](SampleLobby& lobby) {
       // One slot of each kind, and then wars with different ids: that of the player's clan, one
       // between two other clans with short tags, and a text that can't be read as a war, to show
       // what the list does with it.
       const std::vector<Screen_ClanWarList::Slot> slots{
           Screen_ClanWarList::OpenRegistration{}, Screen_ClanWarList::OngoingRegistration{.members = 3},
           Screen_ClanWarList::ActiveWar{sampleWar},
           Screen_ClanWarList::ActiveWar{"BEARS@1@2@FOXES@3@4@mire@8@1"},
           Screen_ClanWarList::ActiveWar{"unreadable"}};
       lobby.screens.get<Screen_ClanWarList>().fillup(lobby.session, slots, /*on_action_fn=*/{},
                                                      /*on_info_fn=*/{});
     }},
    {"screen_clanwarlist.own",
     [](SampleLobby& lobby) {
       // The player and the slot get the same id, which makes this war the player's own. It must
       // be set before `fillup`, which receives the session, and is taken back once the screen is
       // filled.
       lobby.session.user.activeClanWar = sampleWar;
       lobby.screens.get<Screen_ClanWarList>().fillup(
           lobby.session, {Screen_ClanWarList::ActiveWar{sampleWar}}, /*on_action_fn=*/{},
           /*on_info_fn=*/{});
       lobby.session.user.activeClanWar.reset();  // the other samples show a player without a war
     }},
    {"screen_clanwarinfo",
     [](SampleLobby& lobby) {
       Screen_ClanWarInfo& screen = lobby.screens.get<Screen_ClanWarInfo>();
       // The player takes part but can't enter yet, and the next turn begins in 1 hour, 2 minutes
       // and 5 seconds. The entry for a finished war allows entering and sets no countdown,
       // because no turn follows.
       screen.fillup(clanWar(WarStage::running), /*takes_part=*/true, /*enable_enter=*/false);
       screen.update(/*next_turn_ms=*/3725000);
     }},
    {"screen_clanwarinfo.finished",
     [](SampleLobby& lobby) {
       Screen_ClanWarInfo& screen = lobby.screens.get<Screen_ClanWarInfo>();
       screen.fillup(clanWar(WarStage::finished), /*takes_part=*/true, /*enable_enter=*/true);
     }},
    {"screen_worldmap_clanwar",
     [](SampleLobby& lobby) { showField(lobby, Screen_WorldMap_ClanWar::CLANWAR_STATE_NONE); }},
    {"screen_worldmap_clanwar.weaken",  // the player has already moved
     [](SampleLobby& lobby) {
       // The first of the three actions is used up, the other two are still possible. The state
       // matches this: the screen is in the step after the move.
       showField(lobby, Screen_WorldMap_ClanWar::CLANWAR_STATE_DEBUFF,
                 /*possibleActions=*/{false, true, true});
     }},
    {"screen_worldmap_clanwar.history",
     [](SampleLobby& lobby) { showField(lobby, Screen_WorldMap_ClanWar::CLANWAR_STATE_HISTORY); }},
    {"screen_worldmap_clanwar.fallen",
     [](SampleLobby& lobby) {
       showField(lobby, Screen_WorldMap_ClanWar::CLANWAR_STATE_HISTORY);
       // The fallen are shown on top of the history state, so this repeats the call of the entry
       // above before it adds them.
       lobby.screens.get<Screen_WorldMap_ClanWar>().showFallen();
     }},
    {"screen_playerinfo",
     [](SampleLobby& lobby) {
       // The player looks at their own profile here: the user that is shown is the one of the
       // session.
       lobby.screens.get<Screen_PlayerInfo>().fillup(lobby.session.user, lobby.session);
     }},
    {"screen_portal",
     [](SampleLobby& lobby) {
       // Comes before `update`, which reads the user. The change is made to the session's player
       // and is not taken back.
       lobby.session.user.consumeWhitePortalSeal();
       Screen_Portal& screen = lobby.screens.get<Screen_Portal>();
       screen.fillup(/*speedup_price=*/15);
       screen.update(lobby.session.user);
       // Set after `update`, so that these values stand whatever the player's real progress is.
       // The three seals show a beginning, a complete one and one that lacks a single step.
       screen.setSealProgress(/*idx=*/0, 1);
       screen.setSealProgress(/*idx=*/1, 4);  // complete
       screen.setSealProgress(/*idx=*/2, 3);
     }},
    {"screen_raid",
     [](SampleLobby& lobby) {
       // Makes an opponent with the fields that vary in this sample, a name and a rating. The id
       // is derived from the name, such as "se@Ида", and the lists of units and grinds are empty
       // but present.
       const auto candidate = [&](const char* name, int rating) {
         const std::string id = std::string("se@") + name;
         const runtime::Record record = {{"qvuid", id},
                                         {"name", name},
                                         {"avatar", "?"},
                                         {"rating", rating},
                                         {"units", runtime::Record::array()},
                                         {"grinds", runtime::Record::object()}};
         return RaidCandidate(record, lobby.session.items);
       };
       // Without raids, the screen shows when the next one is available.
       User& user = lobby.session.user;
       while (user.raidTrials() > 0) user.consumeRaidTrial();
       Screen_Raid& screen = lobby.screens.get<Screen_Raid>();
       // A long name, a short one and an empty place, so the picture shows what a slot looks like
       // without an opponent.
       screen.fillup(lobby.session, {candidate(SampleLobby::longName, 2710), candidate("Ида", 12950), {}});
       hideVideos({&screen.btn_raids_rewads});
     }},
    {"screen_raid.videos",
     [](SampleLobby& lobby) {
       showVideos(lobby, "screen_raid", {&lobby.screens.get<Screen_Raid>().btn_raids_rewads});
     }},
    {"screen_warlock",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.warlock_cards[0]);
       Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
       screen.showOffer(*card, /*price=*/3);
       screen.update(/*catalysts=*/12345);
     }},
    {"screen_warlock.cups", [](SampleLobby& lobby) { playCups(lobby); }},
    {"screen_warlock.won", [](SampleLobby& lobby) { playCups(lobby, /*isWon=*/true); }},
    {"screen_warlock.lost", [](SampleLobby& lobby) { playCups(lobby, /*isWon=*/false); }},
    {"screen_warlock.waiting",
     [](SampleLobby& lobby) {
       playCups(lobby, /*isWon=*/true);
       // Read after `playCups`, which moves the clock on by 11 seconds. Taken earlier, the
       // countdown would be short by that time. The clock counts in seconds, so eight hours are
       // 28800.
       const double inEightHours = lobby.loop.clock.now() + 8 * 3600;
       Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
       screen.showAbsence(/*next_trial_time=*/inEightHours);
       // Called once more, since the last update in `playCups` was before the absence was set.
       screen.update(/*catalysts=*/1234);
     }},
    {"screen_warlock.away",
     [](SampleLobby& lobby) {
       Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
       // The screen is shared with the entries that play the cups, and may still show their
       // statuettes. Without a time for the next trial, it shows an absence with no countdown.
       screen.hideStatuettes();
       screen.showAbsence(/*next_trial_time=*/{});
       screen.update(/*catalysts=*/2);
     }},
    {"screen_arena",
     [](SampleLobby& lobby) {
       const auto offer = [](const char* name, int bet) {
         const std::string id = std::string("se@") + name;
         return ArenaOffer({id, name, /*rating=*/12950, /*mmr=*/1480, bet, /*key_lock=*/1});
       };
       Screen_Arena& screen = lobby.screens.get<Screen_Arena>();
       screen.fillup(/*player_info_fn=*/{}, /*accept_offer_fn=*/{});
       // The four places show a long name, no offer, a short name and an offer whose player has no
       // name. The bets differ as well, so that mixed-up places would be noticed.
       screen.setSlots({offer(SampleLobby::longName, 10000), {}, offer("Ида", 50000), offer("", 30000)});
     }},
    {"screen_arena.empty",
     [](SampleLobby& lobby) {
       Screen_Arena& screen = lobby.screens.get<Screen_Arena>();
       screen.fillup(/*player_info_fn=*/{}, /*accept_offer_fn=*/{});
       // The slots are emptied expressly, because the plain entry may have filled the same screen
       // with offers before.
       screen.setSlots({});
     }},
    {"screen_matchmaking",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_MatchMaking>().fillup({.duel_extra_reward = 25, .arena_rating = 3500});
     }},
    {"screen_matchmaking.mission",  // the tutorial's first one
     [](SampleLobby& lobby) {
       // Stage 0 is a real mission and must be given. The entry above leaves the stage out and so
       // shows a duel.
       lobby.screens.get<Screen_MatchMaking>().fillup(
           {.campaign_stage = 0, .has_clan = true, .dungeon_price = 300});
     }},
    {"screen_worldmap",
     [](SampleLobby& lobby) {
       const auto emptyMap = std::make_shared<runtime::Container>();  // becomes a child of the screen
       Screen_WorldMap& screen = lobby.screens.get<Screen_WorldMap>();
       screen.fillup(*emptyMap, /*enable_respts=*/true);
       // These times are in seconds, unlike those of the clan war: 3725 is 1 hour, 2 minutes and 5
       // seconds, and 59 is just below a minute, so both a long and a short countdown are drawn.
       screen.update(/*expts=*/{.amount = 20, .seconds_to_next = 3725},
                     /*respts=*/{.amount = 5, .seconds_to_next = 59});
     }},
    {"screen_worldmap.all_points",  // no revival points are shown, because the clan can't revive bosses
     [](SampleLobby& lobby) {
       const auto emptyMap = std::make_shared<runtime::Container>();  // becomes a child of the screen
       Screen_WorldMap& screen = lobby.screens.get<Screen_WorldMap>();
       screen.fillup(*emptyMap, /*enable_respts=*/false);
       // Neither kind of points gets a time to the next one, so no countdown is due. The amount of
       // 1000 tests the label with four digits.
       screen.update(/*expts=*/{.amount = 1000}, /*respts=*/{});
     }},
    {"screen_shop",
     [](SampleLobby& lobby) {
       showShop(lobby, ShopItemType::CATEGORY_BOOSTERS, lobby.session.items.boosters);
     }},
    {"screen_shop.catalysts",
     [](SampleLobby& lobby) {
       showShop(lobby, ShopItemType::CATEGORY_CATALYSTS, lobby.session.items.catalysts);
     }},
    {"screen_shop.chests",
     [](SampleLobby& lobby) { showShop(lobby, ShopItemType::CATEGORY_CHESTS, lobby.session.items.chests); }},
    {"screen_shop.elixirs",
     [](SampleLobby& lobby) {
       showShop(lobby, ShopItemType::CATEGORY_ELIXIRS, lobby.session.items.elixirs);
     }},
    {"screen_shop.packages",
     [](SampleLobby& lobby) {
       // The packages are named by hand, so these ids must exist in the card database.
       showShop(lobby, ShopItemType::CATEGORY_PACKS, {"ratingpack", "fuse1pack", "fuse2pack"});
     }},
    {"screen_shop.vip",
     [](SampleLobby& lobby) { showShop(lobby, ShopItemType::CATEGORY_VIP, lobby.session.items.vips); }},
    {"screen_shop.active_vip",
     [](SampleLobby& lobby) {
       // No goods are offered in this state. The category is opened empty, and the account with
       // its end date is shown in it afterwards; the date is in milliseconds.
       showShop(lobby, ShopItemType::CATEGORY_VIP, {});
       lobby.screens.get<Screen_Shop>().showVipAccount(/*generic_vip_ends=*/1.702e12);
     }},
    {"screen_bank",
     [](SampleLobby& lobby) {
       Screen_Bank::Products products;
       // Adds a product and fills it in place. The reference to it holds until the next one is
       // added, since the list may then move its elements. The title names the sum of amount and
       // bonus, such as 650 emeralds for 500 and 150.
       const auto addProduct = [&](const char* price, int amount, int bonus) {
         platform::InappSKU& product = products.emplace_back();
         product.display_price = price;
         product.base_amount = amount;
         product.bonus_amount = bonus;
         product.title = core::FormatVerbalPrice(lobby.language, CurrencyType::CURRENCY_EMERALDS,
                                                 amount + bonus, core::GrammaticalCase::nominative);
       };
       // The prices differ in length and in the place of the currency. The sums are 650, 300,
       // 12500 and 2, which need different plural forms in Russian, and the third product has no
       // bonus.
       addProduct("1 299,99 US$", 500, 150);
       addProduct("4.99 $", 250, 50);
       addProduct("0.99 $", 12500, 0);
       addProduct("1 $", 1, 1);
       // The first product comes with a medium gift, the third with a big one.
       lobby.session.server_vars.lootbox_mapping = {1, -1, 2};
       // The mapping above must be set before this call. It goes by position: the second product
       // has -1 and so no gift, and the fourth has no entry in it. The mapping stays in the
       // session afterwards.
       lobby.screens.get<Screen_Bank>().fillup(lobby.session, products, /*on_purchase_attempt=*/{},
                                               /*on_gamblechest_info=*/{});
     }},
    {"screen_bank.videos",
     [](SampleLobby& lobby) {
       Screen_Bank& screen = lobby.screens.get<Screen_Bank>();
       // Makes both buttons visible together, though the plain entry doesn't touch them.
       showVideos(lobby, "screen_bank", {&screen.btn_rewads, &screen.btn_rewads_x2});
     }},
    {"screen_lottery",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       // Twelve prizes, each with a kind, an amount and, for cards, the id of the card. Prizes
       // that are cards have the amount 0. Two of the ids come from the card database, whose lists
       // must not be empty; the first is fixed.
       const std::vector<LotterySlot> prizes{{"black_card", 0, "sp_red_smash"},
                                             {"catalysts_big", 10},
                                             {"catalysts_small", 2},
                                             {"coins_big", 15000},
                                             {"coins_small", 1500},
                                             {"conquest_card", 0, items.cards_by_tier[0].units.front()},
                                             {"emeralds_big", 100},
                                             {"expts_big", 25},
                                             {"fused_unit_top", 0, items.fuse1_cards.back()},
                                             {"rune", 1},
                                             {"tickets_small", 1},
                                             {"tome", 1}};
       // The offer to buy tickets has a long price text, the same as the first product of the
       // bank, to test the width of the button.
       platform::InappSKU tickets;
       tickets.display_price = "1 299,99 US$";
       tickets.base_amount = 5;
       Dialog_Lottery& screen = lobby.screens.get<Dialog_Lottery>();
       screen.fillup(items, lobby.icons, {.prizes = prizes, .spin_price = 1, .lottery_sku = &tickets},
                     /*on_card_click_fn=*/{});
       // The number of tickets is the player's real one from the session, while the prizes and
       // prices above are made up.
       screen.showTickets(lobby.session.user.lotteryTickets());
     }},
};
