#include "lobby/clans/membership.h"

#include <nlohmann/json.hpp>
#include <regex>

#include "core/formats.h"
#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_clan_info.h"
#include "lobby/screens/screen_clancreate.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clanlog.h"
#include "lobby/screens/screen_clansearch.h"
#include "lobby/vip_gate.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::Done, runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

// Other parts of the lobby call these operations through the navigator.
ClanMembership::ClanMembership(Client& client) : client_(client) {
  client.navigator.showClanSearch = [this] { showClanSearch(); };
  client.navigator.showClanManagement = [this] { showClanManagement(); };
  client.navigator.showClanLog = [this](const Record& entries, const Done& on_close) {
    showClanLog(entries, on_close);
  };
  client.navigator.actuallyJoinClan = [this](const std::string& tag) { actuallyJoinClan(tag); };
  client.navigator.kickClanMember = [this](const std::string& qvuid, const Done& on_close) {
    kickClanMember(qvuid, on_close);
  };
  client.navigator.fetchAndShowClanInfo = [this](const std::string& tag) {
    getFullClan(client_, tag, [this](const Clan& clan) { showClanInfo(clan); });
  };
}

// Finding a clan

static constexpr core::Text applied_already{"Вы уже подавали заявку в этот клан. Ответ приходит почтой.",
                                            "You've already applied to this clan. The answer comes by mail."};

// Opens the screen on which players without a clan search for one.
void ClanMembership::showClanSearch() {
  client_.track.CustomEvent(Metric::VISIT_CLAN_SEARCH);
  handleSearchClicks();
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  const auto price = static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE);
  screen.fillup(price, /*on_slot_chosen=*/[this](const Clan& clan) { onClanChosen(clan); });
  client_.frame.showScreen(screen, {.fill = [this, &screen] { closeIfMember(screen); }});
}

void ClanMembership::handleSearchClicks() {
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  Frame& frame = client_.frame;
  const auto replace_by_creation = [this, &screen] {
    client_.frame.closeScreen(screen, [this] { showClanCreate(); });
  };
  frame.onClick(screen.btn_create_clan, replace_by_creation);

  // There are two check boxes, "any clan" and "by tag", of which exactly one is ticked. A click on either
  // ticks the other one. Each consists of a ticked button ("yes") and an empty one ("no").
  const auto toggle_search_option = [&screen] {
    if (screen.searchesByTag()) {
      screen.searchOptionAnyClan();
    } else {
      screen.searchOptionByTag();
    }
  };
  frame.onClick(screen.btn_anyclan_yes, toggle_search_option);
  frame.onClick(screen.btn_anyclan_no, toggle_search_option);
  frame.onClick(screen.btn_tagclan_yes, toggle_search_option);
  frame.onClick(screen.btn_tagclan_no, toggle_search_option);

  frame.onClick(screen.btn_search, [this] { paySearch(); });
}

// Closes the screen if the player is already in a clan. The player may have been accepted without being
// notified.
void ClanMembership::closeIfMember(Screen& screen) {
  const bool is_member = client_.session->user.clanTag.has_value();
  if (is_member) client_.frame.closeScreen(screen);
}

void ClanMembership::paySearch() {
  const auto price = static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE);
  const auto on_confirmed = [this](bool may_go_on, const Requests::Price& agreed) {
    if (may_go_on) search(agreed);
  };
  client_.purchases.showPurchaseConfirmation(price, CurrencyType::CURRENCY_COINS, on_confirmed);
}

// Searches for clans that the player can join. `price` is what the player has agreed to pay.
void ClanMembership::search(const Requests::Price& price) {
  const Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  Record tag;  // stays null to search for any clan
  if (screen.searchesByTag()) {
    const std::string typed_tag(runtime::trimmed(screen.lbl_tag.text()));
    if (typed_tag.empty()) {
      client_.gui.sounds.Play("gui_cancel");
      return;
    }
    tag = typed_tag;
  }
  const auto on_answer = [this](const RecordPtr& answer) {
    if (answer) showSearchResult(*answer);
  };
  client_.requests.modalCommand("clan", "search", {{"tag", tag}}, price, on_answer);
}

// Not set if the server has found no clans, or if one of their records is broken.
static std::optional<Screen_ClanSearch::Clans> readFoundClans(Client& client, const Record& answer) {
  if (!answer.contains("clans")) return std::nullopt;
  std::optional<Screen_ClanSearch::Clans> result;
  client.application.errors.guard([&] {  // logs exceptions; `result` then stays unset
    const Record records = runtime::parse(toText(answer["clans"]));
    Screen_ClanSearch::Clans clans;
    for (const Record& record : records) {
      Clan& clan = client.session->precacheClan(record);
      clans.push_back(&clan);
    }
    result = clans;
  });
  return result;
}

// Shows the clans that the server has found, or why there are none.
void ClanMembership::showSearchResult(const Record& answer) {
  const bool has_paid = answer.contains("softcurrency");  // a search that finds nothing is free
  if (has_paid) {
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.gui.pauseTaps();  // a second click would pay again
    const std::uint32_t coins_left = runtime::toUnsigned(answer["softcurrency"]);
    client_.session->user.adjustSoftCurrency(coins_left);  // sets the balance
  }

  const std::optional<Screen_ClanSearch::Clans> clans = readFoundClans(client_, answer);
  client_.screens.get<Screen_ClanSearch>().setVariants(clans);
  if (clans) {
    client_.track.CustomEvent(Metric::CLAN_SEARCH_SUCCESS);
  } else {
    client_.track.CustomEvent(Metric::CLAN_SEARCH_ERROR);
    explainFailedSearch(answer);
  }
}

void ClanMembership::explainFailedSearch(const Record& answer) {
  const core::Language& language = client_.language;
  const bool searched_by_tag = client_.screens.get<Screen_ClanSearch>().searchesByTag();
  // The server rejects a search by tag while the clan still has an application from the player.
  const bool has_applied = searched_by_tag && toText(member(answer, "error")) == "antispam_triggered";
  std::string text;
  if (has_applied) {
    text = language.tr(applied_already);
  } else {
    text = language.tr("К сожалению, подходящих кланов не найдено. Попробуйте поиск позже.",
                       "No appropriate clans found. Try searching later.");
  }

  const double ms_until_next = runtime::toNumber(member(answer, "again_in_ms"));
  const auto days_until_next = static_cast<std::int32_t>(std::ceil(ms_until_next / core::MS_IN_DAY));
  if (has_applied && days_until_next > 0) {
    const std::string days =  // such as "2 days"
        language.trCount(days_until_next, {"день", "дня", "дней"}, {"day", "days", "days"});
    text += language.tr(" Вы сможете снова подать заявку через %1.", " You can apply again in %1.", {days});
  }
  client_.requests.showNoticeBox(language.tr("РЕЗУЛЬТАТ", "RESULT"), text);
}

// Joining it

// Called when the player clicks the button below a clan that the search has found.
void ClanMembership::onClanChosen(const Clan& clan) {
  const bool needs_approval = clan.flags & Clan::FLAG_INVITEONLY;
  if (needs_approval) {
    offerToApply(clan.tag);
  } else {
    requestToJoin(clan.tag, [this](const Record& answer) { enterJoinedClan(answer); });
  }
}

// Called when the player has chosen a clan whose leader decides about new members.
void ClanMembership::offerToApply(const std::string& tag) {
  const auto on_result = [this, tag](bool yes) {
    if (yes) requestToJoin(tag, [this](const Record&) { confirmApplication(); });
  };
  client_.requests.showConfirmationBox(
      client_.language.tr("ЗАЯВКА", "REQUEST"),
      client_.language.tr("Лидер клана определит, принимать вас или нет. Выслать ему заявку?",
                          "The clan's leader decides whom to accept. Do you want to send a request?"),
      on_result);
}

// Joins the clan, or sends an application to its leader if the clan is invite-only.
void ClanMembership::requestToJoin(const std::string& tag, std::function<void(const Record&)> on_success) {
  const auto on_answer = [this, on_success](const RecordPtr& answer) {
    if (!answer) return;
    if (!answer->contains("error")) return on_success(*answer);
    const bool has_applied = toText((*answer)["error"]) == "antispam_triggered";
    if (has_applied) return showClanError(client_, client_.language.tr(applied_already));
    showClanError(
        client_, client_.language.tr("К сожалению, не получилось вступить в этот клан, попробуйте другой.",
                                     "Unfortunately, you cannot join this clan. Try searching for another."));
  };
  client_.requests.modalCommand("clan", "join", {{"tag", tag}}, on_answer);
}

// Notifies the player that the leader has received the application.
void ClanMembership::confirmApplication() {
  const core::Language& language = client_.language;
  const double hours = client_.session->server_vars.CLAN_JOINREQUEST_EXPIRATION;
  const std::string duration = core::FormatTimeIntervalInLongForm(language, /*ms=*/hours * 3600000);
  client_.requests.showNoticeBox(
      language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
      language.tr(
          "Заявка успешно подана. Если лидер примет вас, придет письмо. Заявка действует %1",
          "Your request was successfully submitted. If the leader accepts you, a letter will come. The "
          "request stands for %1",
          {duration}));
  client_.track.CustomEvent(Metric::CLANJOIN_REQUEST_SENT);
  client_.frame.closeScreen(client_.screens.get<Screen_ClanSearch>());
}

// Called when the server has accepted the player. `answer` contains the clan.
void ClanMembership::enterJoinedClan(const Record& answer) {
  const Clan* clan = readClan(client_, answer);
  if (!clan) return;  // `readClan` has notified the player
  actuallyJoinClan(clan->tag);
  client_.track.CustomEvent(Metric::CLANJOIN_SUCCESS);
  client_.frame.closeScreen(client_.screens.get<Screen_ClanSearch>(),
                            [this] { client_.navigator.showClanHall(); });
}

// Called after the server has accepted the player. Updates the player's record, and shows a notice.
void ClanMembership::actuallyJoinClan(const std::string& tag) {
  client_.session->user.clanTag = tag;
  client_.requests.showNoticeBox(client_.language.tr("УРА!", "GREAT!"),
                                 client_.language.tr("Поздравляем, вы вступили в клан «%1»!",
                                                     "Congratulations, you've joined the clan '%1'!", {tag}));
}

// Founding a clan

// Opens the screen on which VIPs found a clan. Others are offered a VIP account when they try it.
void ClanMembership::showClanCreate() {
  client_.track.CustomEvent(Metric::VISIT_CLAN_CREATE);
  Screen_ClanCreate& screen = client_.screens.get<Screen_ClanCreate>();
  // Only the button that shows the current setting is visible. A click switches to the other one.
  client_.frame.onClick(screen.btn_inviteonly_no, [&screen] { screen.setInviteOnly(true); });
  client_.frame.onClick(screen.btn_inviteonly_yes, [&screen] { screen.setInviteOnly(false); });

  const auto create_as_vip = [this] { checkVipStatusForClanManagement(client_, [this] { createClan(); }); };
  client_.frame.onClick(screen.btn_create, create_as_vip);
  screen.fillup();
  client_.frame.showScreen(screen, {.fill = [this, &screen] { closeIfMember(screen); }});
}

// Founds a clan with the name and the settings that the player has entered.
void ClanMembership::createClan() {
  const core::Language& language = client_.language;
  const Screen_ClanCreate& screen = client_.screens.get<Screen_ClanCreate>();
  const std::string typed_name = screen.lbl_tag.text();  // also shown in the notice of success
  const std::string trimmed_name(runtime::trimmed(typed_name));
  static const std::regex repeated_blanks("\\s{2,}");
  const std::string tag = std::regex_replace(trimmed_name, repeated_blanks, " ");
  static constexpr std::size_t min_length = 5;
  if (runtime::length(tag) < min_length) {
    return showClanError(client_, language.tr("Слишком короткое имя клана. Минимальная длина: %1.",
                                              "Clan name is too short. Minimum length: %1.", {min_length}));
  }

  const Record params = {{"tag", tag},
                         {"insignia", screen.insigniaCode()},
                         {"faction", screen.faction()},
                         {"invite_only", screen.inviteOnly()}};
  const auto on_answer = [this, typed_name](const RecordPtr& answer) {
    if (answer) onClanCreated(typed_name, *answer);
  };
  client_.requests.modalCommand("clan", "create", params, on_answer);
}

// Returns the reason why a clan couldn't be founded. `error` is the server's.
static core::Text reasonOf(const std::string& error) {
  if (error == "tag_exists")
    return {"клан с таким именем уже существует", "a clan of this name already exists"};
  if (error == "invalid_tag_length") return {"недопустимая длина имени", "invalid clan name length"};
  if (error == "invalid_tag_chars") return {"недопустимые символы в имени", "invalid symbols in clan name"};
  return {"неизвестная ошибка", "unknown error"};
}

// Handles the server's answer to `createClan`.
void ClanMembership::onClanCreated(const std::string& typed_name, const Record& answer) {
  const core::Language& language = client_.language;
  if (answer.contains("error")) {
    client_.track.CustomEvent(Metric::CLAN_CREATION_ERROR);
    const core::Text reason = reasonOf(toText(answer["error"]));
    return showClanError(client_, language.tr("Не удалось создать клан, причина: %1.",
                                              "Cannot create clan: %1.", {language.tr(reason)}));
  }

  const Clan* clan = readClan(client_, answer);
  if (!clan) return;  // `readClan` has notified the player
  client_.session->user.clanTag = clan->tag;
  const auto close_creation = [this] { client_.frame.closeScreen(client_.screens.get<Screen_ClanCreate>()); };
  client_.requests.showNoticeBox(
      language.tr("НОВЫЙ КЛАН", "NEW CLAN"),
      language.tr("Поздравляем! Теперь вы — глава клана «%1». Другие игроки смогут к нему присоединиться.",
                  "Congratulations! You've successfully created a new clan '%1'. Invite other players to "
                  "join.",
                  {typed_name}),
      close_creation);
  client_.track.CustomEvent(Metric::CLAN_CREATED);
}

// The player's own clan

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

void ClanMembership::offerToLeave() {
  client_.requests.showConfirmationBox(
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
  client_.requests.showNoticeBox(
      language.tr("ОТВЕТ", "REPLY"),
      language.tr("Вы покинули клан «%1».", "You have left the clan '%1'.", {tag}));
  user.clanTag.reset();
  user.activeClanWarRegistration.reset();
  client_.track.CustomEvent(Metric::LEFT_CLAN);
  // The clan hall below this screen then closes itself, because the player has no clan.
  client_.frame.closeScreen(client_.screens.get<Screen_ClanInfo>());
}

// Only possible if the leader has been away for a long time; otherwise, the screen has no button for it.
void ClanMembership::offerLeadership() {
  const auto take_leadership_as_vip = [this] {
    checkVipStatusForClanManagement(client_, [this] { takeLeadership(); });
  };
  client_.requests.showConfirmationBox(
      client_.language.tr("ЛИДЕРСТВО", "LEADERSHIP"),
      client_.language.tr(
          "Лидер отсутствует уже долгое время, хотите занять его место?",
          "The leader has been away for a long time, do you want to take the clan leadership?"),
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
  client_.requests.showNoticeBox(
      language.tr("УСПЕХ!", "SUCCESS!"),
      language.tr("Вы стали новым лидером клана «%1»! Предыдущий лидер теряет свои полномочия.",
                  "You are the new leader of the clan '%1'! The previous leader loses his authority.",
                  {clan->tag}));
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

// Expelling members

// Expels the member with this id. `on_close` is called at the end, whatever the result.
void ClanMembership::kickClanMember(const std::string& qvuid, const Done& on_close) {
  const auto on_answer = [this, qvuid, on_close](const RecordPtr& answer) {
    if (!answer) return on_close();
    if (answer->contains("error")) return showKickError(toText((*answer)["error"]), on_close);
    onMemberKicked(qvuid, *answer, on_close);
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
  client_.requests.showNoticeBox(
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
  fetchFullClan(client_, tag, on_fetched, /*on_failed=*/show_notice);
}

// Other clans

void ClanMembership::showClanInfo(const Clan& clan) {
  Dialog_ClanInfo& dialog = client_.dialogs.get<Dialog_ClanInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  dialog.fillup(clan);
  client_.frame.showModalDialog(dialog);
}

}  // namespace lobby
