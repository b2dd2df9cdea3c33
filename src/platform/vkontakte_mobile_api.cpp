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

// Years of 365 days since a date such as "31.12.1990"; 0 without a year
static std::int32_t ageSince(const std::string& date) {
  const std::vector<std::string> dayMonthYear = runtime::split(date, ".");
  if (dayMonthYear.size() != 3) return 0;  // some birthdays have no year
  const auto number = [&](int i) { return runtime::toInteger(std::string_view(dayMonthYear[i])); };
  std::tm birth{};
  birth.tm_mday = number(0);
  birth.tm_mon = number(1) - 1;      // 0 stands for January
  birth.tm_year = number(2) - 1900;  // counted from 1900
  birth.tm_isdst = -1;               // `mktime` finds out whether it was summer time

  const double seconds = std::difftime(std::time(nullptr), std::mktime(&birth));
  if (seconds <= 0) return 0;
  constexpr double secondsPerYear = 365 * 86400.;
  return static_cast<std::int32_t>(seconds / secondsPerYear);
}

// Reads a player's profile from a record of VKontakte. `webHost` is the address of its website.
static SocialNetworkUser parseUserData(const Record& data, const std::string& webHost) {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  user.first_name = toText(member(data, "first_name"));
  user.last_name = toText(member(data, "last_name"));
  user.page_url = webHost + "/id" + user.uid;
  user.age = ageSince(toText(member(data, "bdate")));
  constexpr int female = 1;
  user.is_man = runtime::toInteger(member(data, "sex")) != female;

  user.pic_small_url = toText(member(data, "photo"));
  user.pic_normal_url = toText(member(data, "photo_medium"));
  user.pic_big_url = toText(member(data, "photo_big"));
  if (user.pic_big_url.empty()) user.pic_big_url = user.pic_normal_url;

  // The location is the city or, if that is unknown, the country.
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

// Sends a request to VKontakte. Its result arrives later as an event, which contains the listener's id.
void VkontakteMobileAPI::api(const std::string& method, const NativeExtension::Arguments& parameters,
                             ResultCallback result) {
  const int listenerId = nextListenerId_;
  nextListenerId_++;
  resultCallbacks_[listenerId] = std::move(result);

  Record parameterList;  // null if there are none
  if (!parameters.empty()) parameterList = parameters;
  extension_.call("VK_request", {method, parameterList, listenerId});
}

// Called for every event of the device. Passes the result of a request on to its callback.
void VkontakteMobileAPI::handleEvent(const std::string& code, const std::string& eventData) {
  const NativeCall& call = *NativeCall::find("VK_request");
  const bool isSuccess = code == call.success;
  const bool isFailure = code == call.failure;
  if (!isSuccess && !isFailure) return;  // another event

  const Record answer = runtime::parseOrNull(eventData);
  const Record& listenerId = member(answer, "listenerID");
  int id = -1;  // no callback has this id
  if (listenerId.is_number()) id = runtime::toInteger(listenerId);
  const auto entry = resultCallbacks_.find(id);
  ASSERT(entry != resultCallbacks_.end(), "VKontakte answered a request that wasn't sent");

  const ResultCallback callback = std::move(entry->second);
  resultCallbacks_.erase(entry);
  callback(isSuccess ? member(answer, "response") : Record());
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

// A request for any number of users, who are looked up in several steps
struct VkontakteMobileAPI::Lookup {
  Uids uids;
  UsersCallback answer;
  std::size_t numRequested = 0;                         // how many of the uids have been requested so far
  std::map<std::string, SocialNetworkUser> usersByUid;  // the users that were found
};

void VkontakteMobileAPI::requestUsers(UsersCallback answer, const Uids& uids) {
  const auto lookup = std::make_shared<Lookup>();
  lookup->uids = uids;
  lookup->answer = answer;
  lookUp(lookup);
}

// Requests the next hundred users, and then calls itself for the others. After the last one, calls back.
void VkontakteMobileAPI::lookUp(std::shared_ptr<Lookup> lookup) {
  constexpr std::size_t mostAtOnce = 100;
  const std::size_t numLeft = lookup->uids.size() - lookup->numRequested;
  const std::size_t count = std::min(mostAtOnce, numLeft);
  if (count == 0) return answerLookup(*lookup);

  const auto begin = lookup->uids.begin() + static_cast<std::ptrdiff_t>(lookup->numRequested);
  const auto end = begin + static_cast<std::ptrdiff_t>(count);
  const Uids uids(begin, end);
  lookup->numRequested += count;
  const auto storeUsersAndContinue = [this, lookup](const Record& users) {
    const bool hasFailed = !users.is_array();
    if (hasFailed) return lookup->answer(std::nullopt);
    for (const Record& data : users) {
      const SocialNetworkUser user = parseUserData(data, config_.VK_WEB_HOST);
      lookup->usersByUid[user.uid] = user;
    }
    lookUp(lookup);
  };
  api("users.get", {"user_ids", runtime::join(uids, ","), "fields", vkontakteFields}, storeUsersAndContinue);
}

// Calls back with a user for each requested uid, in the same order.
void VkontakteMobileAPI::answerLookup(const Lookup& lookup) {
  Users users;
  for (const std::string& uid : lookup.uids) {
    SocialNetworkUser user;
    user.uid = uid;  // nothing else is known if the user wasn't found
    const auto found = lookup.usersByUid.find(uid);
    if (found != lookup.usersByUid.end()) user = found->second;
    users.push_back(user);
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

// Calls `answer` when both friend lists have been fetched. If a fetch is running already, waits for its
// result instead of starting another one. `maxCount` only matters for a new fetch: it limits the length of
// each list.
void VkontakteMobileAPI::fetchOrJoin(std::function<void(const FriendLists&)> answer, int maxCount) {
  friends_->waiting.push_back(std::move(answer));
  const bool isFirst = friends_->waiting.size() == 1;
  if (isFirst) fetchFriends(maxCount);
}

// Fetches the friends who play the game and those who could be invited. Their answers arrive in any order.
void VkontakteMobileAPI::fetchFriends(int maxCount) {
  // The callbacks keep these lists, since `friends_` is replaced if a different player logs in meanwhile.
  const std::shared_ptr<FriendLists> lists = friends_;
  const auto storePlaying = [lists](const Users& playing) {
    lists->playing = playing;
    answerIfComplete(*lists);
  };
  const auto storeInvitable = [lists](const Users& invitable) {
    lists->invitable = invitable;
    answerIfComplete(*lists);
  };
  fetchFriendList("request", maxCount, storePlaying);
  fetchFriendList("invite", maxCount, storeInvitable);
}

// Fetches friends of one type, and calls `store` with them. After a failure, the list is empty.
void VkontakteMobileAPI::fetchFriendList(const char* type, int maxCount,
                                         std::function<void(const Users&)> store) {
  const auto parseAnswer = [this, store](const Record& answer) {
    Users users;
    for (const Record& data : member(answer, "items")) {
      users.push_back(parseUserData(data, config_.VK_WEB_HOST));
    }
    store(users);
  };
  const int count = std::min(maxCount, mostFriends);
  api("apps.getFriendsList", {"extended", 1, "fields", vkontakteFields, "type", type, "count", count},
      parseAnswer);
}

// Answers the waiting requests if both lists have arrived.
void VkontakteMobileAPI::answerIfComplete(FriendLists& lists) {
  const bool isComplete = lists.playing && lists.invitable;
  if (!isComplete) return;
  const auto waiting = std::exchange(lists.waiting, {});  // so that each request is answered only once
  for (const auto& answerRequest : waiting) answerRequest(lists);
}

// Removes surplus users from the end of the list.
static void limit(ISocialNetworkAPI::Users& users, int maxCount) {
  const auto longest = static_cast<std::size_t>(maxCount);
  if (users.size() > longest) users.resize(longest);
}

// Requests the friends who play the game, followed by those who could be invited.
void VkontakteMobileAPI::requestFriendList(UsersCallback answer, int maxCount) {
  ASSERT(maxCount == noLimit || maxCount < mostFriends);  // VKontakte never sends more than `mostFriends`
  const auto answerFrom = [answer, maxCount](const FriendLists& lists) {
    Users all = *lists.playing;
    all.insert(all.end(), lists.invitable->begin(), lists.invitable->end());
    limit(all, maxCount);  // since each of the two lists may contain that many
    answer(all);
  };
  const FriendLists& cached = friends();
  const bool isCached = cached.playing && cached.invitable;
  if (isCached) return answerFrom(cached);
  fetchOrJoin(answerFrom, maxCount);
}

// Requests the friends who play the game.
void VkontakteMobileAPI::requestAppFriendList(UsersCallback answer, int maxCount) {
  const auto answerFrom = [answer, maxCount](const FriendLists& lists) {
    Users playing = *lists.playing;
    limit(playing, maxCount);  // the list may come from an earlier request with a higher limit
    answer(playing);
  };
  const FriendLists& cached = friends();
  const bool isCached = cached.playing.has_value();
  if (isCached) return answerFrom(cached);
  fetchOrJoin(answerFrom, maxCount);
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
  api("apps.sendRequest", {"user_id", selectedUids[0], "text", text, "type", "invite"}, handleResult);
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
  api("apps.sendRequest", {"user_id", targetUids[0], "text", text, "type", "request", "key", key},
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
