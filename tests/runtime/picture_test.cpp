#include "runtime/picture.h"

#include <gmock/gmock.h>
#include <libdeflate.h>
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
  // Returns the content of a PNG file that claims this size, but only contains one pixel.
  std::string pngWithOnePixel(std::uint32_t width, std::uint32_t height) const {
    Picture(1, 1).save(file);
    std::string png = readFile(file);
    const auto replaceNumber = [&](std::size_t place, std::uint32_t number) {
      for (int i = 0; i < 4; ++i) png[place + i] = static_cast<char>(number >> (24 - 8 * i));
    };
    constexpr std::size_t headerBegin = 12, placeOfWidth = 16, placeOfHeight = 20, headerEnd = 29;
    replaceNumber(placeOfWidth, width);
    replaceNumber(placeOfHeight, height);
    const std::uint32_t checksum = libdeflate_crc32(0, png.data() + headerBegin, headerEnd - headerBegin);
    replaceNumber(headerEnd, checksum);
    return png;
  }

  const std::filesystem::path file =
      std::filesystem::path(testing::TempDir()) / ("picture_" + std::to_string(getpid()) + ".png");
};

TEST_F(PictureFile, SavedPictureIsLoadedUnchanged) {
  for (const int width : {1, 2, 4, 7, 40}) {
    Picture picture(width, 3);
    // Two rows of different colours. The third one stays transparent.
    for (int i = 0; i < 2 * width; ++i) picture.pixels()[i] = 0x80123456 + 0x01F0E0D1u * i;
    picture.save(file);

    const PicturePtr loaded = Picture::load(file);
    EXPECT_EQ(pixelsOf(*loaded), pixelsOf(picture)) << "width " << width;
  }
}

TEST_F(PictureFile, ErrorNamesAMissingOrBrokenPictureFile) {
  const auto loadFile = [&] { Picture::load(file); };
  const auto throwsNameOfFile = testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr(file.string()));
  EXPECT_THAT(loadFile, throwsNameOfFile) << "the file doesn't exist yet";

  Picture(30, 30, opaqueRed).save(file);
  const std::string intact = readFile(file);
  const std::string truncated = intact.substr(0, intact.size() - 20);
  std::string withWrongBit = intact;
  withWrongBit[intact.size() / 2] ^= 1;
  for (const std::string& broken : {truncated, withWrongBit, std::string("text")}) {
    writeFile(file, broken);
    EXPECT_THAT(loadFile, throwsNameOfFile);
  }
}

// Loading a picture only reads its size. The file is read again when the pixels are needed.
TEST_F(PictureFile, PictureFileLostDamagedOrResizedAfterLoadingShowsAPlaceholder) {
  // Loads a picture of 2 x 2 pixels, changes its file, and returns the pixels that are then shown.
  const auto pixelsAfter = [&](const std::function<void()>& changeFile) {
    Picture(2, 2, opaqueRed).save(file);
    const PicturePtr picture = Picture::load(file);
    changeFile();
    return pixelsOf(*picture);
  };
  const auto removeFile = [&] { std::filesystem::remove(file); };
  const auto damageFile = [&] { writeFile(file, "text"); };
  const auto saveLargerPicture = [&] { Picture(30, 30, opaqueRed).save(file); };
  const auto saveBluePicture = [&] { Picture(2, 2, opaqueBlue).save(file); };

  constexpr Picture::Pixel pink = 0xFFFF00FF;
  const Pixels placeholder(2 * 2, pink), allBlue(2 * 2, opaqueBlue);
  EXPECT_EQ(pixelsAfter(removeFile), placeholder);
  EXPECT_EQ(pixelsAfter(damageFile), placeholder);
  EXPECT_EQ(pixelsAfter(saveLargerPicture), placeholder);
  EXPECT_EQ(pixelsAfter(saveBluePicture), allBlue) << "a new picture of the same size is shown";
}

// A picture may have 4096 x 4096 pixels. Without a limit, a small file that claims a huge size could use up
// the memory. `decode` only reads the size, and the pixels are decoded when they are needed.
TEST_F(PictureFile, HugePictureIsRejectedBeforeItIsDecoded) {
  const std::string large = pngWithOnePixel(4096, 4096);
  EXPECT_EQ(Picture::decode(large, "large")->width(), 4096);

  const std::string tooLarge = pngWithOnePixel(4096, 4097);
  EXPECT_THROW(Picture::decode(tooLarge, "too large"), std::runtime_error);
  const std::string huge = pngWithOnePixel(65537, 65537);
  EXPECT_THROW(Picture::decode(huge, "huge"), std::runtime_error) << "the area doesn't fit into 32 bits";
}

TEST_F(PictureFile, SavingAPictureInAMissingFolderThrows) {
  const std::filesystem::path missingFolder = file;
  EXPECT_THROW(Picture(1, 1).save(missingFolder / "picture.png"), std::runtime_error);
}

TEST_F(PictureFile, SavingAPictureDoesntReplaceADeviceFile) {
  Picture(1, 1).save("/dev/null");
  EXPECT_TRUE(std::filesystem::is_character_file("/dev/null"));
}

TEST(Picture, JpegIsDecoded) {
  Picture picture(40, 20, opaqueRed);
  picture.fill(0, 0, 20, 20, opaqueBlue);  // the left half
  const std::string jpeg = picture.encodeJpeg(/*quality=*/90);

  const PicturePtr decoded = Picture::decode(jpeg, "photo");
  EXPECT_EQ(decoded->width(), 40);
  const Picture::Pixel left = decoded->pixel(5, 10), right = decoded->pixel(35, 10);
  const Picture::Pixel blueOfLeft = left & 0xFF, alphaAndRedOfRight = right >> 16;
  EXPECT_GT(blueOfLeft, 0xF0u) << "the left half should still be almost pure blue";
  EXPECT_GT(alphaAndRedOfRight, 0xFFF0u) << "the right half should still be opaque and almost pure red";
}

TEST(Picture, BrokenOrHugeJpegIsRejected) {
  const std::string jpeg = Picture(40, 20, opaqueRed).encodeJpeg(/*quality=*/90);
  const std::string withoutEnd = jpeg.substr(0, jpeg.size() - 10);  // its header is complete
  const std::string onlyStart = jpeg.substr(0, 10);
  const std::string withoutPicture = "\xFF\xD8\xFF\xD9";  // the markers of the start and the end
  for (const std::string& broken : {withoutEnd, onlyStart, withoutPicture}) {
    EXPECT_THROW(Picture::decode(broken, "photo"), std::runtime_error);
  }

  // The bytes FF C0 mark the header. Height and width begin five bytes later, and have two bytes each.
  const std::size_t placeOfSize = jpeg.find("\xFF\xC0") + 5;
  std::string huge = jpeg;
  huge.replace(placeOfSize, 4, "\x7F\x7F\x7F\x7F");  // 32639 x 32639
  const auto decodeHuge = [&] { Picture::decode(huge, "photo"); };
  EXPECT_THAT(decodeHuge, testing::ThrowsMessage<std::runtime_error>(testing::HasSubstr("too large")));
}

TEST(Picture, PixelsArePaintedOnceWhenFirstNeeded) {
  int timesPainted = 0;
  const auto paintMiddlePixel = [&](Picture& self) {
    ++timesPainted;
    self.fill(1, 0, 1, 1, opaqueRed);
  };
  const Picture picture(3, 1, paintMiddlePixel);
  EXPECT_EQ(picture.width(), 3);
  EXPECT_EQ(timesPainted, 0) << "the width is known without painting";

  EXPECT_EQ(picture.pixel(1, 0), opaqueRed);
  EXPECT_EQ(picture.pixel(3, 0), clear) << "pixels outside the picture are transparent";
  EXPECT_EQ(timesPainted, 1);
}

TEST(Picture, OnlyPixelsThatCanBePaintedAgainAreFreed) {
  int timesPainted = 0;
  const auto paint = [&](Picture& self) {
    ++timesPainted;
    self.fill(opaqueRed);
  };
  const auto readAndFreeTwice = [](const Picture& picture) {
    for (int i = 0; i < 2; ++i) {
      picture.pixel(0, 0);  // paints the picture if it has no pixels
      picture.freePixels();
    }
  };

  readAndFreeTwice(Picture(1, 1, paint, /*repaintsAfterFreeing=*/true));
  EXPECT_EQ(timesPainted, 2);

  timesPainted = 0;
  readAndFreeTwice(Picture(1, 1, paint));  // by default, a picture is only painted once
  EXPECT_EQ(timesPainted, 1) << "its pixels should stay";
}

TEST(Picture, ChangedPixelsArentFreed) {
  const auto paintRed = [](Picture& self) { self.fill(opaqueRed); };
  Picture picture(1, 1, paintRed, /*repaintsAfterFreeing=*/true);
  picture.pixels()[0] = opaqueBlue;
  picture.freePixels();
  EXPECT_EQ(picture.pixel(0, 0), opaqueBlue) << "painting it again would lose the change";
}

TEST(Picture, PaintingAPictureIsRetriedAfterAnError) {
  bool fails = true;
  const auto paint = [&](Picture& self) {
    self.fill(0, 0, 1, 1, opaqueRed);
    if (fails) throw std::bad_alloc();
    self.fill(1, 0, 1, 1, opaqueRed);
  };
  const Picture picture(2, 1, paint);
  EXPECT_THROW((void)picture.pixels(), std::bad_alloc);
  EXPECT_THROW((void)picture.pixels(), std::bad_alloc) << "it should be painted again";

  fails = false;
  EXPECT_EQ(picture.pixel(1, 0), opaqueRed);
}

TEST(Picture, DrawingIsClippedAtThePicturesEdges) {
  const Picture source(2, 2, opaqueRed);
  Picture copied(3, 3), drawn(3, 3), filled(3, 3);
  // Squares of 2 x 2 pixels that only overlap the first and the last pixel
  for (const int position : {-1, 2}) {
    copied.copy(source, position, position);
    drawn.draw(source, position, position);
    filled.fill(position, position, 2, 2, opaqueRed);
  }
  copied.copy(source, -2, 5);  // outside the picture

  const Pixels onlyCorners{opaqueRed, clear, clear,  //
                           clear,     clear, clear,  //
                           clear,     clear, opaqueRed};
  EXPECT_EQ(pixelsOf(copied), onlyCorners);
  EXPECT_EQ(pixelsOf(drawn), onlyCorners);
  EXPECT_EQ(pixelsOf(filled), onlyCorners);
}

TEST(Picture, DrawingBlendsTransparentPixelsWithThoseBelow) {
  struct Case {
    Picture::Pixel above, below, result;
  };
  const Case cases[] = {
      {0x80FF0000, 0xFF0000FF, 0xFF80007F},  // an opaque background stays opaque
      {0x80FF0000, 0x00FFFFFF, 0x80FF0000},  // the colour of transparent pixels is ignored
      {0x00FFFFFF, 0x400000FF, 0x400000FF},
      {0x80FF0000, 0x80FF0000, 0xC0FF0000},  // two half-transparent layers let a quarter through
  };
  for (const auto& [above, below, result] : cases) {
    Picture picture(1, 1, below);
    picture.draw(Picture(1, 1, above), 0, 0);
    EXPECT_EQ(picture.pixel(0, 0), result) << std::hex << above << " over " << below;
  }
}

// The left half of a picture is red. The right half is white, but completely transparent.
TEST(Picture, TransparentPixelsDontTintAScaledPicture) {
  constexpr Picture::Pixel transparentWhite = 0x00FFFFFF, halfTransparentRed = 0x80FF0000;
  Picture picture(4, 4, transparentWhite);
  picture.fill(0, 0, 2, 4, opaqueRed);

  const PicturePtr onePixel = picture.scaled(1, 1);
  EXPECT_EQ(onePixel->pixel(0, 0), halfTransparentRed) << "the average should contain no white";

  const PicturePtr small = picture.scaled(2, 2);
  const Picture::Pixel left = small->pixel(0, 0), right = small->pixel(1, 0);
  EXPECT_EQ(left & 0xFFFFFF, 0xFF0000u) << "this should contain no white either";
  EXPECT_GT(left >> 24, right >> 24) << "the left half should still be more opaque";

  const PicturePtr large = picture.scaled(9, 9);
  EXPECT_EQ(large->pixel(0, 8), opaqueRed) << "this is the bottom left corner";
  EXPECT_EQ(large->pixel(8, 0), clear) << "the top right corner should be transparent, without a colour";
}

TEST(Picture, ScalingKeepsThePlainColourOfAPicture) {
  const Picture blue(5, 7, opaqueBlue);
  const PicturePtr scaled = blue.scaled(3, 2);
  EXPECT_EQ(pixelsOf(*scaled), Pixels(3 * 2, opaqueBlue));
}

TEST(Picture, MirroringSwapsLeftAndRight) {
  Picture picture(4, 4, clear);
  picture.fill(0, 0, 2, 4, opaqueRed);  // the left half
  EXPECT_EQ(picture.mirrored()->pixel(3, 0), opaqueRed);
}

}  // namespace
}  // namespace runtime
