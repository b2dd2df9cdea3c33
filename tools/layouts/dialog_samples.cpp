/*
 * Puts the lobby's dialogs into chosen states with invented players, texts and numbers, so that
 * each state can be viewed or checked by name. The table dialogSamples links a name to a function,
 * and a suffix after a dot marks a further state of a dialog. Such a function usually fetches its
 * dialog from the SampleLobby it is given and fills it, with cards, buildings and the user taken
 * from the lobby's session. Helpers above the table do this work for riddles, chats and mail. The
 * functions act on the lobby they are given, so lasting changes to it can reach later samples:
 * riddles move its clock forward, while the player lookup restores the name it changes.
 */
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
#include "lobby/dialogs/dialog_referral_program.h"
#include "lobby/dialogs/dialog_rewads.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_riddle.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/dialogs/dialog_starterpack.h"
#include "lobby/dialogs/dialog_user_selector.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"
#include "sample_lobby.h"

using namespace lobby;
using runtime::Record;

// Combines the longest question and the longest answers of the language.
static Riddle longestRiddle(SampleLobby& lobby) {
  // The file is read and parsed anew on each call, which is cheap enough for a handful of samples.
  const auto riddles = runtime::parse(lobby.gui.application.files.readText("assets/data/riddles.json"));
  // The code is the key under which the file keeps a language's riddles, so the file needs an
  // entry for it.
  const std::string language(lobby.language.code());
  // The texts start empty, with length 0, so the first riddle fills every place for which it has a
  // text.
  std::array<std::string, 5> longest;  // the question and four answers, as in the file
  for (const auto& riddle : riddles[language]) {
    // Each place is compared only with the same place in other riddles. The result thus has the
    // longest first answer, the longest second answer and so on, not the four longest answers
    // overall. If the second answers have 5 and 9 letters and the third ones 12 and 11, the 9 and
    // the 12 are kept.
    for (std::size_t i = 0; i < longest.size(); ++i) {
      // A riddle must hold at least five texts, the question at 0 and the answers at 1 to 4, since
      // the index isn't checked.
      const std::string text = riddle[i];
      // Measured with runtime::length and not with size(), which counts bytes: a Cyrillic letter
      // takes two of them in UTF-8, a Latin one only one. On a tie the earlier text stays.
      const bool isLonger = runtime::length(text) > runtime::length(longest[i]);
      if (isLonger) longest[i] = text;
    }
  }
  // The parts may come from different riddles, so the answers needn't fit the question. The result
  // is good for testing the layout, not for playing.
  return {longest[0], {longest[1], longest[2], longest[3], longest[4]}};
}

// Shows the riddle of an element's goblin after the player has thought for some time. If `isRight` is set,
// the player has then given a right or wrong answer.
static void showRiddle(SampleLobby& lobby, std::uint32_t element, double secondsToThink,
                       std::optional<bool> isRight = {}) {
  Dialog_Riddle& dialog = lobby.dialogs.get<Dialog_Riddle>();
  // Moves the clock before the update, so that the dialog sees the new time at once. The other way
  // round, it would lag one step behind. The time passes in a single jump with one update, however
  // long it is.
  const auto passTime = [&](double seconds) {
    lobby.loop.clock.advance(seconds);
    dialog.update();
  };
  // The permutation is fixed instead of random, so the dialog gets the same input in each run. It
  // has each index from 0 to 3 exactly once, one for each of the four answers.
  dialog.fillup(longestRiddle(lobby), /*permutations=*/{2, 0, 3, 1}, element);
  // Has to come after fillup, so that the time counts against this riddle. Even with 0 seconds the
  // dialog gets an update.
  passTime(secondsToThink);
  // Tests whether an answer was given at all, not whether it is right. An empty value skips the
  // call, while a value of false still enters it and reports a wrong answer. The callback has
  // nothing to do here.
  if (isRight) dialog.onAnswer(*isRight, [] {});
  // Also runs without an answer, so the view is always two seconds older than the time to think: 0
  // becomes 2, which is still within the 30 seconds, and 31 becomes 33.
  passTime(2);  // until the verdict, if any, has appeared
}

// People

// Opens a tab of the chat with these messages, in the server's format.
static void fillChat(SampleLobby& lobby, Dialog_Chat::Tab tab, const std::vector<Record>& messages) {
  const runtime::Clock& clock = *lobby.gui.application.clock;
  std::vector<ChatMessage> history;
  // The values in a record have no keys and are told apart by their position, so a sample must
  // keep their order exactly. The clock is passed along with each message.
  for (const Record& message : messages) history.emplace_back(message, clock);

  Dialog_Chat& dialog = lobby.dialogs.get<Dialog_Chat>();
  // This is the sender's id of one message in the chat sample, so the player sees a message of
  // their own among those of others. The handlers are empty, because nobody clicks in a sample.
  dialog.fillup(/*own_qvuid=*/"se@rich", lobby.session.items, /*handlers=*/{});
  // The history is filled in before its tab is opened, so that the tab already has its messages
  // when it appears.
  dialog.fillupHistory(tab, history);
  dialog.setActiveTab(tab);
  // Players can write only in the global tab and in that of the clan. In any other tab the input
  // is turned off.
  const bool isForPlayers = tab == Dialog_Chat::CHAT_GLOBAL || tab == Dialog_Chat::CHAT_CLAN;
  dialog.enableInput(isForPlayers);
}

// Makes ten mails: four different ones and three pairs from the loop. Other samples pick single
// mails by index, 1 for the request to join and 2 for the result of the war, so new mails belong
// behind these.
static std::vector<ReceivedMail> sampleMail(SampleLobby& lobby) {
  // The ages below are subtracted in this unit: 4e4 is 40 seconds, 5e6 about 83 minutes, 9e7 is 25
  // hours and 3e8 about three and a half days. Together they cover seconds, hours and days.
  const double now = lobby.gui.application.clock->unixTime();  // milliseconds
  // A broadcast carries its finished text as a value, so the language has to be chosen here. The
  // other mails bring only names and numbers, or nothing.
  const std::string gift(lobby.language.tr(
      "Королевству исполнился год! Спасибо, что вы с нами. Примите небольшой подарок.",
      "The kingdom is a year old! Thank you for being with us. Please accept a little gift."));
  // The values have different widths, from one digit to five. The duration of 7340 seconds is 2
  // hours, 2 minutes and 20 seconds.
  const Record warResult = {
      {"clan1", "WOLVES"}, {"clan2", "RAVENS"},        {"winner", 0},         {"team_index", 0},
      {"turns", 48},       {"duration_sec", 7340},     {"army", 1340},        {"damage_done", 2800},
      {"hp", 415},         {"treasury_reward", 25000}, {"points_reward", 150}};
  const Record death = {{"counter_clan_tag", "RAVENS"}, {"murderer_name", "Nadja"}, {"turn", 11}};

  // Each has an id, its type and time, the sender's id, name and picture, values for its text, and a reward.
  using runtime::share;
  // A mail whose text needs no values has nullptr in their place, and empty braces at the end mean
  // that there is no reward. The request comes from the player with the long name, to test the
  // width of the sender's line.
  std::vector<ReceivedMail> mail{
      {"1", "BROADCAST", now - 4e4, "", "", "", share({{"text", gift}}), {{"emeralds", 50}}},
      {"2", "CLAN_JOIN_REQUEST", now - 5e6, "se@oleg", SampleLobby::longName, "?", nullptr, {}},
      {"3", "CLANWAR_FINISHED", now - 9e7, "", "WOLVES", "1234567", share(warResult), {{"coins", 2500}}},
      {"4", "CLANWAR_DEAD", now - 3e8, "", "WOLVES", "1234567", share(death), {}}};
  for (int i = 0; i < 3; ++i) {  // fills more than one page
    mail.push_back({"5", "CLAN_JOIN_FORBIDDEN", now - 4e8, "se@ivar", "Ivar", "?", nullptr, {}});
    mail.push_back({"6", "CLAN_JOIN_ALLOWED", now - 5e8, "se@ivar", "Ivar", "?", nullptr, {}});
  }
  // The mails above take the indices 0 to 3, so this is the first one from the loop, a refusal to
  // join. The list then has a deleted mail between others that are not deleted. Adding a mail
  // above the loop would move the mark to another one.
  mail[4].deleted = true;
  return mail;
}

// The functions run only when a sample is asked for, when the table is complete. This is why one
// of them can look up another sample in the table itself. Names are also passed around as plain
// strings, so renaming an entry means searching for its other uses.
const Samples dialogSamples = {
    {"dlg_chat",
     [](SampleLobby& lobby) {
       // Each message has a type (0 for talk), the sender's id, name and rank, the time, the text, and the
       // name of the player to whom it replies.
       const std::string stackedAccents = "e\u0301\u0302e\u0301\u0302";
       // A day has 24 * 3600 * 1000 = 864e5 milliseconds. One message is thus a day older than the
       // rest, and the history spans two dates.
       const double now = lobby.gui.application.clock->unixTime(), yesterday = now - 864e5;
       // Together the messages cover a change of date, an own message that replies to someone, a
       // long name with a long text, and a line that mixes Cyrillic, Arabic from right to left and
       // letters with two accents each.
       fillChat(
           lobby, Dialog_Chat::CHAT_GLOBAL,
           {{0, "se@vera", "Vera", 4, yesterday, "Кто идёт на арену?", nullptr},
            {0, "se@rich", "Marta", 9, now, "Me! Give me a minute, my deck isn't ready yet.", "Vera"},
            {0, "se@oleg", SampleLobby::longName, 14, now,
             "Whoever beats me today gets my old hatchet. It is blunt, but it has seen the world!", nullptr},
            {0, "fb@7", "محمد", 0, now, "Привет, مرحبا بالجميع в клане! " + stackedAccents, nullptr}});
       // A new message in the clan's tab, which isn't open
       const Record message = {0, "se@vera", "Vera", 4, now, "!!", nullptr};
       // Has to follow fillChat, which fills the dialog and makes the global tab the active one.
       // Only then does the message arrive in a tab in the background.
       lobby.dialogs.get<Dialog_Chat>().onNewMessage(Dialog_Chat::CHAT_CLAN,
                                                     {message, *lobby.gui.application.clock});
     }},
    {"dlg_msgbox_mailbox",
     [](SampleLobby& lobby) {
       static std::vector<ReceivedMail> mail;  // the dialog refers to it while it is shown
       // Assigned on each run and not given as the initial value of the static variable. That
       // would be computed only once and would keep the language and the times of the first run.
       mail = sampleMail(lobby);
       // Read from the same clock as the times of the mails, so that their ages come out as
       // intended, starting at about 40 seconds.
       const double now = lobby.gui.application.clock->unixTime();
       lobby.dialogs.get<Dialog_Mailbox>().fillup(mail, now, /*on_email_click=*/{}, /*on_delete_click=*/{});
     }},
    {"dlg_msgbox_mailbox.page2", [](SampleLobby& lobby) { lobby.showSecondPage("dlg_msgbox_mailbox"); }},
    {"dlg_msgbox_email",
     [](SampleLobby& lobby) {
       // A copy, because the vector returned by sampleMail is gone at the end of this statement
       // and a reference to its element would dangle. The mail at 2 has a reward and the longest
       // list of values.
       const ReceivedMail warResult = sampleMail(lobby)[2];
       lobby.dialogs.get<Dialog_EMail>().fillup(warResult);
     }},
    {"dlg_msgbox_email.request",
     [](SampleLobby& lobby) {
       // The mail at 1 has neither values nor a reward, but the long name of its sender.
       const ReceivedMail joinRequest = sampleMail(lobby)[1];
       lobby.dialogs.get<Dialog_EMail>().fillup(joinRequest);
     }},
    {"dlg_user_selector",
     [](SampleLobby& lobby) {
       std::vector<platform::SocialNetworkUser> friends;
       for (const char* name :
            {"Vera", "Oleg", "Елизавета", "李雷", "Maximiliana", "Finn", "Ivar", "Nadja", "Petra", "Otto"}) {
         // The reference is valid only until the next emplace_back, which may move the elements,
         // so each friend is completed within one round.
         platform::SocialNetworkUser& user = friends.emplace_back();
         user.uid = name;
         user.first_name = name;
         user.last_name = "Montgomery";
       }
       lobby.dialogs.get<Dialog_UserSelector>().fillup(friends, /*can_invite=*/true, /*on_select_fn=*/{});
     }},
    {"dlg_referral_program",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_ReferralProgram>().fillup(/*task1_progress=*/0, /*task2_progress=*/3);
     }},
    {"dlg_referral_program.finished",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_ReferralProgram>().fillup(/*task1_progress=*/1, /*task2_progress=*/2);
     }},
    {"dlg_msgbox_notice",
     [](SampleLobby& lobby) {
       // Four scripts in one line, Cyrillic, Chinese, accented Latin and Arabic, show whether the
       // dialog's font has letters for all of them. The text is the same in each language for this
       // reason.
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
       // The text has a blank line in its middle, so the box must make room for two paragraphs and
       // not just for wrapped lines.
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
    {"dlg_waiting_process", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Process>().onShow(); }},
    {"dlg_waiting_process.failed",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Process>().onFailure(/*refused=*/false); }},
    {"dlg_waiting_process.refused",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Process>().onFailure(/*refused=*/true); }},
    {"dlg_change_name", [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_ChangeName>().fillup(); }},
    {"dlg_lfg_progress",
     [](SampleLobby& lobby) {
       Dialog_LFGProgress& dialog = lobby.dialogs.get<Dialog_LFGProgress>();
       // Started before the update, so that the update already finds a running timer. No time
       // passes in between, so the view shows the very beginning of the search.
       dialog.startTimer();
       dialog.update();
     }},
    {"dlg_duelresults",
     [](SampleLobby& lobby) {
       // The player has index 0, which belongs to P1, so P1_VICTORY is a victory for them. With
       // the same index, P2_VICTORY in the next sample is a defeat.
       DuelResults results({{"rating_gain", 12},
                            {"softcurrency_gain", 1234},
                            {"new_rating_elo", 1034},
                            {"rating_elo_gain", 18},
                            {"duration", 254},
                            {"total_turns", 17},
                            {"my_index", 0},
                            {"result", "P1_VICTORY"}});
       // The bonus is a field of the results and is set after they have been read from the record,
       // so the object can't be const here as it is in the next sample.
       results.first_victory_emeralds = 5;
       lobby.dialogs.get<Dialog_DuelResults>().fillup(results, lobby.session.server_vars.vip_params);
     }},
    {"dlg_duelresults.defeat",
     [](SampleLobby& lobby) {
       // There is no softcurrency_gain, so DuelResults must cope with a record that lacks it. Both
       // rating gains are negative, which tests the minus sign.
       const DuelResults results({{"rating_gain", -8},
                                  {"new_rating_elo", 1002},
                                  {"rating_elo_gain", -14},
                                  {"duration", 61},
                                  {"total_turns", 4},
                                  {"my_index", 0},
                                  {"result", "P2_VICTORY"}});
       lobby.dialogs.get<Dialog_DuelResults>().fillup(results, lobby.session.server_vars.vip_params);
     }},
    {"dlg_practice_victory",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_PracticeVictory>().fillup(/*coins=*/50); }},
    {"dlg_portal_results",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_PortalResults>().fillup(/*softcurrency_gain=*/1500, /*challenge_idx=*/1);
     }},
    {"dlg_portal_results.last_trial",
     [](SampleLobby& lobby) {
       // Index 2 stands for the last trial and 1, in the sample above, for an earlier one. The
       // reward is the same, so only the index makes the two views differ.
       lobby.dialogs.get<Dialog_PortalResults>().fillup(/*softcurrency_gain=*/1500, /*challenge_idx=*/2);
     }},
    {"dlg_raid_results",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_RaidResults>().fillup(/*reward=*/1500); }},
    {"dlg_raid_results.defeat",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_RaidResults>().fillup(/*reward=*/0); }},
    {"dlg_boss_results",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       // Takes whichever card comes first, so the sample doesn't depend on a certain id. The list
       // must not be empty, since front() doesn't check this.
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
       // Has a second reward but neither a text nor a card, so these keep their defaults. Fields
       // named like this must stand in the order in which the struct declares them, or the code
       // won't compile.
       lobby.dialogs.get<Dialog_BossResults>().fillup(
           lobby.icons,
           {.victory = true, .coins_amount = 240, .bonus_type = ResourceType::RUNES, .bonus_amount = 5});
     }},
    {"dlg_boss_results.defeat",
     [](SampleLobby& lobby) {
       // The field `victory` isn't named, so its default decides that this is a defeat. No amounts
       // are given either.
       lobby.dialogs.get<Dialog_BossResults>().fillup(
           lobby.icons,
           {.text = lobby.language.tr("Босс был слишком хитер и коварен, и вам пришлось отступить.",
                                      "The boss was too cunning, and you had to retreat.")});
     }},
    {"dlg_boss_results.videos",
     [](SampleLobby& lobby) {
       // Starts from the state of another sample, so that only the difference must be written
       // here. If that entry is renamed, this is noticed only when the sample runs, not when it is
       // compiled.
       const auto& fillView = dialogSamples.at("dlg_boss_results");
       fillView(lobby);
       // The buttons are changed after the other sample has filled the dialog, so its fillup can't
       // undo the changes.
       Dialog_BossResults& dialog = lobby.dialogs.get<Dialog_BossResults>();
       dialog.btn_rewads_x2.setText(lobby.language.tr("+1 000", "+1 000 FREE!"));
       dialog.btn_rewads.visible = true;
       dialog.btn_rewads_x2.visible = true;
     }},
    {"dlg_dungeon_result",
     [](SampleLobby& lobby) {
       // A view is enough, because both texts are literals and live as long as the program.
       const std::string_view text = lobby.language.tr(
           "Ура! Вы достигли Босса «Ифрит» и, сразив его в кровавой битве, получаете награду:",
           "Wow! You've reached the Boss 'Ifrit' and, having slain him in a bloody battle, "
           "you receive a reward:");
       lobby.dialogs.get<Dialog_DungeonResult>().fillup(/*show_chest=*/true, /*show_recipe=*/true,
                                                        /*mobs_reward=*/1500, text, /*chest_from_boss=*/true);
     }},
    {"dlg_dungeon_result.no_chest",  // the hero has only beaten monsters
     [](SampleLobby& lobby) {
       const std::string_view text =
           lobby.language.tr("Славное вышло приключение! Может быть, в следующий раз вам встретится Босс!",
                             "What a glorious adventure! Maybe you'll meet a Boss next time!");
       // The reward for monsters is the same as in the sample above, so the view differs only by
       // the missing chest and recipe and by its text.
       lobby.dialogs.get<Dialog_DungeonResult>().fillup(/*show_chest=*/false, /*show_recipe=*/false,
                                                        /*mobs_reward=*/1500, text,
                                                        /*chest_from_boss=*/false);
     }},
    {"dlg_specials_recycle",
     [](SampleLobby& lobby) {
       const auto& cards = lobby.session.items.special_cards;
       // Needs at least two special cards in the session, since the indices aren't checked. The
       // ids are copied into a vector of their own.
       const std::vector<std::string> firstTwo{cards[0], cards[1]};
       lobby.dialogs.get<Dialog_SpecialsRecycle>().fillup(lobby.icons, lobby.session.user, firstTwo);
     }},
    {"dlg_missing_building",
     [](SampleLobby& lobby) {
       // Looks up the type of building among all items, not among those of the user. The dialog
       // needs no building of the player's, only the type and its price.
       const auto* mine = lobby.session.items.find<InventoryBuildingSKU>("bld_emeraldmine");
       lobby.dialogs.get<Dialog_MissingBuildingInfo>().fillup(lobby.icons, lobby.session, *mine,
                                                              /*price=*/4000);
     }},
    {"dlg_building",
     [](SampleLobby& lobby) {
       // Here the building comes from the user's own inventory, with whatever state it has there.
       // The user of the sample lobby must own this mine, because the result is dereferenced at
       // once.
       const InventoryBuilding& mine = *lobby.session.user.inventoryBuilding("bld_emeraldmine");
       lobby.dialogs.get<Dialog_BuildingInfo>().fillup(lobby.icons, lobby.session, mine);
     }},
    {"dlg_assign_miner",
     [](SampleLobby& lobby) {
       // The numbers have to agree with each other: 8 of 14 miners are free, so 6 are at work, and
       // 2 of 3 friends are assigned, so one is left.
       lobby.dialogs.get<Dialog_AssignMiner>().fillup({.total_miners = 14,
                                                       .free_miners = 8,
                                                       .friends_can_help = true,
                                                       .total_assigned_appfriends = 2,
                                                       .total_appfriends = 3});
     }},
    {"dlg_chestkeys",
     [](SampleLobby& lobby) {
       // With 6 keys and a price of 2, the player can afford it. The next sample has 1 key for the
       // same price and is one short.
       lobby.dialogs.get<Dialog_Chestkeys>().fillup(/*chestkeys=*/6, /*speedup_price=*/2,
                                                    /*friends_can_be_asked=*/true);
     }},
    {"dlg_chestkeys.too_few",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_Chestkeys>().fillup(/*chestkeys=*/1, /*speedup_price=*/2,
                                                    /*friends_can_be_asked=*/false);
     }},
    {"dlg_recipe",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.fuse1_cards.front());
       // The recipe asks for 3 specials and the player owns 2, so the view shows a recipe that is
       // almost complete. Both ingredients are marked as present even so.
       const FuseRecipe recipe{.base = "c_red_musketer",
                               .special = "sp_red_smash",
                               .base_level = 2,
                               .special_amount = 3,
                               .lab_level = 4,
                               .specials_owned = 2,
                               .has_base = true,
                               .has_special = true};
       lobby.dialogs.get<Dialog_Recipe>().fillup(lobby.icons, items, *card, recipe);
     }},
    {"dlg_fuserecipe_locked",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.fuse2_cards.front());
       lobby.dialogs.get<Dialog_FuseRecipeLocked>().fillup(lobby.icons, *card);
     }},
    {"dlg_cardinfo",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryCardSKU>("c_red_knight");
       Dialog_CardInfo& dialog = lobby.dialogs.get<Dialog_CardInfo>();
       // The title holds both languages and is handed over as it is, without a choice by tr. The
       // item is passed as the pointer that the lookup returns, next to the type of card, which is
       // needed in any case.
       dialog.fillup(lobby.icons, lobby.session,
                     {.title = core::Text("КАРТА БОЙЦА", "UNIT CARD"),
                      .sku = *sku,
                      .item = lobby.session.user.inventoryCard(sku->id),
                      .raise_limit_price = 3});
     }},
    {"dlg_cardinfo.locked_skill",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryCardSKU>("c_red_monk");
       // No title is given, so it keeps its default, unlike in the sample above.
       lobby.dialogs.get<Dialog_CardInfo>().fillup(
           lobby.icons, lobby.session,
           {.sku = *sku, .item = lobby.session.user.inventoryCard(sku->id), .raise_limit_price = 3});
     }},
    {"dlg_cardinfo.golden",
     [](SampleLobby& lobby) {
       // The player must own this card, because it is dereferenced here. The type then comes from
       // the card itself, so the two can't disagree.
       const InventoryCard& card = *lobby.session.user.inventoryCard("sp_red_smash");
       lobby.dialogs.get<Dialog_CardInfo>().fillup(lobby.icons, lobby.session,
                                                   {.sku = card.sku(), .item = &card});
     }},
    {"dlg_cardinfo.missing",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryCardSKU>("c_red_mekka");
       // The card counts as missing because no item is given. Only its type is known, and the
       // dialog is told to explain how to obtain it.
       lobby.dialogs.get<Dialog_CardInfo>().fillup(lobby.icons, lobby.session,
                                                   {.sku = *sku, .enable_obtain_info = true});
     }},
    {"dlg_upgradedunitinfo",
     [](SampleLobby& lobby) {
       const auto* sku = lobby.session.items.find<InventoryUnitCardSKU>("c_blue_titan");
       // A card made just for this view, so its level can be set without touching the user's
       // inventory. It lives only until the function ends, so the dialog must not refer to it
       // later.
       InventoryUnitCard card(*sku);
       card.setLevel(3);
       lobby.dialogs.get<Dialog_UpgradedUnitCardInfo>().fillup2(lobby.icons, lobby.session, *sku, card,
                                                                /*downgraded=*/false);
     }},
    {"dlg_arena_lfg_progress",
     [](SampleLobby& lobby) {
       Dialog_ArenaLFGProgress& dialog = lobby.dialogs.get<Dialog_ArenaLFGProgress>();
       dialog.startTimer();
       dialog.update();
     }},
    {"dlg_settings",
     [](SampleLobby& lobby) {
       // Sound is on and music is off, so one view shows both positions of a switch.
       const Dialog_Settings::State state{.qvuid = "se@1234567890",
                                          .avatar_url = "default://avatar_elves_female_01.png",
                                          .has_community = true,
                                          .can_switch = true,
                                          .version = "v1.2.10en (en)",
                                          .sound_on = true,
                                          .music_on = false};
       lobby.dialogs.get<Dialog_Settings>().fillup(state);
     }},
    {"dlg_settings.muted",
     [](SampleLobby& lobby) {
       // All other fields keep their defaults, so this view also shows the dialog without the id,
       // picture and version set above.
       Dialog_Settings::State state;
       state.sound_on = false;
       lobby.dialogs.get<Dialog_Settings>().fillup(state);
     }},
    {"dlg_switch_account",
     [](SampleLobby& lobby) {
       Dialog_SwitchAccount& dialog = lobby.dialogs.get<Dialog_SwitchAccount>();
       dialog.fillup({{"Google Play Games", 9}, {"Facebook", 4}, {"VKontakte", 3}, {"Android", 8}});
       // Comes after fillup, which brings the accounts among which one can be active.
       dialog.setActiveAccount(1);
     }},
    {"dlg_achievements",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_Achievements>().fillup(lobby.session.user, lobby.session,
                                                       /*on_collect_click_fn=*/{});
     }},
    {"dlg_achievements.page2", [](SampleLobby& lobby) { lobby.showSecondPage("dlg_achievements"); }},
    {"dlg_msgbox_claninfo",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_ClanInfo>().fillup(*lobby.session.user_clan()); }},
    {"dlg_player_lookup",
     [](SampleLobby& lobby) {
       // The player has a long name for a moment. Other views show the usual one.
       User& user = lobby.session.user;
       // This must be a copy. A reference to the name in the user's data would change with the
       // next line, and the usual name would be lost.
       const std::string name = user.personalData().name;
       user.updatePersonalDataNickname(SampleLobby::longName);
       lobby.dialogs.get<Dialog_PlayerLookup>().fillup(user, lobby.session.user_clan(), lobby.session);
       // The dialog must have read the name during fillup, since from here on the user has the
       // usual one again.
       user.updatePersonalDataNickname(name);
     }},
    {"dlg_secret_chest",
     [](SampleLobby& lobby) {
       // 5400 seconds are an hour and a half.
       constexpr double secondsLeft = 5400;
       lobby.dialogs.get<Dialog_SecretChest>().update(secondsLeft);
     }},
    {"dlg_msgbox_event_goblin",
     [](SampleLobby& lobby) {
       // Six and a half days, which is 561600 seconds, so both days and hours are left to show. No
       // time is given for the next goblin, so one is there now.
       constexpr double secondsLeft = 6.5 * 24 * 3600;
       lobby.dialogs.get<Dialog_WeeklyEventGoblin>().update(secondsLeft, /*seconds_to_next_goblin=*/{});
     }},
    {"dlg_msgbox_event_goblin.hiding",
     [](SampleLobby& lobby) {
       // One second less than eight hours is 28799 seconds or 7:59:59, so hours, minutes and
       // seconds are all above zero. Giving this time is what makes the goblin hide.
       constexpr double secondsLeft = 6.5 * 24 * 3600, secondsToNextGoblin = 8 * 3600 - 1;
       lobby.dialogs.get<Dialog_WeeklyEventGoblin>().update(secondsLeft, secondsToNextGoblin);
     }},
    {"dlg_goblin_riddle",
     [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::AIR, /*secondsToThink=*/0); }},
    {"dlg_goblin_riddle.over",  // the player has only 30 seconds
     [](SampleLobby& lobby) { showRiddle(lobby, CardElementType::AIR, /*secondsToThink=*/31); }},
    {"dlg_goblin_riddle.right",
     [](SampleLobby& lobby) {
       // The answer comes after 5 of the 30 seconds, so it still counts, and the view shows the
       // state two seconds later.
       showRiddle(lobby, CardElementType::WATER, /*secondsToThink=*/5, /*isRight=*/true);
     }},
    {"dlg_goblin_riddle.wrong",
     [](SampleLobby& lobby) {
       showRiddle(lobby, CardElementType::FIRE, /*secondsToThink=*/5, /*isRight=*/false);
     }},
    {"dlg_secret_chest.open",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_SecretChest>().update(/*seconds_left=*/{}); }},
    {"dlg_quest_tracker",
     [](SampleLobby& lobby) {
       const QuestType& quest = *QuestType::find("daily_duel_victories");
       // The text is made from the quest's id and a threshold of 10, so it matches the quest that
       // is passed along with it.
       const std::string text = QuestType::Description(quest.id, /*threshold=*/10, lobby.language);
       Dialog_QuestTracker& dialog = lobby.dialogs.get<Dialog_QuestTracker>();
       dialog.fillup(quest, text, {.reward_type = "coins", .reward = 1000, .rating_reward = 25});
       // 11109 seconds are 3 hours, 5 minutes and 9 seconds. Minutes and seconds with a single
       // digit show how the countdown pads them.
       dialog.update(/*seconds_left=*/11109);
     }},
    {"dlg_quest_rewards",
     [](SampleLobby& lobby) {
       const std::string newLeague(lobby.language.tr("Бриллиантовая", "Diamond"));
       lobby.dialogs.get<Dialog_QuestRewards>().fillup(
           lobby.language.tr("КВЕСТ", "DAILY QUEST"),
           lobby.language.tr("Вы героически выполнили это задание и получаете заслуженную награду:",
                             "You've completed this quest with honor and get these rewards:"),
           {.reward_type = "emeralds", .reward = 1000, .rating_reward = 25}, newLeague);
     }},
    {"dlg_collected_resources",
     [](SampleLobby& lobby) {
       // A gain of seven digits shows whether large numbers fit. The title is left empty.
       lobby.dialogs.get<Dialog_CollectedResources>().fillup(
           /*title=*/{},
           lobby.language.tr("Вы по праву заслужили эту награду за череду тяжких испытаний.",
                             "You have truly earned this prize."),
           ResourceType::COINS, /*gain=*/1234567);
     }},
    {"dlg_new_trophy",
     [](SampleLobby& lobby) {
       // The error code is empty, so the chest has found a place, and there is still time to wait
       // until it can be opened.
       lobby.dialogs.get<Dialog_NewTrophy>().fillup({.chest_size = TrophyChestType::MEDIUM,
                                                     .total_time = 9000,
                                                     .error_code = {},
                                                     .worldmap_chest = false,
                                                     .warehouse = "",
                                                     .is_warehouse_closed = false});
     }},
    {"dlg_new_trophy.ready",  // the player has read the notice too late
     [](SampleLobby& lobby) {
       // Also without an error, but with no time left to wait, which makes the chest ready.
       lobby.dialogs.get<Dialog_NewTrophy>().fillup({.chest_size = TrophyChestType::SMALL,
                                                     .total_time = 0,
                                                     .error_code = {},
                                                     .worldmap_chest = false,
                                                     .warehouse = "",
                                                     .is_warehouse_closed = false});
     }},
    {"dlg_new_trophy.no_room",  // in the warehouse, which is being upgraded
     [](SampleLobby& lobby) {
       // The time is 0 here as well, so it can't tell this state from a chest that is ready. The
       // error code does.
       lobby.dialogs.get<Dialog_NewTrophy>().fillup({.chest_size = TrophyChestType::BIG,
                                                     .total_time = 0,
                                                     .error_code = "no_free_slot",
                                                     .worldmap_chest = true,
                                                     .warehouse = "",
                                                     .is_warehouse_closed = true});
     }},
    {"dlg_dailybonus",
     [](SampleLobby& lobby) {
       lobby.dialogs.get<Dialog_DailyBonus>().fillup(lobby.session.server_vars.dailybonus_tab, /*today=*/2);
     }},
    {"dlg_shards_received",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const std::vector<std::string>& tierlessUnits = items.cards_by_tier[0].units;
       // Looks for the first card of the loyalty subtype and fills the dialog with it. If the tier
       // has no such card, the loop ends and the dialog isn't filled.
       for (const std::string& id : tierlessUnits) {
         const auto* card = items.find<InventoryUnitCardSKU>(id);
         if (card->subtier != CardSubtierType::SUBTIER_LOYALTY) continue;  // not a card from daily bonuses
         // An item made only for this view. The amount isn't set, so it stays as the constructor
         // leaves it.
         const InventoryItem shards(*card);
         lobby.dialogs.get<Dialog_ShardsReceived>().fillup(lobby.icons, *card, &shards, /*required=*/10,
                                                           /*on_card_click_fn=*/[] {});
         // Stops at the first match. Otherwise each further card would fill the dialog again, and
         // the last one would be shown.
         return;
       }
     }},
    // Shop
    {"dlg_chest_coins",
     [](SampleLobby& lobby) {
       const auto* chest = lobby.session.items.find<InventoryChestSKU>("chest_3");
       lobby.dialogs.get<Dialog_ChestCoins>().fillup(lobby.icons, *chest, /*coins=*/20000);
     }},
    {"dlg_purchased_items",
     [](SampleLobby& lobby) {
       // Looked up without a certain type, because the dialog accepts any kind of item and not
       // only elixirs.
       const InventorySKU& elixir = *lobby.session.items.find("elixir_3");
       lobby.dialogs.get<Dialog_PurchasedItems>().fillup(
           lobby.icons, lobby.language.tr("ЭЛИКСИР", "ELIXIR"),
           lobby.language.tr(
               "Вы выпили бодрящий эликсир, силы вернулись к вам. Вы получили новые очки "
               "исследований:",
               "You've drunk an invigorating elixir, and your strength is back. Your new exploration "
               "points:"),
           elixir, /*amount=*/100);
     }},
    {"dlg_purchased_vip",
     [](SampleLobby& lobby) {
       const auto* vip = lobby.session.items.find<InventoryVIPSKU>("vip_1");
       lobby.dialogs.get<Dialog_PurchasedVIP>().fillup(lobby.icons, *vip, /*first_time=*/false);
     }},
    {"dlg_purchased_emeralds",
     [](SampleLobby& lobby) {
       const std::string_view text =
           lobby.language.tr("Спасибо за покупку! Ваши изумруды:", "Thanks for the purchase! Your emeralds:");
       lobby.dialogs.get<Dialog_PurchasedEmeralds>().fillup(/*amount=*/1234567, text);
     }},
    {"dlg_msgbox_purchased_rank",
     [](SampleLobby& lobby) {
       const auto* rank = lobby.session.items.find<InventoryMilitaryRankSKU>("mrank_11");
       // The rank is passed as a number too and must match the one in the id above, so change both
       // together.
       lobby.dialogs.get<Dialog_PurchasedRank>().fillup(lobby.icons, *rank, /*rank=*/11,
                                                        SampleLobby::longName);
     }},
    {"dlg_starterpack",
     [](SampleLobby& lobby) {
       const auto& variables = lobby.session.server_vars;
       // The server's variables hold only the booster's id. It must exist among the items, since
       // the result is dereferenced at once.
       const InventorySKU& booster = *lobby.session.items.find(variables.STARTERPACK_BOOSTER);
       platform::InappSKU product;
       // A long price, with a thousands separator, decimals and a currency of three characters,
       // shows whether the text fits. The other fields of the product stay at their defaults.
       product.display_price = "1 299,99 US$";
       lobby.dialogs.get<Dialog_StarterPack>().fillup(variables.STARTERPACK_COINS,
                                                      variables.STARTERPACK_CATALYSTS, booster.name, product);
     }},
    {"dlg_lootbox_result",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.cards_by_tier[0].units.back());
       InventoryItem shards(*card);
       // The player has 8 of the 20 shards required, so the progress is at 40 percent.
       shards.amount = 8;
       lobby.dialogs.get<Dialog_LootboxResult>().fillup(lobby.icons, /*lootbox_type=*/1, card, &shards,
                                                        /*required=*/20, /*on_card_click_fn=*/[] {});
     }},
    {"dlg_lootbox_result.complete_card",
     [](SampleLobby& lobby) {
       const auto& items = lobby.session.items;
       const auto* card = items.find<InventoryUnitCardSKU>(items.cards_by_tier[0].units.back());
       // Without shards the box holds a whole card. The card is the same as in the sample above,
       // so the two views can be compared.
       lobby.dialogs.get<Dialog_LootboxResult>().fillup(lobby.icons, /*lootbox_type=*/2, card,
                                                        /*shards=*/nullptr, /*required=*/20,
                                                        /*on_card_click_fn=*/[] {});
     }},
    {"dlg_rewads",
     [](SampleLobby& lobby) { lobby.dialogs.get<Dialog_Rewads>().fillup("raids", /*reward=*/3); }},
};
