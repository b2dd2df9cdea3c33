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
    // Two rows of different colours. The third one stays transparent.
    for (int i = 0; i < 2 * width; ++i) picture.pixels()[i] = 0x80123456 + 0x01F0E0D1u * i;
    picture.save(file);
    EXPECT_EQ(pixelsOf(*Picture::load(file)), pixelsOf(picture)) << width;
  }
}

TEST_F(PictureFile, ErrorNamesAMissingOrBrokenPictureFile) {
  const auto errorOfLoading = [&] {
    try {
      Picture::load(file);
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_THAT(errorOfLoading(), testing::HasSubstr(file.string())) << "the file doesn't exist yet";

  Picture(30, 30, opaqueRed).save(file);
  const std::string intact = readFile(file);
  std::string truncated = intact, withWrongBit = intact;
  truncated.resize(intact.size() - 20);
  withWrongBit[intact.size() / 2] ^= 1;
  for (const auto& broken : {truncated, withWrongBit, std::string("text")}) {
    writeFile(file, broken);
    EXPECT_THAT(errorOfLoading(), testing::HasSubstr(file.string()));
  }
}

// Loading a picture only reads its size. The file is read again when the pixels are needed.
TEST_F(PictureFile, PictureFileLostDamagedOrResizedAfterLoadingShowsAPlaceholder) {
  // Changes the file of a loaded picture of 2 x 2 pixels, and returns the pixels that are then shown.
  const auto pixelsAfter = [&](const std::function<void()>& changeFile) {
    Picture(2, 2, opaqueRed).save(file);
    const PicturePtr picture = Picture::load(file);
    changeFile();
    return pixelsOf(*picture);
  };
  constexpr Picture::Pixel pink = 0xFFFF00FF;
  const Pixels placeholder(2 * 2, pink);
  EXPECT_EQ(pixelsAfter([&] { std::filesystem::remove(file); }), placeholder);
  EXPECT_EQ(pixelsAfter([&] { writeFile(file, "text"); }), placeholder);
  EXPECT_EQ(pixelsAfter([&] { Picture(30, 30, opaqueRed).save(file); }), placeholder);
  EXPECT_EQ(pixelsAfter([&] { Picture(2, 2, opaqueBlue).save(file); }), Pixels(2 * 2, opaqueBlue))
      << "a new picture of the same size is shown";
}

TEST_F(PictureFile, HugePictureIsRejectedBeforeAllocatingMemory) {
  Picture(1, 1).save(file);
  std::string png = readFile(file);
  png[16 + 1] = png[20 + 1] = 1;           // changes width and height to 65537 each
  png.replace(29, 4, "\x48\x1A\x88\x78");  // the checksum of the changed header
  EXPECT_THROW(Picture::decode(png, "huge picture"), std::runtime_error);
}

TEST_F(PictureFile, SavingAPictureInAMissingFolderThrows) {
  const std::filesystem::path missingFolder = file;
  EXPECT_THROW(Picture(1, 1).save(missingFolder / "below a file.png"), std::runtime_error);
}

TEST_F(PictureFile, SavingAPictureDoesntReplaceADeviceFile) {
  Picture(1, 1).save("/dev/null");
  EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
}

TEST(Picture, JpegIsDecodedUnlessItIsBrokenOrHuge) {
  Picture picture(40, 20, opaqueRed);
  picture.fill(0, 0, 20, 20, opaqueBlue);  // the left half
  const std::string jpeg = picture.encodeJpeg(/*quality=*/90);
  const PicturePtr decoded = Picture::decode(jpeg, "photo");
  EXPECT_EQ(decoded->width(), 40);
  const Picture::Pixel left = decoded->pixel(5, 10), right = decoded->pixel(35, 10);
  EXPECT_GT(left & 0xFF, 0xF0u) << "the left half should still be almost pure blue";
  EXPECT_GT(right >> 16, 0xFFF0u) << "the right half should still be opaque and almost pure red";

  std::string huge = jpeg;
  const auto header = huge.find("\xFF\xC0");
  for (int i = 5; i < 9; ++i) huge[header + i] = '\x7F';  // changes height and width to 32639 each
  const std::string withoutEnd = jpeg.substr(0, jpeg.size() - 40), onlyStart = jpeg.substr(0, 10);
  for (const std::string& broken : {withoutEnd, onlyStart, huge}) {
    EXPECT_THROW(Picture::decode(broken, "photo"), std::runtime_error);
  }
}

TEST(Picture, PixelsArePaintedOnceWhenFirstNeeded) {
  int timesPainted = 0;
  Picture picture(3, 1, [&](Picture& self) {
    ++timesPainted;
    self.fill(1, 0, 1, 1, opaqueRed);  // the pixel in the middle
  });
  EXPECT_EQ(picture.width(), 3);
  EXPECT_EQ(timesPainted, 0) << "the width is known without painting";
  EXPECT_EQ(picture.pixel(1, 0), opaqueRed);
  EXPECT_EQ(picture.pixel(3, 0), clear) << "pixels outside the picture are transparent";
  EXPECT_EQ(timesPainted, 1);
}

TEST(Picture, OnlyPixelsThatCanBePaintedAgainAreFreed) {
  int timesPainted = 0;
  const auto paint = [&](Picture& self) {
    self.fill(opaqueRed + static_cast<Picture::Pixel>(timesPainted));
    ++timesPainted;
  };
  Picture repaintable(1, 1, paint, /*repaintsAfterFreeing=*/true), paintedOnce(1, 1, paint);
  for (Picture* picture : {&repaintable, &paintedOnce}) {
    for (int i = 0; i < 2; ++i) {
      picture->pixel(0, 0);  // paints the picture if it has no pixels
      picture->freePixels();
    }
  }
  EXPECT_EQ(timesPainted, 2 + 1) << "only the repaintable picture should be painted twice";

  repaintable.pixels()[0] = opaqueBlue;
  repaintable.freePixels();
  EXPECT_EQ(repaintable.pixel(0, 0), opaqueBlue) << "painting it again would lose the change";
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
  const Pixels corners{opaqueRed, clear, clear,  //
                       clear,     clear, clear,  //
                       clear,     clear, opaqueRed};
  Picture copied(3, 3), drawn(3, 3), filled(3, 3);
  // Squares of 2 x 2 pixels that only overlap the first and the last pixel
  for (const int position : {-1, 2}) {
    copied.copy(source, position, position);
    drawn.draw(source, position, position);
    filled.fill(position, position, 2, 2, opaqueRed);
  }
  copied.copy(source, -2, 5);  // outside the picture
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
  constexpr Picture::Pixel transparentWhite = 0x00FFFFFF;
  Picture picture(4, 4, transparentWhite);
  picture.fill(0, 0, 2, 4, opaqueRed);  // the left half
  const auto small = picture.scaled(2, 2), large = picture.scaled(9, 9);
  const auto colorOf = [](Picture::Pixel pixel) { return pixel & 0xFFFFFF; };
  const auto alphaOf = [](Picture::Pixel pixel) { return pixel >> 24; };
  EXPECT_EQ(colorOf(small->pixel(0, 0)), colorOf(opaqueRed)) << "the white of transparent pixels is ignored";
  EXPECT_GT(alphaOf(small->pixel(0, 0)), alphaOf(small->pixel(1, 0)));
  EXPECT_EQ(large->pixel(0, 8), opaqueRed);
  EXPECT_EQ(large->pixel(8, 0), clear);
}

TEST(Picture, ScalingKeepsThePlainColourOfAPicture) {
  EXPECT_EQ(pixelsOf(*Picture(5, 7, opaqueBlue).scaled(3, 2)), Pixels(3 * 2, opaqueBlue));
}

TEST(Picture, MirroringSwapsLeftAndRight) {
  Picture picture(4, 4, clear);
  picture.fill(0, 0, 2, 4, opaqueRed);  // the left half
  EXPECT_EQ(picture.mirrored()->pixel(3, 0), opaqueRed);
}

}  // namespace
}  // namespace runtime
