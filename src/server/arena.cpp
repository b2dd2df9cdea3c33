#include "server/arena.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/rules/enums.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"
#include "runtime/lists.h"
#include "server/duel_rewards.h"
#include "server/game.h"
#include "server/shunning.h"

using lobby::UserKey;
using runtime::member, runtime::Record, runtime::toText, runtime::toUnsigned;

namespace server {

static constexpr std::size_t visiblePlaces = 6;
static constexpr double rotationInterval = 30e3;  // milliseconds until a hidden offer replaces a visible one

// Requests

// Returns why the player can't bet in the arena, as a code for the client; "" if the player can. Offers that
// nobody could accept would take one of the few visible places. Players below the top league can't bet
// because their lobbies have no arena.
std::string Arena::faultOf(const Seeker& seeker) const {
  static constexpr char arenaMap[] = "mode_arena";
  const bool isForArenaMap = seeker.maps == std::vector<std::string>{arenaMap};
  if (seeker.version != platform::StaticConfig::GAMEPLAY_VERSION) return "other_version";
  if (!isForArenaMap) return "other_board";
  if (seeker.league < lobby::LeagueType::TOP_LEAGUE) return "other_league";

  const Player& player = game_.player(seeker.player);
  if (!mayWin(player, seeker.bet)) return "won_enough";
  if (isShunned(player)) return "shunned";
  return "";
}

// Returns the answer for a player who can't bet in the arena: lobbies have messages for these cases. They
// show one message for all of them but "won_enough". Not set if the player can bet.
std::optional<Record> Arena::answerIfExcluded(const Seeker& seeker) {
  const std::string fault = faultOf(seeker);
  if (fault.empty()) return std::nullopt;
  game_.log.write(seeker.player + " can't bet in the arena: " + fault);
  return Record{{"result", fault}, {"won_a_day", game_.rules.value("rules.arena.won_a_day")}};
}

// Throws a Refusal if the player has too few coins for this bet, or is in a duel for another one.
void Arena::rejectUnlessAffordable(const std::string& player, std::uint32_t bet) {
  rejectUnless(game_.runningDuels.betOf(player) == 0, "the player is already in a duel for another bet");
  rejectUnless(game_.player(player).total("softcurrency") >= bet, "not enough");
}

// Handles a player's request to offer a fight for the coins in "bet".
Record Arena::create(const std::string& player, const Record& request) {
  Seeker seeker = game_.duels.seekerOf(player, request);
  seeker.bet = toUnsigned(member(request, "bet"));
  if (const std::optional<Record> answer = answerIfExcluded(seeker)) return *answer;
  rejectUnless(runtime::holds(platform::StaticConfig::ARENA_BETS, seeker.bet), "no such bet");
  rejectUnlessAffordable(player, seeker.bet);

  game_.duels.leave(player);  // also removes the player's previous offer
  offer(std::move(seeker));
  return {{"result", "success"}};
}

// Handles a player's request to accept an offer, and begins the duel. The result is "gone" if the offer
// doesn't exist any more.
Record Arena::accept(const std::string& player, const Record& request) {
  Seeker accepting = game_.duels.seekerOf(player, request);
  const std::uint32_t offerKey = toUnsigned(member(request, "key_lock"));
  const std::vector<const Offer*> all = offers();
  const auto accepted = std::ranges::find(all, offerKey, &Offer::key);
  if (accepted == all.end()) return {{"result", "gone"}};

  const Seeker opponent = (*accepted)->seeker;  // a copy, since the offer is removed below
  accepting.bet = opponent.bet;
  if (const std::optional<Record> answer = answerIfExcluded(accepting)) return *answer;
  rejectUnless(opponent.player != player, "the player's own bet");
  rejectUnlessAffordable(player, opponent.bet);
  if (!accepting.hasSameRules(opponent)) {
    game_.log.write(player + " can't accept the bet of " + opponent.player +
                    ": their games have different cards or rules");
    return {{"result", "other_cards"}};
  }

  leave(opponent.player);  // removes the offer
  // The opponent may have changed the deck since making the offer.
  const bool canOpponentFight = game_.player(opponent.player).deck().complete();
  if (!canOpponentFight) return {{"result", "gone"}};
  game_.duels.leave(player);  // also removes the player's own offer
  game_.duels.begin({opponent, accepting}, opponent.maps);
  return {{"result", "success"}};
}

// Offers

void Arena::offer(Seeker seeker) {
  const Player& player = game_.player(seeker.player);
  const Record& name = member(member(player.session(), UserKey::PERSONAL_DATA), "name");
  const std::uint32_t rating = toUnsigned(member(player.user(), UserKey::RATING));
  const std::uint32_t eloRating = toUnsigned(member(player.user(), UserKey::RATING_ELO));
  const std::uint32_t key = game_.randomBelow(1u << 31);  // a random id, by which clients accept the offer
  // Clients read these values by their positions.
  const Record publicData = {seeker.player, name, rating, eloRating, seeker.bet, key};
  // Clients show a notice about the new offer.
  game_.publish("/arena/newoffers", {{"offer", publicData.dump()}});

  add({.seeker = std::move(seeker),
       .publicData = runtime::share(publicData),
       .key = key,
       .visibleSince = game_.clock.milliseconds()});
  handleChangedOffers();
}

// Puts the offer into the first free place. If all visible places are taken, it is hidden.
void Arena::add(Offer offer) {
  const auto isFree = [](const Place& place) { return !place.has_value(); };
  const auto freePlace = std::ranges::find_if(visible_, isFree);
  if (freePlace != visible_.end()) {
    *freePlace = std::move(offer);
  } else if (visible_.size() < visiblePlaces) {
    visible_.emplace_back(std::move(offer));
  } else {
    hidden_.push_back(std::move(offer));
  }
}

// Removes the player's offer, if there is one. The first hidden offer takes its place.
void Arena::leave(const std::string& player) {
  const auto isPlayers = [&](const Offer& offer) { return offer.seeker.player == player; };
  const auto isPlayersPlace = [&](const Place& place) { return place && isPlayers(*place); };
  const auto place = std::ranges::find_if(visible_, isPlayersPlace);
  if (place == visible_.end()) {
    const bool wasHidden = std::erase_if(hidden_, isPlayers) > 0;
    if (wasHidden) handleChangedOffers();
    return;
  }

  place->reset();
  if (!hidden_.empty()) *place = takeFirstHidden();
  handleChangedOffers();
}

// Removes the first hidden offer and returns it, to be shown from now on.
Arena::Offer Arena::takeFirstHidden() {
  Offer offer = std::move(hidden_.front());
  hidden_.erase(hidden_.begin());
  offer.visibleSince = game_.clock.milliseconds();
  return offer;
}

// Hides the offer that has been visible longest behind all other hidden ones, and shows the first of these in
// its place.
void Arena::rotateOffers() {
  const auto visibleSince = [](const Place& place) { return place->visibleSince; };  // no place is free
  Place& visibleLongest = *std::ranges::min_element(visible_, /*comparison=*/{}, visibleSince);
  hidden_.push_back(std::move(*visibleLongest));
  visibleLongest = takeFirstHidden();
  handleChangedOffers();
}

std::vector<const Arena::Offer*> Arena::offers() const {
  std::vector<const Offer*> all;
  for (const Place& place : visible_) {
    if (place) all.push_back(&*place);
  }
  for (const Offer& offer : hidden_) all.push_back(&offer);
  return all;
}

std::uint32_t Arena::betOf(const std::string& player) const {
  for (const Offer* offer : offers()) {
    if (offer->seeker.player == player) return offer->seeker.bet;
  }
  return 0;
}

std::string Arena::room() const {
  Record room = Record::array();
  for (const Place& place : visible_) {
    const Record free;  // null, for which clients show a free place
    room.push_back(place ? *place->publicData : free);
  }
  for (const Offer& offer : hidden_) room.push_back(*offer.publicData);
  return room.dump();
}

// Sends the offers to all clients in the arena, and lets hidden offers take turns as long as there are some.
void Arena::handleChangedOffers() {
  game_.publish("/arena/room", {{"type", "roomupdate"}, {"msg", room()}});
  if (hidden_.empty()) {
    nextRotation_.cancel();
    return;
  }
  const bool isRotationScheduled = nextRotation_.pending();
  if (isRotationScheduled) return;
  nextRotation_ = game_.after(rotationInterval, [this] {
    if (!hidden_.empty()) rotateOffers();  // calls this function again, which schedules the next rotation
  });
}

}  // namespace server
