#include "platform/steam_social_api.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/bytes.h"
#include "runtime/text.h"

namespace platform {

using runtime::member;
using runtime::Record;
using runtime::toText;

std::uint32_t SteamSocialAPI::capabilities() const {
  return SocialNetworkCapabilities::FRIENDS_INVITATION | SocialNetworkCapabilities::API_BASED_INVITATION;
}

// Steam returns a block of width, height, a name of 16 bytes and the pixels, each with blue, green, red and
// an unused byte.
struct Avatar {
  std::string name;
  runtime::PicturePtr picture;
};

static Avatar readAvatar(const Record& block) {
  constexpr std::size_t headerSize = 24, nameSize = 16;
  if (!block.is_binary() || block.get_binary().size() < headerSize) return {};
  const auto& bytes = block.get_binary();
  runtime::ByteReader reader({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  const auto width = reader.read<std::int32_t>(), height = reader.read<std::int32_t>();
  const std::string_view name = reader.take(nameSize);
  if (width < 1 || height < 1 || width > 1024 || height > 1024) return {};
  const bool isTruncated = reader.left() < sizeof(std::uint32_t) * width * height;
  if (isTruncated) return {};
  // Names of less than 16 bytes are padded with zeros.
  Avatar avatar{std::string(name.substr(0, name.find('\0'))),
                std::make_shared<runtime::Picture>(width, height)};
  for (int i = 0; i < width * height; ++i) {
    constexpr std::uint32_t opaque = 0xFF000000;  // replaces the unused byte
    avatar.picture->pixels()[i] = reader.read<std::uint32_t>() | opaque;
  }
  return avatar;
}

SocialNetworkUser SteamSocialAPI::parseUserData(const Record& data, bool uploadsAvatar) {
  SocialNetworkUser user;
  user.uid = toText(member(data, "id"));
  const std::vector<std::string> names = runtime::split(toText(member(data, "name")), " ");
  user.first_name = names[0];
  if (names.size() > 1) user.last_name = names[1];

  const Avatar avatar = readAvatar(services_.extension.call("Steam_GetUserAvatarByteArray", {user.uid}));
  if (!avatar.picture) return user;
  user.setPicture(services_.imageCache + avatar.name + ".jpg");
  services_.precache(user.pic_normal_url, avatar.picture);
  if (uploadsAvatar) {
    services_.http.POSTBinaryData(
        services_.imageCache + "upload.php?filename=" + runtime::encodeUriComponent(avatar.name),
        avatar.picture->encodeJpeg(/*quality=*/51));
  }
  return user;
}

// Returns the player's profile. It is read, together with the friends, when a different player has logged in.
const std::optional<SocialNetworkUser>& SteamSocialAPI::viewer() {
  const Record profile = services_.backend.loggedIn();
  const std::string uid = toText(member(profile, "id"));
  const bool isCached = viewer_ && viewer_->uid == uid;
  if (uid.empty()) {
    viewer_.reset();
  } else if (!isCached) {
    viewer_ = parseUserData(profile, /*uploadsAvatar=*/true);
    friends_.clear();
    for (const Record& data : member(profile, "friends")) {
      friends_.push_back(parseUserData(data, /*uploadsAvatar=*/false));
    }
  }
  return viewer_;
}

std::optional<std::string> SteamSocialAPI::userLoggedIn() {
  const std::optional<SocialNetworkUser>& user = viewer();  // who is logged in
  return user ? std::optional(user->uid) : std::nullopt;
}

void SteamSocialAPI::requestUserLoggedIn(UserCallback answer) { answer(viewer()); }
void SteamSocialAPI::requestFriendList(UsersCallback answer, int) { answer(friends_); }

void SteamSocialAPI::requestAppFriendList(UsersCallback answer, int) {
  if (friends_.empty()) return answer(Users{});
  findPlayers(*services_.server(), friends_, [answer = std::move(answer)](const std::optional<Users>& found) {
    answer(found.value_or(Users{}));
  });
}

void SteamSocialAPI::showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer,
                                          const std::string&, const Uids& selected_uids, const std::string&) {
  if (selected_uids.empty()) return answer(std::nullopt);
  const std::string& uid = selected_uids[0];
  constexpr char parameter[] = "!!!";  // any text, since the game doesn't read it
  const Record isInvited = services_.extension.call("Steam_InviteUser", {uid, parameter});
  answer(runtime::toBoolean(isInvited) ? std::optional(Uids{uid}) : std::nullopt);
}

void SteamSocialAPI::setAchievement(const std::string& id) {
  services_.extension.call("Steam_SetAchievement", {id});
}

}  // namespace platform
