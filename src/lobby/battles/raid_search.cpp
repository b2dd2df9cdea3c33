#include "lobby/battles/raid_search.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/rewarded_videos.h"
#include "lobby/rules/enums.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr;

RaidSearch::RaidSearch(Client& client) : client_(client) {
  client.navigator.searchRaid = [this] { modalQueryAndShowRaid(); };
}

void RaidSearch::modalQueryAndShowRaid() {
  const bool aggressive = client_.options.agressive_lfg;
  const auto on_answer = [this](const RecordPtr& answer) {
    const bool is_found = answer && member(*answer, "candidates").is_array();
    if (is_found) return showRaid((*answer)["candidates"]);
    client_.track.CustomEvent(Metric::RAID_SEARCH_ERROR);
    const std::string_view message =
        client_.language.tr("К сожалению, при поиске соперников произошла ошибка. Попробуйте еще раз.",
                            "Matchmaking failed. Please try again.");
    client_.messages.showNoticeBox(client_.language.tr(captions::error), message);
  };
  client_.requests.modalCommand("raid", "search_candidates", {{"agressive_mode", aggressive}}, on_answer);
}

// Shows the players whom the server has found, or a notice if there are none.
void RaidSearch::showRaid(const Record& found) {
  const Screen_Raid::Candidates candidates = readCandidates(found);
  const bool has_any = std::ranges::any_of(candidates, [](const auto& slot) { return slot.has_value(); });
  if (!has_any) {
    client_.track.CustomEvent(Metric::RAID_NO_CANDIDATES);
    const std::string_view message =
        client_.language.tr("К сожалению, не удалось найти подходящих соперников. Попробуйте еще раз позже.",
                            "We couldn't find opponents of your level. Please try again later.");
    client_.messages.showNoticeBox(client_.language.tr("УВЕДОМЛЕНИЕ", "NOTIFICATION"), message);
    return;
  }
  client_.track.CustomEvent(Metric::RAID_SEARCH_DONE);
  openScreen(candidates);
}

// Reads the players who can be raided, one for each slot of the screen. The slot of a record that can't be
// read stays empty.
Screen_Raid::Candidates RaidSearch::readCandidates(const Record& found) const {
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
void RaidSearch::openScreen(const Screen_Raid::Candidates& candidates) {
  client_.track.CustomEvent(Metric::VISIT_RAID_SELECTOR);
  client_.track.ScreenView("raid_search");
  Screen_Raid& screen = client_.screens.get<Screen_Raid>();
  client_.frame.onClick(screen.btn_speedup, [this] { speedUp(); });
  client_.frame.onClick(screen.btn_raids_rewads, [this] { offerVideoForRaids(); });
  for (std::size_t i = 0; i < candidates.size(); ++i) {
    if (!candidates[i]) continue;
    const auto choose_this = [this, i, candidate = *candidates[i]] { raid_.begin(candidate, /*slot=*/i); };
    client_.frame.onClick(screen.wg_slots[i].btn_select, choose_this);
  }

  const auto fill = [this, &screen, candidates] { screen.fillup(*client_.session, candidates); };
  const auto tick = [this, &screen] {
    screen.btn_raids_rewads.visible = client_.adverts && client_.adverts->rewardedVideoReady();
    screen.update(*client_.session);
  };
  client_.frame.showScreen(screen, {.fill = fill, .onTick = tick});
}

// Offers a video that restores all attempts.
void RaidSearch::offerVideoForRaids() {
  const std::uint32_t attempts = client_.session->user.raidTrialsCap();
  client_.videos->showRewardedVideo(RewardedVideoType::RAIDS, ResourceType::RAIDS, attempts);
}

// Offers to restore the attempts for emeralds.
void RaidSearch::speedUp() {
  const std::uint32_t emeralds = client_.session->user.raidRenewalPrice();
  const auto on_confirmed = [this](bool yes, const Requests::Price& price) {
    if (yes) buyAttempts(price);
  };
  client_.purchases.showPurchaseConfirmation(emeralds, CurrencyType::CURRENCY_EMERALDS, on_confirmed,
                                             {.purchased = Metric::PURCHASEINTENT_RAIDSPEEDUP_SUCCESS,
                                              .skipped = Metric::PURCHASEINTENT_RAIDSPEEDUP_FAILED});
}

// Restores all attempts for emeralds. `price` is what the player has agreed to pay.
void RaidSearch::buyAttempts(const Requests::Price& price) {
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

}  // namespace lobby
