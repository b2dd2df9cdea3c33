#include "platform/facebook_mobile_api.h"

#include <algorithm>
#include <ctime>
#include <nlohmann/json.hpp>

#include "platform/login_platform.h"
#include "runtime/text.h"

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;

static constexpr char facebookFields[] = "id,first_name,last_name,picture";

static Record parsed(const std::string* json) { return json ? runtime::parseOrNull(*json) : Record(); }

FacebookMobileAPI::FacebookMobileAPI(NativeExtension& extension, const NativeAppConfig& config,
                                     std::string language)
    : extension_(extension), requests_(extension), config_(config), language_(std::move(language)) {}

std::uint32_t FacebookMobileAPI::loginPlatform() const { return LoginPlatform::FACEBOOK; }

std::uint32_t FacebookMobileAPI::capabilities() const {
  using Can = SocialNetworkCapabilities;
  return Can::PUBLISH_STORY | Can::PUBLISH_USER_REQUEST | Can::FRIENDS_INVITATION |
         Can::CAN_RETRIEVE_REQUEST_DATA;
}

void FacebookMobileAPI::graph(const std::string& path,
                              const std::vector<std::pair<std::string, std::string>>& parameters,
                              ResultCallback result, const std::string& method) {
  NativeExtension::Arguments arguments{method, path};
  for (const auto& [key, value] : parameters) {
    arguments.push_back(key);
    arguments.push_back(value);
  }
  const auto heard = [result](const std::string* eventData) { result(parsed(eventData)); };
  if (!requests_.askForResult("FB_api", arguments, heard)) result(Record());
}

void FacebookMobileAPI::login(LoginCallback answer) {
  const std::string ids = toText(extension_.call("FB_startuprequestids"));
  if (ids.empty()) return logIn(std::move(answer));
  graph("", {{"ids", ids}}, [this, ids, answer = std::move(answer)](const Record& requests) {
    if (requests.is_object() && !requests.contains("error")) {
      startupArguments_.clear();
      for (const Record& request : requests) {
        const std::string text = toText(member(request, "data"));
        const Record data = parsed(&text);
        if (!member(data, "request_id").is_null()) {
          startupArguments_.emplace_back(toText(member(data, "request_id")),
                                         toText(member(data, "request_value")));
        }
      }
      graph(
          "", {{"ids", ids}}, [](const Record&) {}, "DELETE");
    }
    logIn(answer);
  });
}

void FacebookMobileAPI::logIn(LoginCallback answer) {
  if (requests_.isPending("FB_login")) return answer(false, Record());
  requests_.ask("FB_login", {config_.FB_APP_PERMISSIONS, config_.FB_APP_PERMISSIONS_TYPE},
                [answer = std::move(answer)](const std::string* eventData) {
                  answer(eventData, loginProof(eventData));
                });
}

void FacebookMobileAPI::logout() { extension_.call("FB_logout"); }

std::optional<std::string> FacebookMobileAPI::userLoggedIn() {
  const Record profile = extension_.call("FB_userloggedin");
  return profile.is_string() ? std::optional(profile.get<std::string>()) : std::nullopt;
}

void FacebookMobileAPI::requestUserLoggedIn(UserCallback answer) {
  const std::optional<std::string> profile = userLoggedIn();
  const Record data = parsed(profile ? &*profile : nullptr);
  if (!data.is_object()) return answer({});
  const SocialNetworkUser user = parseUserData(data);
  setPlayer(user.uid);
  answer(user);
}

void FacebookMobileAPI::setPlayer(const std::string& uid) {
  if (uid != uid_) appFriends_.reset();
  uid_ = uid;
}

SocialNetworkUser FacebookMobileAPI::parseUserData(const Record& data) const {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  user.first_name = toText(member(data, "first_name"));
  user.last_name = toText(member(data, "last_name"));
  if (const Record& picture = member(data, "mobile_profile_pic"); picture.is_string()) {
    user.setPicture(picture.get<std::string>());
  } else {
    const std::string address = config_.FB_GRAPH_HOST + "/" + user.uid + "/picture?type=";
    user.pic_small_url = address + "small";
    user.pic_normal_url = address + "normal";
    user.pic_big_url = address + "large";
  }
  // The birthday consists of month, day and year. The age is computed from the year alone.
  const std::vector<std::string> birthday = runtime::split(toText(member(data, "birthday")), "/");
  if (const int year = birthday.size() == 3 ? runtime::toInteger(std::string_view(birthday[2])) : 0;
      year > 0) {
    const std::time_t now = std::time(nullptr);
    user.age = std::localtime(&now)->tm_year + 1900 - year;
  }
  return user;
}

std::optional<ISocialNetworkAPI::Users> FacebookMobileAPI::parseUsers(const Record& answer) const {
  const Record& data = member(answer, "data");
  if (!data.is_array()) return {};
  Users users;
  for (const Record& user : data) users.push_back(parseUserData(user));
  return users;
}

void FacebookMobileAPI::requestAppFriendList(UsersCallback answer, int max_count) {
  if (appFriends_) return answer(appFriends_);
  graph("/me/friends", {{"limit", std::to_string(max_count)}, {"fields", facebookFields}},
        [this, asker = uid_, answer = std::move(answer)](const Record& friends) {
          const std::optional<Users> users = parseUsers(friends);
          if (asker == uid_) appFriends_ = users;
          answer(users);
        });
}

void FacebookMobileAPI::requestFriendList(UsersCallback answer, int max_count) {
  graph("/me/invitable_friends", {{"limit", std::to_string(max_count)}, {"fields", facebookFields}},
        [this, answer = std::move(answer)](const Record& friends) {
          const std::optional<Users> invitable = parseUsers(friends);
          if (!invitable) return answer({});
          requestAppFriendList(
              [all = *invitable, answer](const std::optional<Users>& playing) mutable {
                if (playing) all.insert(all.end(), playing->begin(), playing->end());
                answer(all);
              },
              noLimit);
        });
}

void FacebookMobileAPI::requestUsers(UsersCallback answer, const Uids& uids) {
  graph("", {{"ids", runtime::join(uids, ",")}, {"fields", facebookFields}},
        [this, uids, answer = std::move(answer)](const Record& found) {
          const Record& records = member(found, "response");
          if (!records.is_structured()) return answer({});
          Users users;
          for (const std::string& uid : uids) {
            users.emplace_back().uid = uid;
            for (const Record& record : records) {
              if (toText(member(record, "id")) == uid) users.back() = parseUserData(record);
            }
          }
          answer(users);
        });
}

void FacebookMobileAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                             const std::string&, const Uids&, const std::string&) {
  requests_.ask("FB_appinvite", {config_.STORE_APP_URL, config_.FB_APP_INVITE_BANNER_URL},
                // Facebook doesn't report who was invited.
                [answer = std::move(answer)](const std::string*) { answer({}); });
}

void FacebookMobileAPI::showFeedPublishDialog(std::function<void(bool)> answer, const std::string&,
                                              const std::string& text, const FeedPostAttachment& attachment) {
  requests_.ask("FB_share", {text, attachment.img_url},
                [answer = std::move(answer)](const std::string* eventData) { answer(eventData); });
}

void FacebookMobileAPI::showRequestDialog(std::function<void(bool)> answer, const Uids& target_uids,
                                          const std::string& text, const std::string& id,
                                          const std::string& value) {
  requests_.ask("FB_apprequest", {text, target_uids, id, value},
                [answer = std::move(answer)](const std::string* eventData) { answer(eventData); });
}

void FacebookMobileAPI::parseStartupArguments(
    const std::function<void(const std::string&, const std::string&)>& call) {
  for (const auto& [key, value] : startupArguments_) call(key, value);
}

std::string FacebookMobileAPI::formatFeedPostResource(const std::string& uri) const {
  const std::size_t point = std::min(uri.rfind('.'), uri.size());
  return config_.FB_BASE_IMAGE_PATH + uri.substr(0, point) + "_" + language_ + uri.substr(point);
}

}  // namespace platform
