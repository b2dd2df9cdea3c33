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

static constexpr std::ptrdiff_t visiblePlaces = 6;
static constexpr double rotationInterval = 30e3;  // milliseconds until a hidden offer replaces a visible one

// Rejects bets that nobody could accept, because lobbies show only a few offers, and such offers would hide
// the others. Players below the top league are rejected because their lobbies have no arena.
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

// Returns the reason as the answer's result. Lobbies show one message for all reasons but "won_enough".
Record Arena::answerWithFault(const std::string& player, const std::string& fault) {
  game_.log.write(player + " can't bet in the arena: " + fault);
  return {{"result", fault}, {"won_a_day", game_.rules.value("rules.arena.won_a_day")}};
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
  // Lobbies have a message for this fault, so it becomes the result. The other faults throw a Refusal.
  const std::string fault = faultOf(seeker);
  if (!fault.empty()) return answerWithFault(player, fault);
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
  const std::optional<Seeker> opponent = findSeeker(offerKey);
  if (!opponent) return {{"result", "gone"}};

  accepting.bet = opponent->bet;
  // Lobbies have a message for this fault, so it becomes the result. The other faults throw a Refusal.
  const std::string fault = faultOf(accepting);
  if (!fault.empty()) return answerWithFault(player, fault);
  rejectUnless(opponent->player != player, "the player's own bet");
  rejectUnlessAffordable(player, opponent->bet);

  leave(opponent->player);  // removes the offer
  // The opponent may have changed the deck since making the offer.
  const bool canOpponentFight = game_.player(opponent->player).deck().complete();
  if (!canOpponentFight) return {{"result", "gone"}};
  game_.duels.leave(player);  // also removes the player's own offer
  game_.duels.begin({*opponent, accepting}, opponent->maps);
  return {{"result", "success"}};
}

// Returns the player who has made the offer with this key; not set if there is no such offer.
std::optional<Seeker> Arena::findSeeker(std::uint32_t offerKey) const {
  for (const Place& place : places_) {
    if (place && place->key == offerKey) return place->seeker;
  }
  return std::nullopt;
}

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

  addToFirstFreePlace({.seeker = std::move(seeker),
                       .publicData = runtime::share(publicData),
                       .key = key,
                       .visibleSince = game_.clock.milliseconds()});
  handleChangedOffers();
}

// If no place is free, adds one at the end.
void Arena::addToFirstFreePlace(Offer offer) {
  for (Place& place : places_) {
    if (place) continue;
    place = std::move(offer);
    return;
  }
  places_.emplace_back(std::move(offer));
}

bool Arena::hasHiddenOffers() const { return std::ssize(places_) > visiblePlaces; }

// Removes the player's offer, if there is one.
void Arena::leave(const std::string& player) {
  const auto hasPlayersOffer = [&](const Place& place) { return place && place->seeker.player == player; };
  const auto place = std::ranges::find_if(places_, hasPlayersOffer);
  if (place == places_.end()) return;

  // The first places are visible, and their offers stay in place. The hidden offers follow without gaps.
  const auto index = place - places_.begin();
  const bool isHidden = index >= visiblePlaces;
  if (isHidden) {
    places_.erase(place);
  } else if (hasHiddenOffers()) {
    swapWithFirstHidden(*place);
    places_.erase(places_.begin() + visiblePlaces);  // the player's offer, which is now the first hidden one
  } else {
    place->reset();  // the place is free now
  }
  handleChangedOffers();
}

// Shows the first hidden offer in this place, which may be empty, and hides what was there.
void Arena::swapWithFirstHidden(Place& visible) {
  Place& firstHidden = places_[visiblePlaces];
  std::swap(visible, firstHidden);
  visible->visibleSince = game_.clock.milliseconds();
}

// Hides the offer that has been visible longest, and shows the first hidden one in its place. The newly
// hidden offer becomes the last of the hidden ones. Call it only if there are hidden offers.
void Arena::rotateOffers() {
  // While there are hidden offers, no visible place is empty.
  const auto firstHidden = places_.begin() + visiblePlaces;
  const auto isVisibleLonger = [](const Place& one, const Place& other) {
    return one->visibleSince < other->visibleSince;
  };
  const auto visibleLongest = std::min_element(places_.begin(), firstHidden, isVisibleLonger);
  swapWithFirstHidden(*visibleLongest);

  const auto secondHidden = firstHidden + 1;
  std::rotate(firstHidden, secondHidden, places_.end());  // moves the first hidden offer to the end
  handleChangedOffers();
}

std::uint32_t Arena::betOf(const std::string& player) const {
  for (const Place& place : places_) {
    if (place && place->seeker.player == player) return place->seeker.bet;
  }
  return 0;
}

std::string Arena::room() const {
  Record room = Record::array();
  for (const Place& place : places_) {
    if (place) {
      room.push_back(*place->publicData);
    } else {
      room.push_back(Record());  // clients show a free place for null
    }
  }
  return room.dump();
}

// Sends the offers to all clients in the arena, and lets hidden offers take turns as long as there are some.
void Arena::handleChangedOffers() {
  game_.publish("/arena/room", {{"type", "roomupdate"}, {"msg", room()}});
  if (!hasHiddenOffers()) {
    nextRotation_.cancel();
    return;
  }
  const bool isRotationScheduled = nextRotation_.pending();
  if (isRotationScheduled) return;
  nextRotation_ = game_.after(rotationInterval, [this] {
    if (hasHiddenOffers()) rotateOffers();  // calls this function again, which schedules the next rotation
  });
}

}  // namespace server
