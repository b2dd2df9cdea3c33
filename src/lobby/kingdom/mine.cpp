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
    const auto assignWorker = [this, type](std::size_t slot_idx) { spawnAssignDialog(type, slot_idx); };
    screen.fillup(*client_.session, type, assignWorker);
  };
  const auto announceIfFull = [this, &screen] {
    const bool is_full = screen.btn_collect.visible;
    if (is_full) client_.frame.announce("a mine can be emptied", screen.btn_collect);
  };
  const auto tick = [this, &screen, announceIfFull] {
    const bool was_full = screen.btn_collect.visible;
    screen.update(*client_.session);
    if (!was_full) announceIfFull();
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_open = announceIfFull, .on_tick = tick});
}

void Mine::collect(const std::string& type) {
  // Lets the lesson explain the workers' slots
  const auto announceEmptyMine = [this, type] {
    Symbol* row = client_.screens.get<Screen_Mine>().first_miner_row_for_tutorial;
    if (type == BuildingType::GOLDMINE && row) client_.frame.announce("the gold mine has been emptied", *row);
  };
  const auto on_answer = [this, type, announceEmptyMine](const RecordPtr& answer) {
    if (!answer || !answer->contains("gain")) return;
    const BuildingKind::Mine& mine = BuildingKind::of(type).mine;
    client_.gui.sounds.Play("income");
    const std::uint32_t new_balance = toUnsigned(member(*answer, mine.resource));
    client_.session->user.adjust(mine.resource, new_balance);
    mineOf(type).startRegen(runtime::toNumber(member(*answer, "regen_end_time")));
    showCollectedResources(client_, client_.language.tr(mine.found), mine.resource,
                           toUnsigned((*answer)["gain"]), announceEmptyMine);
    if (mine.collect_metric) client_.track.CustomEvent(*mine.collect_metric);
    client_.track.CustomEvent(Metric::COLLECTED_MINE);
  };
  client_.requests.modalServerRequest("building.mine_collect", {{"building_id", type}}, on_answer);
}

// Workers

void Mine::spawnAssignDialog(const std::string& type, std::size_t slot_idx) {
  const GameSession& session = *client_.session;
  Dialog_AssignMiner& dialog = client_.dialogs.get<Dialog_AssignMiner>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  const auto assignMiner = [this, type, slot_idx] { assign(type, slot_idx, /*friend_uid=*/""); };
  client_.frame.onClick(dialog.btn_assign, [this, &dialog, assignMiner] {
    client_.frame.closeModalDialog(dialog, assignMiner, Frame::instantly);
  });

  const platform::SocialNetworkUser* idle_friend = nullptr;  // the first one who isn't working yet
  std::uint32_t working_friends = 0;
  for (const std::string& uid : session.appfriends) {
    if (session.login->appfriends_used_in_mines.contains(uid)) {
      ++working_friends;
    } else if (!idle_friend) {
      idle_friend = &session.socialuser_map.at(uid);
    }
  }
  if (idle_friend) {
    client_.frame.onClick(dialog.btn_assign_friend, [this, type, slot_idx, candidate = *idle_friend] {
      confirmFriend(type, slot_idx, candidate);
    });
  }
  // Also called when the server has sent newer data of the player, in which the slot may be taken.
  const auto refill = [this, &dialog, type, slot_idx, working_friends] {
    const bool is_slot_taken = !mineOf(type).slots.at(slot_idx).empty();
    if (is_slot_taken) return client_.frame.closeModalDialog(dialog);
    const User& user = client_.session->user;
    const std::uint32_t miners = user.miners();
    const std::uint32_t network = client_.launcher.currentAccount()->social_api->capabilities();
    dialog.fillup({.total_miners = miners,
                   .free_miners = miners - std::min(miners, user.assignedMiners()),
                   .friends_can_help = platform::SocialNetworkCapabilities::canInviteFriends(network),
                   .total_assigned_appfriends = working_friends,
                   .total_appfriends = static_cast<std::uint32_t>(client_.session->appfriends.size())});
  };
  client_.frame.showModalDialog(dialog, {.fill = refill});
}

void Mine::confirmFriend(const std::string& type, std::size_t slot_idx,
                         const platform::SocialNetworkUser& candidate) {
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      language.tr("НАЗНАЧЕНИЕ", "ASSIGNMENT"),
      language.tr("%1 %2 может работать у вас шахтером и приносить прибыль. Назначить?",
                  "Your friend %1 %2 can work here as a miner and bring you income. Agreed?",
                  {candidate.first_name, candidate.last_name}),
      [this, type, slot_idx, uid = candidate.uid](bool yes) {
        if (!yes) return;
        client_.frame.closeModalDialog(
            client_.dialogs.get<Dialog_AssignMiner>(),
            [this, type, slot_idx, uid] { assign(type, slot_idx, uid); }, Frame::instantly);
      });
}

// If `friend_uid` is empty, assigns one of the player's own miners.
void Mine::assign(const std::string& type, std::size_t slot_idx, const std::string& friend_uid) {
  Record params = {{"building_id", type}, {"index", slot_idx}};
  if (!friend_uid.empty()) params["uid"] = friend_uid;
  client_.requests.modalServerRequest(
      "building.mine_assign_slot", std::move(params),
      [this, type, slot_idx, friend_uid](const RecordPtr& answer) {
        if (!answer || answer->contains("error")) return;
        const bool is_own_miner = friend_uid.empty();
        mineOf(type).assignSlot(slot_idx,
                                is_own_miner ? std::string(InventoryBuildingMine::MINER) : friend_uid);
        Screen_Mine& screen = client_.screens.get<Screen_Mine>();
        screen.assignMiner(*client_.session, slot_idx);
        screen.updateEstimatedMinings(*client_.session);
        if (!is_own_miner) client_.session->login->appfriends_used_in_mines[friend_uid] = type;
        client_.track.CustomEvent(is_own_miner ? Metric::ASSIGNED_MINE_SLOT_TO_MINER
                                               : Metric::ASSIGNED_MINE_SLOT_TO_FRIEND);
      });
}

}  // namespace lobby
