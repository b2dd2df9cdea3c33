#include "lobby/battles/raid.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "core/duel_signature.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/raid_units.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_raid.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

void Raid::begin(const RaidCandidate& candidate, std::size_t slot) {
  const core::Language& language = client_.language;
  const bool has_attempts = client_.session->user.raidTrials() > 0;
  if (!has_attempts) {
    const std::string_view message =
        language.tr("Попытки кончились. Подождите, пока они восстановятся.",
                    "You are out of raid attempts, please wait until they are restored.");
    client_.messages.showNoticeBox(language.tr("НЕТ РЕЙДОВ", "RAID NOT AVAILABLE"), message);
    return;
  }

  const auto on_answer = [this, candidate](const RecordPtr& answer) {
    const bool has_begun = answer && launch(candidate, *answer);
    if (has_begun) return;
    const std::string_view message =
        client_.language.tr("К сожалению, при выборе оппонента произошла ошибка. Попробуйте еще раз.",
                            "Matchmaking failed. Please try again.");
    client_.messages.showNoticeBox(client_.language.tr(captions::error), message);
  };
  client_.requests.modalCommand("raid", "choose_opponent", {{"qvuid", candidate.qvuid}, {"index", slot}},
                                on_answer);
}

// Starts the battle of a raid that the server has accepted. Returns false if the answer is broken.
bool Raid::launch(const RaidCandidate& candidate, const Record& answer) {
  try {
    client_.session->user.consumeRaidTrial();
    // If the game is closed before the battle is marked as ended, the server returns the attempt.
    client_.requests.markBattleStarted();
    const RaidForces forces(answer, client_.items);
    runBattle(candidate, forces, toText(member(answer, "salt")));
    return true;
  } catch (const std::exception& error) {
    client_.application.log.write(error.what());
    return false;
  }
}

// Gives one side these cards. The deck contains one copy of each card of the hand.
static void setCards(BattleData::Player& side, const std::vector<std::string>& hand,
                     const CardLevels& card_levels, const AllItemsDatabase& items) {
  DeckPreset deck(items);
  for (const std::string& id : hand) deck.setCardsNumber(id, 1);
  side.deck = deck.serialize();
  side.hand = hand;
  side.card_levels = card_levels;
}

BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& victim,
                      runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::RAID, session);
  auto& [player, enemy] = data.players;
  // Tossed, since the player chooses which units to play in each round
  const auto best_units =
      extract_best_units(session.items, session.user.league(), forces, chance, HandOrder::toss_whole_hand);
  setCards(player, best_units, forces.card_levels, session.items);

  enemy.id = victim.qvuid;
  enemy.name = victim.name.value_or("");
  enemy.avatar = platform::StaticConfig::GetAvatarUrl(victim.qvuid, victim.avatar);
  enemy.rating = victim.rating;
  // Not tossed, since the battle plays the computer's first three units in round 1.
  const auto victims_units =
      extract_best_units(session.items, victim.league, /*forces=*/victim, chance, HandOrder::by_round);
  setCards(enemy, victims_units, victim.card_levels, session.items);
  return data;
}

// The server has sent `signing_salt` for this raid. It only accepts a result that is signed with it.
void Raid::runBattle(const RaidCandidate& candidate, const RaidForces& forces,
                     const std::string& signing_salt) {
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const BattleData battle = raidBattle(*client_.session, forces, candidate, chance);
  const auto close_screen_and_finish = [this, signing_salt](const BattleEnd& end) {
    const auto finish_raid = [this, signing_salt, end] {
      if (!end.retreat) finish(signing_salt, end.victory);
      client_.requests.markBattleEnded();
    };
    client_.frame.closeScreen(client_.screens.get<Screen_Raid>(), finish_raid);
  };
  client_.battles.bootstrapGameplayModule(battle, close_screen_and_finish);
}

// Reports the result of a battle that the player hasn't left early.
void Raid::finish(const std::string& signing_salt, bool victory) {
  constexpr bool is_retreat = false;  // always sent and signed, although retreats aren't reported
  const std::string signature = core::calcSignature({victory, is_retreat, signing_salt});
  const Record params = {{"retreat", is_retreat}, {"victory", victory}, {"signature", signature}};
  const auto on_answer = [this, victory](const RecordPtr& answer) {
    if (answer) showResults(*answer, victory);
  };
  client_.requests.modalReport("raid", "finish", params, on_answer);
}

// Shows the coins that the raid has brought. `answer` is the server's answer to the report.
void Raid::showResults(const Record& answer, bool victory) {
  ++client_.session->user.stats.raids_made;
  if (victory) client_.requests.applyTotals(answer);
  const std::uint32_t coins = toUnsigned(member(answer, "softcurrency_gain"));

  Dialog_RaidResults& dialog = client_.dialogs.get<Dialog_RaidResults>();
  const auto show_chest = [this, answer] { checkAndShowNewTrophyChest(client_, answer); };  // if there is one
  const auto show = [this, &dialog, coins, show_chest] {
    dialog.fillup(coins);
    client_.gui.sounds.Play(coins > 0 ? "victory" : "gong");
    client_.frame.closeOnClick(dialog.btn_close, dialog, show_chest);
    client_.frame.showModalDialog(dialog);
  };
  client_.frame.showInTurn(dialog, show);
}

}  // namespace lobby
