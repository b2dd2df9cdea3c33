#include "platform/steam_social_api.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/bytes.h"
#include "runtime/encodings.h"
#include "runtime/text.h"

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;

std::uint32_t SteamSocialAPI::capabilities() const {
  return SocialNetworkCapabilities::FRIENDS_INVITATION | SocialNetworkCapabilities::API_BASED_INVITATION;
}

struct Avatar {
  std::string name;
  runtime::PicturePtr picture;  // null if Steam has returned no picture
};

// Steam returns a block of width, height, a name of 16 bytes and the pixels, each with blue, green, red and
// an unused byte.
static Avatar readAvatar(const Record& block) {
  constexpr std::size_t nameSize = 16;
  constexpr std::size_t headerSize = 2 * sizeof(std::int32_t) + nameSize;
  if (!block.is_binary()) return {};
  const auto& bytes = block.get_binary();
  if (bytes.size() < headerSize) return {};

  runtime::ByteReader reader({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  const auto width = reader.read<std::int32_t>();
  const auto height = reader.read<std::int32_t>();
  const std::string_view paddedName = reader.take(nameSize);  // with zeros after a shorter name
  const std::string_view name = paddedName.substr(0, paddedName.find('\0'));

  constexpr int longestSide = 1024;  // far more than any avatar has
  if (width < 1 || height < 1 || width > longestSide || height > longestSide) return {};
  const int numPixels = width * height;
  const bool isTruncated = reader.left() < sizeof(std::uint32_t) * numPixels;
  if (isTruncated) return {};

  const auto picture = std::make_shared<runtime::Picture>(width, height);
  for (int i = 0; i < numPixels; ++i) {
    constexpr std::uint32_t opaque = 0xFF000000;  // replaces the unused byte
    picture->pixels()[i] = reader.read<std::uint32_t>() | opaque;
  }
  return {std::string(name), picture};
}

// Reads a profile, and asks Steam for the player's picture.
SocialNetworkUser SteamSocialAPI::parseUserData(const Record& data, bool uploadsAvatar) {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  const std::vector<std::string> names = runtime::split(toText(member(data, "name")), " ");
  user.first_name = names[0];
  if (names.size() > 1) user.last_name = names[1];

  const Record block = services_.extension.call("Steam_GetUserAvatarByteArray", {user.uid});
  const Avatar avatar = readAvatar(block);
  if (!avatar.picture) return user;
  user.setPicture(services_.imageCache + avatar.name + ".jpg");
  services_.precache(user.pic_normal_url, avatar.picture);  // makes it available without a download
  if (uploadsAvatar) uploadAvatar(avatar.name, *avatar.picture);
  return user;
}

// Sends the player's picture to the image server, where other players' games load it.
void SteamSocialAPI::uploadAvatar(const std::string& name, const runtime::Picture& picture) {
  const std::string address =
      services_.imageCache + "upload.php?filename=" + runtime::encodeUriComponent(name);
  services_.http.POSTBinaryData(address, picture.encodeJpeg(/*quality=*/51));
}

// Reads the player's profile and friends if a different player has logged in. Uploads the player's avatar.
void SteamSocialAPI::updateViewer() {
  const Record profile = services_.backend.loggedIn();
  const std::string uid = toText(member(profile, "id"));
  const bool isLoggedIn = !uid.empty();
  if (!isLoggedIn) return viewer_.reset();
  const bool isSamePlayer = viewer_ && viewer_->uid == uid;
  if (isSamePlayer) return;

  viewer_ = parseUserData(profile, /*uploadsAvatar=*/true);
  friends_.clear();
  for (const Record& data : member(profile, "friends")) {
    friends_.push_back(parseUserData(data, /*uploadsAvatar=*/false));
  }
}

// Returns the player's id on Steam; not set if nobody is logged in.
std::optional<std::string> SteamSocialAPI::userLoggedIn() {
  updateViewer();
  if (!viewer_) return std::nullopt;
  return viewer_->uid;
}

void SteamSocialAPI::requestUserLoggedIn(UserCallback answer) {
  updateViewer();
  answer(viewer_);
}

void SteamSocialAPI::requestFriendList(UsersCallback answer, int) { answer(friends_); }

// Steam doesn't know which friends play the game, so the game server is asked.
void SteamSocialAPI::requestAppFriendList(UsersCallback answer, int) {
  if (friends_.empty()) return answer(Users{});
  const auto answerList = [answer](const std::optional<Users>& players) {
    answer(players.value_or(Users{}));  // an empty list if the server doesn't answer
  };
  findPlayers(*services_.server(), friends_, answerList);
}

// Invites the first of the selected friends. Calls back with this friend, or with nullopt if Steam hasn't
// sent the invitation.
void SteamSocialAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                          const std::string&, const Uids& selectedUids, const std::string&) {
  if (selectedUids.empty()) return answer(std::nullopt);
  const std::string& uid = selectedUids[0];  // the lobby invites one friend at a time
  constexpr char parameter[] = "!!!";        // any text, since the game doesn't read it
  const Record isInvited = services_.extension.call("Steam_InviteUser", {uid, parameter});
  if (runtime::toBoolean(isInvited)) {
    answer(Uids{uid});
  } else {
    answer(std::nullopt);
  }
}

void SteamSocialAPI::setAchievement(const std::string& id) {
  services_.extension.call("Steam_SetAchievement", {id});
}

}  // namespace platform
