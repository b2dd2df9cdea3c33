// Steam as a social network, for builds that are sold there.
#pragma once

#include "platform/native_app_backend.h"
#include "platform/social_network.h"

namespace net {
class HTTP;
class BayeuxServerBackend;
}  // namespace net

namespace platform {

// Steam returns the player's friends together with the profile. So they are known once `userLoggedIn` or
// `requestUserLoggedIn` has been called.
class SteamSocialAPI : public ISocialNetworkAPI {
 public:
  // A player's picture is uploaded to the image server, where other players' games load it. `precache` makes
  // it available here immediately.
  struct Services {
    NativeAppBackend& backend;
    NativeExtension& extension;
    net::HTTP& http;
    std::string imageCache;  // the image server's address, ending in "/"
    std::function<std::shared_ptr<net::BayeuxServerBackend>()> server;
    std::function<void(const std::string& address, runtime::PicturePtr)> precache;
  };
  explicit SteamSocialAPI(Services services) : services_(std::move(services)) {}

  std::uint32_t capabilities() const override;
  std::optional<std::string> userLoggedIn() override;
  void requestUserLoggedIn(UserCallback answer) override;
  void requestFriendList(UsersCallback answer, int maxCount) override;
  void requestAppFriendList(UsersCallback answer, int maxCount) override;
  void showInvitationDialog(std::function<void(const std::optional<Uids>&)> answer, const std::string& text,
                            const Uids& selectedUids, const std::string& customArgs = "") override;
  void setAchievement(const std::string& id) override;
  // Steam logs players in itself, so there is no dialog to show.
  void showLoginDialog(const std::function<void(bool loggedIn)>& answer) { answer(true); }

 private:
  void updateViewer();
  SocialNetworkUser parseUserData(const runtime::Record& data, bool uploadsAvatar);
  void uploadAvatar(const std::string& name, const runtime::Picture& picture);

  Services services_;
  std::optional<SocialNetworkUser> viewer_;  // the player; not set if nobody is logged in
  Users friends_;                            // of the player who has logged in last
};

}  // namespace platform
