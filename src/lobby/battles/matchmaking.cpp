#include "lobby/battles/matchmaking.h"

#include <limits>
#include <nlohmann/json.hpp>

#include "core/numbers.h"
#include "lobby/battles/battle_data.h"
#include "lobby/battles/deck_check.h"
#include "lobby/client.h"
#include "lobby/data/enums.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_specials_recycle.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

// Before the search

void Matchmaking::search() {
  if (search_ || !hasAllUnits() || !checkMyDeckCompletenessAndShowWarning(client_)) return;
  if (!offerGoldenCards()) enqueue();
}

bool Matchmaking::hasAllUnits() {
  const std::uint32_t units = client_.session->user.currentDeck().unit_cards_num();
  if (units == DeckPreset::MAX_UNIT_CARDS) return true;
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      std::string(language.tr("КОЛОДА", "DECK")),
      language.tr(
          "Для старта игры необходимо набрать в колоде %1 бойцов, тогда как у вас всего %2. Хотите перейти "
          "в редактор колоды?",
          "To start a match you need to have a full deck of %1 cards, while you have only %2. Do you want to "
          "open the Deck Editor?",
          {language.trCount(DeckPreset::MAX_UNIT_CARDS, {"карту", "карты", "карт"},
                            {"card", "cards", "cards"}),
           units}),
      [this](bool yes) {
        if (yes) client_.navigator.showDeck(0, client_.done([] {}));
      });
  return false;
}

bool Matchmaking::offerGoldenCards() {
  constexpr std::size_t places = DeckPreset::MAX_EXTRA_SPECIAL_CARDS;
  User& user = client_.session->user;
  const DeckPreset& deck = user.currentDeck();
  std::vector<std::string> offer, added, owned;
  for (const std::string& id : client_.items.special_cards) {
    offer.insert(offer.end(), deck.getCardsNumber(id), id);
    if (user.inventoryCard(id)) owned.push_back(id);
  }
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  while (offer.size() < places && !owned.empty()) {
    const std::string card = drawCard(owned, chance);
    if (deck.getCardsNumber(card) > 0) continue;
    offer.push_back(card);
    added.push_back(card);
  }
  if (added.empty()) return false;

  Dialog_SpecialsRecycle& dialog = client_.dialogs.dlg_specials_recycle();
  Frame& frame = client_.frame;
  dialog.fillup(client_.icons, user, offer);
  const auto close = [&frame, &dialog](std::function<void()> next) {
    return [&frame, &dialog, next = std::move(next)] { frame.closeModalDialog(dialog, next); };
  };
  const auto start = close([this] { enqueue(); });
  frame.onClick(dialog.btn_yes, [this, added, start] { saveDeckWith(added, start); });
  frame.onClick(dialog.btn_no, start);
  frame.onClick(dialog.btn_goto_deck, close([this] {
    constexpr unsigned goldenCards = 4;
    client_.navigator.showDeck(goldenCards, client_.done([] {}));
  }));
  for (std::size_t i = 0; i < dialog.wg_slots.size() && i < offer.size(); ++i) {
    frame.onClick(*dialog.wg_slots[i],
                  [this, id = offer[i]] { client_.navigator.showCardInfo({.sku = client_.items.find(id), .item = client_.session->user.inventoryCard(id)}); });
  }
  frame.showModalDialog(dialog);
  return true;
}

// A deck that can't be saved stays as it was, and the search begins with it.
void Matchmaking::saveDeckWith(const std::vector<std::string>& cards, std::function<void()> on_saved) {
  User& user = client_.session->user;
  DeckPreset deck = user.currentDeck();
  for (const std::string& id : cards) deck.appendCard(id, 1);
  const std::string text = deck.serialize();
  client_.requests.modalServerRequest(
      "deck.save",
      {{"autosave", true}, {"deck_preset" + std::to_string(user.currentDeckIndex() + 1), text}},
      [this, text, on_saved = std::move(on_saved)](const runtime::RecordPtr& answer) {
        client_.track.CustomEvent(platform::Metric::DECK_AUTOSAVED);
        if (answer && !answer->contains("error")) client_.session->user.currentDeck().reinit(text);
        on_saved();
      });
}

// The search

class Matchmaking::Search {
 public:
  Search(Client& client, Matchmaking& owner)
      : client_(client), owner_(owner), dialog_(client.dialogs.dlg_lfg_progress()) {}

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
    const auto searching = [&owner = owner_](void (Search::*what)()) {
      return [&owner, what] {
        if (owner.search_) (*owner.search_.*what)();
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
        client_.duels.queryAndShowDuelResults(toText(member(push, "session_uuid")), {});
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
    client_.frame.closeModalDialog(dialog_, [&client = client_, data = std::move(data)] {
      client.battles.bootstrapGameplayModule(
          data, [&client, uuid = data.session_uuid](const BattleEnd& end) {
            client.duels.queryAndShowDuelResults(uuid, {}, end.extra);
            client.track.CustomEvent(platform::Metric::DUEL_BOOTSTRAP);
          });
    });
    end();
  }

  // May be called inside any call-back of the search.
  void end() {
    client_.application.release(std::shared_ptr<Search>(std::move(owner_.search_)));
    pushes_.remove();
    again_.remove();
    left_.remove();
  }

  Client& client_;
  Matchmaking& owner_;
  Dialog_LFGProgress& dialog_;
  runtime::Listener pushes_, again_, left_;
  double computerAt_ = 0;  // when the computer may stand in
  std::optional<BattleData> found_;
};

Matchmaking::Matchmaking(Client& client) : client_(client) {}
Matchmaking::~Matchmaking() = default;

void Matchmaking::enqueue() {
  search_ = std::make_unique<Search>(client_, *this);
  search_->begin();
}

}  // namespace lobby
