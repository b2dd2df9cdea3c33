#include "runtime/picture.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <fstream>

#include "runtime/file.h"

namespace runtime {
namespace {

using Pixels = std::vector<Picture::Pixel>;

constexpr Picture::Pixel opaqueRed = 0xFFFF0000, opaqueBlue = 0xFF0000FF, clear = 0;

Pixels pixelsOf(const Picture& picture) {
  return {picture.pixels(), picture.pixels() + picture.width() * picture.height()};
}

class PictureFile : public testing::Test {
 protected:
  ~PictureFile() override { std::filesystem::remove(file); }

  const std::filesystem::path file =
      std::filesystem::path(testing::TempDir()) / ("picture_" + std::to_string(getpid()) + ".png");
};

TEST_F(PictureFile, SavedPictureIsLoadedUnchanged) {
  for (const int width : {1, 2, 4, 7, 40}) {
    Picture picture(width, 3);
    for (int i = 0; i < 2 * width; ++i) picture.pixels()[i] = 0x80123456 + 0x01F0E0D1u * i;
    picture.save(file);
    EXPECT_EQ(pixelsOf(*Picture::load(file)), pixelsOf(picture)) << width;
  }
}

TEST_F(PictureFile, ErrorNamesAMissingOrBrokenPictureFile) {
  const auto failure = [&] {
    try {
      Picture::load(file);
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_THAT(failure(), testing::HasSubstr(file.string()));

  Picture(30, 30, opaqueRed).save(file);
  const std::string whole = readFile(file);
  auto cut = whole, flipped = whole;
  cut.resize(whole.size() - 20);
  flipped[whole.size() / 2] ^= 1;
  for (const auto& broken : {cut, flipped, std::string("text")}) {
    writeFile(file, broken);
    EXPECT_THAT(failure(), testing::HasSubstr(file.string()));
  }
}

TEST_F(PictureFile, PictureFileLostDamagedOrResizedAfterLoadingShowsAPlaceholder) {
  const auto change = [&](const std::function<void()>& change) {
    Picture(2, 2, opaqueRed).save(file);
    const PicturePtr picture = Picture::load(file);
    change();
    return pixelsOf(*picture);
  };
  const Pixels placeholder(4, 0xFFFF00FF);
  EXPECT_EQ(change([&] { std::filesystem::remove(file); }), placeholder);
  EXPECT_EQ(change([&] { writeFile(file, "text"); }), placeholder);
  EXPECT_EQ(change([&] { Picture(30, 30, opaqueRed).save(file); }), placeholder);
  EXPECT_EQ(change([&] { Picture(2, 2, opaqueBlue).save(file); }), Pixels(4, opaqueBlue));
}

TEST_F(PictureFile, HugePictureIsRejectedBeforeAllocatingMemory) {
  Picture(1, 1).save(file);
  std::string bomb = readFile(file);
  bomb[16 + 1] = bomb[20 + 1] = 1;          // width and height: 65537 each
  bomb.replace(29, 4, "\x48\x1A\x88\x78");  // checksum of the header
  EXPECT_THROW(Picture::decode(bomb, "bomb"), std::runtime_error);
}

TEST_F(PictureFile, SavingAPictureThrowsOnFailureAndDoesntReplaceDeviceFiles) {
  EXPECT_THROW(Picture(1, 1).save(file / "below a file.png"), std::runtime_error);
  Picture(1, 1).save("/dev/null");
  EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
}

TEST(Picture, JpegIsDecodedUnlessItIsBrokenOrHuge) {
  Picture picture(40, 20, opaqueRed);
  picture.fill(0, 0, 20, 20, opaqueBlue);
  const std::string jpeg = picture.encodeJpeg(90);
  const PicturePtr back = Picture::decode(jpeg, "photo");
  EXPECT_EQ(back->width(), 40);
  EXPECT_GT(back->pixel(5, 10) & 0xFF, 0xF0u);
  EXPECT_GT(back->pixel(35, 10) >> 16, 0xFFF0u);
  std::string huge = jpeg;
  const auto header = huge.find("\xFF\xC0");
  for (int i = 5; i < 9; ++i) huge[header + i] = '\x7F';
  for (const std::string& broken : {jpeg.substr(0, jpeg.size() - 40), jpeg.substr(0, 10), huge}) {
    EXPECT_THROW(Picture::decode(broken, "photo"), std::runtime_error);
  }
}

TEST(Picture, PixelsArePaintedOnceWhenFirstNeeded) {
  int painted = 0;
  Picture picture(3, 1, [&](Picture& self) {
    ++painted;
    self.fill(1, 0, 1, 1, opaqueRed);
  });
  EXPECT_EQ(picture.width(), 3);
  EXPECT_EQ(painted, 0);
  EXPECT_EQ(picture.pixel(1, 0), opaqueRed);
  EXPECT_EQ(picture.pixel(3, 0), clear) << "pixels outside the picture are transparent";
  EXPECT_EQ(painted, 1);
}

TEST(Picture, OnlyPixelsThatCanBePaintedAgainAreFreed) {
  int painted = 0;
  const auto paint = [&](Picture& self) { self.fill(opaqueRed + static_cast<Picture::Pixel>(painted++)); };
  Picture again(1, 1, paint, true), once(1, 1, paint);
  for (Picture* picture : {&again, &once}) {
    for (int i = 0; i < 2; ++i) {
      picture->pixel(0, 0);
      picture->freePixels();
    }
  }
  EXPECT_EQ(painted, 3);
  again.pixels()[0] = opaqueBlue;
  again.freePixels();
  EXPECT_EQ(again.pixel(0, 0), opaqueBlue);
}

TEST(Picture, PaintingAPictureIsRetriedAfterAnError) {
  bool fails = true;
  const Picture picture(2, 1, [&](Picture& self) {
    self.fill(0, 0, 1, 1, opaqueRed);
    if (fails) throw std::bad_alloc();
    self.fill(1, 0, 1, 1, opaqueRed);
  });
  EXPECT_THROW((void)picture.pixels(), std::bad_alloc);
  EXPECT_THROW((void)picture.pixels(), std::bad_alloc);
  fails = false;
  EXPECT_EQ(picture.pixel(1, 0), opaqueRed);
}

TEST(Picture, DrawingIsClippedAtThePicturesEdges) {
  const Picture source(2, 2, opaqueRed);
  const Pixels corners{opaqueRed, clear, clear, clear, clear, clear, clear, clear, opaqueRed};
  Picture copied(3, 3), drawn(3, 3), filled(3, 3);
  for (const int at : {-1, 2}) {
    copied.copy(source, at, at);
    drawn.draw(source, at, at);
    filled.fill(at, at, 2, 2, opaqueRed);
  }
  copied.copy(source, -2, 5);
  EXPECT_EQ(pixelsOf(copied), corners);
  EXPECT_EQ(pixelsOf(drawn), corners);
  EXPECT_EQ(pixelsOf(filled), corners);
}

TEST(Picture, DrawingBlendsTransparentPixelsWithThoseBelow) {
  struct Row {
    Picture::Pixel above, below, result;
  };
  for (const auto& [above, below, result] : {
           Row{0x80FF0000, 0xFF0000FF, 0xFF80007F},  // an opaque background stays opaque
           Row{0x80FF0000, 0x00FFFFFF, 0x80FF0000},  // the colour of transparent pixels is ignored
           Row{0x00FFFFFF, 0x400000FF, 0x400000FF},
           Row{0x80FF0000, 0x80FF0000, 0xC0FF0000},
       }) {
    Picture picture(1, 1, below);
    picture.draw(Picture(1, 1, above), 0, 0);
    EXPECT_EQ(picture.pixel(0, 0), result) << std::hex << above << " over " << below;
  }
}

TEST(Picture, TransparentPixelsDontTintAScaledPicture) {
  Picture picture(4, 4, 0x00FFFFFF);
  picture.fill(0, 0, 2, 4, opaqueRed);
  const auto half = picture.scaled(2, 2), large = picture.scaled(9, 9);
  EXPECT_EQ(half->pixel(0, 0) & 0xFFFFFF, opaqueRed & 0xFFFFFF);
  EXPECT_GT(half->pixel(0, 0) >> 24, half->pixel(1, 0) >> 24);
  EXPECT_EQ(large->pixel(0, 8), opaqueRed);
  EXPECT_EQ(large->pixel(8, 0), clear);
  EXPECT_EQ(pixelsOf(*Picture(5, 7, opaqueBlue).scaled(3, 2)), Pixels(6, opaqueBlue));
  EXPECT_EQ(picture.mirrored()->pixel(3, 0), opaqueRed);
}

}  // namespace
}  // namespace runtime
