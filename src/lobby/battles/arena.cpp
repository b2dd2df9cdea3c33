#include "lobby/battles/arena.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_checksum.h"
#include "core/formats.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/rules/enums.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

Arena::Arena(Client& client) : client_(client) {
  client.navigator.showArena = [this] { showArena(); };
}

// Opens the arena's screen. While it is open, the server sends all changes of the offers.
void Arena::showArena() {
  client_.track.CustomEvent(Metric::ARENA_VISIT);
  client_.track.ScreenView("arena");
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;

  Screen_Arena& screen = client_.screens.get<Screen_Arena>();
  client_.frame.onClick(screen.btn_makebet, [this] { createOffer(); });
  offers_.clear();  // until the server has sent the current ones
  const auto show_player = [this](std::size_t place) {
    const std::string& qvuid = offers_[place]->qvuid;
    client_.navigator.fetchAndShowPlayerLookup(qvuid, /*on_close=*/{});
  };
  const auto accept = [this](std::size_t place) { acceptOffer(place); };
  const auto fill = [this, &screen, show_player, accept] {
    screen.fillup(show_player, accept);
    screen.setSlots(offers_);
  };
  const auto leave_room = [this] {
    room_ = {};  // ends the subscription to the offers
    room_reconnection_.remove();
  };
  client_.frame.showScreen(screen, {.fill = fill, .onEnd = leave_room});

  enterRoom();
  // After a lost connection, the server no longer sends changes until the player enters again.
  room_reconnection_ = client_.server.transport->reconnections.add([this] { enterRoom(); });
}

void Arena::enterRoom() {
  net::BayeuxServerBackend& transport = *client_.server.transport;
  const auto on_news = [this](const Record& news) {
    if (member(news, "type") == "roomupdate") readRoom(toText(member(news, "msg")));
  };
  const auto on_room = [this](const RecordPtr& answer) {
    if (answer) readRoom(toText(*answer));
  };
  transport.sendTogether([&] {
    room_ = transport.subscribeChannel("/arena/room", on_news);
    // Later changes arrive by themselves; this asks for the current offers.
    transport.serverPublish("/arena/command", {{"cmd", "fetchroom"}}, on_room);
  });
}

// Shows the room's offers. `text` is a JSON list with one entry for each place; empty places are null.
void Arena::readRoom(const std::string& text) {
  Screen_Arena::Offers offers;
  try {
    for (const Record& place : runtime::parse(text)) {
      std::optional<ArenaOffer> offer;
      if (!place.is_null()) offer = ArenaOffer(place);
      offers.push_back(offer);
    }
  } catch (const std::exception& error) {
    client_.application.log.once("the arena's room: " + std::string(error.what()));
    return;
  }
  offers_ = std::move(offers);
  client_.screens.get<Screen_Arena>().setSlots(offers_);
}

// Bets

// Offers other players a duel for the coins that the player has chosen on the screen.
void Arena::createOffer() {
  const std::uint32_t coins = client_.screens.get<Screen_Arena>().bet();
  makeBet({.coins = coins,
           .command = "createoffer",
           .field = "bet",
           .value = coins,
           .rejected_text = {"Не получилось зарегистрировать заявку, попробуйте чуть позже.",
                             "Unable to register right now, please try again a bit later."},
           .success_metric = Metric::ARENA_OFFER_CREATED});
}

// `place` is the offer's place on the screen. Accepting it costs the same bet.
void Arena::acceptOffer(std::size_t place) {
  const ArenaOffer& offer = *offers_[place];
  makeBet({.coins = offer.bet,
           .command = "acceptoffer",
           .field = "key_lock",
           .value = offer.key_lock,
           .rejected_text = {"Не удалось принять вызов.", "Unable to accept the duel offer."},
           .success_metric = Metric::ARENA_OFFER_ACCEPTED});
}

void Arena::makeBet(const Bet& bet) {
  const auto on_confirmed = [this, bet](bool yes, const Requests::Price& agreed) {
    if (yes) sendBet(bet, agreed);
  };
  client_.purchases.showPurchaseConfirmation(bet.coins, CurrencyType::CURRENCY_COINS, on_confirmed);
}

// Sends an offer, or accepts one. `agreed` is the price that the player has accepted.
void Arena::sendBet(const Bet& bet, const Requests::Price& agreed) {
  const Record params = {{"v", platform::StaticConfig::GAMEPLAY_VERSION},
                         {"checksum", bridge::battleChecksum()},
                         {"maps_list", Record::array({"mode_arena"})},
                         {bet.field, bet.value}};
  const auto on_answer = [this, bet](const RecordPtr& answer) {
    if (!answer) {  // the server may still have stored the bet
      client_.requests.cancelUnanswered();
      return withdrawBet();
    }
    const bool is_stored = member(*answer, "result") == "success";
    if (!is_stored) return explainRejection(bet, *answer);
    client_.track.CustomEvent(bet.success_metric);
    waitForOpponent();
  };
  client_.requests.modalCommand("arena", bet.command, params, agreed, on_answer);
}

// Called if the server hasn't accepted the bet.
void Arena::explainRejection(const Bet& bet, const Record& answer) {
  const core::Language& language = client_.language;
  std::string reason(language.tr(bet.rejected_text));
  const bool opponent_has_other_cards = member(answer, "result") == "other_cards";
  if (opponent_has_other_cards) {
    reason = language.tr("У соперника другие карты или другая версия игры.",
                         "Your opponent's game has other cards, or is another version.");
  }
  const bool exceeds_daily_limit = member(answer, "result") == "won_enough";
  if (exceeds_daily_limit) {
    const std::uint32_t coins = runtime::toUnsigned(member(answer, "won_a_day"));
    const std::string daily_limit = core::FormatPrice(coins);  // such as "12 345"
    reason =
        language.tr("Ставки приносят не больше %1 монет в день, а с этой вышло бы больше. Приходите завтра!",
                    "Bets bring at most %1 coins a day, and with this one you could win more. Come back "
                    "tomorrow!",
                    {daily_limit});
  }
  client_.messages.showNoticeBox(language.tr("РЕЗУЛЬТАТ", "RESULT"), reason);
}

void Arena::withdrawBet() { client_.requests.report("arena.commands", {{"command", "deleteoffer"}}); }

// Called when the server has stored the player's bet.
void Arena::waitForOpponent() {
  const auto cancel_with_sound = [this] {
    client_.opponent_wait.cancel();
    client_.gui.sounds.Play("gong");
  };
  client_.opponent_wait.begin({.dialog = client_.dialogs.get<Dialog_ArenaLFGProgress>(),
                               .leave_notice = {"Поиск прерван: не сворачивайте игру, пока он идет.",
                                                "The search has stopped: keep the game open while it runs."},
                               .give_up = [this] { withdrawBet(); },
                               .on_search_lost = cancel_with_sound,  // the server may have forgotten the bet
                               .on_duel = [this] { client_.track.CustomEvent(Metric::ARENA_MATCH_STARTED); },
                               .transition = Frame::instantly});
}

}  // namespace lobby
