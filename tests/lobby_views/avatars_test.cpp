#include "lobby/dialogs/avatars.h"

#include <ctime>

#include "gui_fixture.h"

namespace lobby {
namespace {

// Other players' photos can have any proportions. These are red, with a blue square in the middle, so all
// avatars should look like that of a square photo.
TEST_F(GuiFixture, AvatarsShowTheMiddleOfAPhoto) {
  static constexpr runtime::Picture::Pixel red = 0xFFFF0000, blue = 0xFF0000FF;
  const auto avatarOf = [&](int width, int height) {
    const auto photo = std::make_shared<runtime::Picture>(width, height, red);
    const int side = std::min(width, height);
    photo->copy(runtime::Picture(side, side, blue), (width - side) / 2, (height - side) / 2);
    const std::string address = "https://a/" + std::to_string(width) + "x" + std::to_string(height);
    gui.images.PrecacheImage(address, photo);
    runtime::PicturePtr shown;
    createTriangleAvatarWidget(gui, address, /*loginplatform=*/0, /*mirror=*/false,
                               [&](const auto& picture) { shown = picture; });
    return std::vector(shown->pixels(), shown->pixels() + shown->width() * shown->height());
  };
  const auto avatarOfSquare = avatarOf(200, 200);
  EXPECT_EQ(avatarOfSquare.size(), 200u * 200u);
  const std::clock_t start = std::clock();
  for (const auto& [width, height] : {std::pair(1, 2048), std::pair(2048, 1), std::pair(300, 600)}) {
    EXPECT_TRUE(avatarOf(width, height) == avatarOfSquare) << "photo of " << width << " by " << height;
  }
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 2) << "the avatars should take less than half a second";
}

}  // namespace
}  // namespace lobby
