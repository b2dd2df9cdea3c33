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
  client_.requests.modalCommand(
      "raid", "search_candidates", {{"agressive_mode", aggressive}}, [this](const RecordPtr& answer) {
        const core::Language& language = client_.language;
        if (!answer || !member(*answer, "candidates").is_array()) {
          client_.track.CustomEvent(Metric::RAID_SEARCH_ERROR);
          return client_.requests.showNoticeBox(
              language.tr(captions::error),
              language.tr("К сожалению, при поиске соперников произошла ошибка. Попробуйте еще раз.",
                          "Matchmaking failed. Please try again."));
        }
        showRaid((*answer)["candidates"]);
      });
}

void Raid::showRaid(const Record& found) {
  const Screen_Raid::Candidates candidates = readCandidates(found);
  const bool hasAny = std::ranges::any_of(candidates, [](const auto& slot) { return slot.has_value(); });
  if (!hasAny) {
    client_.track.CustomEvent(Metric::RAID_NO_CANDIDATES);
    return client_.requests.showNoticeBox(
        client_.language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"),
        client_.language.tr("К сожалению, не удалось найти подходящих соперников. Попробуйте еще раз позже.",
                            "We couldn't find opponents of your level. Please try again later."));
  }
  client_.track.CustomEvent(Metric::RAID_SEARCH_DONE);
  openScreen(candidates);
}

// The slot of a candidate that can't be read stays empty.
Screen_Raid::Candidates Raid::readCandidates(const Record& found) const {
  Screen_Raid::Candidates candidates;
  for (std::size_t i = 0; i < std::min(found.size(), candidates.size()); ++i) {
    if (found[i].is_null()) continue;
    try {
      candidates[i].emplace(found[i], client_.items);
    } catch (const std::exception& error) {
      client_.application.log.write(error.what());
    }
  }
  return candidates;
}

void Raid::openScreen(const Screen_Raid::Candidates& candidates) {
  client_.track.CustomEvent(Metric::VISIT_RAID_SELECTOR);
  client_.track.ScreenView("raid_search");
  Screen_Raid& screen = client_.screens.get<Screen_Raid>();
  client_.frame.onClick(screen.btn_speedup, [this] { speedUp(); });
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    if (!candidates[i]) continue;
    client_.frame.onClick(screen.wg_slots[i].btn_select,
                          [this, i, candidate = *candidates[i]] { choose(candidate, i); });
  }
  client_.frame.onClick(screen.btn_raids_rewads, [this] {
    client_.videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS,
                                      client_.session->user.raidTrialsCap());
  });
  const auto fill = [this, &screen, candidates] { screen.fillup(*client_.session, candidates); };
  const auto tick = [this, &screen] {
    screen.btn_raids_rewads.visible = client_.adverts && client_.adverts->rewardedVideoReady();
    screen.update(*client_.session);
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = tick});
}

void Raid::speedUp() {
  const std::uint32_t emeralds = client_.session->user.raidRenewalPrice();
  client_.purchases.showPurchaseConfirmation(emeralds, CurrencyType::CURRENCY_EMERALDS,
                                             [this](bool yes, const Requests::Price& price) {
                                               if (yes) buyAttempts(price);
                                             },
                                             {.purchased = Metric::PURCHASEINTENT_RAIDSPEEDUP_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_RAIDSPEEDUP_FAILED});
}

void Raid::buyAttempts(const Requests::Price& price) {
  client_.requests.modalCommand("raid", "speedup_renewal", Record::object(), price,
                                [this, emeralds = price.at(ResourceType::EMERALDS)](const RecordPtr& answer) {
                                  if (!answer) return;
                                  client_.session->user.renewRaidTrials();
                                  client_.requests.applyTotals(*answer);
                                  client_.track.Purchase("raids_speedup", "emeralds", emeralds);
                                  client_.gui.sounds.Play("gui_purchase_complete");
                                  client_.track.CustomEvent(Metric::RAID_RENEWAL);
                                });
}

// The raid

void Raid::choose(const RaidCandidate& candidate, std::size_t slot) {
  const core::Language& language = client_.language;
  if (client_.session->user.raidTrials() == 0) {
    return client_.requests.showNoticeBox(
        language.tr("НЕТ РЕЙДОВ", "RAID NOT AVAILABLE"),
        language.tr("Попытки кончились. Подождите, пока они восстановятся.",
                    "You are out of raid attempts, please wait until they are restored."));
  }
  client_.requests.modalCommand(
      "raid", "choose_opponent", {{"qvuid", candidate.qvuid}, {"index", slot}},
      [this, candidate](const RecordPtr& answer) {
        const bool hasBegun = answer && begin(candidate, *answer);
        if (hasBegun) return;
        client_.requests.showNoticeBox(
            client_.language.tr(captions::error),
            client_.language.tr("К сожалению, при выборе оппонента произошла ошибка. Попробуйте еще раз.",
                                "Matchmaking failed. Please try again."));
      });
}

// Returns false if the server's answer is broken. The attempt is used up even then. The server only returns
// it if the game is started again before the next battle.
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

BattleData raidBattle(const GameSession& session, const RaidForces& forces, const RaidCandidate& candidate,
                      runtime::PRNG& chance) {
  BattleData data = battleAgainstComputer(BattleKind::RAID, session);
  auto& [player, victim] = data.players;
  player.card_levels = forces.card_levels;
  // Shuffled, since the player chooses which units to play in each round
  player.hand =
      extract_best_units(session.items, session.user.league(), forces, chance, /*toss_whole_hand=*/true);
  victim.id = candidate.qvuid;
  victim.name = candidate.name.value_or("");
  victim.avatar = platform::StaticConfig::GetAvatarUrl(candidate.qvuid, candidate.avatar);
  victim.rating = candidate.rating;
  victim.card_levels = candidate.card_levels;
  const RaidForces& victims_forces = candidate;
  // Not shuffled: the battle plays the first three in round 1, where only left and right corners fight.
  victim.hand =
      extract_best_units(session.items, candidate.league, victims_forces, chance, /*toss_whole_hand=*/false);
  for (BattleData::Player& side : data.players) {
    DeckPreset deck(session.items);
    for (const std::string& id : side.hand) deck.setCardsNumber(id, 1);
    side.deck = deck.serialize();
  }
  return data;
}

// The server has sent `signing_salt` for this raid. It only accepts a result that is signed with it.
void Raid::launch(const RaidCandidate& candidate, const RaidForces& forces, const std::string& signing_salt) {
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const auto closeScreenAndFinish = [this, signing_salt](const BattleEnd& end) {
    client_.frame.closeScreen(client_.screens.get<Screen_Raid>(), [this, signing_salt, end] {
      if (!end.retreat) finish(signing_salt, end.victory);
      client_.requests.markBattleEnded();
    });
  };
  client_.battles.bootstrapGameplayModule(raidBattle(*client_.session, forces, candidate, chance),
                                          closeScreenAndFinish);
}

void Raid::finish(const std::string& signing_salt, bool victory) {
  const bool retreat = false;  // `launch` doesn't report retreats
  const std::string signature = core::calcSignature({victory, retreat, signing_salt});
  client_.requests.modalReport("raid", "finish",
                               {{"retreat", retreat}, {"victory", victory}, {"signature", signature}},
                               [this, victory](const RecordPtr& answer) {
                                 if (answer) showResults(*answer, victory);
                               });
}

void Raid::showResults(const Record& answer, bool victory) {
  ++client_.session->user.stats.raids_made;
  if (victory) client_.requests.applyTotals(answer);
  const std::uint32_t reward = toUnsigned(member(answer, "softcurrency_gain"));
  Dialog_RaidResults& dialog = client_.dialogs.get<Dialog_RaidResults>();
  client_.frame.showInTurn(dialog, [this, &dialog, answer, reward] {
    dialog.fillup(reward);
    client_.gui.sounds.Play(reward > 0 ? "victory" : "gong");
    client_.frame.closeOnClick(dialog.btn_close, dialog,
                               [this, answer] { checkAndShowNewTrophyChest(client_, answer); });
    client_.frame.showModalDialog(dialog);
  });
}

}  // namespace lobby
