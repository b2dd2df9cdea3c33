#include "lobby/battles/duels.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/duel_results.h"
#include "lobby/data/login_data.h"
#include "lobby/data/records.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/login_keys.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

// Fetching the results

void Duels::queryAndShowDuelResults(const std::string& uuid, std::function<void()> on_close,
                                    const runtime::RecordPtr& extra) {
  fetch({.uuid = uuid, .extra = extra, .ended_before_login = false}, std::move(on_close));
}

void Duels::showLastDuel(const std::string& uuid, std::function<void()> on_close) {
  fetch({.uuid = uuid, .extra = {}, .ended_before_login = true}, std::move(on_close));
}

// Explains why a duel has no result. With "called_off", the game was closed during the duel. With "is_last",
// the next duel that ends in this way counts as a defeat.
static core::Text whyNobodyHasWon(const Record& answer) {
  const bool is_called_off = member(answer, "called_off") == true;
  if (!is_called_off) {
    return {"Дуэль отменена: никто не победил и никто не проиграл.",
            "The duel has been called off: nobody has won or lost."};
  }
  const bool is_last_warning = member(answer, "is_last") == true;
  if (!is_last_warning) {
    return {"Игра закрылась во время дуэли, и дуэль отменена: никто не победил и никто не проиграл.",
            "The game was closed during your duel, so it has been called off: nobody has won or lost."};
  }
  return {"Игра снова закрылась во время дуэли, и дуэль отменена. В следующий раз это будет поражение.",
          "The game was closed during a duel again, so it has been called off. The next time it will be a "
          "defeat."};
}

void Duels::showUnseenResults(const std::string& uuid, const runtime::RecordPtr& answer) {
  if (last_shown_duel_ == uuid) return;
  last_shown_duel_ = uuid;
  summary_.show({.answer = answer, .results = DuelResults(*answer), .on_close = [] {}});
}

// Requests the results from the server, which ends the duel if it is still running.
void Duels::fetch(const Fetch& duel, std::function<void()> on_close) {
  // On a bad connection, `modalReport` first calls back with null, so that the player can go on. It calls
  // back again with the results, which are then shown, but must not call `on_close` a second time.
  const auto close_once = onlyOnce(std::move(on_close));
  const auto on_answer = [this, duel, close_once](const runtime::RecordPtr& answer) {
    if (!answer) return close_once();
    const bool has_results = answer->contains("rating_gain");
    if (has_results) return handleResults(duel, answer, close_once);
    const bool nobody_has_won = toText(member(*answer, "result")) == "NOT_STARTED";
    if (!nobody_has_won) return close_once();  // results of a later duel have replaced these on the server

    const std::string_view reason = client_.language.tr(whyNobodyHasWon(*answer));
    client_.messages.showNoticeBox(client_.language.tr("ДУЭЛЬ", "DUEL"), reason, close_once);
  };
  const Record extra = duel.extra ? *duel.extra : Record();
  client_.requests.modalReport("duel", "fetch_results", {{"uuid", duel.uuid}, {"extra", extra}}, on_answer);
}

// Called when the server has sent the results of a duel.
void Duels::handleResults(const Fetch& duel, const runtime::RecordPtr& answer,
                          const std::function<void()>& on_close) {
  if (last_shown_duel_ == duel.uuid) return on_close();
  last_shown_duel_ = duel.uuid;

  const DuelResults results(*answer);
  if (!duel.ended_before_login) applyChanges(results);  // otherwise the login record already includes them
  setTotals(*answer, results);
  summary_.show({.answer = answer, .results = results, .on_close = on_close});
}

// The player's record

void Duels::applyChanges(const DuelResults& results) {
  User& user = client_.session->user;
  for (const auto& [resource, amount] : results.bonuses) {
    if (resource == ResourceType::EMERALDS) user.increaseFreeHardCurrency(amount);
    if (resource == ResourceType::CATALYSTS) user.increaseCatalysts(amount);
    if (resource == ResourceType::SCROLLS) user.increaseScrolls(amount);
  }
  for (const std::string& id : results.special_cards_used) {
    const auto* card = dynamic_cast<const InventorySpecialCard*>(user.inventoryCard(id));
    const bool is_used_up = card && !card->black;  // black cards can be used any number of times
    if (is_used_up) user.decreaseCardAmount(id);
  }
  user.consumeBonusHP();
  ++user.stats.duels_played;
  const bool is_won = DuelResultType::isVictory(results.result);
  if (!is_won) return;

  ++user.stats.duel_victories;
  // The next rewarded victory. `setTotals` replaces this estimate if the answer contains the exact time.
  const double now = client_.loop.clock.now();
  const double interval = client_.session->server_vars.REWARD_FIRST_VICTORY_INTERVAL;
  client_.session->login->next_firstvictoryreward_time = now + interval;
}

// Replaces the player's values by those of the answer. `adjusted_deck` no longer contains used up cards.
void Duels::setTotals(const Record& answer, const DuelResults& results) {
  GameSession& session = *client_.session;
  User& user = session.user;
  if (answer.contains("adjusted_deck")) user.currentDeck().reinit(toText(answer["adjusted_deck"]));
  client_.requests.applyTotals(answer);
  user.adjustRating(toUnsigned(member(answer, "new_rating")));
  user.adjustMMR(static_cast<std::uint32_t>(results.new_mmr));
  if (answer.contains("new_league")) user.adjustLeague(toUnsigned(answer["new_league"]));
  if (answer.contains(LoginKey::NEXT_FIRST_VICTORY_MS)) {
    session.login->next_firstvictoryreward_time = secondsFromMs(answer, LoginKey::NEXT_FIRST_VICTORY_MS);
  }
}

}  // namespace lobby
