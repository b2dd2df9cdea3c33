#include "platform/social_network.h"

#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"

namespace platform {

runtime::Record loginProof(const std::string* eventData) {
  if (!eventData) return nullptr;
  if (eventData->empty()) return runtime::Record::object();
  return *eventData;
}

// These are the defaults for networks that don't support a function.
void ISocialNetworkAPI::requestFriendList(UsersCallback answer, int) { answer(std::nullopt); }
void ISocialNetworkAPI::requestAppFriendList(UsersCallback answer, int) { answer(Users{}); }
void ISocialNetworkAPI::requestUsers(UsersCallback answer, const Uids&) { answer(std::nullopt); }

// For networks that can't invite friends
void ISocialNetworkAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                             const std::string&, const Uids&, const std::string&) {
  answer(std::nullopt);
}
// For networks that can't publish posts
void ISocialNetworkAPI::showFeedPublishDialog(std::function<void(bool)> answer, const std::string&,
                                              const std::string&, const FeedPostAttachment&) {
  answer(/*published=*/false);
}
// For networks that can't send requests to friends
void ISocialNetworkAPI::showRequestDialog(std::function<void(bool)> answer, const Uids&, const std::string&,
                                          const std::string&, const std::string&) {
  answer(/*sent=*/false);
}
std::string ISocialNetworkAPI::formatFeedPostResource(const std::string&) const { return {}; }

void findPlayers(net::BayeuxServerBackend& server, const ISocialNetworkAPI::Users& users,
                 ISocialNetworkAPI::UsersCallback answer) {
  if (users.empty()) return answer(users);
  runtime::Record uids = runtime::Record::array();
  for (const SocialNetworkUser& user : users) uids.push_back(user.uid);

  const auto answerPlayers = [users, answer](const runtime::RecordPtr& response) {
    if (!response) return answer(std::nullopt);  // the server doesn't answer
    ISocialNetworkAPI::Users players;
    // The server returns positions in the list of uids, such as [0, 3].
    for (const runtime::Record& position : runtime::member(*response, "result")) {
      const unsigned index = runtime::toUnsigned(position);
      if (index < users.size()) players.push_back(users[index]);
    }
    answer(players);
  };
  server.enqueueRequest("users.commands", {{"command", "detect_appfriends"}, {"uids", uids}}, answerPlayers);
}

}  // namespace platform
