#include "bridge/card_atlas_builder.h"

#include <gtest/gtest.h>

#include <bit>
#include <stdexcept>

#include "runtime/bitmap_font.h"
#include "runtime/image.h"

namespace bridge {
namespace {

runtime::PicturePtr picture(int width, int height, runtime::Picture::Pixel color = 0xFF112233) {
  return std::make_shared<runtime::Picture>(width, height, color);
}

// An atlas has room for 2048 x 2048 pixels, with gaps between the pictures. Because of the gap, the last two
// pictures don't fit at half their size.
TEST(CardAtlasBuilder, atlasPicturesAreHalvedUntilAllFit) {
  struct Case {
    std::vector<AtlasPicture> pictures;
    double scale;
  };
  const Case cases[] = {
      {.pictures = {{"a", picture(224, 224)}, {"b", picture(84, 84)}}, .scale = 1},
      {.pictures = {{"a", picture(3000, 100)}, {"b", picture(84, 84)}}, .scale = 0.5},
      {.pictures = {{"a", picture(2048, 4096)}, {"b", picture(2048, 4096)}}, .scale = 0.25}};
  for (const auto& [pictures, scale] : cases) {
    const auto atlas = CardAtlasBuilder::fromPictureEntries(pictures);
    EXPECT_EQ(atlas->whole().scale(), scale);
    for (const AtlasPicture& entry : pictures) {
      const auto texture = atlas->get(entry.textureName);
      EXPECT_EQ(texture->width(), entry.graphic->width()) << "a picture should keep its size on the screen";
      EXPECT_EQ(texture->height(), entry.graphic->height());
    }
  }
}

TEST(CardAtlasBuilder, eachPictureIsPaintedIntoItsPlaceInTheAtlas) {
  const runtime::Picture::Pixel red = 0xFFFF0000, transparent = 0;
  const auto atlas = CardAtlasBuilder::fromPictureEntries(
      {{"red", picture(300, 40, red)}, {"clear", picture(20, 70, transparent)}}, /*mipmaps=*/true);
  const runtime::Picture& canvas = *atlas->whole().picture();
  EXPECT_TRUE(std::has_single_bit(unsigned(canvas.width())) && std::has_single_bit(unsigned(canvas.height())))
      << "mipmaps need sides that are powers of two";
  const auto colorInTheMiddleOf = [&](const char* name) {
    const runtime::Point middle = atlas->get(name)->region().center();
    return canvas.pixel(int(middle.x), int(middle.y));
  };
  EXPECT_EQ(colorInTheMiddleOf("red"), red);
  EXPECT_EQ(colorInTheMiddleOf("clear"), transparent);
}

TEST(CardAtlasBuilder, atlasWithAPictureWithoutPixelsIsRejected) {
  for (const runtime::PicturePtr& none : {runtime::PicturePtr(), picture(0, 10)}) {
    EXPECT_THROW(CardAtlasBuilder::fromPictureEntries({{"c_none", none}}), std::runtime_error);
  }
}

TEST(CardAtlasBuilder, atlasShowsPicturesAsInTheirContainer) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  runtime::Container pictures;
  const int width = 6, height = 4;
  auto& red = pictures.make<runtime::Image>(
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(width, height, 0xFFFF0000)));
  red.name = "red";
  red.setPosition({100.5, 50});
  red.setScale(2);
  red.alpha = 0.5;
  const auto atlas = CardAtlasBuilder::fromContainer(application, pictures);
  EXPECT_EQ(atlas->get("red")->width(), 2 * width + 1)
      << "the picture starts between two pixels and needs one more column";
  const runtime::Picture::Pixel pixelInside = atlas->get("red")->picture()->pixel(11, 7);
  const unsigned opacity = pixelInside >> 24;
  EXPECT_EQ(opacity, 128u) << "the picture should be half transparent, as in the container";
}

TEST(CardAtlasBuilder, fontIsDrawnFromTheGivenCharacters) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  const auto boxes = runtime::BitmapFont::placeholder();  // with a box of the same width for each character
  const auto font = std::dynamic_pointer_cast<const runtime::BitmapFont>(
      CardAtlasBuilder::fontFromCharacters(application, boxes, "A?", 32));
  ASSERT_TRUE(font && font->character('A') && font->character('?'));
  EXPECT_EQ(font->character('A')->advance, 16) << "the letter should be twice as large as in its source";
  EXPECT_EQ(font->character('B'), nullptr);
}

}  // namespace
}  // namespace bridge
