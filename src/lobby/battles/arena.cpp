#include "lobby/battles/arena.h"

#include <nlohmann/json.hpp>

#include "core/formats.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/opponent_wait.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/popup.h"
#include "lobby/rules/enums.h"

namespace lobby {

using platform::Metric;
using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

Arena::Arena(Client& client) : client_(client) {
  client.navigator.showArena = [this] { showArena(); };
}

// The room

void Arena::showArena() {
  client_.track.CustomEvent(Metric::ARENA_VISIT);
  client_.track.ScreenView("arena");
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;
  Screen_Arena& screen = client_.screens.get<Screen_Arena>();
  client_.frame.onClick(screen.btn_makebet, [this] { createOffer(); });
  offers_.clear();
  const auto showPlayer = [this](std::size_t place) {
    client_.navigator.fetchAndShowPlayerLookup(offers_[place]->qvuid, client_.completion([] {}));
  };
  const auto fill = [this, &screen, showPlayer] {
    screen.fillup(showPlayer, [this](std::size_t place) { acceptOffer(place); });
    screen.setSlots(offers_);
  };
  const auto leaveRoom = [this] {
    room_ = {};
    room_reconnection_.remove();
  };
  client_.frame.showScreen(screen, {.fill = fill, .on_end = leaveRoom});
  enterRoom();
  room_reconnection_ = client_.server.transport->reconnections.add([this] { enterRoom(); });
}

void Arena::enterRoom() {
  net::BayeuxServerBackend& transport = *client_.server.transport;
  transport.sendTogether([&] {
    room_ = transport.subscribeChannel("/arena/room", [this](const Record& news) {
      if (member(news, "type") == "roomupdate") readRoom(toText(member(news, "msg")));
    });
    transport.serverPublish("/arena/command", {{"cmd", "fetchroom"}}, [this](const RecordPtr& answer) {
      if (answer) readRoom(toText(*answer));
    });
  });
}

void Arena::readRoom(const std::string& text) {
  Screen_Arena::Offers offers;
  try {
    for (const Record& place : runtime::parse(text)) {
      offers.emplace_back();
      if (!place.is_null()) offers.back().emplace(place);
    }
  } catch (const std::exception& error) {
    return client_.application.log.once("the arena's room: " + std::string(error.what()));
  }
  offers_ = std::move(offers);
  client_.screens.get<Screen_Arena>().setSlots(offers_);
}

// Bets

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
  client_.purchases.showPurchaseConfirmation(bet.coins, CurrencyType::CURRENCY_COINS,
                                             [this, bet](bool yes, const Requests::Price& agreed) {
                                               if (yes) sendBet(bet, agreed);
                                             });
}

void Arena::sendBet(const Bet& bet, const Requests::Price& agreed) {
  const Record params = {{"v", platform::StaticConfig::GAMEPLAY_VERSION},
                         {"maps_list", Record::array({"mode_arena"})},
                         {bet.field, bet.value}};
  client_.requests.modalCommand("arena", bet.command, params, agreed, [this, bet](const RecordPtr& answer) {
    if (!answer) {  // the server may still have stored the bet
      client_.requests.cancelUnanswered();
      return withdrawBet();
    }
    if (member(*answer, "result") != "success") return explainRejection(bet, *answer);
    client_.track.CustomEvent(bet.success_metric);
    waitForOpponent();
  });
}

void Arena::explainRejection(const Bet& bet, const Record& answer) {
  const core::Language& language = client_.language;
  std::string reason(language.tr(bet.rejected_text));
  if (member(answer, "result") == "won_enough") {
    const std::string daily_limit = core::FormatPrice(runtime::toUnsigned(member(answer, "won_a_day")));
    reason =
        language.tr("Ставки приносят не больше %1 монет в день, а с этой вышло бы больше. Приходите завтра!",
                    "Bets bring at most %1 coins a day, and with this one you could win more. Come back "
                    "tomorrow!",
                    {daily_limit});
  }
  client_.requests.showNoticeBox(language.tr("РЕЗУЛЬТАТ", "RESULT"), reason);
}

void Arena::withdrawBet() { client_.requests.report("arena.commands", {{"command", "deleteoffer"}}); }

void Arena::waitForOpponent() {
  const auto cancelWithSound = [this] {
    client_.opponent_wait.cancel();
    client_.gui.sounds.Play("gong");
  };
  client_.opponent_wait.begin({.dialog = client_.dialogs.get<Dialog_ArenaLFGProgress>(),
                               .leave_notice = {"Поиск прерван: не сворачивайте игру, пока он идет.",
                                                "The search has stopped: keep the game open while it runs."},
                               .give_up = [this] { withdrawBet(); },
                               .on_search_lost = cancelWithSound,  // the server may have forgotten the bet
                               .on_duel = [this] { client_.track.CustomEvent(Metric::ARENA_MATCH_STARTED); },
                               .transition = Frame::instantly});
}

// New offers

void Arena::subscribeToArenaOffers() {
  const auto subscribe = [this] {
    new_offers_ = client_.server.transport->subscribeChannel(
        "/arena/newoffers", [this](const Record& news) { announceOffer(toText(member(news, "offer"))); });
  };
  subscribe();
  new_offers_reconnection_ = client_.server.transport->reconnections.add(subscribe);
}

void Arena::announceOffer(const std::string& text) {
  const Record offer = runtime::parseOrNull(text);  // player id and name
  if (!offer.is_array() || offer.size() < 2) return;
  const bool isOwn = offer[0] == client_.session->user.qvuid();
  constexpr double pause = 30;  // seconds
  const double now = client_.loop.clock.now();
  if (isOwn || now < last_announcement_at_ + pause) return;
  last_announcement_at_ = now;
  const auto popup = std::make_shared<gui::Symbol>(client_.gui, "asset_mc_arena_popup");
  popup->textField("lbl_player_name").setText(core::TruncateCompositeName(toText(offer[1]), 24));
  popup->setUnaffectedByInteractions(true);
  slideIn(client_, popup,
          {.job = "arena_offer", .place = 0.035, .arrival_sec = 0.4, .stay_sec = 2.5, .departure_sec = 0.2});
}

}  // namespace lobby
