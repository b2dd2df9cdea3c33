#include "platform/social_network.h"

#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"

namespace platform {

runtime::Record loginProof(const std::string* eventData) {
  if (!eventData) return nullptr;
  return eventData->empty() ? runtime::Record::object() : runtime::Record(*eventData);
}

void ISocialNetworkAPI::requestFriendList(UsersCallback answer, int) { answer({}); }
void ISocialNetworkAPI::requestAppFriendList(UsersCallback answer, int) { answer(Users{}); }
void ISocialNetworkAPI::requestUsers(UsersCallback answer, const Uids&) { answer({}); }

void ISocialNetworkAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                             const std::string&, const Uids&, const std::string&) {
  answer({});
}
void ISocialNetworkAPI::showFeedPublishDialog(std::function<void(bool)> answer, const std::string&,
                                              const std::string&, const FeedPostAttachment&) {
  answer(false);
}
void ISocialNetworkAPI::showRequestDialog(std::function<void(bool)> answer, const Uids&, const std::string&,
                                          const std::string&, const std::string&) {
  answer(false);
}
std::string ISocialNetworkAPI::formatFeedPostResource(const std::string&) const { return {}; }

// The server answers with indices in the list of uids.
void findPlayers(net::BayeuxServerBackend& server, const ISocialNetworkAPI::Users& users,
                 ISocialNetworkAPI::UsersCallback answer) {
  if (users.empty()) return answer(users);
  runtime::Record uids = runtime::Record::array();
  for (const SocialNetworkUser& user : users) uids.push_back(user.uid);
  server.enqueueRequest("users.commands", {{"command", "detect_appfriends"}, {"uids", uids}},
                        [users, answer = std::move(answer)](const runtime::RecordPtr& found) {
                          if (!found) return answer({});
                          ISocialNetworkAPI::Users playing;
                          for (const runtime::Record& place : runtime::member(*found, "result")) {
                            if (const unsigned i = runtime::toUnsigned(place); i < users.size()) {
                              playing.push_back(users[i]);
                            }
                          }
                          answer(playing);
                        });
}

}  // namespace platform
