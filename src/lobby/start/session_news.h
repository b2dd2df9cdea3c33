// Receives news about the player who is logged in. Gains are reported to analytics, and values that the
// server adds to its answers update the session.
#pragma once

#include "lobby/data/user.h"
#include "net/server.h"

namespace lobby {

class Client;

class SessionNews : public PlayerNews, public net::AnswerNews {
 public:
  explicit SessionNews(Client& client) : client_(client) {}

 private:
  void onEarned(const std::string& resource, std::uint32_t amount) override;
  void onRatingChanged(std::uint32_t rating, std::uint32_t league) override;
  void onLeagueEntered(std::uint32_t league) override;

  void onUnfetchedMail(bool waiting) override;
  void onPendingHonor(std::uint32_t hundredths) override;
  void onClanTreasury(std::uint32_t coins) override;
  void onAchievements(std::uint32_t mask) override;

  Client& client_;
};

}  // namespace lobby
