#include "lobby/kingdom/mine.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/rewards.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_mine.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toUnsigned;

Mine::Mine(Client& client) : client_(client) {
  client.navigator.showMine = [this](const std::string& type) { showMine(type); };
}

InventoryBuildingMine& Mine::mineOf(const std::string& type) const {
  auto* mine = dynamic_cast<InventoryBuildingMine*>(client_.session->user.inventoryBuilding(type));
  ASSERT(mine, type.c_str());
  return *mine;
}

void Mine::showMine(const std::string& type) {
  client_.track.CustomEvent(Metric::VISIT_MINE);
  client_.track.ScreenView("mine_" + type);
  Screen_Mine& screen = client_.screens.get<Screen_Mine>();
  client_.frame.onClick(screen.btn_collect, [this, type] { collect(type); });
  const auto fill = [this, &screen, type] {
    const auto assign_worker = [this, type](std::size_t slot_idx) { spawnAssignDialog(type, slot_idx); };
    screen.fillup(*client_.session, type, assign_worker);
  };

  // A lesson may wait until the mine is full.
  const auto announce_if_full = [this, &screen] {
    const bool is_full = screen.btn_collect.visible;
    if (is_full) client_.frame.announce("a mine can be emptied", screen.btn_collect);
  };
  const auto tick = [this, &screen, announce_if_full] {
    const bool was_full = screen.btn_collect.visible;
    screen.update(*client_.session);
    if (!was_full) announce_if_full();
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_open = announce_if_full, .on_tick = tick});
}

// Called when the player empties the mine.
void Mine::collect(const std::string& type) {
  const auto on_answer = [this, type](const RecordPtr& answer) {
    const bool is_collected = answer && answer->contains("gain");
    if (is_collected) onCollected(type, *answer);
  };
  client_.requests.modalServerRequest("building.mine_collect", {{"building_id", type}}, on_answer);
}

// Called when the server has emptied the mine. The answer contains the gain and the new balance.
void Mine::onCollected(const std::string& type, const Record& answer) {
  const BuildingKind::Mine& mine = BuildingKind::of(type).mine;
  client_.gui.sounds.Play("income");
  const std::uint32_t new_balance = toUnsigned(member(answer, mine.resource));
  client_.session->user.adjust(mine.resource, new_balance);  // replaces the old balance
  mineOf(type).startRegen(runtime::toNumber(member(answer, "regen_end_time")));

  const std::uint32_t gain = toUnsigned(member(answer, "gain"));
  const auto on_close = [this, type] { announceEmptyMine(type); };
  const std::string_view message = client_.language.tr(mine.found);  // says what the miners have found
  showCollectedResources(client_, message, mine.resource, gain, on_close);
  if (mine.collect_metric) client_.track.CustomEvent(*mine.collect_metric);
  client_.track.CustomEvent(Metric::COLLECTED_MINE);
}

// Lets the lesson explain the workers' slots.
void Mine::announceEmptyMine(const std::string& type) {
  Symbol* row = client_.screens.get<Screen_Mine>().first_miner_row_for_tutorial;
  const bool is_gold_mine = type == BuildingType::GOLDMINE;
  if (is_gold_mine && row) client_.frame.announce("the gold mine has been emptied", *row);
}

// Workers

// Lets the player choose who works in an empty slot: a miner or a friend.
void Mine::spawnAssignDialog(const std::string& type, std::size_t slot_idx) {
  Dialog_AssignMiner& dialog = client_.dialogs.get<Dialog_AssignMiner>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto assign_miner = [this, type, slot_idx] { assign(type, slot_idx, /*friend_uid=*/""); };
  client_.frame.onClick(dialog.btn_assign, [this, &dialog, assign_miner] {
    client_.frame.closeModalDialog(dialog, assign_miner, Frame::instantly);
  });
  const platform::SocialNetworkUser* idle_friend = idleFriend();
  if (idle_friend) {
    client_.frame.onClick(dialog.btn_assign_friend, [this, type, slot_idx, candidate = *idle_friend] {
      confirmFriend(type, slot_idx, candidate);
    });
  }

  // Also called when the server has sent newer data of the player, in which the slot may be taken.
  const auto refill = [this, &dialog, type, slot_idx, working_friends = countWorkingFriends()] {
    const bool is_slot_taken = !mineOf(type).slots.at(slot_idx).empty();
    if (is_slot_taken) {
      client_.frame.closeModalDialog(dialog);
    } else {
      fillAssignDialog(working_friends);
    }
  };
  client_.frame.showModalDialog(dialog, {.fill = refill});
}

void Mine::fillAssignDialog(std::uint32_t working_friends) {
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
std::uint32_t Mine::countWorkingFriends() const {
  const GameSession& session = *client_.session;
  std::uint32_t count = 0;
  for (const std::string& uid : session.appfriends) {
    if (session.login->appfriends_used_in_mines.contains(uid)) ++count;
  }
  return count;
}

// Returns the first friend who isn't working in a mine yet; null if there is none.
const platform::SocialNetworkUser* Mine::idleFriend() const {
  const GameSession& session = *client_.session;
  for (const std::string& uid : session.appfriends) {
    const bool is_working = session.login->appfriends_used_in_mines.contains(uid);
    if (!is_working) return &session.socialuser_map.at(uid);
  }
  return nullptr;
}

// Asks whether this friend shall work in the mine.
void Mine::confirmFriend(const std::string& type, std::size_t slot_idx,
                         const platform::SocialNetworkUser& candidate) {
  const auto assign_friend = [this, type, slot_idx, uid = candidate.uid] { assign(type, slot_idx, uid); };
  const auto on_result = [this, assign_friend](bool yes) {
    if (!yes) return;
    client_.frame.closeModalDialog(client_.dialogs.get<Dialog_AssignMiner>(), assign_friend,
                                   Frame::instantly);
  };
  const core::Language& language = client_.language;
  const std::string question =
      language.tr("%1 %2 может работать у вас шахтером и приносить прибыль. Назначить?",
                  "Your friend %1 %2 can work here as a miner and bring you income. Agreed?",
                  {candidate.first_name, candidate.last_name});
  client_.requests.showConfirmationBox(language.tr("НАЗНАЧЕНИЕ", "ASSIGNMENT"), question, on_result);
}

// If `friend_uid` is empty, assigns one of the player's own miners.
void Mine::assign(const std::string& type, std::size_t slot_idx, const std::string& friend_uid) {
  Record params = {{"building_id", type}, {"index", slot_idx}};
  if (!friend_uid.empty()) params["uid"] = friend_uid;
  const auto on_answer = [this, type, slot_idx, friend_uid](const RecordPtr& answer) {
    const bool is_assigned = answer && !answer->contains("error");
    if (is_assigned) onAssigned(type, slot_idx, friend_uid);
  };
  client_.requests.modalServerRequest("building.mine_assign_slot", params, on_answer);
}

// Called when the server has assigned the worker. If `friend_uid` is empty, it is one of the player's miners.
void Mine::onAssigned(const std::string& type, std::size_t slot_idx, const std::string& friend_uid) {
  const bool is_own_miner = friend_uid.empty();
  const std::string worker(is_own_miner ? InventoryBuildingMine::MINER : friend_uid);
  mineOf(type).assignSlot(slot_idx, worker);
  Screen_Mine& screen = client_.screens.get<Screen_Mine>();
  screen.assignMiner(*client_.session, slot_idx);
  screen.updateEstimatedMinings(*client_.session);

  if (is_own_miner) {
    client_.track.CustomEvent(Metric::ASSIGNED_MINE_SLOT_TO_MINER);
  } else {
    client_.session->login->appfriends_used_in_mines[friend_uid] = type;
    client_.track.CustomEvent(Metric::ASSIGNED_MINE_SLOT_TO_FRIEND);
  }
}

}  // namespace lobby
