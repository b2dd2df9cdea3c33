#include "lobby/battles/matchmaking.h"

#include <nlohmann/json.hpp>

#include "lobby/battles/battle_data.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

// Before the search

void Matchmaking::search() {
  if (client_.opponent_wait.running() || !requireAllUnits() ||
      !checkMyDeckCompletenessAndShowWarning(client_))
    return;
  if (!offerGoldenCards()) enqueue();
}

bool Matchmaking::requireAllUnits() {
  const std::uint32_t units = client_.session->user.currentDeck().unit_cards_num();
  if (units == DeckPreset::MAX_UNIT_CARDS) return true;
  const core::Language& language = client_.language;
  client_.requests.showConfirmationBox(
      language.tr("КОЛОДА", "DECK"),
      language.tr("Для боя в колоде нужно %1 бойцов, а у вас пока %2. Открыть редактор колоды?",
                  "You need a deck of %1 to fight, and have only %2. Open the Deck Editor?",
                  {language.trCount(DeckPreset::MAX_UNIT_CARDS, {"карту", "карты", "карт"},
                                    {"unit card", "unit cards", "unit cards"}),
                   units}),
      [this](bool yes) {
        if (yes) client_.navigator.showDeck(DeckCategory::UNIT, client_.completion([] {}));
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

  Dialog_SpecialsRecycle& dialog = client_.dialogs.get<Dialog_SpecialsRecycle>();
  Frame& frame = client_.frame;
  dialog.fillup(client_.icons, user, offer);
  const auto close = [&frame, &dialog](std::function<void()> next) {
    return [&frame, &dialog, next = std::move(next)] { frame.closeModalDialog(dialog, next); };
  };
  const auto start = close([this] { enqueue(); });
  frame.onClick(dialog.btn_yes, [this, added, start] { saveDeckWith(added, start); });
  frame.onClick(dialog.btn_no, start);
  frame.onClick(dialog.btn_goto_deck, close([this] {
                  client_.navigator.showDeck(DeckCategory::SPECIAL, client_.completion([] {}));
                }));
  for (std::size_t i = 0; i < dialog.wg_slots.size() && i < offer.size(); ++i) {
    frame.onClick(*dialog.wg_slots[i], [this, id = offer[i]] {
      client_.navigator.showCardInfo(
          {.sku = client_.items.find(id), .item = client_.session->user.inventoryCard(id)});
    });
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
      "deck.save", {{"autosave", true}, {"deck_preset" + std::to_string(user.currentDeckIndex() + 1), text}},
      [this, text, on_saved = std::move(on_saved)](const runtime::RecordPtr& answer) {
        client_.track.CustomEvent(platform::Metric::DECK_AUTOSAVED);
        if (answer && !answer->contains("error")) client_.session->user.currentDeck().reinit(text);
        on_saved();
      });
}

// The search

Record Matchmaking::requestParams(bool bot) const {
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

void Matchmaking::enqueue() {
  client_.requests.modalServerRequest(
      "matchmaker.enqueue", requestParams(false), [this](const runtime::RecordPtr& answer) {
        if (answer && toText(member(*answer, "result")) == "success") return wait();
        if (!answer) {  // the server may still have queued the player
          client_.requests.cancelUnanswered();
          leave();
        }
        client_.track.CustomEvent(platform::Metric::DUEL_REG_ERROR);
        client_.requests.showNoticeBox(
            client_.language.tr(captions::error),
            client_.language.tr(
                "К сожалению, не удалось зарегистрироваться в очереди на дуэль. Попробуйте еще раз.",
                "Unable to register in duel queue. Please try again later."));
      });
}

void Matchmaking::leave() { client_.requests.report("matchmaker.leave_queue", Record::object()); }

void Matchmaking::wait() {
  // Seconds until a bot is requested again, in case the request got lost
  static constexpr double untilAskedAgain = 10;
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const bool novice = client_.session->user.league() == LeagueType::NOVICES;
  const double now = client_.loop.clock.now();
  bot_due_at_ = now + (novice ? chance.InclusiveRange(4, 10) : chance.InclusiveRange(5, 22));
  accepts_bot_ = false;
  const bool hasBanner = showBanner();
  client_.opponent_wait.begin(
      {.dialog = client_.dialogs.get<Dialog_LFGProgress>(),
       .must_stay = {"Поиск прерван: не сворачивайте игру, пока он идет.",
                     "The search has stopped: keep the game open while it runs."},
       .give_up =
           [this] {
             leave();
             client_.track.CustomEvent(platform::Metric::DUEL_LFG_LEAVE);
           },
       .on_reconnected =
           [this] { client_.server.Request("matchmaker.enqueue", requestParams(accepts_bot_)); },
       .on_tick =
           [this] {
             if (client_.loop.clock.now() < bot_due_at_) return;
             bot_due_at_ = client_.loop.clock.now() + untilAskedAgain;
             accepts_bot_ = true;
             client_.server.Request("matchmaker.enqueue", requestParams(true));
           },
       .on_end =
           [this, hasBanner] {
             if (hasBanner) client_.adverts->mediaBanner(false);
           }});
}

// Shows an advertising banner, but only to players who have never paid, and not in their first days.
bool Matchmaking::showBanner() {
  static constexpr double day = 24 * 3600;
  const GameSession& session = *client_.session;
  if (!client_.adverts || session.login->last_donation_time ||
      !(client_.adverts->adsCapabities() & platform::AdsManagerCapabilities::HAS_MEDIABANNERS) ||
      client_.loop.clock.now() < session.server_vars.REWADS_INACTIVE_DAYS_FOR_BANNER * day) {
    return false;
  }
  client_.adverts->mediaBanner(true);
  return true;
}

}  // namespace lobby
