// The bake reports every fault of its sources, and makes only what has changed.

#include <gmock/gmock.h>
#include <unistd.h>

#include <cmath>
#include <cstring>

#include "batch.h"
#include "drawing.h"
#include "files.h"
#include "formats.h"
#include "manifest.h"
#include "music.h"
#include "recipes.h"
#include "runtime/mixer.h"
#include "sound.h"
#include "tests/folders.h"
#include "unused.h"

using testing::AllOf;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

class Bake : public testing::Test {
 protected:
  Bake() {
    fs::remove_all(folder);
    fs::create_directories(folder / "parts");
  }
  ~Bake() override { fs::remove_all(folder); }

  // Writes a file in the temporary folder, and returns its path.
  fs::path write(const std::string& name, const std::string& text) const {
    const fs::path file = folder / name;
    fs::create_directories(file.parent_path());
    writeText(text, file);
    return file;
  }

  const fs::path folder = fs::temp_directory_path() / ("bake" + std::to_string(getpid()));
};

// Returns the message of the error that an action throws.
template <typename Action>
std::string errorOf(Action action) {
  try {
    action();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "none";
}

// A drawing that is 8 wide and 4 high
std::string svg(const std::string& content) {
  return "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 4'>" + content + "</svg>";
}

// Returns the upper left pixel, as 0xAARRGGBB.
std::uint32_t firstPixelOf(const Surface& picture) {
  std::uint32_t pixel = 0;
  std::memcpy(&pixel, cairo_image_surface_get_data(picture.get()), sizeof pixel);
  return pixel;
}

// The manifest lists every third frame of the clip "ball", from 1 to 7, and the picture "fire".
TEST_F(Bake, aClipInTheManifestExpandsToItsFrames) {
  const fs::path manifest = write("manifest",
                                  "[effects/1x]\n"
                                  "90x80 painted,added ball[0001..0007/3] fire\n");

  const std::vector<Picture> pictures = readManifest(manifest);

  ASSERT_EQ(pictures.size(), 3 + 1u);
  const Picture& lastFrame = pictures[2];
  EXPECT_EQ(lastFrame.name, "ball0007");
  EXPECT_EQ(lastFrame.frame, 2) << "the first frame is 0";
  EXPECT_EQ(lastFrame.frames, 3);

  const Picture& fire = pictures[3];
  EXPECT_EQ(fire.height, 80);
  EXPECT_TRUE(fire.painted);
  EXPECT_TRUE(fire.added);
  EXPECT_FALSE(fire.tinted);
}

// The picture "splinter" is 9 wide and 9 high. It shows the drawing troll.svg.
TEST_F(Bake, pictureNameCanDifferFromItsDrawing) {
  const fs::path manifest = write("manifest",
                                  "[gui from cards]\n"
                                  "9x9 svg splinter=troll\n");

  const std::vector<Picture> pictures = readManifest(manifest);

  ASSERT_EQ(pictures.size(), 1u);
  EXPECT_EQ(pictures[0].name, "splinter");
  EXPECT_EQ(pictures[0].drawing, "troll");
}

// Players' avatars are the pictures of the folder "default_avatars". Their squares get a folder of their own.
TEST_F(Bake, eachAvatarGetsASquareAndATriangularPicture) {
  const fs::path manifest = write("manifest",
                                  "[../default_avatars from players/heads]\n"
                                  "200x200 avatar elf\n");

  const std::vector<Picture> pictures = readManifest(manifest);

  ASSERT_EQ(pictures.size(), 2u);
  const Picture &triangle = pictures[0], &square = pictures[1];
  EXPECT_TRUE(triangle.triangle);
  EXPECT_FALSE(square.triangle);
  EXPECT_EQ(square.folder, "../square_avatars");
  EXPECT_EQ(square.source, "players/heads");
}

TEST_F(Bake, allFaultsOfTheManifestAreListedAtOnce) {
  const fs::path manifest = write("manifest",
                                  "[ui]\n"
                                  "8x8 svg coin coin\n"
                                  "8 svg star\n"
                                  "8x8 oil sun\n"
                                  "8x8 svg a-b\n"
                                  "8x8 svg fly[0..3] flytrap\n");  // frames are found by their prefix "fly"

  EXPECT_THAT(errorOf([&] { readManifest(manifest); }),
              AllOf(HasSubstr("'8' is not a valid size"), HasSubstr("'oil' is an unknown way to draw"),
                    HasSubstr("'a-b' is not a valid name"), HasSubstr("coin: listed twice"),
                    HasSubstr("flytrap: would play as a frame of the clip 'fly'")));
}

// The drawing uses a red box. The part itself has no colour. Its path is relative to the folder that contains
// "parts", and not to the drawing.
TEST_F(Bake, partsTakeTheColourOfTheDrawingThatUsesThem) {
  write("parts/box.svg", svg("<rect id='box' width='8' height='4' fill='currentColor'/>"));
  const fs::path redBox = write("icons/a.svg", svg("<use href='parts/box.svg#box' color='#FF0000'/>"));

  const Surface picture = Drawing(redBox).render(8, 4);

  EXPECT_EQ(firstPixelOf(picture), 0xFFFF0000u) << "opaque red";
}

// Only the part "box" exists, and it refers to a colour "sky" that doesn't.
TEST_F(Bake, drawingsWithMissingPartsAreRejected) {
  write("parts/box.svg", svg("<g id='box'><rect width='8' height='4' fill='url(#sky)'/></g>"));
  const fs::path broken = write("a.svg", svg("<use href='parts/box.svg#box'/>"
                                             "<use href='parts/box.svg#lid'/>"
                                             "<use href='parts/missing.svg#box'/>"));

  EXPECT_THAT(errorOf([&] { Drawing drawing(broken); }),
              AllOf(HasSubstr("'#sky'"), HasSubstr("box.svg#lid"), HasSubstr("missing.svg#box")));
}

// A drawing can only use files of the nearest folder that contains "parts". Here, this is "icons", and the
// box is above it.
TEST_F(Bake, drawingsCannotUsePartsOutsideTheirFolder) {
  write("box.svg", svg("<rect id='box' width='8' height='4'/>"));
  fs::create_directories(folder / "icons/parts");
  const fs::path icon = write("icons/a.svg", svg("<use href='../box.svg#box'/>"));

  EXPECT_THAT(errorOf([&] { Drawing drawing(icon); }), HasSubstr("'../box.svg#box' isn't found"));
}

TEST_F(Bake, drawingsWithWrongSizeOrNoContentAreRejected) {
  const Drawing empty(write("b.svg", svg("")));
  const auto renderInWrongSize = [&] { empty.render(8, 8); };
  const auto saveEmptyPicture = [&] { writePicture(empty.render(8, 4), folder / "b.png"); };

  EXPECT_THAT(errorOf(renderInWrongSize), HasSubstr("is 8x4, not 8x8"));
  EXPECT_THAT(errorOf(saveEmptyPicture), HasSubstr("b: the picture is empty"));
}

// The drawing uses a style sheet, which uses the filter "glow" of another file.
TEST_F(Bake, aDrawingsSourceIncludesItsStylesAndTheirParts) {
  write("parts/light.svg", svg("<filter id='glow'/>"));
  write("parts/card.css", ".thing { filter: url(parts/light.svg#glow); }");
  const std::string link = "<?xml-stylesheet type='text/css' href=\"parts/card.css\"?>";
  const fs::path file = write("a.svg", link + svg("<rect class='thing'/>"));

  EXPECT_THAT(Drawing(file).textWithParts(), AllOf(HasSubstr(".thing"), HasSubstr("id='glow'")));

  write("parts/card.css", ".thing { filter: url(parts/light.svg#gleam); }");
  EXPECT_THAT(errorOf([&] { Drawing drawing(file); }), HasSubstr("light.svg#gleam")) << "there is no gleam";
}

TEST_F(Bake, paintingsAreSavedAsJpegOnlyIfOpaque) {
  const Drawing blue(write("a.svg", svg("<rect width='8' height='4' fill='#0000FF'/>")));
  writePainting(blue.render(8, 4), folder / "a.jpg");
  const Surface saved = readPicture(folder / "a.jpg");
  const std::uint32_t blueOfFirstPixel = firstPixelOf(saved) & 0xFF;
  EXPECT_GT(blueOfFirstPixel, 0xF0u) << "the picture should still be almost pure blue";

  const Drawing halfTransparent(
      write("b.svg", svg("<rect width='4' height='4'/>")));  // the right half is empty
  const auto save = [&] { writePainting(halfTransparent.render(8, 4), folder / "b.jpg"); };
  EXPECT_THAT(errorOf(save), HasSubstr("transparent"));
}

// The code and the layout use "coin" and all names with "seal_", "_skill", "chest0" or "gem_".
TEST_F(Bake, picturesThatTheGameDoesNotUseAreListed) {
  write("src/shop.cpp", R"(
      show("coin");
      show("seal_" + colour);
      show(id + "_skill");
      show("chest0" + tier);)");
  write("assets/layouts/shop.xml", R"(<picture picture='x'/><clip pictures="gem_"/>)");
  const fs::path manifest =
      write("manifest",
            "[gui]\n"
            "8x8 svg coin coins seal_red troll_skill chest01 gem_[0..3] egg_[0..3] hat\n");

  const std::vector<Picture> pictures = readManifest(manifest);

  EXPECT_THAT(unusedPictures(pictures, folder), testing::ElementsAre("coins", "egg_", "hat"));
}

// Products are files that the bake makes from sources. Here, each contains its source.
struct Products : Bake {
  static Product product(const std::string& name, const std::string& source) {
    return {name, source, [source](const fs::path& file) { writeText(source, file); }};
  }
  static Product brokenProduct(const std::string& name) {
    return {name, /*cacheKey=*/"",
            [name](const fs::path&) { throw std::runtime_error(name + " is broken"); }};
  }
  // Makes those that have changed, and returns their number.
  int make(const std::vector<Product>& products) const {
    return makeProducts(products, folder / "out", folder / "record");
  }
};

TEST_F(Products, onlyChangedProductsAreMadeAgain) {
  EXPECT_EQ(make({product("a", "1"), product("b", "1")}), 2);
  EXPECT_EQ(make({product("a", "1"), product("b", "2")}), 1) << "only b has changed";
  EXPECT_EQ(readText(folder / "out/b"), "2");

  fs::remove(folder / "out/a");
  EXPECT_EQ(make({product("a", "1")}), 1) << "a missing file should be made again";
  EXPECT_FALSE(fs::exists(folder / "out/b")) << "products that are no longer listed are removed";
}

TEST_F(Products, brokenProductsAreReportedAndDoNotPreventOthers) {
  make({product("a", "1")});
  const auto makeAll = [&] { make({brokenProduct("c"), product("a", "3"), brokenProduct("d")}); };

  EXPECT_EQ(errorOf(makeAll), "c is broken\nd is broken");
  EXPECT_EQ(errorOf(makeAll), "c is broken\nd is broken") << "faults are reported again in each run";
  EXPECT_EQ(readText(folder / "out/a"), "3") << "a faulty product must not prevent others";
}

TEST_F(Bake, allFaultsOfTheSoundRecipesAreListedAtOnce) {
  const fs::path recipes = write("recipes",
                                 "body wood 1:1:1 2:x:1\n"
                                 "knock 60\n"
                                 "  wood pitch\n"
                                 "  tin ring 20\n"
                                 "  noise colour 3\n"
                                 "knock 60\n");

  EXPECT_THAT(errorOf([&] { readRecipes(recipes); }),
              AllOf(HasSubstr("line 1: 'x' is not a number"), HasSubstr("line 3: 'pitch' has no value"),
                    HasSubstr("line 4: 'tin' is an unknown body"), HasSubstr("line 5: 'colour' is unknown"),
                    HasSubstr("line 6: 'knock' is defined twice")));
}

TEST_F(Bake, soundWithoutLayersIsRejected) {
  const fs::path recipes = write("silence", "hush 60\n");  // takes 60 ms
  const SoundRecipe hush = readRecipes(recipes)[0];

  EXPECT_EQ(errorOf([&] { makeSound(hush); }), "hush: the sound is silent");
}

// Reads the samples of a sound of the game. They range from -1 to 1.
std::vector<double> readSamples(const fs::path& wav) {
  constexpr size_t headerSize = 44, sampleSize = 2;
  const std::string file = readText(wav);
  if (file.size() <= headerSize) throw std::runtime_error(wav.string() + " contains no samples");
  std::vector<std::int16_t> integers((file.size() - headerSize) / sampleSize);
  std::memcpy(integers.data(), file.data() + headerSize, integers.size() * sampleSize);

  std::vector<double> samples;
  for (const std::int16_t integer : integers) samples.push_back(integer / 32767.0);
  return samples;
}

double highestPeak(const std::vector<double>& samples) {
  double peak = 0;
  for (const double sample : samples) peak = std::max(peak, std::abs(sample));
  return peak;
}

// Returns the loudness of the loudest section of this length: the root mean square of its samples.
double loudnessOfLoudestSection(const std::vector<double>& samples, size_t length) {
  double sumOfSquares = 0;  // of the section that ends with the current sample
  double largestSum = 0;
  for (size_t i = 0; i < samples.size(); ++i) {
    sumOfSquares += samples[i] * samples[i];
    if (i >= length) {
      const double leavesTheSection = samples[i - length];
      sumOfSquares -= leavesTheSection * leavesTheSection;
    }
    largestSum = std::max(largestSum, sumOfSquares);
  }
  return std::sqrt(largestSum / length);
}

// All sounds of the game are made from recipes.
TEST(Sounds, soundsAreEquallyLoudAndNeverClick) {
  constexpr size_t samplesPerSecond = 44100;
  for (const SoundRecipe& recipe : readRecipes(projectFolder() / "art/sounds/recipes")) {
    SCOPED_TRACE(recipe.name);
    const fs::path file = applicationFolder() / "assets" / recipe.folder / (recipe.name + ".wav");
    const std::vector<double> samples = readSamples(file);

    const double seconds = double(samples.size()) / samplesPerSecond;
    EXPECT_NEAR(seconds, recipe.length, 0.001);
    EXPECT_LE(highestPeak(samples), 0.801) << "peaks should be limited to 0.8";
    const double loudness = loudnessOfLoudestSection(samples, /*length=*/samplesPerSecond / 20);
    const double loudnessBeforeVolume = loudness / recipe.volume;  // about 0.2 for all sounds
    EXPECT_GT(loudnessBeforeVolume, 0.15) << "the sound is quieter than others";
    EXPECT_LT(loudnessBeforeVolume, 0.35) << "the sound is louder than others";
    EXPECT_EQ(samples.front(), 0) << "the sound begins with a click";
    EXPECT_EQ(samples.back(), 0) << "the sound ends with a click";
  }
}

// Each note takes one beat. A part's length is checked in the line that plays the part.
TEST_F(Bake, allFaultsOfAScoreAreListedAtOnce) {
  const fs::path score = write("score",
                               "instrument lute 1:1:1\n"
                               "part a\n"
                               "lute H4 D4\n"
                               "harp D4\n"
                               "part b\n"
                               "lute D4 D4 D4 D4\n"
                               "instrument drum 1:1:1\n"  // also allowed within a part
                               "drum D2 D2 D2\n"          // three beats, which can't be repeated to fill four
                               "play b\n");

  EXPECT_THAT(errorOf([&] { readScore(score); }),
              AllOf(HasSubstr("line 3: 'H4' is not a valid note"),
                    HasSubstr("line 4: 'harp' is an unknown instrument"),
                    HasSubstr("line 9: a voice of part 'b' has another length than the part")));
}

// Notes take one beat, until a length such as "/2" sets another one. Each phrase begins with one beat again.
// "-" is a rest, and "1:1:1" describes an instrument's sound.
TEST_F(Bake, scoreExpandsPhrasesAndRepeatsShortVoices) {
  const fs::path file = write("score",
                              "instrument lute 1:1:1\n"
                              "instrument drum 1:1:1\n"
                              "phrase tune A4 D5/2 -/1\n"  // 1 + 2 + 1 beats
                              "part a\n"
                              "lute tune D4/2 - tune\n"  // 4 + 2 + 2 + 4 beats
                              "drum D2/2 -\n"            // 2 + 2 beats, played three times
                              "play a a\n");

  const Score score = readScore(file);

  std::vector<double> lute, drum;  // the beats at which their notes begin
  for (const Score::Note& note : score.notes) {
    const bool isLute = note.instrument == 0;
    if (isLute) {
      lute.push_back(note.at);
    } else {
      drum.push_back(note.at);
    }
  }
  EXPECT_THAT(lute, testing::ElementsAre(0, 1, 4, 8, 9, /*second time*/ 12, 13, 16, 20, 21));
  EXPECT_THAT(drum, testing::ElementsAre(0, 4, 8, /*second time*/ 12, 16, 20));
}

// A part of three beats that is played twice, at 120 beats a minute. So the music takes 3 s.
struct Music : Bake {
  const fs::path file = write("score",
                              "tempo 120\n"
                              "instrument lute 1:1:1 2:0.5:1 ring 400\n"  // overtones; rings for 400 ms
                              "part a\n"
                              "lute D4 A4/.5 F4 D4+A4/1\n"  // 1 + 0.5 + 0.5 beats, and a chord of 1 beat
                              "play a a\n");
  Score score = readScore(file);
  const Stereo music = playScore(score);
  static constexpr double samplesPerSecond = 44100;
  const double seconds = music[0].size() / samplesPerSecond;
};

TEST_F(Music, musicRepeatsWithoutASeam) {
  for (const std::vector<float>& side : music) {  // left and right
    const int hundredthOfASecond = 441;
    const float loudestAtTheEnd = *std::max_element(side.end() - hundredthOfASecond, side.end());
    EXPECT_GT(loudestAtTheEnd, 0.01) << "the last notes should still ring";
    EXPECT_NEAR(side.front(), side.back(), 0.05) << "the music clicks when it repeats";
  }
}

// The score plays a part of three beats twice, at 120 beats a minute.
TEST_F(Music, musicLengthFollowsFromItsBeatsAndTempo) {
  EXPECT_EQ(score.beats, 2 * 3);
  const double beatsPerSecond = 120 / 60;
  EXPECT_NEAR(seconds, 2 * 3 / beatsPerSecond, 0.001);
}

TEST_F(Music, musicKeepsItsLengthWhenItIsSaved) {
  writeMusic(music, folder / "a.mp3");

  EXPECT_NEAR(runtime::Sound::load(folder / "a.mp3")->seconds(), seconds, 0.03);
}

TEST_F(Music, sixDecibelsLessHalveTheAmplitude) {
  score.loudness = -6;
  const Stereo quieter = playScore(score);

  const double ratio = loudness(quieter[0], /*seconds=*/1) / loudness(music[0], /*seconds=*/1);
  EXPECT_NEAR(ratio, 0.5, 0.02);
}

// The section "gui/cups" has a sheet, a file into which its pictures are packed. The others have none.
TEST_F(Bake, picturesArePackedOnlyInSectionsWithASheet) {
  const fs::path manifest = write("manifest",
                                  "[gui]\n"
                                  "8x8 svg coin\n"
                                  "[gui/cups 64x32 1.5]\n"  // width, height, and duration of the animation
                                  "8x8 svg coin cup[1..2]\n"
                                  "[ui]\n"
                                  "8x8 svg star\n");

  const std::vector<Picture> pictures = readManifest(manifest);

  ASSERT_EQ(pictures.size(), 5u);
  const Picture &coin = pictures[0], &packedCoin = pictures[1], &secondCup = pictures[3], &star = pictures[4];
  EXPECT_FALSE(coin.sheet);
  EXPECT_FALSE(star.sheet);
  EXPECT_EQ(secondCup.sheet, packedCoin.sheet);
  EXPECT_EQ(packedCoin.folder, "gui");
  EXPECT_EQ(packedCoin.sheet->file, "gui/cups");
  EXPECT_EQ(packedCoin.sheet->height, 32);
  EXPECT_EQ(packedCoin.sheet->duration, 1.5);
}

TEST_F(Bake, sheetWithoutAHeightIsRejected) {
  const fs::path manifest = write("manifest",
                                  "[gui/cups 64]\n"
                                  "8x8 svg coin\n");

  EXPECT_THAT(errorOf([&] { readManifest(manifest); }), HasSubstr("line 1: '64' is not a valid size"));
}

}  // namespace
