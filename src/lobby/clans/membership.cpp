#include "lobby/clans/membership.h"

#include <nlohmann/json.hpp>

#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clanlog.h"
#include "lobby/vip_gate.h"

namespace lobby {

using platform::Metric;
using runtime::Done, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// Other parts of the lobby call these operations through the navigator.
ClanMembership::ClanMembership(Client& client) : client_(client) {
  client.navigator.showClanManagement = [this] { showClanManagement(); };
  client.navigator.showClanLog = [this](const Record& entries, const Done& on_close) {
    showClanLog(entries, on_close);
  };
  client.navigator.kickClanMember = [this](const std::string& qvuid, const Done& on_close) {
    kickClanMember(qvuid, on_close);
  };
}

// Opens the screen with the members of the player's clan.
void ClanMembership::showClanManagement() {
  const bool has_clan = client_.session->user_clan() != nullptr;
  if (!has_clan) return;
  client_.track.CustomEvent(Metric::VISIT_CLAN_MANAGEMENT);
  Screen_ClanInfo& screen = client_.screens.get<Screen_ClanInfo>();
  client_.frame.onClick(screen.btn_leave_clan, [this] { offerToLeave(); });
  client_.frame.onClick(screen.btn_take_leadership, [this] { offerLeadership(); });
  client_.frame.showScreen(screen, {.fill = [this] { fillupManagement(); }});
}

void ClanMembership::fillupManagement() {
  Screen_ClanInfo& screen = client_.screens.get<Screen_ClanInfo>();
  const Clan* clan = client_.session->user_clan();
  if (!clan) return client_.frame.closeScreen(screen);  // the player has left the clan
  const auto on_member_click = [this](const std::string& qvuid) { showMember(qvuid); };
  screen.fillup(*client_.session, *clan, on_member_click);
}

// Shows a member of the player's clan. If the clan has changed when the dialog closes, for example because
// the member was expelled there, fills the screen again.
void ClanMembership::showMember(const std::string& qvuid) {
  const Clan* clan = client_.session->user_clan();
  const double shown_update_time = clan ? clan->update_time : 0;  // changes with each new record of the clan
  const Done on_close = client_.completion([this, shown_update_time] {
    const Clan* clan = client_.session->user_clan();
    const bool has_changed = clan && clan->update_time != shown_update_time;
    if (has_changed) fillupManagement();
  });
  client_.navigator.fetchAndShowPlayerLookup(qvuid, on_close);
}

void ClanMembership::showClanLog(const Record& entries, const Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_CLAN_LOG);
  Screen_ClanLog& screen = client_.screens.get<Screen_ClanLog>();
  const auto show_war = [this](const Record& war_entry) {
    const std::string war_id = toText(member(war_entry, "id"));
    client_.navigator.fetchAndShowClanWarInfo(war_id, EnterButton::shown);
  };
  const auto fill = [this, &screen, entries, show_war] {
    screen.fillup(*client_.session, entries, show_war);
  };
  client_.frame.showScreen(screen, {.fill = fill, .onClosed = {on_close}});
}

// Leaving

void ClanMembership::offerToLeave() {
  client_.messages.showConfirmationBox(
      client_.language.tr(captions::confirm),
      client_.language.tr("Вы действительно хотите покинуть клан?", "Do you really want to leave the clan?"),
      [this](bool yes) {
        if (yes) leaveClan();
      });
}

void ClanMembership::leaveClan() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return;
    if (!answer->contains("error")) return onClanLeft();
    const core::Language& language = client_.language;
    const bool is_at_war = toText((*answer)["error"]) == "in_war";
    if (is_at_war) {
      showClanError(client_, language.tr("Пока вы на войне кланов, покинуть клан нельзя.",
                                         "You can't leave the clan during its war."));
    } else {
      showClanError(client_, language.tr("Возникла ошибка выхода из клана. Попробуйте покинуть его позже.",
                                         "You could not leave the clan. Try again later."));
    }
  };
  client_.requests.modalCommand("clan", "leave_clan", Record::object(), on_answer);
}

// Called when the server has removed the player from the clan.
void ClanMembership::onClanLeft() {
  const core::Language& language = client_.language;
  User& user = client_.session->user;
  const std::string tag = user.clanTag.value_or("");
  client_.messages.showNoticeBox(
      language.tr("ОТВЕТ", "REPLY"),
      language.tr("Вы покинули клан «%1».", "You have left the clan '%1'.", {tag}));
  user.clanTag.reset();
  user.activeClanWarRegistration.reset();
  client_.track.CustomEvent(Metric::LEFT_CLAN);
  // The clan hall below this screen then closes itself, because the player has no clan.
  client_.frame.closeScreen(client_.screens.get<Screen_ClanInfo>());
}

// Taking the lead

// Only possible if the leader has been away for a long time; otherwise, the screen has no button for it.
void ClanMembership::offerLeadership() {
  const auto take_leadership_as_vip = [this] {
    checkVipStatusForClanManagement(client_, [this] { takeLeadership(); });
  };
  client_.messages.showConfirmationBox(
      client_.language.tr("ЛИДЕРСТВО", "LEADERSHIP"),
      client_.language.tr(
          "Лидер отсутствует уже долгое время, хотите занять его место? Став лидером, вы не сможете покинуть "
          "клан.",
          "The leader has been away for a long time, do you want to take the clan leadership? As the leader, "
          "you can't leave the clan."),
      [take_leadership_as_vip](bool yes) {
        if (yes) take_leadership_as_vip();
      });
}

void ClanMembership::takeLeadership() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return;
    if (!answer->contains("error")) return onLeadershipTaken(*answer);
    showClanError(client_, client_.language.tr("Возникла ошибка. Попробуйте позже.",
                                               "You could not take the lead. Please try again later."));
  };
  client_.requests.modalCommand("clan", "switch_leader", Record::object(), on_answer);
}

void ClanMembership::onLeadershipTaken(const Record& answer) {
  const Clan* clan = readClan(client_, answer);
  if (!clan) return;  // `readClan` has notified the player
  fillupManagement();
  const core::Language& language = client_.language;
  client_.messages.showNoticeBox(
      language.tr("УСПЕХ!", "SUCCESS!"),
      language.tr("Вы стали новым лидером клана «%1»! Предыдущий лидер теряет свои полномочия.",
                  "You are the new leader of the clan '%1'! The previous leader loses his authority.",
                  {clan->tag}));
}

// Expelling members

// Expels the member with this id. `on_close` is called at the end, whatever the result.
void ClanMembership::kickClanMember(const std::string& qvuid, const Done& on_close) {
  const auto on_answer = [this, qvuid, on_close](const RecordPtr& answer) {
    if (!answer) return on_close();
    if (!answer->contains("error")) return onMemberKicked(qvuid, *answer, on_close);

    const std::string error = toText((*answer)["error"]);
    // While the client considers the player a VIP, there is nothing to offer.
    const bool can_buy_vip = error == "no_vip" && !client_.session->user.vipAccountActive();
    if (!can_buy_vip) return showKickError(error, on_close);
    const auto kick_as_vip = [this, qvuid, on_close] { kickClanMember(qvuid, on_close); };
    checkVipStatusForClanManagement(client_, kick_as_vip, /*on_refused=*/on_close);
  };
  client_.requests.modalCommand("clan", "kick_member", {{"qvuid", qvuid}}, on_answer);
}

// Called when the server has expelled the member with this id. `answer` contains the clan without the member.
void ClanMembership::onMemberKicked(const std::string& qvuid, const Record& answer, const Done& on_close) {
  client_.gui.sounds.Play("gong");
  // Copies the player's name now, because readClan removes the player from the cache.
  std::string name;
  const auto cached_user = client_.session->cached_users.find(qvuid);
  const bool is_cached = cached_user != client_.session->cached_users.end();
  if (is_cached) name = cached_user->second->personalData().name;

  const Clan* clan = readClan(client_, answer);
  if (!clan) return on_close();  // `readClan` has notified the player
  client_.messages.showNoticeBox(
      client_.language.tr("ВЫПОЛНЕНО", "COMPLETE"),
      client_.language.tr("Игрок %1 изгнан из клана.", "Player %1 has been banished from the clan.", {name}),
      on_close);
}

void ClanMembership::showKickError(const std::string& error, const Done& on_close) {
  const core::Language& language = client_.language;
  if (error == "no_member") return showMemberHasLeft(on_close);
  std::string text;
  if (error == "user_online") {
    text = language.tr("Этот игрок сейчас в игре. Попробуйте, когда он выйдет.",
                       "This player is online. Try again when he has left the game.");
  } else if (error == "in_war") {
    text = language.tr("Пока игрок на войне кланов, изгнать его нельзя.",
                       "A player can't be banished during a clan war.");
  } else {
    text = language.tr("Неизвестная ошибка (%1), попробуйте действие позже.",
                       "Unknown error (%1), try again later.", {error});
  }
  showClanError(client_, text, on_close);
}

// Fetches the clan before the notice, so that the list of members no longer contains the player.
void ClanMembership::showMemberHasLeft(const Done& on_close) {
  const auto show_notice = [this, on_close] {
    showClanError(
        client_,
        client_.language.tr("Этот игрок уже покинул клан.", "This player has already left the clan."),
        on_close);
  };
  const std::string tag = client_.session->user.clanTag.value_or("");
  const auto on_fetched = [show_notice](const Clan&) { show_notice(); };
  fetchClan(client_, tag, on_fetched, /*on_failed=*/show_notice);
}

}  // namespace lobby
