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
  client_.frame.showScreen(
      screen, {.fill =
                   [this, &screen, type] {
                     screen.fillup(*client_.session, type,
                                   [this, type](std::size_t slot_idx) { spawnAssignDialog(type, slot_idx); });
                   },
               .on_open =
                   [this, &screen] {
                     if (screen.btn_collect.visible)
                       client_.frame.announce("a mine can be emptied", screen.btn_collect);
                   },
               .on_tick =
                   [this, &screen] {
                     const bool worked = !screen.btn_collect.visible;
                     screen.update(*client_.session);
                     if (worked && screen.btn_collect.visible)
                       client_.frame.announce("a mine can be emptied", screen.btn_collect);
                   }});
}

void Mine::collect(const std::string& type) {
  client_.requests.modalServerRequest(
      "building.mine_collect", {{"building_id", type}}, [this, type](const RecordPtr& answer) {
        if (!answer || !answer->contains("gain")) return;
        const BuildingKind::Mine& mine = BuildingKind::of(type).mine;
        client_.gui.sounds.Play("income");
        client_.session->user.adjust(mine.resource, toUnsigned(member(*answer, mine.resource)));
        mineOf(type).startRegen(runtime::toNumber(member(*answer, "regen_end_time")));
        showCollectedResources(client_, client_.language.tr(mine.found), mine.resource,
                               toUnsigned((*answer)["gain"]), [this, type] {
                                 Symbol* row =
                                     client_.screens.get<Screen_Mine>().first_miner_row_for_tutorial;
                                 if (type == BuildingType::GOLDMINE && row)
                                   client_.frame.announce("the gold mine has been emptied", *row);
                               });
        if (mine.collect_metric) client_.track.CustomEvent(*mine.collect_metric);
        client_.track.CustomEvent(Metric::COLLECTED_MINE);
      });
}

// Workers

void Mine::spawnAssignDialog(const std::string& type, std::size_t slot_idx) {
  const GameSession& session = *client_.session;
  Dialog_AssignMiner& dialog = client_.dialogs.get<Dialog_AssignMiner>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  client_.frame.onClick(dialog.btn_assign, [this, &dialog, type, slot_idx] {
    client_.frame.closeModalDialog(
        dialog, [this, type, slot_idx] { assign(type, slot_idx, ""); }, Frame::instantly);
  });

  const platform::SocialNetworkUser* candidate = nullptr;  // the first friend who isn't working yet
  std::uint32_t assigned = 0;
  for (const std::string& uid : session.appfriends) {
    if (session.login->appfriends_used_in_mines.contains(uid)) {
      ++assigned;
    } else if (!candidate) {
      candidate = &session.socialuser_map.at(uid);
    }
  }
  if (candidate) {
    client_.frame.onClick(dialog.btn_assign_friend,
                          [this, type, slot_idx, who = *candidate] { confirmFriend(type, slot_idx, who); });
  }
  const auto fill = [this, &dialog, type, slot_idx, assigned] {
    if (!mineOf(type).slots.at(slot_idx).empty()) return client_.frame.closeModalDialog(dialog);
    const User& user = client_.session->user;
    const std::uint32_t miners = user.miners();
    const std::uint32_t network = client_.launcher.currentAccount()->social_api->capabilities();
    dialog.fillup({.total_miners = miners,
                   .free_miners = miners - std::min(miners, user.assignedMiners()),
                   .friends_can_help = platform::SocialNetworkCapabilities::canInviteFriends(network),
                   .total_assigned_appfriends = assigned,
                   .total_appfriends = static_cast<std::uint32_t>(client_.session->appfriends.size())});
  };
  client_.frame.showModalDialog(dialog, {.fill = fill});
}

void Mine::confirmFriend(const std::string& type, std::size_t slot_idx,
                         const platform::SocialNetworkUser& who) {
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      language.tr("НАЗНАЧЕНИЕ", "ASSIGNMENT"),
      language.tr("%1 %2 может работать у вас шахтером и приносить прибыль. Назначить?",
                  "Your friend %1 %2 can work here as a miner and bring you income. Agreed?",
                  {who.first_name, who.last_name}),
      [this, type, slot_idx, uid = who.uid](bool yes) {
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
        const bool isRobot = friend_uid.empty();
        mineOf(type).assignSlot(slot_idx, isRobot ? std::string(InventoryBuildingMine::MINER) : friend_uid);
        Screen_Mine& screen = client_.screens.get<Screen_Mine>();
        screen.assignMiner(*client_.session, slot_idx);
        screen.updateEstimatedMinings(*client_.session);
        if (!isRobot) client_.session->login->appfriends_used_in_mines[friend_uid] = type;
        client_.track.CustomEvent(isRobot ? Metric::ASSIGNED_MINE_SLOT_TO_MINER
                                          : Metric::ASSIGNED_MINE_SLOT_TO_FRIEND);
      });
}

}  // namespace lobby
