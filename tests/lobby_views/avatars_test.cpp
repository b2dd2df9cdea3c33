#include "lobby/dialogs/avatars.h"

#include <ctime>

#include "gui_fixture.h"
#include "platform/login_platform.h"

namespace lobby {
namespace {

using Pixels = std::vector<runtime::Picture::Pixel>;

// Returns a red photo with a blue square in the middle, which is as large as possible.
runtime::PicturePtr photoOfSize(int width, int height) {
  constexpr runtime::Picture::Pixel red = 0xFFFF0000, blue = 0xFF0000FF;
  const auto photo = std::make_shared<runtime::Picture>(width, height, red);
  const int side = std::min(width, height);
  const int left = (width - side) / 2, top = (height - side) / 2;
  photo->copy(runtime::Picture(side, side, blue), left, top);
  return photo;
}

// Returns the avatar that is made of this photo, without the icon of a login platform.
Pixels avatarOf(gui::Gui& gui, const runtime::PicturePtr& photo, bool mirror = false) {
  const std::string address =
      "https://a/" + std::to_string(photo->width()) + "x" + std::to_string(photo->height());
  gui.images.PrecacheImage(address, photo);
  runtime::PicturePtr avatar;
  createTriangleAvatarWidget(gui, address, platform::LoginPlatform::none, mirror,
                             [&](const runtime::PicturePtr& picture) { avatar = picture; });
  return Pixels(avatar->pixels(), avatar->pixels() + avatar->width() * avatar->height());
}

// The photos are red, with a blue square in the middle. An avatar should only show this square, so it looks
// the same for all of them.
TEST_F(GuiFixture, AvatarsShowTheMiddleOfAPhoto) {
  const Pixels avatarOfSquarePhoto = avatarOf(gui, photoOfSize(200, 200));
  EXPECT_EQ(avatarOfSquarePhoto.size(), 200u * 200u);
  EXPECT_TRUE(avatarOf(gui, photoOfSize(300, 600)) == avatarOfSquarePhoto);
  EXPECT_TRUE(avatarOf(gui, photoOfSize(1, 2048)) == avatarOfSquarePhoto);
  EXPECT_TRUE(avatarOf(gui, photoOfSize(2048, 1)) == avatarOfSquarePhoto);
}

// Battles mirror the opponent's whole avatar, so it needs the usual shape before that.
TEST_F(GuiFixture, MirroredPhotosAreCutToTheSameShape) {
  const runtime::PicturePtr photo = photoOfSize(200, 200);  // blue everywhere, so only its shape matters
  EXPECT_TRUE(avatarOf(gui, photo, /*mirror=*/true) == avatarOf(gui, photo));
}

TEST_F(GuiFixture, AvatarsHaveTheRequestedSize) {
  for (const char* url : {"", "default://avatar_elves_female_01.png"}) {
    const auto avatar = createSquareAvatarWidget(gui, url, /*width=*/90, /*height=*/80);
    EXPECT_DOUBLE_EQ(avatar->width(), 90) << url;
    EXPECT_DOUBLE_EQ(avatar->height(), 80) << url;
  }
}

// If the whole first photo were enlarged to the avatar's width of 200 pixels, it would be 200 * 2048 pixels
// high.
TEST_F(GuiFixture, AvatarsOfExtremelyHighOrWidePhotosAreCreatedQuickly) {
  const std::clock_t start = std::clock();
  avatarOf(gui, photoOfSize(1, 2048));
  avatarOf(gui, photoOfSize(2048, 1));
  avatarOf(gui, photoOfSize(300, 600));
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 2) << "all three should take less than half a second";
}

}  // namespace
}  // namespace lobby
