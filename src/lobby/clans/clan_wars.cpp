#include "lobby/clans/clan_wars.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/news.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "lobby/screens/screen_clanwarlist.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

ClanWars::ClanWars(Client& client, News& news) : client_(client), news_(news) {
  client.navigator.showClanWarsList = [this] { showClanWarsList(); };
  client.navigator.fetchAndShowClanWarInfo = [this](const std::string& war_id, EnterButton enter_button) {
    fetchAndShowClanWarInfo(war_id, enter_button);
  };
  war_changes_ = news.wars_change.add([this] {
    const bool isListOnTop = dynamic_cast<Screen_ClanWarList*>(client_.frame.screen()) != nullptr;
    if (isListOnTop) fillList();
  });
}

void ClanWars::showClanWarsList() {
  client_.track.CustomEvent(Metric::VISIT_CLANWAR_LIST);
  client_.track.ScreenView("clanwars_list");
  Screen_ClanWarList& screen = client_.screens.get<Screen_ClanWarList>();
  registered_players_ = 0;  // not known until the player taps the next war's slot
  client_.frame.showScreen(screen, {.fill = [this] { fillList(); }});
}

// The player's own war comes first. If there is none, the list begins with the next war, for which players
// can register.
void ClanWars::fillList() {
  const GameSession& session = *client_.session;
  const User& user = session.user;
  const Clan* clan = session.user_clan();
  std::vector<std::string> war_ids = runtime::split(clan ? clan->active_wars.value_or("") : "", ";");
  std::erase(war_ids, "");
  std::ranges::stable_partition(war_ids, [&](const std::string& id) { return id == user.activeClanWar; });

  std::vector<Slot> slots;  // each is a war's id, or the state of the registration for the next war
  if (!user.activeClanWar) slots.push_back(slotOfNextWar());
  slots.insert(slots.end(), war_ids.begin(), war_ids.end());
  client_.screens.get<Screen_ClanWarList>().fillup(
      session, std::move(slots), [this](const Slot& slot) { onActionClick(slot); },
      [this](const Slot& slot) { onInfoClick(slot); });
}

// The next war has no id yet. Its slot is the number of players who have registered, such as "3", or not set
// if the player hasn't registered.
ClanWars::Slot ClanWars::slotOfNextWar() const {
  const bool hasRegistered = client_.session->user.activeClanWarRegistration.has_value();
  return hasRegistered ? Slot(std::to_string(registered_players_)) : std::nullopt;
}

// Opens a war that has begun, or registers the player for the next one. After that, a click updates the
// number of registered players.
void ClanWars::onActionClick(const Slot& slot) {
  const bool hasBegun = Screen_ClanWarList::isActiveWarSlot(slot);
  if (hasBegun) {
    const std::string& war_id = *slot;
    return client_.frame.closeScreen(client_.screens.get<Screen_ClanWarList>(),
                                     [this, war_id] { client_.navigator.showClanWar(war_id); });
  }
  const bool hasBegunSinceListWasFilled = client_.session->user.activeClanWar.has_value();
  if (hasBegunSinceListWasFilled) return fillList();
  const bool hasRegistered = Screen_ClanWarList::isWarOngoingRegistrationsSlot(slot);
  if (hasRegistered) return updateRegisteredPlayers();
  offerRegistration();
}

void ClanWars::updateRegisteredPlayers() {
  client_.requests.modalCommand("clanwar", "query_queue_size", Record::object(),
                                [this](const RecordPtr& answer) {
                                  if (!answer) return;
                                  registered_players_ = runtime::toUnsigned(member(*answer, "queue_size"));
                                  fillList();
                                  client_.track.CustomEvent(Metric::CLANWAR_QUEUE_QUERIED);
                                });
}

void ClanWars::offerRegistration() {
  const auto [army, spells, weapons] = client_.session->user.evalClanWarPowers();
  const Record powers = {{"army", army}, {"spells", spells}, {"weapons", weapons}};
  client_.requests.showConfirmationBox(
      {},
      client_.language.tr("Выставить на войну эту армию?\nБойцы: %1\nЗаклятия: %2\nОружие: %3",
                          "Send this army to war?\nUnits: %1\nSpells: %2\nWeapons: %3",
                          {army, spells, weapons}),
      [this, powers](bool yes) {
        if (yes) registerForWar(powers);
      });
}

void ClanWars::registerForWar(const Record& powers) {
  client_.requests.modalCommand("clanwar", "register", powers, [this](const RecordPtr& answer) {
    const core::Language& language = client_.language;
    if (!answer) return;
    if (answer->contains("error")) {
      return showClanError(client_,
                           language.tr("К сожалению, не удалось зарегистрироваться. Попробуйте позже.",
                                       "Registration failed. Please try again later."));
    }
    client_.track.CustomEvent(Metric::CLANWAR_REG_DONE);
    // If this was the last registration that the war needed, it has started at once.
    const std::string started_war_id = toText(member(*answer, "started_war_id"));
    if (started_war_id.empty()) {
      client_.session->user.activeClanWarRegistration = toText(member(*answer, "reg"));
    } else {
      client_.track.CustomEvent(Metric::CLANWAR_STARTED);
      client_.requests.showNoticeBox(language.tr("ВОЙНА!", "CLAN WAR"),
                                     language.tr("Сражение только что началось!", "The war has just begun!"));
      news_.onNewClanWarNotification(started_war_id);
    }
    registered_players_ = runtime::toUnsigned(member(*answer, "regqueue_size"));
    fillList();
  });
}

// Shows the state of a war that has begun, or explains how the next one begins.
void ClanWars::onInfoClick(const Slot& slot) {
  const bool hasBegun = Screen_ClanWarList::isActiveWarSlot(slot);
  if (hasBegun) return fetchAndShowClanWarInfo(/*war_id=*/*slot, EnterButton::hidden);

  const bool canRegister = Screen_ClanWarList::isWarRegistrationSlot(slot);  // false after registering
  const core::Language& language = client_.language;
  const std::uint32_t team_size = client_.session->server_vars.CLANWAR_TEAM_SIZE;
  std::string text;
  if (canRegister) {
    text = language.tr(
        "Каждый клан выставляет на войну %1. За каждое действие в бою вы получаете очки "
        "чести, а когда война закончится, участников ждут награды. Регистрируйтесь!",
        "Each clan sends %1 to war. Every action brings you honor points, and rewards "
        "await you when the war is over. Register now!",
        {language.trCount(static_cast<std::int32_t>(team_size), {"игрока", "игроков", "игроков"},
                          {"player", "players", "players"})});
  } else if (registered_players_ >= team_size) {
    text = language.tr("Пока не удалось найти свободную команду противника. Попробуйте зайти позже.",
                       "No enemy clan has been found yet. Please try again later.");
  } else {
    text = language.tr("В вашем клане записалось пока слишком мало игроков.",
                       "Not enough players of your clan have registered yet.");
  }
  client_.requests.showNoticeBox(language.tr(captions::help), text);
}

void ClanWars::fetchAndShowClanWarInfo(const std::string& war_id, EnterButton enter_button) {
  modalFetchFullClanWar(client_, war_id, [this, enter_button](const std::shared_ptr<ClanWar>& clanwar) {
    showClanWarInfo(clanwar, enter_button);
  });
}

void ClanWars::showClanWarInfo(const std::shared_ptr<ClanWar>& clanwar, EnterButton enter_button) {
  client_.track.CustomEvent(Metric::VISIT_CLANWAR_INFO);
  client_.track.ScreenView("clanwar_info");
  Screen_ClanWarInfo& screen = client_.screens.get<Screen_ClanWarInfo>();
  client_.frame.onClick(screen.btn_action, [this, &screen, id = clanwar->id] {
    client_.frame.closeScreen(screen, [this, id] { client_.navigator.showClanWar(id); });
  });
  const auto fill = [this, &screen, clanwar, enter_button] {
    const ClanWarPlayer* player = clanwar->findPlayer(client_.session->user.qvuid());
    screen.fillup(*clanwar, player, enter_button == EnterButton::shown);
  };
  const auto updateTimer = [this, &screen, clanwar] {
    screen.update(clanwar->nextTurnIsMs(client_.session->serverTime()));
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_tick = updateTimer});
}

}  // namespace lobby
