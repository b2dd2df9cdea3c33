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

  fs::path write(const std::string& name, const std::string& text) const {
    fs::create_directories((folder / name).parent_path());
    writeText(text, folder / name);
    return folder / name;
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

// The manifest lists every third frame of the clip "ball", from 1 to 7, and the picture "fire".
TEST_F(Bake, aClipInTheManifestExpandsToItsFrames) {
  const auto pictures = readManifest(write("manifest",
                                           "[effects/1x]\n"
                                           "90x80 painted,added ball[0001..0007/3] fire\n"));
  ASSERT_EQ(pictures.size(), 3 + 1u);
  const Picture &lastFrame = pictures[2], &fire = pictures[3];
  EXPECT_EQ(lastFrame.name, "ball0007");
  EXPECT_EQ(lastFrame.frame, 2);
  EXPECT_EQ(lastFrame.frames, 3);
  EXPECT_EQ(fire.height, 80);
  EXPECT_TRUE(fire.painted && fire.added && !fire.tinted);
}

TEST_F(Bake, pictureNameCanDifferFromItsDrawing) {
  const auto pictures = readManifest(write("manifest", "[gui from cards]\n9x9 shard splinter=troll\n"));
  ASSERT_EQ(pictures.size(), 1u);
  EXPECT_EQ(pictures[0].name, "splinter");
  EXPECT_EQ(pictures[0].drawing, "troll");
}

// Avatars are the pictures of the folder "default_avatars".
TEST_F(Bake, eachAvatarGetsASquareAndATriangularPicture) {
  const auto pictures =
      readManifest(write("manifest", "[../default_avatars from players/heads]\n200x200 avatar elf\n"));
  ASSERT_EQ(pictures.size(), 2u);
  const Picture &triangle = pictures[0], &square = pictures[1];
  EXPECT_TRUE(triangle.triangle && !square.triangle);
  EXPECT_EQ(square.folder, "../square_avatars");
  EXPECT_EQ(square.source, "players/heads");
}

TEST_F(Bake, allFaultsOfTheManifestAreListedAtOnce) {
  const fs::path manifest =
      write("manifest",
            "[ui]\n"
            "8x8 svg coin coin\n"
            "8 svg star\n"
            "8x8 oil sun\n"
            "8x8 svg a-b\n"
            "8x8 svg fly[0..3] flytrap\n");  // the game finds frames by the prefix "fly"
  EXPECT_THAT(errorOf([&] { readManifest(manifest); }),
              AllOf(HasSubstr("'8' is not a valid size"), HasSubstr("'oil' is an unknown way to draw"),
                    HasSubstr("'a-b' is not a valid name"), HasSubstr("coin: listed twice"),
                    HasSubstr("flytrap: would play")));
}

// The drawing uses a red box. The part itself has no colour.
TEST_F(Bake, partsTakeTheColourOfTheDrawingThatUsesThem) {
  write("parts/box.svg", svg("<rect id='box' width='8' height='4' fill='currentColor'/>"));
  const Drawing drawing(write("icons/a.svg", svg("<use href='parts/box.svg#box' color='#FF0000'/>")));
  const Surface picture = drawing.render(8, 4);
  const uint32_t firstPixel = *reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(picture.get()));
  EXPECT_EQ(firstPixel, 0xFFFF0000u) << "opaque red";
}

// Only the part "box" exists, and it refers to a colour "sky" that doesn't.
TEST_F(Bake, drawingsWithMissingPartsAreRejected) {
  write("parts/box.svg", svg("<g id='box'><rect width='8' height='4' fill='url(#sky)'/></g>"));
  const fs::path broken = write("a.svg", svg("<use href='parts/box.svg#box'/><use href='parts/box.svg#lid'/>"
                                             "<use href='parts/no.svg#x'/><use href='../a.svg#x'/>"));
  EXPECT_THAT(
      errorOf([&] { Drawing drawing(broken); }),
      AllOf(HasSubstr("'#sky'"), HasSubstr("box.svg#lid"), HasSubstr("no.svg#x"), HasSubstr("../a.svg#x")));
}

TEST_F(Bake, drawingsWithWrongSizeOrNoContentAreRejected) {
  const Drawing empty(write("b.svg", svg("")));
  EXPECT_THAT(errorOf([&] { empty.render(8, 8); }), HasSubstr("is 8x4, not 8x8"));
  EXPECT_THAT(errorOf([&] { writePicture(empty.render(8, 4), folder / "b.png"); }),
              HasSubstr("b: the picture is empty"));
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
  const uint32_t firstPixel = *reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(saved.get()));
  EXPECT_GT(firstPixel & 0xFF, 0xF0u) << "the picture should still be almost pure blue";

  const Drawing halfTransparent(write("b.svg", svg("<rect width='4' height='4'/>")));
  EXPECT_THAT(errorOf([&] { writePainting(halfTransparent.render(8, 4), folder / "b.jpg"); }),
              HasSubstr("transparent"));
}

// The code and the layout use "coin" and all names with "seal_", "_skill", "chest0" or "gem_".
TEST_F(Bake, picturesThatTheGameDoesNotUseAreListed) {
  write("src/shop.cpp",
        "show(\"coin\"); show(\"seal_\" + colour); show(id + \"_skill\"); show(\"chest0\" + tier);");
  write("assets/layouts/shop.xml", "<picture picture='x'/><clip pictures=\"gem_\"/>");
  const auto pictures = readManifest(write(
      "manifest", "[gui]\n8x8 svg coin coins seal_red troll_skill chest01 gem_[0..3] egg_[0..3] hat\n"));
  EXPECT_THAT(unusedPictures(pictures, folder), testing::ElementsAre("coins", "egg_", "hat"));
}

// Products are files that the bake makes from sources. Here, each contains its source.
TEST_F(Bake, onlyChangedProductsAreMadeAgain) {
  const auto product = [](const std::string& name, const std::string& source) {
    return Product{name, source, [=](const fs::path& file) { writeText(source, file); }};
  };
  const auto countMade = [&](const std::vector<Product>& products) {
    return makeProducts(products, folder / "out", folder / "record");
  };
  EXPECT_EQ(countMade({product("a", "1"), product("b", "1")}), 2);
  EXPECT_EQ(countMade({product("a", "1"), product("b", "2")}), 1) << "only b has changed";
  EXPECT_EQ(readText(folder / "out/b"), "2");
  fs::remove(folder / "out/a");
  EXPECT_EQ(countMade({product("a", "1")}), 1) << "a missing file should be made again";
  EXPECT_FALSE(fs::exists(folder / "out/b")) << "products that are no longer listed are removed";

  const Product broken{"c", "", [](const fs::path&) { throw std::runtime_error("c is broken"); }};
  const Product alsoBroken{"d", "", [](const fs::path&) { throw std::runtime_error("d is broken"); }};
  const auto makeAll = [&] { countMade({broken, product("a", "3"), alsoBroken}); };
  for (int run = 0; run < 2; ++run)  // faults are reported again in each run
    EXPECT_EQ(errorOf(makeAll), "c is broken\nd is broken");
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
  const fs::path recipes = write("silence", "hush 60\n");
  EXPECT_EQ(errorOf([&] { makeSound(readRecipes(recipes)[0]); }), "hush: the sound is silent");
}

// All sounds of the game are made from recipes, and saved with 44,100 samples a second.
TEST(Sounds, soundsAreEquallyLoudAndNeverClick) {
  for (const SoundRecipe& recipe : readRecipes(projectFolder() / "art/sounds/recipes")) {
    SCOPED_TRACE(recipe.name);
    const std::string file =
        readText(applicationFolder() / "assets" / recipe.folder / (recipe.name + ".wav"));
    constexpr size_t HEADER = 44;
    ASSERT_GT(file.size(), HEADER);
    std::vector<int16_t> samples((file.size() - HEADER) / 2);
    std::memcpy(samples.data(), file.data() + HEADER, samples.size() * 2);

    EXPECT_NEAR(samples.size() / 44100.0, recipe.length, 0.001);
    constexpr size_t WINDOW = 44100 / 20;  // loudness is measured over a twentieth of a second
    double peak = 0, energyInWindow = 0, loudestWindow = 0;
    const auto square = [&](size_t i) { return std::pow(samples[i] / 32767.0, 2); };
    for (size_t i = 0; i < samples.size(); ++i) {
      peak = std::max(peak, std::sqrt(square(i)));
      energyInWindow += square(i) - (i >= WINDOW ? square(i - WINDOW) : 0);
      loudestWindow = std::max(loudestWindow, energyInWindow / WINDOW);
    }
    EXPECT_LE(peak, 0.801) << "peaks should be limited to 0.8";
    EXPECT_GT(std::sqrt(loudestWindow) / recipe.volume, 0.15) << "the sound is quieter than others";
    EXPECT_EQ(samples.front(), 0) << "the sound begins with a click";
    EXPECT_EQ(samples.back(), 0) << "the sound ends with a click";
  }
}

// One fault is reported for each line. A part's length is checked in the line that plays the part.
TEST_F(Bake, allFaultsOfAScoreAreListedAtOnce) {
  const fs::path score = write("score",
                               "instrument lute 1:1:1\n"
                               "part a\n"
                               "lute H4 D4\n"
                               "harp D4\n"
                               "part b\n"
                               "lute D4/2 A4+D5\n"  // four beats
                               "instrument drum 1:1:1\n"
                               "drum D2/1 D2 -\n"  // three beats, which can't be repeated to fill four
                               "play b c\n");      // part c is unknown, but b already has a fault
  EXPECT_THAT(errorOf([&] { readScore(score); }),
              AllOf(HasSubstr("line 3: 'H4' is not a valid note"),
                    HasSubstr("line 4: 'harp' is an unknown instrument"),
                    HasSubstr("line 9: a voice of part 'b' has another length than the part")));
}

// A length such as "/2", in beats, also applies to the following notes, and "-" is a rest. Before the first
// length, notes take one beat. "1:1:1" describes an instrument's sound.
TEST_F(Bake, scoreExpandsPhrasesAndRepeatsShortVoices) {
  const Score score = readScore(write("score",
                                      "instrument lute 1:1:1\n"
                                      "instrument drum 1:1:1\n"
                                      "phrase tune A4 D5/2 -/1\n"  // 1 + 2 + 1 beats
                                      "part a\n"
                                      "lute tune D4/2 - tune\n"  // 4 + 2 + 2 + 4 beats
                                      "drum D2/2 -\n"            // 2 + 2 beats, played three times
                                      "play a a\n"));
  std::vector<double> beatsOfNotes[2];  // when each note begins, by instrument
  for (const Score::Note& note : score.notes) beatsOfNotes[note.instrument].push_back(note.at);
  const auto &lute = beatsOfNotes[0], &drum = beatsOfNotes[1];
  EXPECT_THAT(lute, testing::ElementsAre(0, 1, 4, 8, 9, /*second time*/ 12, 13, 16, 20, 21));
  EXPECT_THAT(drum, testing::ElementsAre(0, 4, 8, /*second time*/ 12, 16, 20));
}

// The part takes three beats and is played twice, at 120 beats a minute.
TEST_F(Bake, musicRepeatsWithoutASeam) {
  const fs::path file = write("score",
                              "tempo 120\n"
                              "instrument lute 1:1:1 2:0.5:1 ring 400\n"  // overtones; rings for 400 ms
                              "part a\n"
                              "lute D4 A4/.5 F4 D4+A4/1\n"  // 1 + 0.5 + 0.5 beats, and a chord of 1 beat
                              "play a a\n");
  Score score = readScore(file);
  EXPECT_EQ(score.beats, 2 * 3);
  const Stereo music = playScore(score);
  const double seconds = music[0].size() / 44100.0;
  EXPECT_NEAR(seconds, 6 * 60 / 120, 0.001);
  for (const auto& side : music) {
    const auto loudest = [](auto first, auto last) { return *std::max_element(first, last); };
    const int hundredthOfASecond = 441;
    EXPECT_GT(loudest(side.end() - hundredthOfASecond, side.end()), 0.01) << "the last notes still ring";
    EXPECT_NEAR(side.front(), side.back(), 0.05) << "the music clicks when it repeats";
  }
  writeMusic(music, folder / "a.mp3");
  EXPECT_NEAR(runtime::Sound::load(folder / "a.mp3")->seconds(), seconds, 0.03);

  score.loudness = -6;  // decibels
  EXPECT_NEAR(loudness(playScore(score)[0], 1) / loudness(music[0], 1), 0.5, 0.02)
      << "6 decibels less should halve the amplitude";
}

// The section "gui/cups" has a sheet, a file into which its pictures are packed. The others have none.
TEST_F(Bake, picturesArePackedOnlyInSectionsWithASheet) {
  const auto pictures = readManifest(write("manifest",
                                           "[gui]\n"
                                           "8x8 svg coin\n"
                                           "[gui/cups 64x32 1.5]\n"
                                           "8x8 svg coin cup[1..2]\n"
                                           "[ui]\n"
                                           "8x8 svg star\n"));
  ASSERT_EQ(pictures.size(), 5u);
  const Picture &coin = pictures[0], &packedCoin = pictures[1], &secondCup = pictures[3], &star = pictures[4];
  EXPECT_FALSE(coin.sheet || star.sheet);
  EXPECT_EQ(secondCup.sheet, packedCoin.sheet);
  EXPECT_EQ(packedCoin.folder, "gui");
  EXPECT_EQ(packedCoin.sheet->file, "gui/cups");
  EXPECT_EQ(packedCoin.sheet->height, 32);
  EXPECT_EQ(packedCoin.sheet->duration, 1.5);
}

TEST_F(Bake, sheetWithoutAHeightIsRejected) {
  const fs::path manifest = write("manifest", "[gui/cups 64]\n8x8 svg coin\n");
  EXPECT_THAT(errorOf([&] { readManifest(manifest); }), HasSubstr("line 1: '64' is not a valid size"));
}

}  // namespace
