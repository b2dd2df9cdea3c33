#include "platform/vkontakte_mobile_api.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <nlohmann/json.hpp>

#include "platform/login_platform.h"
#include "runtime/log.h"
#include "runtime/text.h"

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;

static constexpr int mostFriends = 5000;  // in an answer of VKontakte
static constexpr char vkontakteFields[] =
    "id,first_name,last_name,sex,bdate,photo,photo_medium,photo_big,city,country";

// Years of 365 days since a date such as 31.12.1990; 0 for any other text
static std::int32_t ageSince(const std::string& date) {
  const std::vector<std::string> parts = runtime::split(date, ".");
  if (parts.size() != 3) return 0;
  const auto number = [&](int i) { return runtime::toInteger(std::string_view(parts[i])); };
  std::tm birth{};
  birth.tm_mday = number(0);
  birth.tm_mon = number(1) - 1;
  birth.tm_year = number(2) - 1900;
  birth.tm_isdst = -1;
  const double seconds = std::difftime(std::time(nullptr), std::mktime(&birth));
  constexpr double secondsPerYear = 365 * 86400.;
  return seconds > 0 ? static_cast<std::int32_t>(seconds / secondsPerYear) : 0;
}

static SocialNetworkUser parseUserData(const Record& data, const std::string& webHost) {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  user.first_name = toText(member(data, "first_name"));
  user.last_name = toText(member(data, "last_name"));
  user.page_url = webHost + "/id" + user.uid;
  constexpr int female = 1;
  user.is_man = runtime::toInteger(member(data, "sex")) != female;
  user.pic_small_url = toText(member(data, "photo"));
  user.pic_normal_url = toText(member(data, "photo_medium"));
  user.pic_big_url = toText(member(data, "photo_big"));
  if (user.pic_big_url.empty()) user.pic_big_url = user.pic_normal_url;
  user.age = ageSince(toText(member(data, "bdate")));
  const Record& city = member(member(data, "city"), "title");
  const Record& country = member(member(data, "country"), "title");
  const Record& location = city.is_null() ? country : city;
  if (!location.is_null()) user.location = toText(location);
  return user;
}

VkontakteMobileAPI::VkontakteMobileAPI(NativeExtension& extension, const NativeAppConfig& config)
    : extension_(extension),
      requests_(extension),
      config_(config),
      status_(extension.status.add(
          [this](const std::string& code, const std::string& eventData) { handleEvent(code, eventData); })) {}

std::uint32_t VkontakteMobileAPI::loginPlatform() const { return LoginPlatform::VKONTAKTE; }

std::uint32_t VkontakteMobileAPI::capabilities() const {
  using Can = SocialNetworkCapabilities;
  return Can::PUBLISH_STORY | Can::PUBLISH_USER_REQUEST | Can::FRIENDS_INVITATION |
         Can::API_BASED_INVITATION | Can::CAN_RETRIEVE_REQUEST_DATA | Can::STORY_SUPPORTS_PICTURE_ATTACHMENT;
}

// Calls

void VkontakteMobileAPI::api(const std::string& method, const NativeExtension::Arguments& parameters,
                             ResultCallback result) {
  const int listenerId = nextListenerId_;
  nextListenerId_++;
  resultCallbacks_[listenerId] = std::move(result);
  extension_.call("VK_request", {method, parameters.empty() ? Record() : Record(parameters), listenerId});
}

void VkontakteMobileAPI::handleEvent(const std::string& code, const std::string& eventData) {
  const NativeCall& call = *NativeCall::find("VK_request");
  if (code != call.success && code != call.failure) return;
  const Record answer = runtime::parseOrNull(eventData);
  const Record& listenerId = member(answer, "listenerID");
  constexpr int unknownId = -1;
  const auto entry =
      resultCallbacks_.find(listenerId.is_number() ? runtime::toInteger(listenerId) : unknownId);
  ASSERT(entry != resultCallbacks_.end(), "VKontakte answered a request that wasn't sent");

  const ResultCallback callback = std::move(entry->second);
  resultCallbacks_.erase(entry);
  callback(code == call.success ? member(answer, "response") : Record());
}

// Login

std::vector<std::string> VkontakteMobileAPI::readUidAndProof() {
  const Record answer = extension_.call("VK_userloggedin");
  return answer.is_string() ? runtime::split(answer.get<std::string>(), "\n") : std::vector<std::string>();
}

// An empty list or uid means that nobody is logged in. The proof may be missing.
static void answerLogin(const ILoginPlatformAPI::LoginCallback& answer,
                        const std::vector<std::string>& uidAndProof) {
  const bool isLoggedIn = !uidAndProof.empty() && !uidAndProof[0].empty(), hasProof = uidAndProof.size() > 1;
  if (!isLoggedIn) return answer(false, Record());
  answer(true, hasProof ? Record(uidAndProof[1]) : Record());
}

void VkontakteMobileAPI::login(LoginCallback answer) {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  const std::vector<std::string> uidAndProof = readUidAndProof();
  const bool isLoggedIn = !uidAndProof.empty();
  if (isLoggedIn) return answerLogin(answer, uidAndProof);

  // `eventData` contains the uid and the login proof, each in a line. It is null if the login has failed.
  const auto answerFromEvent = [answer = std::move(answer)](const std::string* eventData) {
    answerLogin(answer, eventData ? runtime::split(*eventData, "\n") : std::vector<std::string>());
  };
  requests_.ask("VK_login", {config_.VK_APP_PERMISSIONS}, answerFromEvent);
}

void VkontakteMobileAPI::logout() {
  ASSERT(!requests_.isPending("VK_login"), "a login is already pending");
  extension_.call("VK_logout");
}

std::optional<std::string> VkontakteMobileAPI::userLoggedIn() {
  const auto uidAndProof = readUidAndProof();
  return uidAndProof.empty() ? std::nullopt : std::optional(uidAndProof[0]);
}

void VkontakteMobileAPI::requestUserLoggedIn(UserCallback answer) {
  const std::optional<std::string> uid = userLoggedIn();
  if (!uid) return answer(std::nullopt);
  const auto answerFirst = [answer = std::move(answer)](const std::optional<Users>& users) {
    const bool isFound = users && !users->empty();
    answer(isFound ? std::optional(users->front()) : std::nullopt);
  };
  requestUsers(answerFirst, {*uid});
}

// Other players

struct VkontakteMobileAPI::Lookup {
  Uids uids;
  UsersCallback answer;
  std::size_t requested = 0;  // number of uids
  std::map<std::string, SocialNetworkUser> usersByUid;
};

void VkontakteMobileAPI::requestUsers(UsersCallback answer, const Uids& uids) {
  lookUp(std::make_shared<Lookup>(Lookup{.uids = uids, .answer = std::move(answer), .usersByUid = {}}));
}

void VkontakteMobileAPI::lookUp(std::shared_ptr<Lookup> lookup) {
  const auto next = lookup->uids.begin() + lookup->requested;
  const auto count = std::min<std::size_t>(100, lookup->uids.end() - next);
  if (count == 0) return answerLookup(*lookup);

  const Uids uids(next, next + count);
  lookup->requested += count;
  const auto storeUsersAndContinue = [this, lookup](const Record& users) {
    if (!users.is_array()) return lookup->answer(std::nullopt);
    for (const Record& data : users) {
      const SocialNetworkUser user = parseUserData(data, config_.VK_WEB_HOST);
      lookup->usersByUid[user.uid] = user;
    }
    lookUp(lookup);
  };
  api("users.get", {"user_ids", runtime::join(uids, ","), "fields", vkontakteFields}, storeUsersAndContinue);
}

void VkontakteMobileAPI::answerLookup(const Lookup& lookup) {
  Users users;
  for (const std::string& uid : lookup.uids) {
    const auto found = lookup.usersByUid.find(uid);
    if (found == lookup.usersByUid.end()) {
      users.emplace_back().uid = uid;
    } else {
      users.push_back(found->second);
    }
  }
  lookup.answer(users);
}

// Returns the friend lists of the current player. If a different player has logged in, the previous lists are
// discarded. Callbacks that wait for those are still called.
VkontakteMobileAPI::FriendLists& VkontakteMobileAPI::friends() {
  const std::string uid = userLoggedIn().value_or("");
  const bool isCached = friends_ && friends_->uid == uid;
  if (!isCached) {
    friends_ = std::make_shared<FriendLists>();
    friends_->uid = uid;
  }
  return *friends_;
}

// Calls `answer` when both lists have been fetched. Only the first waiting request fetches them, with its own
// limit for each list.
void VkontakteMobileAPI::fetchOrJoin(std::function<void(const FriendLists&)> answer, int max_count) {
  friends_->waiting.push_back(std::move(answer));
  const bool isFirst = friends_->waiting.size() == 1;
  if (isFirst) fetchFriends(max_count);
}

void VkontakteMobileAPI::fetchFriends(int max_count) {
  const std::shared_ptr<FriendLists> lists = friends_;  // which a different player may replace meanwhile
  fetchFriendList("request", max_count, [lists](const Users& playing) {
    lists->playing = playing;
    answerIfComplete(*lists);
  });
  fetchFriendList("invite", max_count, [lists](const Users& invitable) {
    lists->invitable = invitable;
    answerIfComplete(*lists);
  });
}

void VkontakteMobileAPI::fetchFriendList(const char* type, int max_count,
                                         std::function<void(const Users&)> store) {
  const auto parseAnswer = [this, store = std::move(store)](const Record& answer) {
    Users users;
    for (const Record& data : member(answer, "items")) {
      users.push_back(parseUserData(data, config_.VK_WEB_HOST));
    }
    store(users);
  };
  api("apps.getFriendsList",
      {"extended", 1, "fields", vkontakteFields, "type", type, "count", std::min(max_count, mostFriends)},
      parseAnswer);
}

// Answers the waiting requests if both lists have arrived.
void VkontakteMobileAPI::answerIfComplete(FriendLists& lists) {
  const bool isComplete = lists.playing && lists.invitable;
  if (!isComplete) return;
  const auto waiting = std::exchange(lists.waiting, {});
  for (const auto& answerRequest : waiting) answerRequest(lists);
}

static void limit(ISocialNetworkAPI::Users& users, int max_count) {
  if (users.size() > static_cast<std::size_t>(max_count)) users.resize(max_count);
}

void VkontakteMobileAPI::requestFriendList(UsersCallback answer, int max_count) {
  ASSERT(max_count == noLimit || max_count < mostFriends);  // VKontakte never sends more than `mostFriends`
  FriendLists& lists = friends();
  const auto answerFrom = [answer = std::move(answer), max_count](const FriendLists& fetched) {
    Users all = *fetched.playing;
    all.insert(all.end(), fetched.invitable->begin(), fetched.invitable->end());
    limit(all, max_count);  // since each of the two lists may contain that many
    answer(all);
  };
  const bool areCached = lists.playing && lists.invitable;
  if (areCached) return answerFrom(lists);
  fetchOrJoin(answerFrom, max_count);  // a fetch that is running already keeps its own limit
}

void VkontakteMobileAPI::requestAppFriendList(UsersCallback answer, int max_count) {
  FriendLists& lists = friends();
  const auto answerFrom = [answer = std::move(answer), max_count](const FriendLists& fetched) {
    Users playing = *fetched.playing;
    limit(playing, max_count);  // since a request with a higher limit may have fetched the list
    answer(playing);
  };
  if (lists.playing) return answerFrom(lists);  // cached
  fetchOrJoin(answerFrom, max_count);           // a fetch that is running already keeps its own limit
}

// Dialogs

void VkontakteMobileAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                              const std::string& text, const Uids& selected_uids,
                                              const std::string&) {
  ASSERT(selected_uids.size() == 1, "one friend at a time");
  api("apps.sendRequest", {"user_id", selected_uids[0], "text", text, "type", "invite"},
      [answer = std::move(answer), selected_uids](const Record& result) {
        const bool isSent = !result.is_null();
        answer(isSent ? std::optional(selected_uids) : std::nullopt);
      });
}

void VkontakteMobileAPI::showRequestDialog(std::function<void(bool)> answer, const Uids& target_uids,
                                           const std::string& text, const std::string& id,
                                           const std::string& value) {
  ASSERT(target_uids.size() == 1, "one friend at a time");
  const std::string key = id.empty() || value.empty() ? "none" : id + "__" + value;
  api("apps.sendRequest", {"user_id", target_uids[0], "text", text, "type", "request", "key", key},
      [answer = std::move(answer)](const Record& result) { answer(/*sent=*/!result.is_null()); });
}

void VkontakteMobileAPI::showFeedPublishDialog(std::function<void(bool)> answer, const std::string& title,
                                               const std::string& text,
                                               const FeedPostAttachment& attachment) {
  ASSERT(!requests_.isPending("VK_share"), "a post is being shared");
  const bool hasAddress = !attachment.img_url.empty();
  const bool hasPicture = hasAddress || attachment.bd_image;
  Record pictures;
  if (attachment.bd_image) {
    const std::string jpeg = attachment.bd_image->encodeJpeg(/*quality=*/90);
    pictures = Record::array({Record::binary({jpeg.begin(), jpeg.end()})});
  }
  const Record pictureTitle = hasPicture ? Record(title) : Record();
  const Record address = hasAddress ? Record(attachment.img_url) : Record();
  requests_.ask("VK_share", {text, pictureTitle, address, /*unused=*/Record(), pictures},
                [answer = std::move(answer)](const std::string* eventData) { answer(eventData != nullptr); });
}

}  // namespace platform
