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
#include "sample_lobby.h"

using namespace lobby;

// Shows the warlock's cups after they were mixed. If `isWon` is set, the player has chosen one.
static void playCups(SampleLobby& lobby, std::optional<bool> isWon = {}) {
  Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
  const auto passTime = [&](double seconds) {
    lobby.loop.clock.advance(seconds);
    screen.update(/*catalysts=*/1234);
  };
  const auto& items = lobby.session.items;
  const auto* card = items.find<InventoryUnitCardSKU>(items.warlock_cards[0]);
  screen.fillup(/*next_trial_time=*/{}, card, /*price=*/3);
  screen.btn_gamble.visible = false;
  screen.animateGamble();
  passTime(10);
  if (isWon) screen.reveal(/*cup=*/0, *isWon, [] {});
  passTime(1);
}

// Fills a view and shows its buttons for reward videos, which are hidden without advertisements.
static void showVideos(SampleLobby& lobby, const char* view, std::initializer_list<gui::Button*> buttons) {
  const auto& fillView = screenSamples.at(view);
  fillView(lobby);
  for (gui::Button* button : buttons) button->visible = true;
}

// The id of a war contains both clans, see ClanWarId.
static const char* const sampleWar =
    "WWWWWWWWWWWWWWW@41000@20744@DRAGON WARRIORS@39500@4291@grass@12@1700000000";

// Returns a clan war with five fighters on each side.
enum class WarStage { running, finished };
static ClanWar clanWar(WarStage stage) {
  using runtime::Record;
  static constexpr const char* names[] = {"Wolfgangus Montgomery", SampleLobby::longName, "Finn", "Vera",
                                          "李雷"};
  Record infos = Record::array(), states = Record::array();
  for (int i = 0; i < 10; ++i) {
    infos.push_back({{"team", i / 5}, {"qvuid", "se@" + std::to_string(i)}, {"name", names[i % 5]}});
    states.push_back({{"hp", 4000}, {"x", i}, {"y", i}, {"nx", i}, {"ny", i}, {"dmg", 1250 * i}});
  }
  Record snapshot = {{"team_size", 5},
                     {"clan1_tag", SampleLobby::longTag},
                     {"turn", 8},
                     {"clan2_tag", "DRAGON WARRIORS"},
                     {"total_turns", 12},
                     {"turn_duration_ms", 1800000},
                     {"players_info", infos},
                     {"players_state", states}};
  if (stage == WarStage::finished)
    snapshot["results"] = R"({"winner": 1, "turns": 12, "team_damage": [12500, 43750]})";
  return ClanWar({{"id", sampleWar}, {"snapshot", snapshot}});
}

// Shows the battlefield of a clan war.
static void showField(SampleLobby& lobby, ClanWar::State state,
                      const Screen_WorldMap_ClanWar::Actions& possibleActions = {true, true, true}) {
  Screen_WorldMap_ClanWar& screen = lobby.screens.get<Screen_WorldMap_ClanWar>();
  const auto emptyMap = std::make_shared<runtime::Container>();  // becomes a child of the screen
  screen.fillup(*emptyMap, clanWar(WarStage::running), /*action_reward=*/5, possibleActions);
  screen.btn_latest.setText(lobby.language.tr("ВАШ ХОД", "YOUR TURN"));
  screen.showTurn(/*turn=*/11, /*last=*/12);
  screen.setState(state);
  screen.update(/*team1_damage=*/12500, /*team2_damage=*/43750, /*next_turn_ms=*/3725000);
}

const Samples screenSamples = {
    {"screen_mine",
     [](SampleLobby& lobby) { lobby.screens.get<Screen_Mine>().fillup(lobby.session, "bld_goldmine", {}); }},
    {"screen_trophies",
     [](SampleLobby& lobby) { lobby.screens.get<Screen_Trophies>().fillup(lobby.session, {}); }},
    {"screen_library",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_Library>().fillup(lobby.session);
       lobby.screens.get<Screen_Library>().lbl_scrolls_amount.setText("85");
     }},
    {"panel_lobby_top",
     [](SampleLobby& lobby) {
       Panel_LobbyTop& panel = lobby.screens.get<Panel_LobbyTop>();
       panel.stretch(1280, 0, 1280);
       panel.setScreenName(lobby.language.tr("КОРОЛЕВСТВО", "KINGDOM"));
       panel.fillup(lobby.session);
       panel.fillupPlayerBlock(lobby.session.user);
       panel.fillupUserName("Wolfgangus Montgomery");
       panel.replaceAvatar(lobby.session.user);
     }},
    {"panel_lobby_top.long_name",
     [](SampleLobby& lobby) {
       screenSamples.at("panel_lobby_top")(lobby);
       lobby.screens.get<Panel_LobbyTop>().fillupUserName(SampleLobby::longName);
     }},
    {"panel_lobby_top.clan",
     [](SampleLobby& lobby) {
       Panel_LobbyTop& panel = lobby.screens.get<Panel_LobbyTop>();
       panel.stretch(1280, 0, 1280);
       panel.setScreenName(lobby.language.tr("КАЗНА КЛАНА", "CLAN TREASURY"));
       panel.fillup(lobby.session);
       panel.fillupClanBlock(*lobby.session.user_clan());
     }},
    {"screen_lobby",
     [](SampleLobby& lobby) {
       static std::shared_ptr<GameSession> session;
       session.reset(&lobby.session, [](GameSession*) {});
       static const std::string no_lesson;
       Screen_Lobby& screen = lobby.screens.get<Screen_Lobby>();
       screen.clearNotifications();
       for (auto& notification : lobbyNotifications(lobby.gui, session, true, no_lesson))
         screen.appendNotification(std::move(notification));
       screen.layoutControls(720);
       screen.fillup(lobby.session, 0);
       screen.update(lobby.session, false);
       screen.wg_clanhall_exclamation.visible = true;
     }},
    {"screen_deck",
     [](SampleLobby& lobby) {
       Screen_Deck& screen = lobby.screens.get<Screen_Deck>();
       screen.fillup(lobby.icons, [&lobby]() -> GameSession& { return lobby.session; }, {}, {});
       screen.readPortraits(1e6);
       screen.update();
     }},
    {"screen_cardupgrade",
     [](SampleLobby& lobby) {
       const InventoryCard& card = *lobby.session.user.inventoryCard("d_red_arrow");
       Screen_CardUpgrade& screen = lobby.screens.get<Screen_CardUpgrade>();
       screen.fillup(lobby.icons, lobby.session.server_vars, card,
                     {.price = 12500, .chance = 95, .downgrade_chance = 25, .catalysts = 3});
       screen.setCatalystUsed(true);
       screen.setBalances(12345, 12345);
     }},
    {"screen_cardupgrade.videos",
     [](SampleLobby& lobby) {
       Screen_CardUpgrade& screen = lobby.screens.get<Screen_CardUpgrade>();
       showVideos(lobby, "screen_cardupgrade", {&screen.btn_catalysts_rewads, &screen.btn_scrolls_rewads});
     }},
    {"screen_skillupgrade",
     [](SampleLobby& lobby) {
       const auto& card =
           dynamic_cast<const InventoryUnitCard&>(*lobby.session.user.inventoryCard("c_red_knight"));
       lobby.screens.get<Screen_SkillUnlock>().fillup(lobby.icons, card, 75, 12, 5);
       lobby.screens.get<Screen_SkillUnlock>().setTomesPutDown(2);
     }},
    {"screen_fusing",
     [](SampleLobby& lobby) {
       const AllItemsDatabase& items = lobby.session.items;
       InventorySpecialCard special(*items.find<InventorySpecialCardSKU>("sp_red_banish"));
       special.amount = 5;
       Screen_Fusing& screen = lobby.screens.get<Screen_Fusing>();
       screen.fillup(lobby.icons, InventoryUnitCard(*items.find<InventoryUnitCardSKU>("c_red_knight")),
                     special, *items.find<InventoryUnitCardSKU>("c_red_mekka"), 5000, false);
     }},
    {"screen_booster",
     [](SampleLobby& lobby) {
       const AllItemsDatabase& items = lobby.session.items;
       std::vector<const InventorySpecialCardSKU*> cards;
       for (const char* id :
            {"sp_red_banish", "sp_blue_clone", "sp_yellow_deathcall", "sp_green_voodoo", "sp_blue_antimagic"})
         cards.push_back(items.find<InventorySpecialCardSKU>(id));
       lobby.screens.get<Screen_Booster>().fillup(
           lobby.icons, *items.find<InventoryBoosterSKU>("booster_3"), cards, [](std::size_t) {}, [] {});
       lobby.screens.get<Screen_Booster>().showAll();
     }},
    {"screen_ranking",
     [](SampleLobby& lobby) {
       Screen_Ranking& screen = lobby.screens.get<Screen_Ranking>();
       std::string table;
       static constexpr const char* names[] = {"Wolfgangus Montgomery", "Vera", "Елизавета Воронцова", "李雷",
                                               SampleLobby::longName,   "محمد"};
       for (int i = 0; i < 100; ++i)
         table += (i == 6 ? "se@rich\nMarta"
                          : std::string(i % 2 ? "fb@" : "vk@") + std::to_string(i) + "\n" + names[i % 6]) +
                  "\b" + std::to_string(1234567 / (i + 1)) + "\r";
       screen.layoutControls(720);
       screen.setActiveCategory(ScoreTableType::RATING_CURRENT);
       screen.setLoadingState(false);
       screen.fillup(table, "se@rich", {});
       screen.lbl_season.setText(lobby.language.tr("Сезон #%1", "Season #%1", {12}));
       screen.lbl_season_info.setText(core::FormatMediumDate(lobby.language, 1.7e12) + " -\n" +
                                      core::FormatMediumDate(lobby.language, 1.702e12));
     }},
    {"screen_clansearch",
     [](SampleLobby& lobby) {
       Screen_ClanSearch& screen = lobby.screens.get<Screen_ClanSearch>();
       screen.fillup(100, {});
       Clan& clan = *lobby.session.user_clan();
       screen.setVariants(Screen_ClanSearch::Clans{&clan, &clan, &clan});
     }},
    {"screen_clancreate", [](SampleLobby& lobby) { lobby.screens.get<Screen_ClanCreate>().fillup(); }},
    {"screen_clanhall",
     [](SampleLobby& lobby) { lobby.screens.get<Screen_Clanhall>().fillup(lobby.session); }},
    {"screen_clantreasury",
     [](SampleLobby& lobby) {
       Screen_ClanTreasury& screen = lobby.screens.get<Screen_ClanTreasury>();
       screen.fillup(lobby.session.server_vars.honor_pricelist, lobby.session.user.pendingHonor(), {});
       screen.lbl_honor.setText("12 640");
       screen.lbl_deposit.setText("12 345 678");
     }},
    {"screen_claninfo",
     [](SampleLobby& lobby) {
       Clan& clan = *lobby.session.user_clan();
       while (clan.members->size() < 12) clan.members->push_back(clan.members->at(1));
       lobby.screens.get<Screen_ClanInfo>().fillup(lobby.session, clan, {});
     }},
    {"screen_clanlog",
     [](SampleLobby& lobby) {
       const double now = lobby.session.device.unixTime();
       const auto entry = [now](const char* type, double hours, runtime::Record more) {
         more.update({{"type", type}, {"unixtime_ms", now - hours * 3600e3}});
         return more;
       };
       const runtime::Record entries = {
           entry("DEPOSIT", 0, {{"qvuid", "se@rich"}, {"dispname", "Marta"}, {"amount", 20000}}),
           entry("UPGRADE_COMPLETE", 0.2,
                 {{"dispname", SampleLobby::longName},
                  {"building", "bld_clantreasury"},
                  {"level", 3},
                  {"price", 150000}}),
           entry("MEMBER_JOIN", 2, {{"dispname", "Finn"}}),
           entry("RANK_PURCHASED", 20, {{"dispname", "Vera"}, {"rank", 9}}),
           entry("WAR_VICTORY", 50, {{"tag", SampleLobby::longTag}, {"treasury_reward", 50000}}),
           entry("WAR_DEFEAT", 80, {{"tag", SampleLobby::longTag}}),
           entry("WAR_STARTED", 99, {{"enemy", SampleLobby::longTag}}),
           entry("MEMBER_LEFT", 200, {{"dispname", "Nobody"}})};
       lobby.screens.get<Screen_ClanLog>().fillup(lobby.session, entries, {});
     }},
    {"screen_clanshop",
     [](SampleLobby& lobby) {
       Screen_Clanshop& screen = lobby.screens.get<Screen_Clanshop>();
       screen.fillup(lobby.session, lobby.icons, 10, {}, {});
       screen.military_ranks = {"mrank_10", "mrank_11", "mrank_12"};
       screen.lbl_honor.setText("640");
       screen.activateCategory(ClanShopItemType::CATEGORY_MILITARYRANK);
     }},
    {"screen_clanaltar",
     [](SampleLobby& lobby) {
       const auto owned = [&](const char* id) {
         return dynamic_cast<const InventoryUnitCard*>(lobby.session.user.inventoryCard(id));
       };
       Screen_ClanAltar& screen = lobby.screens.get<Screen_ClanAltar>();
       screen.lbl_honor.setText("640");
       screen.fillup(lobby.icons, *owned("c_green_golem"),
                     {owned("c_red_knight"), owned("c_blue_archont"), owned("c_yellow_revenant")},
                     lobby.session.server_vars.ALTAR_PRICELIST, 8);
     }},
    {"screen_clanwarlist",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_ClanWarList>().fillup(
           lobby.session, {{}, "3", sampleWar, "BEARS@1@2@FOXES@3@4@mire@8@1", "unreadable"}, {}, {});
     }},
    {"screen_clanwarlist.own",
     [](SampleLobby& lobby) {
       lobby.session.user.activeClanWar = sampleWar;
       lobby.screens.get<Screen_ClanWarList>().fillup(lobby.session, {sampleWar}, {}, {});
     }},
    {"screen_clanwarinfo",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_ClanWarInfo>().fillup(clanWar(WarStage::running), true, false);
       lobby.screens.get<Screen_ClanWarInfo>().update(3725000);
     }},
    {"screen_clanwarinfo.finished",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_ClanWarInfo>().fillup(clanWar(WarStage::finished), true, true);
     }},
    {"screen_worldmap_clanwar", [](SampleLobby& lobby) { showField(lobby, ClanWar::CLANWAR_STATE_NONE); }},
    {"screen_worldmap_clanwar.weaken",
     [](SampleLobby& lobby) {
       showField(lobby, ClanWar::CLANWAR_STATE_DEBUFF, {false, true, true});
     }},
    {"screen_worldmap_clanwar.history",
     [](SampleLobby& lobby) { showField(lobby, ClanWar::CLANWAR_STATE_HISTORY); }},
    {"screen_worldmap_clanwar.fallen",
     [](SampleLobby& lobby) {
       showField(lobby, ClanWar::CLANWAR_STATE_HISTORY);
       lobby.screens.get<Screen_WorldMap_ClanWar>().showFallen();
     }},
    {"screen_playerinfo",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_PlayerInfo>().fillup(lobby.session.user, lobby.session);
     }},
    {"screen_portal",
     [](SampleLobby& lobby) {
       lobby.session.user.consumeWhitePortalSeal();
       Screen_Portal& screen = lobby.screens.get<Screen_Portal>();
       screen.fillup(15);
       screen.update(lobby.session.user);
       screen.setSealProgress(0, 1);
       screen.setSealProgress(1, 4);
       screen.setSealProgress(2, 3);
     }},
    {"screen_raid",
     [](SampleLobby& lobby) {
       const auto candidate = [&](const char* name, int rating) {
         return RaidCandidate({{"qvuid", std::string("se@") + name},
                               {"name", name},
                               {"avatar", "?"},
                               {"rating", rating},
                               {"units", runtime::Record::array()},
                               {"grinds", runtime::Record::object()}},
                              lobby.session.items);
       };
       while (lobby.session.user.raidTrials() > 0) lobby.session.user.consumeRaidTrial();
       lobby.screens.get<Screen_Raid>().fillup(
           lobby.session, {candidate(SampleLobby::longName, 2710), candidate("Ида", 12950), {}});
     }},
    {"screen_raid.videos",
     [](SampleLobby& lobby) {
       showVideos(lobby, "screen_raid", {&lobby.screens.get<Screen_Raid>().btn_raids_rewads});
     }},
    {"screen_warlock",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
       screen.fillup({}, items.find<InventoryUnitCardSKU>(items.warlock_cards[0]), 3);
       screen.update(12345);
     }},
    {"screen_warlock.cups", [](SampleLobby& lobby) { playCups(lobby); }},
    {"screen_warlock.won", [](SampleLobby& lobby) { playCups(lobby, true); }},
    {"screen_warlock.lost", [](SampleLobby& lobby) { playCups(lobby, false); }},
    {"screen_warlock.waiting",
     [](SampleLobby& lobby) {
       playCups(lobby, true);
       Screen_WarlockEvent& screen = lobby.screens.get<Screen_WarlockEvent>();
       screen.fillup(lobby.loop.clock.now() + 28800, nullptr, 3, true);
       screen.update(1234);
     }},
    {"screen_warlock.away",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_WarlockEvent>().fillup({}, nullptr, 3);
       lobby.screens.get<Screen_WarlockEvent>().update(2);
     }},
    {"screen_arena",
     [](SampleLobby& lobby) {
       Screen_Arena& screen = lobby.screens.get<Screen_Arena>();
       screen.fillup({}, {});
       const auto offer = [](const char* name, int bet) {
         return ArenaOffer({std::string("se@") + name, name, 12950, 1480, bet, 1});
       };
       screen.setSlots({offer(SampleLobby::longName, 10000), {}, offer("Ида", 50000), offer("", 30000)});
     }},
    {"screen_arena.empty",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_Arena>().fillup({}, {});
       lobby.screens.get<Screen_Arena>().setSlots({});
     }},
    {"screen_matchmaking",
     [](SampleLobby& lobby) {
       lobby.screens.get<Screen_MatchMaking>().fillup({.duel_extra_reward = 25, .arena_rating = 3500});
     }},
    {"screen_worldmap",
     [](SampleLobby& lobby) {
       Screen_WorldMap& screen = lobby.screens.get<Screen_WorldMap>();
       screen.fillup(*std::make_shared<runtime::Container>(), true);
       screen.update(20, 3725, 5, 59);
     }},
    {"screen_shop",
     [](SampleLobby& lobby) {
       Screen_Shop& screen = lobby.screens.get<Screen_Shop>();
       screen.fillup(lobby.session, lobby.icons, {}, {});
       screen.activateCategory(ShopItemType::CATEGORY_BOOSTERS);
     }},
    {"screen_shop.chests",
     [](SampleLobby& lobby) {
       screenSamples.at("screen_shop")(lobby);
       lobby.screens.get<Screen_Shop>().activateCategory(ShopItemType::CATEGORY_CHESTS);
     }},
    {"screen_bank",
     [](SampleLobby& lobby) {
       Screen_Bank::Products products;
       for (const auto& [price, amount, bonus] : {std::tuple("1 299,99 US$", 500, 150),
                                                  {"4.99 $", 250, 50},
                                                  {"0.99 $", 12500, 0},
                                                  {"1 $", 1, 1}}) {
         platform::InappSKU& sku = products.emplace_back();
         sku.display_price = price;
         sku.base_amount = amount;
         sku.bonus_amount = bonus;
         sku.title = core::FormatVerbalPrice(lobby.language, CurrencyType::CURRENCY_EMERALDS, amount + bonus,
                                             core::GrammaticalCase::nominative);
       }
       lobby.session.server_vars.lootbox_mapping = {1, -1, 2};
       lobby.screens.get<Screen_Bank>().fillup(lobby.session, products, {}, {});
     }},
    {"screen_bank.videos",
     [](SampleLobby& lobby) {
       Screen_Bank& screen = lobby.screens.get<Screen_Bank>();
       showVideos(lobby, "screen_bank", {&screen.btn_rewads, &screen.btn_rewads_x2});
     }},
    {"screen_lottery",
     [](SampleLobby& lobby) {
       platform::InappSKU tickets;
       tickets.display_price = "1 299,99 US$";
       tickets.base_amount = 5;
       const auto& items = lobby.session.items;
       lobby.screens.get<Dialog_Lottery>().fillup(items, lobby.icons, 1,
                                                  {{"black_card", 0, "sp_red_smash"},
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
                                                   {"tome", 1}},
                                                  &tickets, {});
       lobby.screens.get<Dialog_Lottery>().showTickets(lobby.session.user.lotteryTickets());
     }},
};
