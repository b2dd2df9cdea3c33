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

static constexpr core::Text appliedAlready{"Вы уже подавали заявку в этот клан. Ответ приходит почтой.",
                                           "You've already applied to this clan. The answer comes by mail."};

void ClanMembership::showClanSearch() {
  client_.track.CustomEvent(Metric::VISIT_CLAN_SEARCH);
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  Frame& frame = client_.frame;
  frame.onClick(screen.btn_create_clan,
                [this, &frame, &screen] { frame.closeScreen(screen, [this] { showClanCreate(); }); });
  for (Button* button : {&screen.btn_anyclan_no, &screen.btn_tagclan_yes}) {
    frame.onClick(*button, [&screen] { screen.searchOptionAnyClan(); });
  }
  for (Button* button : {&screen.btn_anyclan_yes, &screen.btn_tagclan_no}) {
    frame.onClick(*button, [&screen] { screen.searchOptionByTag(); });
  }
  frame.onClick(screen.btn_search, [this] { search(); });
  screen.fillup(static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE),
                [this](const Clan& clan) { choose(clan); });
  frame.showScreen(screen, {.fill = [this, &screen] { closeIfMember(screen); }});
}

// Closes the screen if the player is already in a clan. The player may have been accepted without being
// notified.
void ClanMembership::closeIfMember(Screen& screen) {
  if (client_.session->user.clanTag) client_.frame.closeScreen(screen);
}

void ClanMembership::search() {
  const auto price = static_cast<std::uint32_t>(client_.session->server_vars.CLAN_SEARCH_PRICE);
  client_.purchases.showPurchaseConfirmation(
      price, CurrencyType::CURRENCY_COINS, [this](bool yes, const Requests::Price& agreed) {
        if (!yes) return;
        const Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
        Record tag;  // null to search for any clan
        if (screen.btn_tagclan_yes.visible) {
          tag = std::string(runtime::trimmed(screen.lbl_tag.text()));
          if (tag == "") {
            client_.gui.sounds.Play("gui_cancel");
            return;
          }
        }
        client_.requests.modalCommand("clan", "search", {{"tag", tag}}, agreed,
                                      [this](const RecordPtr& answer) {
                                        if (answer) offer(*answer);
                                      });
      });
}

void ClanMembership::offer(const Record& answer) {
  GameSession& session = *client_.session;
  Screen_ClanSearch& screen = client_.screens.get<Screen_ClanSearch>();
  if (answer.contains("softcurrency")) {
    client_.gui.sounds.Play("gui_purchase_complete");
    client_.gui.pauseTaps();  // a second click would pay again
    session.user.adjustSoftCurrency(runtime::toUnsigned(answer["softcurrency"]));
  }
  std::optional<Screen_ClanSearch::Clans> clans;
  if (answer.contains("clans")) {
    client_.application.errors.guard([&] {
      Screen_ClanSearch::Clans found;
      for (const Record& raw : runtime::parse(toText(answer["clans"]))) {
        found.push_back(&session.precacheClan(raw));
      }
      clans = std::move(found);
    });
  }
  const bool found = clans.has_value();
  screen.setVariants(std::move(clans));
  client_.track.CustomEvent(found ? Metric::CLAN_SEARCH_SUCCESS : Metric::CLAN_SEARCH_ERROR);
  if (found) return;
  const core::Language& language = client_.language;
  const bool hasApplied =
      screen.btn_tagclan_yes.visible && toText(member(answer, "error")) == "antispam_triggered";
  const auto days = static_cast<std::int32_t>(
      std::ceil(runtime::toNumber(member(answer, "again_in_ms")) / core::MS_IN_DAY));
  std::string text(hasApplied
                       ? language.tr(appliedAlready)
                       : language.tr("К сожалению, подходящих кланов не найдено. Попробуйте поиск позже.",
                                     "No appropriate clans found. Try searching later."));
  if (hasApplied && days > 0) {
    text += language.tr(" Вы сможете снова подать заявку через %1.", " You can apply again in %1.",
                        {language.trCount(days, {"день", "дня", "дней"}, {"day", "days", "days"})});
  }
  client_.requests.showNoticeBox(language.tr("РЕЗУЛЬТАТ", "RESULT"), text);
}

void ClanMembership::choose(const Clan& clan) {
  if (!(clan.flags & Clan::FLAG_INVITEONLY)) return join(clan.tag, false);
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      language.tr("ЗАЯВКА", "REQUEST"),
      language.tr("Лидер клана определит, принимать вас или нет. Выслать ему заявку?",
                  "The clan's leader decides whom to accept. Do you want to send a request?"),
      [this, tag = clan.tag](bool yes) {
        if (yes) join(tag, true);
      });
}

void ClanMembership::join(const std::string& tag, bool invite_only) {
  client_.requests.modalCommand("clan", "join", {{"tag", tag}}, [this, invite_only](const RecordPtr& answer) {
    const core::Language& language = client_.language;
    if (!answer) return;
    if (answer->contains("error")) {
      return showClanError(
          client_, toText((*answer)["error"]) == "antispam_triggered"
                       ? language.tr(appliedAlready)
                       : language.tr("К сожалению, не получилось вступить в этот клан, попробуйте другой.",
                                     "Unfortunately, you cannot join this clan. Try searching for another."));
    }
    if (invite_only) {
      const double hours = client_.session->server_vars.CLAN_JOINREQUEST_EXPIRATION;
      client_.requests.showNoticeBox(
          language.tr("УВЕДОМЛЕНИЕ", "MESSAGE"),
          language.tr(
              "Заявка успешно подана. Если лидер примет вас, придет письмо. Заявка действует %1",
              "Your request was successfully submitted. If the leader accepts you, a letter will come. The "
              "request stands for %1",
              {core::FormatTimeIntervalInLongForm(language, hours * 3600000)}));
      client_.track.CustomEvent(Metric::CLANJOIN_REQUEST_SENT);
      return client_.frame.closeScreen(client_.screens.get<Screen_ClanSearch>());
    }
    const Clan* clan = readClan(client_, *answer);
    if (!clan) return;
    actuallyJoinClan(clan->tag);
    client_.track.CustomEvent(Metric::CLANJOIN_SUCCESS);
    client_.frame.closeScreen(client_.screens.get<Screen_ClanSearch>(),
                              [this] { client_.navigator.showClanHall(); });
  });
}

void ClanMembership::actuallyJoinClan(const std::string& tag) {
  client_.session->user.clanTag = tag;
  client_.requests.showNoticeBox(client_.language.tr("УРА!", "GREAT!"),
                                 client_.language.tr("Поздравляем, вы вступили в клан «%1»!",
                                                     "Congratulations, you've joined the clan '%1'!", {tag}));
}

// Founding a clan

void ClanMembership::showClanCreate() {
  client_.track.CustomEvent(Metric::VISIT_CLAN_CREATE);
  Screen_ClanCreate& screen = client_.screens.get<Screen_ClanCreate>();
  client_.frame.onClick(screen.btn_inviteonly_no, [&screen] { screen.setInviteOnly(true); });
  client_.frame.onClick(screen.btn_inviteonly_yes, [&screen] { screen.setInviteOnly(false); });
  client_.frame.onClick(screen.btn_create,
                        [this] { checkVipStatusForClanManagement(client_, [this] { create(); }); });
  screen.fillup();
  client_.frame.showScreen(screen, {.fill = [this, &screen] { closeIfMember(screen); }});
}

static core::Text reasonOf(const std::string& error) {
  if (error == "tag_exists")
    return {"клан с таким именем уже существует", "a clan of this name already exists"};
  if (error == "invalid_tag_length") return {"недопустимая длина имени", "invalid clan name length"};
  if (error == "invalid_tag_chars") return {"недопустимые символы в имени", "invalid symbols in clan name"};
  return {"неизвестная ошибка", "unknown error"};
}

void ClanMembership::create() {
  static constexpr std::size_t shortest = 5;
  static const std::regex blanks("\\s{2,}");
  const core::Language& language = client_.language;
  const Screen_ClanCreate& screen = client_.screens.get<Screen_ClanCreate>();
  const std::string typed = screen.lbl_tag.text(),
                    tag = std::regex_replace(std::string(runtime::trimmed(typed)), blanks, " ");
  if (runtime::length(tag) < shortest) {
    return showClanError(client_, language.tr("Слишком короткое имя клана. Минимальная длина: %1.",
                                              "Clan name is too short. Minimum length: %1.", {shortest}));
  }
  client_.requests.modalCommand(
      "clan", "create",
      {{"tag", tag},
       {"insignia", screen.insigniaCode()},
       {"faction", screen.faction()},
       {"invite_only", screen.inviteOnly()}},
      [this, &language, typed](const RecordPtr& answer) {
        if (!answer) return;
        if (answer->contains("error")) {
          client_.track.CustomEvent(Metric::CLAN_CREATION_ERROR);
          return showClanError(client_,
                               language.tr("Не удалось создать клан, причина: %1.", "Cannot create clan: %1.",
                                           {language.tr(reasonOf(toText((*answer)["error"])))}));
        }
        const Clan* clan = readClan(client_, *answer);
        if (!clan) return;
        client_.session->user.clanTag = clan->tag;
        client_.requests.showNoticeBox(
            language.tr("НОВЫЙ КЛАН", "NEW CLAN"),
            language.tr(
                "Поздравляем! Теперь вы — глава клана «%1». Другие игроки смогут к нему присоединиться.",
                "Congratulations! You've successfully created a new clan '%1'. Invite other players to "
                "join.",
                {typed}),
            [this] { client_.frame.closeScreen(client_.screens.get<Screen_ClanCreate>()); });
        client_.track.CustomEvent(Metric::CLAN_CREATED);
      });
}

// The player's own clan

void ClanMembership::showClanManagement() {
  if (!client_.session->user_clan()) return;
  client_.track.CustomEvent(Metric::VISIT_CLAN_MANAGEMENT);
  Screen_ClanInfo& screen = client_.screens.get<Screen_ClanInfo>();
  const core::Language& language = client_.language;
  const auto confirm = [this, &language](core::Text title, core::Text question, auto then) {
    client_.requests.showConfirmationBox(language.tr(title), language.tr(question), [then](bool yes) {
      if (yes) then();
    });
  };
  client_.frame.onClick(screen.btn_leave_clan, [this, confirm] {
    confirm(captions::confirm,
            {"Вы действительно хотите покинуть клан?", "Do you really want to leave the clan?"},
            [this] { leaveClan(); });
  });
  client_.frame.onClick(screen.btn_take_leadership, [this, confirm] {
    confirm({"ЛИДЕРСТВО", "LEADERSHIP"},
            {"Лидер отсутствует уже долгое время, хотите занять его место?",
             "The leader has been away for a long time, do you want to take the clan leadership?"},
            [this] { checkVipStatusForClanManagement(client_, [this] { takeLeadership(); }); });
  });
  client_.frame.showScreen(screen, {.fill = [this] { fillupManagement(); }});
}

void ClanMembership::fillupManagement() {
  Screen_ClanInfo& screen = client_.screens.get<Screen_ClanInfo>();
  const Clan* clan = client_.session->user_clan();
  if (!clan) return client_.frame.closeScreen(screen);
  screen.fillup(*client_.session, *clan, [this](const std::string& qvuid) {
    const Clan* clan = client_.session->user_clan();
    const double known = clan ? clan->update_time : 0;
    client_.navigator.fetchAndShowPlayerLookup(qvuid, client_.completion([this, known] {
      const Clan* clan = client_.session->user_clan();
      if (clan && clan->update_time != known) fillupManagement();
    }));
  });
}

void ClanMembership::leaveClan() {
  client_.requests.modalCommand("clan", "leave_clan", Record::object(), [this](const RecordPtr& answer) {
    const core::Language& language = client_.language;
    if (!answer) return;
    if (answer->contains("error")) {
      return showClanError(
          client_, toText((*answer)["error"]) == "in_war"
                       ? language.tr("Пока вы на войне кланов, покинуть клан нельзя.",
                                     "You can't leave the clan during its war.")
                       : language.tr("Возникла ошибка выхода из клана. Попробуйте покинуть его позже.",
                                     "You could not leave the clan. Try again later."));
    }
    User& user = client_.session->user;
    client_.requests.showNoticeBox(
        language.tr("ОТВЕТ", "REPLY"),
        language.tr("Вы покинули клан «%1».", "You have left the clan '%1'.", {user.clanTag.value_or("")}));
    user.clanTag.reset();
    user.activeClanWarRegistration.reset();
    client_.track.CustomEvent(Metric::LEFT_CLAN);
    client_.frame.closeScreen(client_.screens.get<Screen_ClanInfo>());  // this also closes the hall
  });
}

void ClanMembership::takeLeadership() {
  client_.requests.modalCommand("clan", "switch_leader", Record::object(), [this](const RecordPtr& answer) {
    const core::Language& language = client_.language;
    if (!answer) return;
    if (answer->contains("error")) {
      return showClanError(client_, language.tr("Возникла ошибка. Попробуйте позже.",
                                                "You could not take the lead. Please try again later."));
    }
    const Clan* clan = readClan(client_, *answer);
    if (!clan) return;
    fillupManagement();
    client_.requests.showNoticeBox(
        language.tr("УСПЕХ!", "SUCCESS!"),
        language.tr("Вы стали новым лидером клана «%1»! Предыдущий лидер теряет свои полномочия.",
                    "You are the new leader of the clan '%1'! The previous leader loses his authority.",
                    {clan->tag}));
  });
}

void ClanMembership::kickClanMember(const std::string& qvuid, const Done& on_close) {
  client_.requests.modalCommand(
      "clan", "kick_member", {{"qvuid", qvuid}}, [this, qvuid, on_close](const RecordPtr& answer) {
        const core::Language& language = client_.language;
        if (!answer) return on_close();
        if (answer->contains("error")) {
          const std::string error = toText((*answer)["error"]);
          if (error == "no_member") return showMemberHasLeft(on_close);
          return showClanError(
              client_,
              error == "user_online"
                  ? std::string(language.tr("Этот игрок сейчас в игре. Попробуйте, когда он выйдет.",
                                            "This player is online. Try again when he has left the game."))
              : error == "in_war" ? std::string(language.tr("Пока игрок на войне кланов, изгнать его нельзя.",
                                                            "A player can't be banished during a clan war."))
                                  : language.tr("Неизвестная ошибка (%1), попробуйте действие позже.",
                                                "Unknown error (%1), try again later.", {error}),
              on_close);
        }
        client_.gui.sounds.Play("gong");
        const auto known = client_.session->cached_users.find(qvuid);
        const std::string name =
            known == client_.session->cached_users.end() ? "" : known->second->personalData().name;
        if (!readClan(client_, *answer)) return on_close();  // also removes the cached player
        client_.requests.showNoticeBox(
            language.tr("ВЫПОЛНЕНО", "COMPLETE"),
            language.tr("Игрок %1 изгнан из клана.", "Player %1 has been banished from the clan.", {name}),
            on_close);
      });
}

void ClanMembership::showMemberHasLeft(const Done& on_close) {
  const auto tell = [this, on_close] {
    showClanError(
        client_,
        client_.language.tr("Этот игрок уже покинул клан.", "This player has already left the clan."),
        on_close);
  };
  const std::string tag = client_.session->user.clanTag.value_or("");
  fetchFullClan(
      client_, tag, [tell](const Clan&) { tell(); }, tell);
}

void ClanMembership::showClanLog(const Record& entries, const Done& on_close) {
  client_.track.CustomEvent(Metric::VISIT_CLAN_LOG);
  Screen_ClanLog& screen = client_.screens.get<Screen_ClanLog>();
  const auto fill = [this, &screen, entries] {
    screen.fillup(*client_.session, entries, [this](const Record& entry) {
      client_.navigator.fetchAndShowClanWarInfo(toText(member(entry, "id")), EnterButton::shown);
    });
  };
  client_.frame.showScreen(screen, {.fill = fill, .waiting = {on_close}});
}

void ClanMembership::showClanInfo(const Clan& clan) {
  Dialog_ClanInfo& dialog = client_.dialogs.get<Dialog_ClanInfo>();
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  dialog.fillup(clan);
  client_.frame.showModalDialog(dialog);
}

}  // namespace lobby
