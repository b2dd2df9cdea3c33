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

TEST(CardAtlasBuilder, atlasPicturesAreHalvedUntilAllFit) {
  struct Case {
    std::vector<AtlasPicture> pictures;
    double scale;
  };
  const Case cases[] = {{{{"a", picture(224, 224)}, {"b", picture(84, 84)}}, 1},
                        {{{"a", picture(3000, 100)}, {"b", picture(84, 84)}}, 0.5},
                        {{{"a", picture(2048, 4096)}, {"b", picture(2048, 4096)}}, 0.25}};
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
  const auto atlas = CardAtlasBuilder::fromPictureEntries(
      {{"red", picture(300, 40, 0xFFFF0000)}, {"clear", picture(20, 70, 0)}}, true);
  const runtime::Picture& canvas = *atlas->whole().picture();
  EXPECT_TRUE(std::has_single_bit(unsigned(canvas.width())) &&
              std::has_single_bit(unsigned(canvas.height())));
  const auto at = [&](const char* name) {
    const runtime::Point middle = atlas->get(name)->region().center();
    return canvas.pixel(int(middle.x), int(middle.y));
  };
  EXPECT_EQ(at("red"), 0xFFFF0000);
  EXPECT_EQ(at("clear"), 0u);
}

TEST(CardAtlasBuilder, atlasWithAPictureWithoutPixelsIsRejected) {
  for (const runtime::PicturePtr& none : {runtime::PicturePtr(), picture(0, 10)}) {
    EXPECT_THROW(CardAtlasBuilder::fromPictureEntries({{"c_none", none}}), std::runtime_error);
  }
}

TEST(CardAtlasBuilder, atlasesAreDrawnFromContainersAndFonts) {
  runtime::Application application({.display = runtime::Application::Display::offscreen});
  runtime::Container pictures;
  auto& red = pictures.make<runtime::Image>(
      std::make_shared<runtime::Texture>(std::make_shared<runtime::Picture>(6, 4, 0xFFFF0000)));
  red.name = "red";
  red.setPosition({100.5, 50});
  red.setScale(2);
  red.alpha = 0.5;
  const auto atlas = CardAtlasBuilder::fromContainer(application, pictures);
  EXPECT_EQ(atlas->get("red")->width(), 13)
      << "the picture starts between two pixels and needs one more column";
  EXPECT_EQ(atlas->get("red")->picture()->pixel(11, 7) >> 24, 128u)
      << "the picture should be half transparent, as in the container";

  const auto boxes = runtime::BitmapFont::placeholder();
  const auto font = std::dynamic_pointer_cast<const runtime::BitmapFont>(
      CardAtlasBuilder::fontFromCharacters(application, boxes, "A?", 32));
  ASSERT_TRUE(font && font->character('A') && font->character('?'));
  EXPECT_EQ(font->character('A')->advance, 16) << "the letter should be twice as large as in its source";
  EXPECT_EQ(font->character('B'), nullptr);
}

}  // namespace
}  // namespace bridge
