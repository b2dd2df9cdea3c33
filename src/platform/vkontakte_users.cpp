#include "platform/vkontakte_users.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <nlohmann/json.hpp>
#include <utility>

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

// Reads a player's profile from a record of VKontakte.
SocialNetworkUser VkontakteUsers::parseUserData(const Record& data) const {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  user.first_name = toText(member(data, "first_name"));
  user.last_name = toText(member(data, "last_name"));
  user.page_url = webHost_ + "/id" + user.uid;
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

// Users by their ids

// A request for any number of users, who are looked up in several steps
struct VkontakteUsers::Lookup {
  Uids uids;
  UsersCallback answer;
  std::size_t numRequested = 0;                         // how many of the uids have been requested so far
  std::map<std::string, SocialNetworkUser> usersByUid;  // the users that were found
};

void VkontakteUsers::find(const Uids& uids, UsersCallback answer) {
  const auto lookup = std::make_shared<Lookup>();
  lookup->uids = uids;
  lookup->answer = std::move(answer);
  lookUp(lookup);
}

// Requests the next hundred users, and then calls itself for the others. After the last one, calls back.
void VkontakteUsers::lookUp(std::shared_ptr<Lookup> lookup) {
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
      const SocialNetworkUser user = parseUserData(data);
      lookup->usersByUid[user.uid] = user;
    }
    lookUp(lookup);
  };
  requests_.api("users.get", {"user_ids", runtime::join(uids, ","), "fields", vkontakteFields},
                storeUsersAndContinue);
}

// Calls back with a user for each requested uid, in the same order.
void VkontakteUsers::answerLookup(const Lookup& lookup) {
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

// Friends

// Returns the player's friend lists. If a different player asks, the previous lists are discarded. Callbacks
// that wait for those are still called.
VkontakteUsers::FriendListsPtr VkontakteUsers::friendsOf(const std::string& player) {
  const bool isCached = friends_ && friends_->player == player;
  if (!isCached) {
    friends_ = std::make_shared<FriendLists>();
    friends_->player = player;
  }
  return friends_;
}

// Calls `answer` when both friend lists have been fetched. If a fetch is running already, waits for its
// result instead of starting another one. `maxCount` only matters for a new fetch: it limits the length of
// each list.
void VkontakteUsers::fetchOrJoin(const FriendListsPtr& lists, std::function<void(const FriendLists&)> answer,
                                 int maxCount) {
  lists->waiting.push_back(std::move(answer));
  const bool isFirst = lists->waiting.size() == 1;
  if (isFirst) fetchFriends(lists, maxCount);
}

// Fetches the friends who play the game and those who could be invited. Their answers arrive in any order,
// and even if a different player asks meanwhile.
void VkontakteUsers::fetchFriends(const FriendListsPtr& lists, int maxCount) {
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
void VkontakteUsers::fetchFriendList(const char* type, int maxCount,
                                     std::function<void(const Users&)> store) {
  const auto parseAnswer = [this, store](const Record& answer) {
    Users users;
    for (const Record& data : member(answer, "items")) {
      users.push_back(parseUserData(data));
    }
    store(users);
  };
  const int count = std::min(maxCount, mostFriends);
  requests_.api("apps.getFriendsList",
                {"extended", 1, "fields", vkontakteFields, "type", type, "count", count}, parseAnswer);
}

// Answers the waiting requests if both lists have arrived.
void VkontakteUsers::answerIfComplete(FriendLists& lists) {
  const bool isComplete = lists.playing && lists.invitable;
  if (!isComplete) return;
  const auto waiting = std::exchange(lists.waiting, {});  // so that each request is answered only once
  for (const auto& answerRequest : waiting) answerRequest(lists);
}

// Removes surplus users from the end of the list.
static void limit(VkontakteUsers::Users& users, int maxCount) {
  const auto longest = static_cast<std::size_t>(maxCount);
  if (users.size() > longest) users.resize(longest);
}

void VkontakteUsers::findAllFriends(const std::string& player, int maxCount, UsersCallback answer) {
  // VKontakte never sends more than `mostFriends`.
  ASSERT(maxCount == ISocialNetworkAPI::noLimit || maxCount < mostFriends);
  const auto answerFrom = [answer, maxCount](const FriendLists& lists) {
    Users all = *lists.playing;
    all.insert(all.end(), lists.invitable->begin(), lists.invitable->end());
    limit(all, maxCount);  // since each of the two lists may contain that many
    answer(all);
  };
  const FriendListsPtr lists = friendsOf(player);
  const bool isCached = lists->playing && lists->invitable;
  if (isCached) return answerFrom(*lists);
  fetchOrJoin(lists, answerFrom, maxCount);
}

void VkontakteUsers::findPlayingFriends(const std::string& player, int maxCount, UsersCallback answer) {
  const auto answerFrom = [answer, maxCount](const FriendLists& lists) {
    Users playing = *lists.playing;
    limit(playing, maxCount);  // the list may come from an earlier request with a higher limit
    answer(playing);
  };
  const FriendListsPtr lists = friendsOf(player);
  const bool isCached = lists->playing.has_value();
  if (isCached) return answerFrom(*lists);
  fetchOrJoin(lists, answerFrom, maxCount);
}

}  // namespace platform
