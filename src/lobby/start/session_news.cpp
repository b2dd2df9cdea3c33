#include "lobby/start/session_news.h"

#include "lobby/client.h"

namespace lobby {

// What the player has gained, for analytics

void SessionNews::onEarned(const std::string& resource, std::uint32_t amount) {
  client_.track.CurrencyEarning(resource, amount);
}
void SessionNews::onRatingChanged(std::uint32_t rating, std::uint32_t league) {
  client_.track.RatingGained(rating, league);
}
void SessionNews::onLeagueEntered(std::uint32_t league) {
  client_.funnel.NewStage(platform::MainFunnelStages::LEAGUE_PREFIX + std::to_string(league));
}

// Values that an answer of the server contains

void SessionNews::onUnfetchedMail(bool waiting) {
  if (client_.session) client_.session->mailbox.has_unfetched_mail = waiting;
}
void SessionNews::onPendingHonor(std::uint32_t hundredths) {
  if (client_.session) client_.session->user.adjustPendingHonor(hundredths);
}
void SessionNews::onClanTreasury(std::uint32_t coins) {
  if (!client_.session) return;
  Clan* clan = client_.session->user_clan();
  if (!clan) return;

  // The treasury only shrinks when the leader builds something. Other members have to fetch the new data to
  // see the building.
  const bool has_leader_built = coins < clan->softcurrency;
  const bool is_leader = clan->leader_qvuid == client_.session->user.qvuid();
  clan->softcurrency = coins;
  if (has_leader_built && !is_leader) client_.requests.renewSessionWhenFree();
}
void SessionNews::onAchievements(std::uint32_t mask) {
  if (client_.session) client_.session->latest_server_achmask = mask;
}

}  // namespace lobby
