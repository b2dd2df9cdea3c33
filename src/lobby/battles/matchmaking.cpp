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
  if (client_.opponent_wait.running()) return;
  if (!requireAllUnits() || !checkMyDeckCompletenessAndShowWarning(client_)) return;
  const bool isOffered = offerGoldenCards();
  if (!isOffered) enqueue();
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
        if (yes) client_.navigator.showDeck(DeckCategory::UNIT, /*on_close=*/{});
      });
  return false;
}

// Fills the free places of the deck with random golden cards that the player owns.
Matchmaking::GoldenCards Matchmaking::chooseGoldenCards() const {
  User& user = client_.session->user;
  const DeckPreset& deck = user.currentDeck();
  GoldenCards cards;
  std::vector<std::string> owned;
  for (const std::string& id : client_.items.special_cards) {
    cards.for_duel.insert(cards.for_duel.end(), deck.getCardsNumber(id), id);
    if (user.inventoryCard(id)) owned.push_back(id);
  }
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  while (cards.for_duel.size() < DeckPreset::MAX_EXTRA_SPECIAL_CARDS && !owned.empty()) {
    const std::string id = takeRandomCard(owned, chance);
    const bool isInDeck = deck.getCardsNumber(id) > 0;
    if (isInDeck) continue;
    cards.for_duel.push_back(id);
    cards.not_in_deck.push_back(id);
  }
  return cards;
}

bool Matchmaking::offerGoldenCards() {
  const GoldenCards cards = chooseGoldenCards();
  if (cards.not_in_deck.empty()) return false;

  Dialog_SpecialsRecycle& dialog = client_.dialogs.get<Dialog_SpecialsRecycle>();
  Frame& frame = client_.frame;
  dialog.fillup(client_.icons, client_.session->user, cards.for_duel);
  const auto closeAndSearch = [this, &dialog] {
    client_.frame.closeModalDialog(dialog, [this] { enqueue(); });
  };
  frame.onClick(dialog.btn_yes, [this, new_cards = cards.not_in_deck, closeAndSearch] {
    saveDeckWith(new_cards, closeAndSearch);
  });
  frame.onClick(dialog.btn_no, closeAndSearch);
  frame.closeOnClick(dialog.btn_goto_deck, dialog,
                     [this] { client_.navigator.showDeck(DeckCategory::SPECIAL, /*on_close=*/{}); });
  for (std::size_t i = 0; i < dialog.wg_slots.size() && i < cards.for_duel.size(); ++i) {
    frame.onClick(*dialog.wg_slots[i], [this, id = cards.for_duel[i]] {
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
  const std::string new_deck = deck.serialize();
  const std::string deck_key = "deck_preset" + std::to_string(user.currentDeckIndex() + 1);
  client_.requests.modalServerRequest(
      "deck.save", {{"autosave", true}, {deck_key, new_deck}},
      [this, new_deck, on_saved = std::move(on_saved)](const runtime::RecordPtr& answer) {
        client_.track.CustomEvent(platform::Metric::DECK_AUTOSAVED);
        const bool isSaved = answer && !answer->contains("error");
        if (isSaved) client_.session->user.currentDeck().reinit(new_deck);
        on_saved();
      });
}

// The search

Record Matchmaking::requestParams() const {
  Record maps = Record::array();
  const auto addMapsOf = [&](std::uint32_t league) {
    for (const std::string_view map : platform::StaticConfig::battlefieldsByLeague(league)) {
      maps.push_back(map);
    }
  };
  const std::uint32_t league = client_.session->user.league();
  addMapsOf(league);
  const bool aggressive = client_.options.agressive_lfg;  // also accepts boards of the next league
  if (aggressive && league < LeagueType::TOP_LEAGUE) addMapsOf(league + 1);
  return {{"v", platform::StaticConfig::GAMEPLAY_VERSION},
          {"agressive_mode", aggressive},
          {"maps_list", maps},
          {"bot", accepts_bot_}};
}

void Matchmaking::enqueue() {
  accepts_bot_ = false;
  client_.requests.modalServerRequest(
      "matchmaker.enqueue", requestParams(), [this](const runtime::RecordPtr& answer) {
        const bool isQueued = answer && toText(member(*answer, "result")) == "success";
        if (isQueued) return waitForOpponent();
        if (!answer) {  // the server may still have queued the player
          client_.requests.cancelUnanswered();
          leaveQueue();
        }
        client_.track.CustomEvent(platform::Metric::DUEL_REG_ERROR);
        client_.requests.showNoticeBox(
            client_.language.tr(captions::error),
            client_.language.tr(
                "К сожалению, не удалось зарегистрироваться в очереди на дуэль. Попробуйте еще раз.",
                "Unable to register in duel queue. Please try again later."));
      });
}

void Matchmaking::leaveQueue() { client_.requests.report("matchmaker.leave_queue", Record::object()); }

void Matchmaking::waitForOpponent() {
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  const bool isNovice = client_.session->user.league() == LeagueType::NOVICES;
  const double now = client_.loop.clock.now();
  bot_due_at_ = now + (isNovice ? chance.InclusiveRange(4, 10) : chance.InclusiveRange(5, 22));

  const bool hasBanner = showBanner();
  const auto giveUp = [this] {
    leaveQueue();
    client_.track.CustomEvent(platform::Metric::DUEL_LFG_LEAVE);
  };
  const auto enqueueAgain = [this] { client_.server.Request("matchmaker.enqueue", requestParams()); };
  const auto hideBanner = [this, hasBanner] {
    if (hasBanner) client_.adverts->mediaBanner(false);
  };
  client_.opponent_wait.begin({.dialog = client_.dialogs.get<Dialog_LFGProgress>(),
                               .leave_notice = {"Поиск прерван: не сворачивайте игру, пока он идет.",
                                                "The search has stopped: keep the game open while it runs."},
                               .give_up = giveUp,
                               .on_search_lost = enqueueAgain,
                               .on_tick = [this] { requestBotIfDue(); },
                               .on_end = hideBanner});
}

// Asks for a bot if the player has waited long enough, and again every 10 seconds in case the request got
// lost.
void Matchmaking::requestBotIfDue() {
  constexpr double retryDelay = 10;
  const double now = client_.loop.clock.now();
  if (now < bot_due_at_) return;
  bot_due_at_ = now + retryDelay;
  accepts_bot_ = true;
  client_.server.Request("matchmaker.enqueue", requestParams());
}

// Shows an advertising banner, but only to players who have never paid, and not in their first days.
bool Matchmaking::showBanner() {
  const bool hasBanners = client_.adverts && (client_.adverts->adsCapabities() &
                                              platform::AdsManagerCapabilities::HAS_MEDIABANNERS) != 0;
  if (!hasBanners) return false;
  constexpr double day = 24 * 3600;
  const GameSession& session = *client_.session;
  const bool hasPaid = session.login->last_donation_time.has_value();
  const double age = client_.loop.clock.now();  // the game clock counts from the player's registration
  const bool isNew = age < session.server_vars.REWADS_INACTIVE_DAYS_FOR_BANNER * day;
  if (hasPaid || isNew) return false;
  client_.adverts->mediaBanner(true);
  return true;
}

}  // namespace lobby
