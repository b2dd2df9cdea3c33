#include "runtime/picture.h"

#include <gmock/gmock.h>

#include <fstream>

namespace runtime {
namespace {

using Pixels = std::vector<Picture::Pixel>;

constexpr Picture::Pixel red = 0xFFFF0000, blue = 0xFF0000FF, clear = 0;

Pixels pixelsOf(const Picture& picture) {
  return {picture.pixels(), picture.pixels() + picture.width() * picture.height()};
}

class PictureFile : public testing::Test {
 protected:
  ~PictureFile() override { std::filesystem::remove(file); }

  std::vector<std::uint8_t> bytes() const {
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

  const std::filesystem::path file =
      std::filesystem::path(testing::TempDir()) / ("picture_" + std::to_string(getpid()) + ".png");
};

TEST_F(PictureFile, ComesBackAsItWasSaved) {
  Picture picture(2, 2);
  picture.pixels()[0] = 0x80123456;
  picture.pixels()[3] = red;
  picture.save(file);
  EXPECT_EQ(pixelsOf(*Picture::load(file)), pixelsOf(picture));
}

TEST_F(PictureFile, IsNamedWhenItIsMissingOrBroken) {
  const auto failure = [&] {
    try {
      Picture::load(file);
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_THAT(failure(), testing::HasSubstr(file.string()));

  Picture(30, 30, red).save(file);
  const auto whole = bytes();
  auto cut = whole, flipped = whole;
  cut.resize(whole.size() - 20);
  flipped[whole.size() / 2] ^= 1;
  for (const auto& broken : {cut, flipped, std::vector<std::uint8_t>{'t', 'e', 'x', 't'}}) {
    std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(broken.data()), broken.size());
    EXPECT_THAT(failure(), testing::HasSubstr(file.string()));
  }
}

TEST(Picture, PaintsItselfOnceAtTheFirstLook) {
  int painted = 0;
  Picture picture(3, 1, [&](Picture& self) {
    ++painted;
    self.fill(1, 0, 1, 1, red);
  });
  EXPECT_EQ(picture.width(), 3);
  EXPECT_EQ(painted, 0);
  EXPECT_EQ(picture.pixel(1, 0), red);
  EXPECT_EQ(picture.pixel(3, 0), clear) << "outside";
  EXPECT_EQ(painted, 1);
}

TEST(Picture, CutsWhatReachesBeyondItsEdges) {
  const Picture source(2, 2, red);
  const Pixels corners{red, clear, clear, clear, clear, clear, clear, clear, red};
  Picture copied(3, 3), drawn(3, 3), filled(3, 3);
  for (const int at : {-1, 2}) {
    copied.copy(source, at, at);
    drawn.draw(source, at, at);
    filled.fill(at, at, 2, 2, red);
  }
  copied.copy(source, -2, 5);
  EXPECT_EQ(pixelsOf(copied), corners);
  EXPECT_EQ(pixelsOf(drawn), corners);
  EXPECT_EQ(pixelsOf(filled), corners);
}

TEST(Picture, LaysHalfClearPixelsOverOthers) {
  struct Row {
    Picture::Pixel above, below, result;
  };
  for (const auto& [above, below, result] : {
           Row{0x80FF0000, 0xFF0000FF, 0xFF80007F},  // opaque stays opaque
           Row{0x80FF0000, 0x00FFFFFF, 0x80FF0000},  // what is clear has no colour
           Row{0x00FFFFFF, 0x400000FF, 0x400000FF},
           Row{0x80FF0000, 0x80FF0000, 0xC0FF0000},
       }) {
    Picture picture(1, 1, below);
    picture.draw(Picture(1, 1, above), 0, 0);
    EXPECT_EQ(picture.pixel(0, 0), result) << std::hex << above << " over " << below;
  }
}

TEST(Picture, ScalesWithoutColouringItsEdges) {
  Picture picture(4, 4, 0x00FFFFFF);
  picture.fill(0, 0, 2, 4, red);
  const auto half = picture.scaled(2, 2), large = picture.scaled(9, 9);
  EXPECT_EQ(half->pixel(0, 0) & 0xFFFFFF, red & 0xFFFFFF);
  EXPECT_GT(half->pixel(0, 0) >> 24, half->pixel(1, 0) >> 24);
  EXPECT_EQ(large->pixel(0, 8), red);
  EXPECT_EQ(large->pixel(8, 0), clear);
  EXPECT_EQ(pixelsOf(*Picture(5, 7, blue).scaled(3, 2)), Pixels(6, blue));
  EXPECT_EQ(picture.mirrored()->pixel(3, 0), red);
}

}  // namespace
}  // namespace runtime
