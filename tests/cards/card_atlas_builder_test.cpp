/*
 * Checks how pictures are packed into one atlas and how a font is drawn from another. Most tests
 * build pictures of one color in memory, hand them to CardAtlasBuilder and look at the sizes,
 * scale or pixels that come back. The last two tests need an offscreen application, since they
 * draw a container or characters first.
 */
#include "bridge/card_atlas_builder.h"

#include <gtest/gtest.h>

#include <bit>
#include <stdexcept>

#include "bridge/drawn_font.h"
#include "runtime/bitmap_font.h"
#include "runtime/image.h"

namespace bridge {
namespace {

// Colors have their opacity in the highest byte, so the default is fully opaque.
runtime::PicturePtr picture(int width, int height, runtime::Picture::Pixel color = 0xFF112233) {
  return std::make_shared<runtime::Picture>(width, height, color);
}

// An atlas has room for 2048 x 2048 pixels, with gaps between the pictures.
TEST(CardAtlasBuilder, atlasPicturesAreHalvedUntilAllFit) {
  // At half size, the 3000 pixels become 1500 and fit into 2048. Two pictures of 2048 x 4096
  // become 1024 x 2048 each, which fills the atlas exactly and leaves no gap, so they are halved
  // again to 512 x 1024.
  const struct {
    const char* reason;
    runtime::PicturePtr first, second;
    double scale;
  } cases[] = {
      {"both fit", picture(224, 224), picture(84, 84), 1},
      {"the first one is wider than the atlas", picture(3000, 100), picture(84, 84), 0.5},
      {"at half their size, there is no room for the gap", picture(2048, 4096), picture(2048, 4096), 0.25}};
  for (const auto& [reason, first, second, scale] : cases) {
    const auto atlas = CardAtlasBuilder::fromPictureEntries({{"first", first}, {"second", second}});

    SCOPED_TRACE(reason);
    // Comparing for equality is fine here, since 1, 0.5 and 0.25 have exact values as doubles.
    EXPECT_EQ(atlas->whole().scale(), scale);
    EXPECT_EQ(atlas->get("first")->width(), first->width()) << "a picture should keep its size on the screen";
    EXPECT_EQ(atlas->get("first")->height(), first->height());
    EXPECT_EQ(atlas->get("second")->width(), second->width());
    EXPECT_EQ(atlas->get("second")->height(), second->height());
  }
}

TEST(CardAtlasBuilder, eachPictureIsPaintedIntoItsPlaceInTheAtlas) {
  // The clear picture shows that its place stays empty and takes no red from its neighbour.
  const runtime::Picture::Pixel red = 0xFFFF0000, transparent = 0;
  const auto atlas = CardAtlasBuilder::fromPictureEntries(
      {{"red", picture(300, 40, red)}, {"clear", picture(20, 70, transparent)}}, /*mipmaps=*/true);
  const runtime::Picture& canvas = *atlas->whole().picture();
  const auto colorInTheMiddleOf = [&](const char* name) {
    // The region is in pixels of the whole canvas, so its center can be looked up there directly.
    const runtime::Point middle = atlas->get(name)->region().center();
    return canvas.pixel(int(middle.x), int(middle.y));
  };

  EXPECT_EQ(colorInTheMiddleOf("red"), red);
  EXPECT_EQ(colorInTheMiddleOf("clear"), transparent);
  // std::has_single_bit only accepts unsigned types. It is false for 0, so an empty canvas would
  // fail, too.
  const auto isPowerOfTwo = [](int side) { return std::has_single_bit(unsigned(side)); };
  EXPECT_TRUE(isPowerOfTwo(canvas.width())) << "mipmaps need sides that are powers of two";
  EXPECT_TRUE(isPowerOfTwo(canvas.height()));
}

TEST(CardAtlasBuilder, atlasWithAPictureWithoutPixelsIsRejected) {
  // A null pointer, unlike the next picture, which exists but has no columns.
  const runtime::PicturePtr missing;
  const runtime::PicturePtr withoutWidth = picture(0, 10);

  EXPECT_THROW(CardAtlasBuilder::fromPictureEntries({{"c_none", missing}}), std::runtime_error);
  EXPECT_THROW(CardAtlasBuilder::fromPictureEntries({{"c_none", withoutWidth}}), std::runtime_error);
}

TEST(CardAtlasBuilder, atlasShowsPicturesAsInTheirContainer) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  runtime::Container pictures;
  const int width = 6, height = 4;
  const auto texture = std::make_shared<runtime::Texture>(picture(width, height, /*color=*/0xFFFF0000));
  auto& red = pictures.make<runtime::Image>(texture);
  // The name of the image becomes its key in the atlas.
  red.name = "red";
  // At twice its size, the picture is 12 pixels wide. Starting at half a pixel, it touches 13
  // columns and covers the first and last of them by half.
  red.setPosition({100.5, 50});
  red.setScale(2);
  red.alpha = 0.5;

  const auto atlas = CardAtlasBuilder::fromContainer(application, pictures);

  EXPECT_EQ(atlas->get("red")->width(), 2 * width + 1)
      << "the picture starts between two pixels and needs one more column";
  // This is column 11 of 0 to 12. In column 12, the opacity would mix the image's alpha with the
  // partial cover.
  const int lastFullColumn = 2 * width - 1;  // the additional column is only half covered
  const int lastRow = 2 * height - 1;
  const runtime::Picture::Pixel pixel = atlas->get("red")->picture()->pixel(lastFullColumn, lastRow);
  const unsigned opacity = pixel >> 24;  // 0 to 255
  // Half of 255 is 127.5, which is rounded up.
  EXPECT_EQ(opacity, 128u) << "the picture should be half transparent, as in the container";
}

// The source is a font of size 16 that shows a box for every character, 8 wide. The new font is twice as
// large.
TEST(DrawnFont, fontIsDrawnFromTheGivenCharacters) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  const auto boxes = runtime::BitmapFont::placeholder();

  const runtime::FontPtr made = fontFromCharacters(application, boxes, /*characters=*/"A?", /*size=*/2 * 16);

  const auto font = std::dynamic_pointer_cast<const runtime::BitmapFont>(made);
  // The cast gives null for another kind of font, so the test must stop here before using it.
  ASSERT_TRUE(font);
  ASSERT_TRUE(font->character('A'));
  EXPECT_TRUE(font->character('?'));
  const double widthOfA = font->character('A')->advance;
  EXPECT_EQ(widthOfA, 2 * 8);
  EXPECT_EQ(font->character('B'), nullptr) << "it wasn't given";
}

}  // namespace
}  // namespace bridge
