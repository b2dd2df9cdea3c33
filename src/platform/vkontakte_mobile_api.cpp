#include "platform/vkontakte_mobile_api.h"

#include <nlohmann/json.hpp>

#include "platform/login_platform.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace platform {

using runtime::Record;

VkontakteMobileAPI::VkontakteMobileAPI(NativeExtension& extension, const NativeAppConfig& config)
    : extension_(extension),
      config_(config),
      requests_(extension),
      vkontakteRequests_(extension),
      users_(vkontakteRequests_, config.VK_WEB_HOST) {}

std::uint32_t VkontakteMobileAPI::loginPlatform() const { return LoginPlatform::VKONTAKTE; }

std::uint32_t VkontakteMobileAPI::capabilities() const {
  using Can = SocialNetworkCapabilities;
  return Can::PUBLISH_STORY | Can::PUBLISH_USER_REQUEST | Can::FRIENDS_INVITATION |
         Can::API_BASED_INVITATION | Can::CAN_RETRIEVE_REQUEST_DATA | Can::STORY_SUPPORTS_PICTURE_ATTACHMENT;
}

// Login

std::vector<std::string> VkontakteMobileAPI::readUidAndProof() {
  const Record answer = extension_.call("VK_userloggedin");  // such as "7\nproof"
  if (!answer.is_string()) return {};
  return runtime::split(answer.get<std::string>(), "\n");
}

// Reports the result of a login. An empty list or uid means that nobody is logged in. The proof may be
// missing.
static void answerLogin(const ILoginPlatformAPI::LoginCallback& answer,
                        const std::vector<std::string>& uidAndProof) {
  const bool isLoggedIn = !uidAndProof.empty() && !uidAndProof[0].empty();
  if (!isLoggedIn) return answer(/*logged_in=*/false, Record());

  Record proof;
  if (uidAndProof.size() > 1) proof = uidAndProof[1];
  answer(/*logged_in=*/true, proof);
}

// Logs in. Calls back at once if the player is logged in already.
void VkontakteMobileAPI::login(LoginCallback answer) {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  const std::vector<std::string> uidAndProof = readUidAndProof();
  const bool isAlreadyLoggedIn = !uidAndProof.empty();
  if (isAlreadyLoggedIn) return answerLogin(answer, uidAndProof);

  const auto handleLoginEvent = [answer](const std::string* eventData) {
    const bool hasFailed = eventData == nullptr;
    if (hasFailed) return answerLogin(answer, {});
    answerLogin(answer, runtime::split(*eventData, "\n"));  // the uid and the proof, each in a line
  };
  requests_.ask("VK_login", {config_.VK_APP_PERMISSIONS}, handleLoginEvent);
}

void VkontakteMobileAPI::logout() {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  extension_.call("VK_logout");
}

std::optional<std::string> VkontakteMobileAPI::userLoggedIn() {
  const std::vector<std::string> uidAndProof = readUidAndProof();
  if (uidAndProof.empty()) return std::nullopt;
  return uidAndProof[0];
}

// Requests the profile of the player who is logged in.
void VkontakteMobileAPI::requestUserLoggedIn(UserCallback answer) {
  const std::optional<std::string> uid = userLoggedIn();
  if (!uid) return answer(std::nullopt);
  const auto answerFirst = [answer](const std::optional<Users>& users) {
    const bool isFound = users && !users->empty();
    if (!isFound) return answer(std::nullopt);
    answer(users->front());
  };
  requestUsers(answerFirst, {*uid});
}

// Other players

void VkontakteMobileAPI::requestUsers(UsersCallback answer, const Uids& uids) {
  users_.find(uids, std::move(answer));
}

void VkontakteMobileAPI::requestFriendList(UsersCallback answer, int maxCount) {
  users_.findAllFriends(userLoggedIn().value_or(""), maxCount, std::move(answer));
}

void VkontakteMobileAPI::requestAppFriendList(UsersCallback answer, int maxCount) {
  users_.findPlayingFriends(userLoggedIn().value_or(""), maxCount, std::move(answer));
}

// Dialogs

void VkontakteMobileAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                              const std::string& text, const Uids& selectedUids,
                                              const std::string&) {
  ASSERT(selectedUids.size() == 1, "one friend at a time");
  const auto handleResult = [answer, selectedUids](const Record& result) {
    const bool isSent = !result.is_null();
    if (!isSent) return answer(std::nullopt);
    answer(selectedUids);
  };
  vkontakteRequests_.api("apps.sendRequest", {"user_id", selectedUids[0], "text", text, "type", "invite"},
                         handleResult);
}

// Sends a request to exactly one friend. `id` and `value` say what it is about.
void VkontakteMobileAPI::showRequestDialog(std::function<void(bool)> answer, const Uids& targetUids,
                                           const std::string& text, const std::string& id,
                                           const std::string& value) {
  ASSERT(targetUids.size() == 1, "one friend at a time");
  std::string key = "none";
  if (!id.empty() && !value.empty()) key = id + "__" + value;

  const auto handleResult = [answer](const Record& result) {
    const bool isSent = !result.is_null();
    answer(isSent);
  };
  vkontakteRequests_.api("apps.sendRequest",
                         {"user_id", targetUids[0], "text", text, "type", "request", "key", key},
                         handleResult);
}

// Lets the player publish a post. Its picture is on the web or was generated by the game.
void VkontakteMobileAPI::showFeedPublishDialog(std::function<void(bool)> answer, const std::string& title,
                                               const std::string& text,
                                               const FeedPostAttachment& attachment) {
  ASSERT(!requests_.isPending("VK_share"), "a post is being shared");
  Record address;  // of a picture on the web; null if there is none
  if (!attachment.img_url.empty()) address = attachment.img_url;
  Record pictures;  // a list with a generated picture; null if there is none
  if (attachment.bd_image) {
    const std::string jpeg = attachment.bd_image->encodeJpeg(/*quality=*/90);
    pictures = Record::array({Record::binary({jpeg.begin(), jpeg.end()})});
  }
  Record pictureTitle;  // null if there is no picture
  const bool hasPicture = !address.is_null() || !pictures.is_null();
  if (hasPicture) pictureTitle = title;

  requests_.perform("VK_share", {text, pictureTitle, address, /*unused=*/Record(), pictures},
                    std::move(answer));
}

}  // namespace platform
