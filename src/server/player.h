// One player as the server keeps him: the record that his next login reads, and what may be done with it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/deck_preset.h"
#include "lobby/rules/regenerating_pool.h"
#include "lobby/rules/user_keys.h"
#include "runtime/record.h"

namespace server {

class Clan;
class Rules;

// Adds to a counter, which stops at what it can hold, and gives its new value.
std::uint32_t raise(runtime::Record& counter, std::uint32_t amount);

// Once more within a period, which begins anew when it is over; gives how often by now. Times in milliseconds
std::uint32_t countIn(runtime::Record& period, double now, double length);

// What has come together lately, in a period that moves on with the time: nobody gains by waiting for its
// end.
double sumOf(const runtime::Record& lately, double now, double length);
void addTo(runtime::Record& lately, double amount, double now, double length);

// A client's clock may be ahead: what it takes for ended ends that many milliseconds early.
constexpr double clockTolerance = 1500;

// What a player may not do. Nothing has changed then.
struct Refusal : std::runtime_error {
  using std::runtime_error::runtime_error;
};
inline void demand(bool condition, const char* refusal) {
  if (!condition) throw Refusal(refusal);
}

// What clients know how to tell: it stands in the answer's "error", and doesn't speak of the connection.
struct Rejection : Refusal {
  using Refusal::Refusal;
};
inline void expect(bool condition, const char* error) {
  if (!condition) throw Rejection(error);
}

class Player {
 public:
  Player(const Rules& rules, std::string id, runtime::Record record, double unixTime);

  const std::string id;
  std::string name() const;           // as others see it
  const double now;                   // his game clock, in milliseconds
  const std::string formerClan;       // his clan's tag as this change began
  std::uint32_t coinsEarned() const;  // ever
  const std::uint32_t formerCoinsEarned;
  double registered() const;  // in Unix time
  const Rules& rules;
  std::uint32_t pledged = 0;  // coins that he has bet, and mustn't spend
  // In this change, by the resources' names, and by the treasury's what he takes from there
  std::map<std::string_view, std::uint32_t> paid;

  // "user" and "session" are as clients read them; whatever else is here only the server knows.
  runtime::Record record;
  runtime::Record& user();
  runtime::Record& session();
  const runtime::Record& user() const;
  const runtime::Record& session() const;

  // Resources, by their names or by those that answers use for them: "softcurrency". All give the new total.
  std::uint32_t total(std::string_view resource) const;
  std::uint32_t gain(std::string_view resource, std::uint32_t amount);     // his clan has its share
  std::uint32_t receive(std::string_view resource, std::uint32_t amount);  // paid for, so nobody has a share
  std::uint32_t pay(std::string_view resource, std::uint32_t amount);      // or refuses
  // What play earns him goes through here, and nothing else does: coins grow by his rank and by VIP, as the
  // lobby has promised him. Both give what he gets.
  std::uint32_t withBonuses(std::string_view resource, std::uint32_t amount, bool inDuel = false) const;
  std::uint32_t earn(std::string_view resource, std::uint32_t amount, bool inDuel = false);
  // One more, also for his achievements and daily quests
  void increment(const char* statistic, bool earns = true);
  std::uint32_t counted(const char* statistic) const;  // for his achievements
  // An answer from before: its totals, by either name, and the quests in it become what they are by now.
  void updateTotals(runtime::Record& answer) const;

  // Items
  std::uint32_t itemNumber(const std::string& id, const char* field = lobby::ItemKey::AMOUNT) const;
  void give(const std::string& id, std::uint32_t amount = 1);
  // Golden cards. A black one lasts for ever: its other copies become scrolls, and the answer says so.
  void giveGolden(const std::vector<std::string>& cards, runtime::Record& answer);
  void blacken(const std::string& card, runtime::Record& answer);
  bool hasBlack(const std::string& card) const;
  void take(const std::string& id);            // one; with the last its place in the decks goes, too
  bool ownsCard(const std::string& id) const;  // also those that everybody has
  bool giveShards(const std::string& card, std::uint32_t amount);  // true: they completed the card
  // What an upgrade, a mine or a chest waits for is settled whenever the player is loaded.
  void completeUpgrade(const std::string& building);

  lobby::DeckPreset deck() const;  // the current one
  void setDeck(const lobby::DeckPreset& deck);

  // Standing
  bool vip() const;
  // A period that has ended is followed by the next one, unless the subscription was cancelled.
  void renewSubscription();
  double prolongVip(std::uint32_t days);  // gives its new end, in milliseconds of his game clock
  std::uint32_t league() const;
  std::int32_t changeRating(std::int32_t gain);  // what he really gains; he may rise into the next league

  std::function<Clan*()> clan = [] { return nullptr; };                    // none: he has none
  std::optional<std::uint32_t> clanBuilding(const std::string& id) const;  // its level; none: there is none

  // Points that come back, by the record's names: "expts"
  std::uint32_t points(const std::string& name, lobby::RegeneratingPool::Rate rate) const;
  // Refuses more than there can have been. Clients tell late what they have spent: it began `since` then, and
  // points may have come back meanwhile.
  void spend(const std::string& name, std::uint32_t amount, lobby::RegeneratingPool::Rate rate, double since);

  // Daily quests. Their progress in this change goes into an answer: "quest_update"
  void tellProgress(runtime::Record& answer) const;
  runtime::Record collect(const std::string& quest);  // pays its reward, once
  bool isDue(const std::string& quest) const;
  // Once it is known who he is and to which clan he belongs: that has its share of what he still gets. Gives
  // the sums of it, such as "softcurrency_gain"; null: there was nothing.
  runtime::Record beginDayIfDue();

 private:
  void share(std::uint32_t coins);
  lobby::RegeneratingPool pool(const std::string& name) const;
  void settle();
  void dissolveCopies(const std::string& card, runtime::Record& answer);
  void achieve(std::uint32_t category, std::uint32_t reached);
  void advanceQuest(std::string_view quest);
  runtime::Record progress_;
};

}  // namespace server
