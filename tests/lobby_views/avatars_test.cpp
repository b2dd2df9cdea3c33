#include "lobby/dialogs/avatars.h"

#include <ctime>

#include "gui_fixture.h"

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

// Other players' photos can have any proportions. The avatars only show the blue square of these photos, so
// all of them should look like that of a square photo.
TEST_F(GuiFixture, AvatarsShowTheMiddleOfAPhoto) {
  const auto avatarOfPhoto = [&](int width, int height) {
    const std::string address = "https://a/" + std::to_string(width) + "x" + std::to_string(height);
    gui.images.PrecacheImage(address, photoOfSize(width, height));
    runtime::PicturePtr avatar;
    createTriangleAvatarWidget(gui, address, /*loginplatform=*/0, /*mirror=*/false,
                               [&](const runtime::PicturePtr& picture) { avatar = picture; });
    return Pixels(avatar->pixels(), avatar->pixels() + avatar->width() * avatar->height());
  };
  const Pixels avatarOfSquare = avatarOfPhoto(200, 200);
  EXPECT_EQ(avatarOfSquare.size(), 200u * 200u);

  const std::clock_t start = std::clock();
  EXPECT_TRUE(avatarOfPhoto(1, 2048) == avatarOfSquare);
  EXPECT_TRUE(avatarOfPhoto(2048, 1) == avatarOfSquare);
  EXPECT_TRUE(avatarOfPhoto(300, 600) == avatarOfSquare);
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 2) << "the avatars should take less than half a second";
}

}  // namespace
}  // namespace lobby
