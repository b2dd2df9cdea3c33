#include "lobby/battles/battle_portraits.h"

#include <utility>

#include "lobby/client.h"
#include "lobby/dialogs/avatars.h"
#include "runtime/text.h"
#include "runtime/text_field.h"

namespace lobby {

BattlePortraits::BattlePortraits(Client& client, const BattleData& data, bridge::Session& input)
    : client_(client), data_(data), input_(input) {
  input_.gameplayImages["my_name"] = drawNamePlate(input_.my_name, /*mirrored=*/false);
  input_.gameplayImages["enemy_name"] = drawNamePlate(input_.enemy_name, /*mirrored=*/true);
}

// Draws the name that the battle shows on a player's strip. The battle mirrors the opponent's strip with the
// name, so that name is drawn in mirror writing, and becomes readable again.
runtime::PicturePtr BattlePortraits::drawNamePlate(const std::string& name, bool mirrored) const {
  constexpr double width = 538, height = 70;  // of the strip
  constexpr double text_width = 470;          // the strip's slanted end stays empty
  const auto style = runtime::TextField::Style::centered(/*size=*/46, text_width, height);
  runtime::TextField text(client_.gui.font, runtime::toUpper(name), style);
  text.shrinkToFit(/*width=*/430, /*height=*/50);

  runtime::Matrix transform;                               // leaves the text as it is
  if (mirrored) transform = {-1, 0, 0, 1, text_width, 0};  // the text stays in the same area
  return client_.application.draw(text, width, height, transform);
}

void BattlePortraits::loadAvatars(std::function<void()> on_ready) {
  const unsigned me = data_.myIndex(client_.session->user.qvuid());
  const unsigned enemy = 1 - me;
  loadPlayersAvatar(data_.players[me], input_.my_avatar, /*mirrored=*/false);
  loadPlayersAvatar(data_.players[enemy], input_.enemy_avatar, /*mirrored=*/true);

  on_ready_ = std::move(on_ready);
  wait_ = client_.loop.enterFrame.add([this] { finishIfLoaded(); });
  // A timer instead of the clock, since the time on standby doesn't count.
  constexpr double longest_wait = 4000;  // milliseconds
  end_of_wait_ =
      runtime::DelayedCall(client_.application.timers, longest_wait, [this] { useDefaultAvatars(); });
}

// Called in each frame, so that the battle never begins while a picture's callback is running.
void BattlePortraits::finishIfLoaded() {
  const bool are_loaded = input_.my_avatar && input_.enemy_avatar;
  if (!are_loaded) return;
  cancel();
  on_ready_();
}

void BattlePortraits::cancel() {
  wait_.remove();
  end_of_wait_.cancel();
}

void BattlePortraits::loadPlayersAvatar(const BattleData::Player& player, runtime::PicturePtr& avatar,
                                        bool mirrored) {
  // The picture has the icon of the platform that the player's id begins with. The computer's id, such as
  // "ai", contains no platform, so it gets the same icon as the player.
  const bool is_computer = !User::ValidQVUID(player.id);
  const std::string& platform_owner = is_computer ? client_.session->user.qvuid() : player.id;
  const std::uint32_t login_platform = User::LoginPlatformFromQVUID(platform_owner);
  loadAvatar(player.avatar, login_platform, mirrored, avatar);
}

// Sets `avatar`, a member of `input_`, as soon as the picture is loaded.
void BattlePortraits::loadAvatar(const std::string& url, std::uint32_t login_platform, bool mirrored,
                                 runtime::PicturePtr& avatar) {
  const auto store = [alive = std::weak_ptr(alive_), &avatar](const runtime::PicturePtr& picture) {
    if (!alive.expired()) avatar = picture;
  };
  avatars_.push_back(createTriangleAvatarWidget(client_.gui, url, login_platform, mirrored, store));
}

void BattlePortraits::useDefaultAvatars() {
  for (runtime::PicturePtr* avatar : {&input_.my_avatar, &input_.enemy_avatar}) {
    const bool is_missing = *avatar == nullptr;
    if (is_missing) loadAvatar(/*url=*/"", /*login_platform=*/0, /*mirrored=*/false, *avatar);
  }
}

}  // namespace lobby
