#include <nlohmann/json.hpp>

#include "lobby/data/duel_results.h"
#include "lobby/data/game_session.h"
#include "lobby/data/quest_tracker.h"
#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_chestkeys.h"
#include "lobby/dialogs/dialog_clan_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/dialogs/dialog_friends.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_lootbox_result.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/dialogs/dialog_portal_results.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/dialogs/dialog_rewads.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/dialogs/dialog_starterpack.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"
#include "sample_lobby.h"

using namespace lobby;
using runtime::Record;

// Combines the longest question and the longest answers of the language.
static Riddle longestRiddle(SampleLobby& lobby) {
  const auto riddles = runtime::parse(lobby.gui.application.readText("assets/data/riddles.json"));
  std::array<std::string, 5> longest;  // the question and four answers
  for (const auto& texts : riddles[std::string(lobby.language.code())]) {
    for (std::size_t i = 0; i < longest.size(); ++i) {
      const std::string text = texts[i];
      if (runtime::length(text) > runtime::length(longest[i])) longest[i] = text;
    }
  }
  return {longest[0], {longest[1], longest[2], longest[3], longest[4]}};
}

// Shows the riddle of an element's goblin after the player has thought for some time. If `isRight` is set,
// the player has then given a right or wrong answer.
static void showRiddle(SampleLobby& lobby, std::uint32_t element, double secondsToThink,
                       std::optional<bool> isRight = {}) {
  Dialog_Riddle& dialog = lobby.dialogs.get<Dialog_Riddle>();
  const auto passTime = [&](double seconds) {
    lobby.loop.clock.advance(seconds);
    dialog.update();
  };
  dialog.fillup(longestRiddle(lobby), /*permutations=*/{2, 0, 3, 1}, element);
  passTime(secondsToThink);
  if (isRight) dialog.onAnswer(*isRight, [] {});
  passTime(2);  // until the verdict, if any, has appeared
}

// People

static void fillChat(SampleLobby& lobby, std::size_t tab, const std::vector<Record>& messages) {
  Dialog_Chat& dialog = lobby.dialogs.get<Dialog_Chat>();
  std::vector<ChatMessage> history;
  for (const Record& message : messages) history.emplace_back(message, *lobby.gui.application.clock);
  dialog.fillup("se@rich", lobby.session.items, {});
  dialog.fillupHistory(tab, history);
  dialog.setActiveTab(tab);
  const bool isForPlayers = tab < 2;  // all players or the clan
  dialog.enableInput(isForPlayers);
}

static std::vector<ReceivedMail> sampleMail(SampleLobby& lobby) {
  const double now = lobby.gui.application.clock->unixTime();
  const auto fact = [](Record record) { return runtime::share(std::move(record)); };
  const char* const gift =
      lobby.language.code() == "ru"
          ? "Королевству исполнился год! Спасибо, что вы с нами. Примите небольшой подарок."
          : "The kingdom is a year old! Thank you for being with us. Please accept a little gift.";
  // Each has an id, its type and time, the sender's id, name and picture, values for its text, and a reward.
  std::vector<ReceivedMail> mail{
      {"1", "BROADCAST", now - 4e4, "", "", "", fact({{"text", gift}}), {{"emeralds", 50}}},
      {"2", "CLAN_JOIN_REQUEST", now - 5e6, "se@oleg", SampleLobby::longName, "?", nullptr, {}},
      {"3",
       "CLANWAR_FINISHED",
       now - 9e7,
       "",
       "WOLVES",
       "1234567",
       fact({{"clan1", "WOLVES"},
             {"clan2", "RAVENS"},
             {"winner", 0},
             {"team_index", 0},
             {"turns", 48},
             {"duration_sec", 7340},
             {"army", 1340},
             {"damage_done", 2800},
             {"hp", 415},
             {"treasury_reward", 25000},
             {"points_reward", 150}}),
       {{"coins", 2500}}},
      {"4",
       "CLANWAR_DEAD",
       now - 3e8,
       "",
       "WOLVES",
       "1234567",
       fact({{"counter_clan_tag", "RAVENS"}, {"murderer_name", "Nadja"}, {"turn", 11}}),
       {}}};
  for (int i = 0; i < 3; ++i) {
    mail.push_back({"5", "CLAN_JOIN_FORBIDDEN", now - 4e8, "se@ivar", "Ivar", "?", nullptr, {}});
    mail.push_back({"6", "CLAN_JOIN_ALLOWED", now - 5e8, "se@ivar", "Ivar", "?", nullptr, {}});
  }
  mail[4].deleted = true;
  return mail;
}

const Samples dialogSamples = {
    {"dlg_chat",
     [](SampleLobby& lobby) {
       const std::string heap = "e\u0301\u0302e\u0301\u0302";
       fillChat(
           lobby, 0,
           {{0, "se@vera", "Vera", 4, 1.7e12, "Кто идёт на арену?", nullptr},
            {0, "se@rich", "Marta", 9, 1.7e12, "Me! Give me a minute, my deck isn't ready yet.", "Vera"},
            {0, "se@oleg", SampleLobby::longName, 14, 1.7e12,
             "Whoever beats me today gets my old hatchet. It is blunt, but it has seen the world!", nullptr},
            {0, "fb@7", "محمد", 0, 1.7e12, "Привет, مرحبا بالجميع в клане! " + heap, nullptr}});
       lobby.dialogs.get<Dialog_Chat>().onNewMessage(
           1, {{0, "se@vera", "Vera", 4, 1.7e12, "!!", nullptr}, *lobby.gui.application.clock});
     }},
    {"dlg_msgbox_mailbox",
     [](SampleLobby& lobby) {
       static std::vector<ReceivedMail> mail;
       mail = sampleMail(lobby);
       lobby.dialogs.get<Dialog_Mailbox>().fillup(mail, lobby.gui.application.clock->unixTime(), {});
     }},
    {"dlg_msgbox_email",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_EMail>().fillup(sampleMail(lobby)[2]); }},
    {"dlg_user_selector",
     [](SampleLobby& lobby) {
       std::vector<platform::SocialNetworkUser> friends;
       for (const char* name :
            {"Vera", "Oleg", "Елизавета", "李雷", "Maximiliana", "Finn", "Ivar", "Nadja", "Petra", "Otto"}) {
         friends.emplace_back().uid = name;
         friends.back().first_name = name;
         friends.back().last_name = "Montgomery";
       }
       lobby.dialogs.get<Dialog_UserSelector>().fillup(friends, true, {});
     }},
    {"dlg_referral_program",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_ReferralProgram>().fillup(0, 3); }},
    {"dlg_msgbox_notice",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_NoticeMsgBox>().fillup(lobby.language.tr("ВНИМАНИЕ", "ATTENTION"),
                                                       "Иван 李雷 Élodie محمد");
     }},
    {"dlg_msgbox_fatal",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_FatalMsgBox>().fillup(
           lobby.language.tr("СЕССИЯ ЗАВЕРШЕНА", "SESSION CLOSED"),
           lobby.language.tr("Сессия завершена администратором. Пожалуйста, перезайдите в приложение.",
                             "An administrator has closed your session. Please start the game again."));
     }},
    {"dlg_msgbox_default",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_DefaultMsgBox>().fillup(
           lobby.language.tr("НЕДОСТАТОЧНО РУН", "NOT ENOUGH RUNES"),
           lobby.language.tr(
               "Вам не хватает 12 рун. Их можно получить, открывая сундуки с трофеями, и за "
               "победы на арене.\n\nХотите узнать больше?",
               "You lack 12 runes. They come from trophy chests and from victories in the arena.\n\n"
               "Would you like to know more?"));
     }},
    {"dlg_msgbox_confirmation",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_ConfirmationMsgBox>().fillup(
           {}, lobby.language.tr("Выйти из клана?", "Do you want to leave your clan?"));
     }},
    {"dlg_processing",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_Processing>().fillup(lobby.language.tr(
           "Происходит переключение на новый аккаунт...", "Switching to the new account..."));
     }},
    {"dlg_change_name", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_ChangeName>().fillup(); }},
    {"dlg_lfg_progress",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_LFGProgress>().startTimer();
       lobby.dialogs.get<Dialog_LFGProgress>().update();
     }},
    {"dlg_duelresults",
     [](SampleLobby& lobby) {
       DuelResults results({{"rating_gain", 12},
                            {"softcurrency_gain", 1234},
                            {"new_rating_elo", 1034},
                            {"rating_elo_gain", 18},
                            {"duration", 254},
                            {"total_turns", 17},
                            {"my_index", 0},
                            {"result", "P1_VICTORY"}});
       results.first_victory_emeralds = 5;
       lobby.dialogs.get<Dialog_DuelResults>().fillup(results, lobby.session.server_vars.vip_params);
     }},
    {"dlg_practice_victory",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_PracticeVictory>().fillup(50); }},
    {"dlg_portal_results",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_PortalResults>().fillup(1500, 1); }},
    {"dlg_raid_results", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_RaidResults>().fillup(1500); }},
    {"dlg_boss_results",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.cards_by_tier[0].units.front());
       lobby.dialogs.get<Dialog_BossResults>().fillup(
           lobby.icons,
           {.victory = true,
            .text = lobby.language.tr("Испытание позади. Чем дальше вы прошли, тем больше награда!",
                                      "The challenge is over. The farther you got, the greater your reward!"),
            .coins_amount = 2400,
            .boss_card_sku = card});
     }},
    {"dlg_boss_results.runes",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_BossResults>().fillup(
           lobby.icons,
           {.victory = true, .coins_amount = 240, .bonus_type = ResourceType::RUNES, .bonus_amount = 5});
     }},
    {"dlg_boss_results.videos",
     [](SampleLobby& lobby) {
       dialogSamples.at("dlg_boss_results")(lobby);
       Dialog_BossResults& dialog = lobby.dialogs.get<Dialog_BossResults>();
       dialog.btn_rewads_x2.setText(lobby.language.tr("+1 000", "+1 000 FREE!"));
       dialog.btn_rewads.visible = dialog.btn_rewads_x2.visible = true;
     }},
    {"dlg_dungeon_result",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_DungeonResult>().fillup(
           true, true, 1500,
           lobby.language.tr(
               "Ура! Вы достигли Босса «Ифрит» и, сразив его в кровавой битве, получаете награду:",
               "Wow! You've reached the Boss 'Ifrit' and, having slain him in a bloody battle, "
               "you receive a reward:"),
           true);
     }},
    {"dlg_specials_recycle",
     [](SampleLobby& lobby) {
       const auto& cards = lobby.session.items.special_cards;
       lobby.dialogs.get<Dialog_SpecialsRecycle>().fillup(lobby.icons, lobby.session.user,
                                                          {cards.begin(), cards.begin() + 2});
     }},
    {"dlg_missing_building",
     [](SampleLobby& lobby) {
       const auto* kind = lobby.session.items.find<InventoryBuildingSKU>("bld_emeraldmine");
       lobby.dialogs.get<Dialog_MissingBuildingInfo>().fillup(lobby.icons, lobby.session, *kind, 4000);
     }},
    {"dlg_building",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_BuildingInfo>().fillup(
           lobby.icons, lobby.session, *lobby.session.user.inventoryBuilding("bld_emeraldmine"));
     }},
    {"dlg_assign_miner",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_AssignMiner>().fillup({14, 8, true, 2, 3});
     }},
    {"dlg_chestkeys", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Chestkeys>().fillup(6, 2, true); }},
    {"dlg_recipe",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       lobby.dialogs.get<Dialog_Recipe>().fillup(lobby.icons, items,
                                                 *items.find<InventoryUnitCardSKU>(items.fuse1_cards.front()),
                                                 {.base = "c_red_musketer",
                                                  .special = "sp_red_smash",
                                                  .base_level = 2,
                                                  .special_amount = 3,
                                                  .lab_level = 4,
                                                  .specials_owned = 2,
                                                  .has_base = true,
                                                  .has_special = true});
     }},
    {"dlg_fuserecipe_locked",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       lobby.dialogs.get<Dialog_FuseRecipeLocked>().fillup(
           lobby.icons, *items.find<InventoryUnitCardSKU>(items.fuse2_cards.front()));
     }},
    {"dlg_cardinfo",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryCardSKU>("c_red_knight");
       Dialog_CardInfo& dialog = lobby.dialogs.get<Dialog_CardInfo>();
       dialog.btn_obtain_info.visible = false;
       dialog.fillup(lobby.icons, lobby.session,
                     {.title = core::Text("КАРТА БОЙЦА", "UNIT CARD"),
                      .sku = *sku,
                      .item = lobby.session.user.inventoryCard(sku->id),
                      .raise_limit_price = 3});
     }},
    {"dlg_cardinfo.locked_skill",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryCardSKU>("c_red_monk");
       lobby.dialogs.get<Dialog_CardInfo>().fillup(
           lobby.icons, lobby.session,
           {.sku = *sku, .item = lobby.session.user.inventoryCard(sku->id), .raise_limit_price = 3});
     }},
    {"dlg_upgradedunitinfo",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryUnitCardSKU>("c_blue_titan");
       InventoryUnitCard card(*sku);
       card.setLevel(3);
       lobby.dialogs.get<Dialog_UpgradedUnitCardInfo>().fillup2(lobby.icons, lobby.session, *sku, card,
                                                                false);
     }},
    {"dlg_arena_lfg_progress",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_ArenaLFGProgress>().startTimer();
       lobby.dialogs.get<Dialog_ArenaLFGProgress>().update();
     }},
    {"dlg_settings",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_Settings>().fillup({.qvuid = "se@1234567890",
                                                    .avatar_url = "default://avatar_elves_female_01.png",
                                                    .has_community = true,
                                                    .can_switch = true,
                                                    .version = "v1.2.10en (en)"},
                                                   true, false);
     }},
    {"dlg_switch_account",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_SwitchAccount>().fillup(
           {{"Google Play Games", 9}, {"Facebook", 4}, {"VKontakte", 3}, {"Android", 8}});
       lobby.dialogs.get<Dialog_SwitchAccount>().setActiveAccount(1);
     }},
    {"dlg_achievements",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_Achievements>().fillup(lobby.session.user, lobby.session, {});
     }},
    {"dlg_msgbox_claninfo",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_ClanInfo>().fillup(*lobby.session.user_clan()); }},
    {"dlg_player_lookup",
     [](SampleLobby& lobby) {
       User& user = lobby.session.user;
       const std::string name = user.personalData().name;
       user.updatePersonalDataNickname(SampleLobby::longName);
       lobby.dialogs.get<Dialog_PlayerLookup>().fillup(user, lobby.session.user_clan(), lobby.session);
       user.updatePersonalDataNickname(name);
     }},
    {"dlg_secret_chest", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_SecretChest>().update(5400); }},
    {"dlg_msgbox_event_goblin",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_WeeklyEventGoblin>().update(6.5 * 24 * 3600); }},
    {"dlg_goblin_riddle", [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::AIR, 0); }},
    {"dlg_goblin_riddle.over", [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::AIR, 31); }},
    {"dlg_goblin_riddle.right",
     [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::WATER, 5, /*isRight=*/true); }},
    {"dlg_goblin_riddle.wrong",
     [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::FIRE, 5, /*isRight=*/false); }},
    {"dlg_secret_chest.open", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_SecretChest>().update({}); }},
    {"dlg_quest_tracker",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_QuestTracker>().fillup(
           QuestType::Description("daily_duel_victories", 10, lobby.language), 1000, "coins", 25,
           "daily_duel_victories");
       lobby.dialogs.get<Dialog_QuestTracker>().update(11109);
     }},
    {"dlg_quest_rewards",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_QuestRewards>().fillup(
           lobby.language.tr("КВЕСТ", "DAILY QUEST"),
           lobby.language.tr("Вы героически выполнили это задание и получаете заслуженную награду:",
                             "You've completed this quest with honor and get these rewards:"),
           1000, "emeralds", 25, std::string(lobby.language.tr("Бриллиантовая", "Diamond")));
     }},
    {"dlg_collected_resources",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_CollectedResources>().fillup(
           {},
           lobby.language.tr("Вы по праву заслужили эту награду за череду тяжких испытаний.",
                             "You have truly earned this prize."),
           ResourceType::COINS, 1234567);
     }},
    {"dlg_new_trophy",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_NewTrophy>().fillup(TrophyChestType::MEDIUM, 9000, {}, false, "");
     }},
    {"dlg_dailybonus",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_DailyBonus>().fillup(lobby.session.server_vars.dailybonus_tab, 2);
     }},
    {"dlg_shards_received",
     [](SampleLobby& lobby) {
       for (const std::string& id : lobby.session.items.cards_by_tier[0].units) {
         const auto* card = lobby.session.items.find<InventoryUnitCardSKU>(id);
         if (card->subtier != CardSubtierType::SUBTIER_LOYALTY) continue;
         const InventoryItem shards(*card);
         return lobby.dialogs.get<Dialog_ShardsReceived>().fillup(lobby.icons, *card, &shards, 10, [] {});
       }
     }},
    // Shop
    {"dlg_chest_coins",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_ChestCoins>().fillup(
           lobby.icons, *lobby.session.items.find<InventoryChestSKU>("chest_3"), 20000);
     }},
    {"dlg_purchased_items",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_PurchasedItems>().fillup(
           lobby.icons, lobby.language.tr("ЭЛИКСИР", "ELIXIR"),
           lobby.language.tr(
               "Вы выпили бодрящий эликсир, силы вернулись к вам. Вы получили новые очки "
               "исследований:",
               "You've drunk an invigorating elixir, and your strength is back. Your new exploration "
               "points:"),
           *lobby.session.items.find("elixir_3"), 100);
     }},
    {"dlg_purchased_vip",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_PurchasedVIP>().fillup(
           lobby.icons, *lobby.session.items.find<InventoryVIPSKU>("vip_1"), false);
     }},
    {"dlg_purchased_emeralds",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_PurchasedEmeralds>().fillup(
           1234567, lobby.language.tr("Спасибо за покупку! Ваши изумруды:",
                                      "Thanks for the purchase! Your emeralds:"));
     }},
    {"dlg_msgbox_purchased_rank",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_PurchasedRank>().fillup(
           lobby.icons, *lobby.session.items.find<InventoryMilitaryRankSKU>("mrank_11"), 11,
           SampleLobby::longName);
     }},
    {"dlg_starterpack",
     [](SampleLobby& lobby) {
       const auto& variables = lobby.session.server_vars;
       platform::InappSKU sku;
       sku.display_price = "1 299,99 US$";
       lobby.dialogs.get<Dialog_StarterPack>().fillup(
           variables.STARTERPACK_COINS, variables.STARTERPACK_CATALYSTS,
           lobby.session.items.find(variables.STARTERPACK_BOOSTER)->name, sku);
     }},
    {"dlg_lootbox_result",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.cards_by_tier[0].units.back());
       InventoryItem shards(*card);
       shards.amount = 8;
       lobby.dialogs.get<Dialog_LootboxResult>().fillup(lobby.icons, 1, card, &shards, 20, [] {});
     }},
    {"dlg_rewads", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Rewads>().fillup("raids", 3); }},
};
