#include "lobby/battles/raid.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "core/duel_signature.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/raid_units.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rewards.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_raid.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

Raid::Raid(Client& client) : client_(client) {
  client.navigator.searchRaid = [this] { modalQueryAndShowRaid(); };
}

void Raid::modalQueryAndShowRaid() {
  const bool aggressive = client_.options.agressive_lfg;
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_found = answer && member(*answer, "candidates").is_array();
    if (is_found) return showRaid((*answer)["candidates"]);
    client_.track.CustomEvent(Metric::RAID_SEARCH_ERROR);
    const std::string_view message =
        client_.language.tr("К сожалению, при поиске соперников произошла ошибка. Попробуйте еще раз.",
                            "Matchmaking failed. Please try again.");
    client_.requests.showNoticeBox(client_.language.tr(captions::error), message);
  };
  client_.requests.modalCommand("raid", "search_candidates", {{"agressive_mode", aggressive}}, on_answer);
}

// Shows the players whom the server has found, or a notice if there are none.
void Raid::showRaid(const Record& found) {
  const Screen_Raid::Candidates candidates = readCandidates(found);
  const bool has_any = std::ranges::any_of(candidates, [](const auto& slot) { return slot.has_value(); });
  if (!has_any) {
    client_.track.CustomEvent(Metric::RAID_NO_CANDIDATES);
    const std::string_view message =
        client_.language.tr("К сожалению, не удалось найти подходящих соперников. Попробуйте еще раз позже.",
                            "We couldn't find opponents of your level. Please try again later.");
    client_.requests.showNoticeBox(client_.language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"), message);
    return;
  }
  client_.track.CustomEvent(Metric::RAID_SEARCH_DONE);
  openScreen(candidates);
}

// Reads the players who can be raided, one for each slot of the screen. The slot of a record that can't be
// read stays empty.
Screen_Raid::Candidates Raid::readCandidates(const Record& found) const {
  Screen_Raid::Candidates candidates;
  const std::size_t num_slots = std::min(found.size(), candidates.size());
  for (std::size_t i = 0; i < num_slots; ++i) {
    if (found[i].is_null()) continue;
    try {
      candidates[i] = RaidCandidate(found[i], client_.items);
    } catch (const std::exception& error) {
      client_.application.log.write(error.what());
    }
  }
  return candidates;
}

// Shows the players who can be raided, so that the player can choose one.
void Raid::openScreen(const Screen_Raid::Candidates& candidates) {
  client_.track.CustomEvent(Metric::VISIT_RAID_SELECTOR);
  client_.track.ScreenView("raid_search");
  Screen_Raid& screen = client_.screens.get<Screen_Raid>();
  client_.frame.onClick(screen.btn_speedup, [this] { speedUp(); });
  client_.frame.onClick(screen.btn_raids_rewads, [this] { offerVideoForRaids(); });
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    if (!candidates[i]) continue;
    const auto choose_this = [this, i, candidate = *candidates[i]] { choose(candidate, /*slot=*/i); };
    client_.frame.onClick(screen.wg_slots[i].btn_select, choose_this);
  }

  const auto fill = [this, &screen, candidates] { screen.fillup(*client_.session, candidates); };
  const auto tick = [this, &screen] {
    screen.btn_raids_rewads.visible = client_.adverts && client_.adverts->rewardedVideoReady();
    screen.update(*client_.session);
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = tick});
}

// Offers a video that restores all attempts.
void Raid::offerVideoForRaids() {
  const std::uint32_t attempts = client_.session->user.raidTrialsCap();
  client_.videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, attempts);
}

// Offers to restore the attempts for emeralds.
void Raid::speedUp() {
  const std::uint32_t emeralds = client_.session->user.raidRenewalPrice();
  const auto on_confirmed = [this](bool yes, const Requests::Price& price) {
    if (yes) buyAttempts(price);
  };
  client_.purchases.showPurchaseConfirmation(emeralds, CurrencyType::CURRENCY_EMERALDS, on_confirmed,
                                             {.purchased = Metric::PURCHASEINTENT_RAIDSPEEDUP_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_RAIDSPEEDUP_FAILED});
}

// Restores all attempts for emeralds. `price` is what the player has agreed to pay.
void Raid::buyAttempts(const Requests::Price& price) {
  const std::uint32_t emeralds = price.at(ResourceType::EMERALDS);
  const auto on_answer = [this, emeralds](const RecordPtr& answer) {
    if (!answer) return;
    client_.session->user.renewRaidTrials();
    client_.requests.applyTotals(*answer);
    client_.track.Purchase("raids_speedup", "emeralds", emeralds);
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.track.CustomEvent(Metric::RAID_RENEWAL);
  };
  client_.requests.modalCommand("raid", "speedup_renewal", /*params=*/Record::object(), price, on_answer);
}

// The raid

// Called when the player has chosen a candidate. `slot` is the candidate's place on the screen.
void Raid::choose(const RaidCandidate& candidate, std::size_t slot) {
  const core::Language& language = client_.language;
  const bool has_attempts = client_.session->user.raidTrials() > 0;
  if (!has_attempts) {
    const std::string_view message =
        language.tr("Попытки кончились. Подождите, пока они восстановятся.",
                    "You are out of raid attempts, please wait until they are restored.");
    client_.requests.showNoticeBox(language.tr("НЕТ РЕЙДОВ", "RAID NOT AVAILABLE"), message);
    return;
  }

  const auto on_answer = [this, candidate](const RecordPtr& answer) {
    const bool has_begun = answer && begin(candidate, *answer);
    if (has_begun) return;
    const std::string_view message =
        client_.language.tr("К сожалению, при выборе оппонента произошла ошибка. Попробуйте еще раз.",
                            "Matchmaking failed. Please try again.");
    client_.requests.showNoticeBox(client_.language.tr(captions::error), message);
  };
  client_.requests.modalCommand("raid", "choose_opponent", {{"qvuid", candidate.qvuid}, {"index", slot}},
                                on_answer);
}

// Begins the raid that the server has accepted. Returns false if the answer is broken. The attempt is used up
// even then.
bool Raid::begin(const RaidCandidate& candidate, const Record& answer) {
  try {
    client_.session->user.consumeRaidTrial();
    client_.requests.markBattleStarted();
    const RaidForces forces(answer, client_.items);
    launch(candidate, forces, toText(member(answer, "salt")));
    return true;
  } catch (const std::exception& error) {
    client_.application.log.write(error.what());
    return false;
  }
}

// Returns a deck with one copy of each card of the hand.
static std::string deckOfHand(const std::vector<std::string>& hand, const AllItemsDatabase& items) {
  DeckPreset deck(items);
  for (const std::string& id : hand) deck.setCardsNumber(id, 1);
  return deck.serialize();
}

BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& candidate,
                      runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::RAID, session);
  auto& [player, victim] = data.players;
  player.card_levels = forces.card_levels;
  // Shuffled, since the player chooses which units to play in each round
  player.hand =
      extract_best_units(session.items, session.user.league(), forces, chance, /*toss_whole_hand=*/true);
  player.deck = deckOfHand(player.hand, session.items);

  victim.id = candidate.qvuid;
  victim.name = candidate.name.value_or("");
  victim.avatar = platform::StaticConfig::GetAvatarUrl(candidate.qvuid, candidate.avatar);
  victim.rating = candidate.rating;
  victim.card_levels = candidate.card_levels;
  const RaidForces& victims_forces = candidate;
  // Not shuffled: the battle plays the first three in round 1, where only left and right corners fight.
  victim.hand =
      extract_best_units(session.items, candidate.league, victims_forces, chance, /*toss_whole_hand=*/false);
  victim.deck = deckOfHand(victim.hand, session.items);
  return data;
}

// The server has sent `signing_salt` for this raid. It only accepts a result that is signed with it.
void Raid::launch(const RaidCandidate& candidate, const RaidForces& forces, const std::string& signing_salt) {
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

// Reports the result to the server.
void Raid::finish(const std::string& signing_salt, bool victory) {
  const bool retreat = false;  // `launch` doesn't report retreats
  const std::string signature = core::calcSignature({victory, retreat, signing_salt});
  const Record params = {{"retreat", retreat}, {"victory", victory}, {"signature", signature}};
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
