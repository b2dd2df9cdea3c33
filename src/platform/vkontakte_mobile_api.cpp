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

// Parses the device's description of an account, such as "7\nproof". Not set if it contains no uid.
std::optional<VkontakteMobileAPI::Account> VkontakteMobileAPI::parseAccount(const std::string& text) {
  const std::vector<std::string> lines = runtime::split(text, "\n");
  if (lines.empty() || lines[0].empty()) return std::nullopt;
  Account account{.uid = lines[0], .proof = {}};
  if (lines.size() > 1) account.proof = lines[1];
  return account;
}

// Returns the account with which the player is logged in; not set if there is none.
std::optional<VkontakteMobileAPI::Account> VkontakteMobileAPI::accountLoggedIn() {
  const Record answer = extension_.call("VK_userloggedin");
  if (!answer.is_string()) return std::nullopt;
  return parseAccount(answer.get<std::string>());
}

// Reports the result of a login. Without an account, it has failed.
void VkontakteMobileAPI::answerLogin(const LoginCallback& answer, const std::optional<Account>& account) {
  Record proof;  // null if there is none
  if (account && account->proof) proof = *account->proof;
  answer(/*logged_in=*/account.has_value(), proof);
}

// Logs in. Calls back at once if the player is logged in already.
void VkontakteMobileAPI::login(LoginCallback answer) {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  const std::optional<Account> account = accountLoggedIn();
  if (account) return answerLogin(answer, account);

  const auto handleLoginEvent = [answer](const std::string* eventData) {
    const bool hasFailed = eventData == nullptr;
    answerLogin(answer, hasFailed ? std::nullopt : parseAccount(*eventData));
  };
  requests_.ask("VK_login", {config_.VK_APP_PERMISSIONS}, handleLoginEvent);
}

void VkontakteMobileAPI::logout() {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  extension_.call("VK_logout");
}

std::optional<std::string> VkontakteMobileAPI::userLoggedIn() {
  const std::optional<Account> account = accountLoggedIn();
  if (!account) return std::nullopt;
  return account->uid;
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
