#include "lobby/clans/clan_wars.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/clans/clan_records.h"
#include "lobby/client.h"
#include "lobby/news.h"
#include "lobby/screens/screen_clanwarinfo.h"
#include "runtime/text.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText, runtime::toUnsigned;

// Other parts of the lobby open these views through the navigator.
ClanWars::ClanWars(Client& client, News& news) : client_(client), news_(news) {
  client.navigator.showClanWarsList = [this] { showClanWarsList(); };
  client.navigator.fetchAndShowClanWarInfo = [this](const std::string& war_id, EnterButton enter_button) {
    fetchAndShowClanWarInfo(war_id, enter_button);
  };
  // Called when the player's own war has begun or ended.
  war_changes_ = news.wars_change.add([this] {
    const bool is_list_on_top = dynamic_cast<Screen_ClanWarList*>(client_.frame.screen()) != nullptr;
    if (is_list_on_top) fillList();
  });
}

// Opens the list of the clan's wars.
void ClanWars::showClanWarsList() {
  client_.track.CustomEvent(Metric::VISIT_CLANWAR_LIST);
  client_.track.ScreenView("clanwars_list");
  Screen_ClanWarList& screen = client_.screens.get<Screen_ClanWarList>();
  registered_players_ = 0;  // not known until the player taps the next war's slot
  client_.frame.showScreen(screen, {.fill = [this] { fillList(); }});
}

// Returns the slot for an entry of the clan's list. This is the id of a war or, while a war still waits for
// an enemy clan, only the number of members who have registered.
static Screen_ClanWarList::Slot slotOf(const std::string& entry) {
  const bool is_waiting = core::is_int(entry);
  if (!is_waiting) return Screen_ClanWarList::ActiveWar{entry};
  const std::uint32_t members = toUnsigned(Record(entry));
  return Screen_ClanWarList::OngoingRegistration{members};
}

// The player's own war comes first. If there is none, the list begins with the next war, for which players
// can register.
void ClanWars::fillList() {
  const GameSession& session = *client_.session;
  const std::optional<std::string>& own_war = session.user.activeClanWar;
  const Clan* clan = session.user_clan();
  std::string ids;  // separated by semicolons; empty if there are no wars
  if (clan) ids = clan->active_wars.value_or("");
  std::vector<std::string> war_ids = runtime::split(ids, ";");
  std::erase(war_ids, "");  // an empty text is split into one empty id
  const auto is_own_war = [&own_war](const std::string& id) { return id == own_war; };
  std::ranges::stable_partition(war_ids, is_own_war);  // moves the player's war to the front

  std::vector<Slot> slots;
  if (!own_war) slots.push_back(slotOfNextWar());
  for (const std::string& id : war_ids) slots.push_back(slotOf(id));
  const auto on_action = [this](const Slot& slot) { onActionClick(slot); };
  const auto on_info = [this](const Slot& slot) { onInfoClick(slot); };
  client_.screens.get<Screen_ClanWarList>().fillup(session, slots, on_action, on_info);
}

ClanWars::Slot ClanWars::slotOfNextWar() const {
  const bool has_registered = client_.session->user.activeClanWarRegistration.has_value();
  if (has_registered) return Screen_ClanWarList::OngoingRegistration{registered_players_};
  return Screen_ClanWarList::OpenRegistration{};
}

// Called when the player clicks the large button of a slot. Opens a war that has begun, or registers the
// player for the next one. After that, a click updates the number of registered players.
void ClanWars::onActionClick(const Slot& slot) {
  const bool has_begun = Screen_ClanWarList::isActiveWarSlot(slot);
  if (has_begun) return enterWar(std::get<Screen_ClanWarList::ActiveWar>(slot).id);
  const bool has_begun_since_list_was_filled = client_.session->user.activeClanWar.has_value();
  if (has_begun_since_list_was_filled) return fillList();

  const bool has_registered = Screen_ClanWarList::isWarOngoingRegistrationsSlot(slot);
  if (has_registered) {
    updateRegisteredPlayers();
  } else {
    offerRegistration();
  }
}

// Replaces the list by the war's map.
void ClanWars::enterWar(const std::string& war_id) {
  Screen_ClanWarList& list = client_.screens.get<Screen_ClanWarList>();
  client_.frame.closeScreen(list, [this, war_id] { client_.navigator.showClanWar(war_id); });
}

// Shows the state of a war that has begun, or explains how the next one begins.
void ClanWars::onInfoClick(const Slot& slot) {
  const bool has_begun = Screen_ClanWarList::isActiveWarSlot(slot);
  if (has_begun) {
    const auto& war = std::get<Screen_ClanWarList::ActiveWar>(slot);
    return fetchAndShowClanWarInfo(war.id, EnterButton::hidden);
  }
  const bool can_register = Screen_ClanWarList::isWarRegistrationSlot(slot);  // false after registering
  explainNextWar(can_register);
}

// Tells the player to register or, after that, why the war hasn't begun yet.
void ClanWars::explainNextWar(bool can_register) {
  const core::Language& language = client_.language;
  const std::uint32_t team_size = client_.session->server_vars.CLANWAR_TEAM_SIZE;
  std::string text;
  if (can_register) {
    const std::string players =  // such as "3 players"
        language.trCount(static_cast<std::int32_t>(team_size), {"игрока", "игроков", "игроков"},
                         {"player", "players", "players"});
    text = language.tr(
        "Каждый клан выставляет на войну %1. За каждое действие в бою вы получаете очки "
        "чести, а когда война закончится, участников ждут награды. Регистрируйтесь!",
        "Each clan sends %1 to war. Every action brings you honor points, and rewards "
        "await you when the war is over. Register now!",
        {players});
  } else if (registered_players_ >= team_size) {
    text = language.tr("Пока не удалось найти свободную команду противника. Попробуйте зайти позже.",
                       "No enemy clan has been found yet. Please try again later.");
  } else {
    text = language.tr("В вашем клане записалось пока слишком мало игроков.",
                       "Not enough players of your clan have registered yet.");
  }
  client_.messages.showNoticeBox(language.tr(captions::help), text);
}

// Registering for the next war

// Asks the server how many players of the clan have registered for the next war, and shows their number.
void ClanWars::updateRegisteredPlayers() {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return;
    registered_players_ = toUnsigned(member(*answer, "queue_size"));
    fillList();
    client_.track.CustomEvent(Metric::CLANWAR_QUEUE_QUERIED);
  };
  client_.requests.modalCommand("clanwar", "query_queue_size", Record::object(), on_answer);
}

// Asks the player whether to register with the army that the player's cards make up.
void ClanWars::offerRegistration() {
  const auto [army, spells, weapons] = client_.session->user.evalClanWarPowers();
  const Record powers = {{"army", army}, {"spells", spells}, {"weapons", weapons}};
  const std::string question = client_.language.tr(
      "Выставить на войну эту армию?\nБойцы: %1\nЗаклятия: %2\nОружие: %3",
      "Send this army to war?\nUnits: %1\nSpells: %2\nWeapons: %3", {army, spells, weapons});
  client_.messages.showConfirmationBox(/*title=*/{}, question, [this, powers](bool yes) {
    if (yes) registerForWar(powers);
  });
}

// `powers` describes the player's army, such as {"army": 250, "spells": 40, "weapons": 35}.
void ClanWars::registerForWar(const Record& powers) {
  const auto on_answer = [this](const RecordPtr& answer) {
    if (!answer) return;
    if (!answer->contains("error")) return onRegistered(*answer);
    showClanError(client_,
                  client_.language.tr("К сожалению, не удалось зарегистрироваться. Попробуйте позже.",
                                      "Registration failed. Please try again later."));
  };
  client_.requests.modalCommand("clanwar", "register", powers, on_answer);
}

// Called when the server has registered the player for the next war.
void ClanWars::onRegistered(const Record& answer) {
  const core::Language& language = client_.language;
  client_.track.CustomEvent(Metric::CLANWAR_REG_DONE);
  // If this was the last registration that the war needed, it has started at once.
  const std::string started_war_id = toText(member(answer, "started_war_id"));
  const bool has_started = !started_war_id.empty();
  if (has_started) {
    client_.track.CustomEvent(Metric::CLANWAR_STARTED);
    client_.messages.showNoticeBox(language.tr("ВОЙНА!", "CLAN WAR"),
                                   language.tr("Сражение только что началось!", "The war has just begun!"));
    news_.onNewClanWarNotification(started_war_id);
  } else {
    client_.session->user.activeClanWarRegistration = toText(member(answer, "reg"));
  }
  registered_players_ = toUnsigned(member(answer, "regqueue_size"));
  fillList();
}

// The state of a war

// Opens the screen that describes a war: its clans, players and results.
void ClanWars::fetchAndShowClanWarInfo(const std::string& war_id, EnterButton enter_button) {
  const auto on_fetched = [this, enter_button](const std::shared_ptr<ClanWar>& clanwar) {
    showClanWarInfo(clanwar, enter_button);
  };
  modalFetchFullClanWar(client_, war_id, on_fetched);
}

// Called when the war has been fetched. `enter_button`: whether a button leads to the war's map.
void ClanWars::showClanWarInfo(const std::shared_ptr<ClanWar>& clanwar, EnterButton enter_button) {
  client_.track.CustomEvent(Metric::VISIT_CLANWAR_INFO);
  client_.track.ScreenView("clanwar_info");
  Screen_ClanWarInfo& screen = client_.screens.get<Screen_ClanWarInfo>();
  const auto enter = [this, id = clanwar->id] { client_.navigator.showClanWar(id); };
  client_.frame.onClick(screen.btn_action,
                        [this, &screen, enter] { client_.frame.closeScreen(screen, enter); });

  const auto fill = [this, &screen, clanwar, enter_button] {
    const bool takes_part = clanwar->findPlayer(client_.session->user.qvuid()) != nullptr;
    const bool has_enter_button = enter_button == EnterButton::shown;
    screen.fillup(*clanwar, takes_part, has_enter_button);
  };
  const auto update_timer = [this, &screen, clanwar] {
    const double now = client_.session->serverTime();
    screen.update(clanwar->nextTurnIsMs(now));
  };
  client_.frame.showScreen(screen, {.fill = fill, .onTick = update_timer});
}

}  // namespace lobby
