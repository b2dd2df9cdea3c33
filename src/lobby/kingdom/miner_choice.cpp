#include "lobby/kingdom/miner_choice.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/screens/screen_mine.h"

namespace lobby {

using platform::Metric;

InventoryBuildingMine& MinerChoice::mine() const {
  auto* mine = dynamic_cast<InventoryBuildingMine*>(client_.session->user.inventoryBuilding(mine_id_));
  ASSERT(mine, mine_id_.c_str());
  return *mine;
}

void MinerChoice::show(const std::string& mine_id, std::size_t slot_idx) {
  mine_id_ = mine_id;
  slot_idx_ = slot_idx;
  Dialog_AssignMiner& dialog = client_.dialogs.get<Dialog_AssignMiner>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_assign,
                        [this] { closeAndAssign(std::string(InventoryBuildingMine::MINER)); });
  const platform::SocialNetworkUser* idle_friend = idleFriend();
  if (idle_friend) {  // otherwise, the button is disabled
    client_.frame.onClick(dialog.btn_assign_friend,
                          [this, candidate = *idle_friend] { confirmFriend(candidate); });
  }

  // Also called when the server has sent newer data of the player, in which the slot may be taken. The number
  // of working friends stays as it was when the offered friend was chosen.
  const auto refill = [this, &dialog, working_friends = countWorkingFriends()] {
    const bool is_slot_taken = !mine().slots.at(slot_idx_).empty();
    if (is_slot_taken) {
      client_.frame.closeModalDialog(dialog);
    } else {
      fillDialog(working_friends);
    }
  };
  client_.frame.showModalDialog(dialog, {.fill = refill});
}

void MinerChoice::fillDialog(std::uint32_t working_friends) {
  const User& user = client_.session->user;
  const std::uint32_t capabilities = client_.launcher.currentAccount()->social_api->capabilities();
  Dialog_AssignMiner::Workers workers;
  workers.total_miners = user.miners();
  workers.free_miners = user.miners() - std::min(user.miners(), user.assignedMiners());  // never below 0
  workers.friends_can_help = platform::SocialNetworkCapabilities::canInviteFriends(capabilities);
  workers.total_assigned_appfriends = working_friends;
  workers.total_appfriends = static_cast<std::uint32_t>(client_.session->appfriends.size());
  client_.dialogs.get<Dialog_AssignMiner>().fillup(workers);
}

// Friends who work in one of the mines
std::uint32_t MinerChoice::countWorkingFriends() const {
  const GameSession& session = *client_.session;
  std::uint32_t count = 0;
  for (const std::string& uid : session.appfriends) {
    if (session.login->appfriends_used_in_mines.contains(uid)) ++count;
  }
  return count;
}

// Returns the first friend who isn't working in a mine yet; null if there is none.
const platform::SocialNetworkUser* MinerChoice::idleFriend() const {
  const GameSession& session = *client_.session;
  for (const std::string& uid : session.appfriends) {
    const bool is_working = session.login->appfriends_used_in_mines.contains(uid);
    if (!is_working) return &session.socialuser_map.at(uid);
  }
  return nullptr;
}

// Asks whether this friend shall work in the mine.
void MinerChoice::confirmFriend(const platform::SocialNetworkUser& candidate) {
  const auto on_result = [this, uid = candidate.uid](bool yes) {
    if (yes) closeAndAssign(uid);
  };
  const core::Language& language = client_.language;
  const std::string question =
      language.tr("%1 %2 может работать у вас шахтером и приносить прибыль. Назначить?",
                  "Your friend %1 %2 can work here as a miner and bring you income. Agreed?",
                  {candidate.first_name, candidate.last_name});
  client_.messages.showConfirmationBox(language.tr("НАЗНАЧЕНИЕ", "ASSIGNMENT"), question, on_result);
}

void MinerChoice::closeAndAssign(const std::string& worker) {
  client_.frame.closeModalDialog(
      client_.dialogs.get<Dialog_AssignMiner>(), [this, worker] { assignMiner(worker); }, Frame::instantly);
}

void MinerChoice::assignMiner(const std::string& worker) {
  runtime::Record params = {{"building_id", mine_id_}, {"index", slot_idx_}};
  const bool is_friend = worker != InventoryBuildingMine::MINER;
  if (is_friend) params["uid"] = worker;
  const auto on_answer = [this, worker](const runtime::RecordPtr& answer) {
    const bool is_assigned = answer && !answer->contains("error");
    if (is_assigned) onAssigned(worker);
  };
  client_.requests.modalServerRequest("building.mine_assign_slot", params, on_answer);
}

// Called when the server has assigned the worker.
void MinerChoice::onAssigned(const std::string& worker) {
  mine().assignSlot(slot_idx_, worker);
  client_.screens.get<Screen_Mine>().assignMiner(*client_.session, slot_idx_);

  if (worker == InventoryBuildingMine::MINER) {
    client_.track.CustomEvent(Metric::ASSIGNED_MINE_SLOT_TO_MINER);
  } else {
    client_.session->login->appfriends_used_in_mines[worker] = mine_id_;
    client_.track.CustomEvent(Metric::ASSIGNED_MINE_SLOT_TO_FRIEND);
  }
}

}  // namespace lobby
