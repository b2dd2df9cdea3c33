#include "platform/social_network.h"

#include <nlohmann/json.hpp>

namespace platform {

runtime::Record loginProof(const std::string* carried) {
  if (!carried) return nullptr;
  return carried->empty() ? runtime::Record::object() : runtime::Record(*carried);
}

void ISocialNetworkAPI::requestFriendList(UsersAnswer answer, int) { answer({}); }
void ISocialNetworkAPI::requestAppFriendList(UsersAnswer answer, int) { answer(Users{}); }
void ISocialNetworkAPI::requestUsers(UsersAnswer answer, const Uids&) { answer({}); }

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

}  // namespace platform
