#include "lobby/battles/duels.h"

#include <limits>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "core/numbers.h"
#include "lobby/battles/deck_check.h"
#include "lobby/client.h"
#include "lobby/data/duel_results.h"
#include "lobby/data/enums.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_lfg_progress.h"

namespace lobby {

using runtime::member;
using runtime::Record;
using runtime::toText;
using runtime::toUnsigned;

// Reading

static std::vector<std::string> texts(const Record& list) {
  std::vector<std::string> all;
  for (const Record& text : list) all.push_back(toText(text));
  return all;
}

BattleData readDuel(const Record& push) {
  const auto need = [&](bool there, const char* key) {
    if (!there)
      throw std::runtime_error(std::string("the matchmaker's duel: \"") + key + "\" is missing or wrong");
  };
  BattleData data;
  data.kind = member(push, "bot_match") == true ? BattleData::BOTPVP : BattleData::MULTIPLAYERPVP;
  data.session_uuid = toText(member(push, "session_uuid"));
  data.salt = toText(member(push, "salt"));
  data.snapshot_id = toText(member(push, "snapshot_id"));
  data.setting = toText(member(push, "snapshot_setting"));
  data.turn_timeout = toUnsigned(member(push, "turn_timeout"));
  data.first_turn_player_index = toUnsigned(member(push, "first_turn_player_index"));
  if (push.contains("seed")) data.seed = toUnsigned(push["seed"]);
  need(!data.session_uuid.empty(), "session_uuid");
  need(!data.snapshot_id.empty(), "snapshot_id");

  const Record& players = member(push, "players");
  need(players.is_array() && players.size() == 2, "players");
  for (std::size_t i = 0; i < 2; ++i) {
    BattleData::Player& player = data.players[i];
    player.id = toText(players[i]);
    const Record& record = member(push, player.id);
    need(record.is_object(), player.id.c_str());
    player.name = toText(member(record, "name"));
    player.avatar = toText(member(record, "avatar"));
    player.rating = toUnsigned(member(record, "rating"));
    player.hp = toUnsigned(member(record, "hp"));
    player.deck = toText(member(record, "deck"));
    player.hand = texts(member(record, "hand"));
    player.skilled_units = texts(member(record, "skilled_units"));
    need(player.hp > 0 && player.hp < 100, "hp");
    need(player.hand.size() == 6, "hand");
    if (const Record& grinds = member(record, "grinds"); grinds.is_object()) {
      for (const auto& [id, level] : grinds.items()) player.grinds[id] = toUnsigned(level);
    }
  }
  return data;
}

// The search

class Duels::Search {
 public:
  Search(Client& client, Duels& duels)
      : client_(client), duels_(duels), dialog_(client.dialogs.dlg_lfg_progress()) {}

  void begin() {
    client_.requests.modalServerRequest(
        "matchmaker.enqueue", request(false), [this](const runtime::RecordPtr& answer) {
          if (!answer || toText(member(*answer, "result")) != "success") {
            client_.track.CustomEvent(platform::Metric::DUEL_REG_ERROR);
            client_.requests.showNoticeBox(
                client_.language.tr("ОШИБКА", "ERROR"),
                client_.language.tr(
                    "К сожалению, не удалось зарегистрироваться в очереди на дуэль. Попробуйте еще раз.",
                    "Unable to register in duel queue. Please try again later."));
            return end();
          }
          wait();
        });
  }

 private:
  Record request(bool bot) const {
    const std::uint32_t league = client_.session->user.league();
    Record maps = Record::array();
    const auto add = [&](std::uint32_t of) {
      for (const std::string_view map : platform::StaticConfig::battlefieldsByLeague(of)) maps.push_back(map);
    };
    add(league);
    const bool aggressive = client_.options.agressive_lfg;
    if (aggressive && league < LeagueType::TOP_LEAGUE) add(league + 1);
    return {{"v", platform::StaticConfig::GAMEPLAY_VERSION},
            {"agressive_mode", aggressive},
            {"maps_list", maps},
            {"bot", bot}};
  }

  void wait() {
    auto& transport = *client_.server.transport;
    pushes_ = transport.notifications.add([this](const Record& push) { hear(push); });
    // After a break the server may have forgotten the player.
    again_ =
        transport.reconnections.add([this] { client_.server.Request("matchmaker.enqueue", request(false)); });
    runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
    const bool novice = client_.session->user.league() == LeagueType::NOVICES;
    computerAt_ =
        client_.loop.clock.now() + (novice ? chance.InclusiveRange(4, 10) : chance.InclusiveRange(5, 22));
    // A phone lets go of what it doesn't show. On a desktop a search goes on behind other windows.
    if (client_.device.mobile()) {
      left_ = client_.application.stage.deactivated.add([this] {
        cancel();
        client_.requests.showNoticeBox(
            client_.language.tr("ВНИМАНИЕ", "ATTENTION"),
            client_.language.tr("Для поиска противника необходимо, чтобы приложение было активно.",
                                "To participate in duel search mode this application must be active."));
      });
    }
    dialog_.startTimer();
    // The dialog closes after the search.
    const auto searching = [&duels = duels_](void (Search::*what)()) {
      return [&duels, what] {
        if (duels.search_) (*duels.search_.*what)();
      };
    };
    client_.frame.onClick(dialog_.btn_cancel, searching(&Search::cancel));
    client_.frame.showModalDialog(dialog_, {}, searching(&Search::tick));
  }

  void tick() {
    dialog_.update();
    if (client_.loop.clock.now() < computerAt_) return;
    computerAt_ = std::numeric_limits<double>::infinity();
    client_.server.Request("matchmaker.enqueue", request(true));
  }

  void cancel() {
    client_.server.Request("matchmaker.leave_queue", Record::object());
    client_.track.CustomEvent(platform::Metric::DUEL_LFG_LEAVE);
    client_.frame.closeModalDialog(dialog_);
    end();
  }

  void hear(const Record& push) {
    const std::string what = toText(member(push, "__cmd"));
    if (what == "matchmaker.group_has_complete") {
      try {
        found_ = readDuel(push);
      } catch (const std::exception& error) {  // the opponent mustn't wait for us
        client_.application.log.write(error.what());
        client_.frame.closeModalDialog(dialog_);
        duels_.queryAndShowDuelResults(toText(member(push, "session_uuid")), {});
        return end();
      }
      left_.remove();
      client_.gui.sounds.Play("bell", {.enforce_volume = true});
      if (found_->kind == BattleData::BOTPVP) return play();
      client_.server.Command("duel", "able_to_bootstrap", {{"uuid", found_->session_uuid}});
    } else if (what == "matchmaker.able_to_bootstrap" && found_) {
      play();
    }
  }

  void play() {
    BattleData data = std::move(*found_);
    const User& user = client_.session->user;
    data.stupid_move_chance =
        (user.league() == LeagueType::NOVICES ? 0.4 : 0) + core::remap(user.MMR(), 0, 300, 0.5, 0);
    client_.frame.closeModalDialog(dialog_, [&client = client_, &duels = duels_, data = std::move(data)] {
      client.battles.bootstrapGameplayModule(
          data, [&client, &duels, uuid = data.session_uuid](const BattleEnd& end) {
            duels.queryAndShowDuelResults(uuid, {}, end.extra);
            client.track.CustomEvent(platform::Metric::DUEL_BOOTSTRAP);
          });
    });
    end();
  }

  // May be called inside any call-back of the search.
  void end() {
    client_.application.release(std::shared_ptr<Search>(std::move(duels_.search_)));
    pushes_.remove();
    again_.remove();
    left_.remove();
  }

  Client& client_;
  Duels& duels_;
  Dialog_LFGProgress& dialog_;
  runtime::Listener pushes_, again_, left_;
  double computerAt_ = 0;  // when the computer may stand in
  std::optional<BattleData> found_;
};

Duels::Duels(Client& client) : client_(client) {}
Duels::~Duels() = default;

void Duels::search() {
  if (search_) return;
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;
  search_ = std::make_unique<Search>(client_, *this);
  search_->begin();
}

// Results

void Duels::queryAndShowDuelResults(const std::string& uuid, std::function<void()> on_close,
                                    const runtime::RecordPtr& extra) {
  const auto closed = [on_close = std::move(on_close)] {
    if (on_close) on_close();
  };
  client_.requests.modalCommand(
      "duel", "fetch_results", {{"uuid", uuid}, {"extra", extra ? *extra : Record()}},
      [this, closed](const runtime::RecordPtr& answer) {
        if (!answer || !answer->contains("rating_gain")) {
          if (answer && toText(member(*answer, "result")) == "NOT_STARTED") {
            return client_.requests.showNoticeBox(
                client_.language.tr("ДУЭЛЬ", "DUEL"),
                client_.language.tr("Дуэль не состоялась: никто не победил и никто не проиграл.",
                                    "The duel didn't take place: nobody has won or lost."),
                closed);
          }
          return closed();
        }
        const DuelResults results(*answer);
        apply(*answer, results);
        show(results, closed);
      });
}

void Duels::apply(const Record& answer, const DuelResults& results) {
  GameSession& session = *client_.session;
  User& user = session.user;
  for (const auto& [resource, amount] : results.bonuses) {
    if (resource == ResourceType::EMERALDS) user.increaseFreeHardCurrency(amount);
    if (resource == ResourceType::CATALYSTS) user.increaseCatalysts(amount);
    if (resource == ResourceType::SCROLLS) user.increaseScrolls(amount);
  }
  for (const std::string& id : results.special_cards_used) {
    const auto* card = dynamic_cast<const InventorySpecialCard*>(user.inventoryCard(id));
    if (card && !card->black) user.decreaseCardAmount(id);
  }
  if (answer.contains("adjusted_deck")) user.currentDeck().reinit(toText(answer["adjusted_deck"]));
  client_.requests.applyTotals(answer);
  user.adjustRating(toUnsigned(member(answer, "new_rating")));
  user.adjustMMR(static_cast<std::uint32_t>(results.new_mmr));
  user.consumeBonusHP();
  ++user.stats.duels_played;
  if (DuelResultType::isVictory(results.result)) {
    ++user.stats.duel_victories;
    session.next_firstvictoryreward_time =
        client_.loop.clock.now() + session.server_vars.REWARD_FIRST_VICTORY_INTERVAL;
    client_.gui.sounds.Play("victory");
  }
  if (answer.contains("quest_update")) session.updateQuest(answer["quest_update"]);
  if (answer.contains("new_league")) user.adjustLeague(toUnsigned(answer["new_league"]));
}

void Duels::show(const DuelResults& results, std::function<void()> on_close) {
  Dialog_DuelResults& dialog = client_.dialogs.dlg_duelresults();
  dialog.fillup(results, client_.session->server_vars.vip_params);
  client_.frame.onClick(dialog.btn_close,
                        [this, &dialog, on_close] { client_.frame.closeModalDialog(dialog, on_close); });
  client_.frame.onClick(dialog.btn_purchase_vip, [this, &dialog, on_close] {
    client_.frame.closeModalDialog(
        dialog, [this, on_close] { client_.navigator.showShop(4, client_.done(on_close)); });
  });
  client_.frame.onClick(dialog.btn_mmr_info, [this] {
    client_.requests.showNoticeBox(
        client_.language.tr("СПРАВКА", "HELP"),
        client_.language.tr(
            "MMR (Match Making Rating) - рейтинг, вычисляемый для подбора соперников с одинаковым уровнем "
            "игры. "
            "Чтобы увеличивать его, побеждайте игроков с MMR не ниже, чем ваш.",
            "MMR (Match Making Rating) is a value that determines the skill level of each player. "
            "Winning increases a player's MMR, while losing decreases it."));
  });
  client_.frame.showModalDialog(dialog);
}

}  // namespace lobby
