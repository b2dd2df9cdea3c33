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
std::string faultsOf(Action action) {
  try {
    action();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "none";
}

std::string svg(const std::string& content) {
  return "<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 8 4'>" + content + "</svg>";
}

TEST_F(Bake, aClipInTheManifestExpandsToItsFrames) {
  const auto pictures =
      readManifest(write("manifest", "[effects/1x]\n90x80 painted,added ball[0001..0007/3] fire\n"));
  ASSERT_EQ(pictures.size(), 4u);
  EXPECT_EQ(pictures[2].name, "ball0007");
  EXPECT_EQ(pictures[2].frame, 2);
  EXPECT_EQ(pictures[2].frames, 3);
  EXPECT_EQ(pictures[3].height, 80);
  EXPECT_TRUE(pictures[3].painted && pictures[3].added && !pictures[3].tinted);
}

TEST_F(Bake, pictureNameCanDifferFromItsDrawing) {
  const auto pictures = readManifest(write("manifest", "[gui from cards]\n9x9 shard splinter=troll\n"));
  ASSERT_EQ(pictures.size(), 1u);
  EXPECT_EQ(pictures[0].name, "splinter");
  EXPECT_EQ(pictures[0].drawing, "troll");
}

TEST_F(Bake, eachAvatarGetsASquareAndATriangularPicture) {
  const auto pictures =
      readManifest(write("manifest", "[../default_avatars from players/heads]\n200x200 avatar elf\n"));
  ASSERT_EQ(pictures.size(), 2u);
  EXPECT_TRUE(pictures[0].triangle && !pictures[1].triangle);
  EXPECT_EQ(pictures[1].folder, "../square_avatars");
  EXPECT_EQ(pictures[1].source, "players/heads");
}

TEST_F(Bake, allFaultsOfTheManifestAreListedAtOnce) {
  const fs::path manifest =
      write("manifest",
            "[ui]\n8x8 svg coin coin\n8 svg star\n8x8 oil sun\n8x8 svg a-b\n8x8 svg fly[0..3] flytrap\n");
  EXPECT_THAT(faultsOf([&] { readManifest(manifest); }),
              AllOf(HasSubstr("'8' is not a valid size"), HasSubstr("'oil' is an unknown way to draw"),
                    HasSubstr("'a-b' is not a valid name"), HasSubstr("coin: listed twice"),
                    HasSubstr("flytrap: would play")));
}

TEST_F(Bake, partsTakeTheColourOfTheDrawingThatUsesThem) {
  write("parts/box.svg", svg("<rect id='box' width='8' height='4' fill='currentColor'/>"));
  const Drawing drawing(write("icons/a.svg", svg("<use href='parts/box.svg#box' color='#FF0000'/>")));
  const Surface picture = drawing.render(8, 4);
  EXPECT_EQ(*reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(picture.get())), 0xFFFF0000u);
}

TEST_F(Bake, drawingsWithMissingPartsWrongSizeOrNoContentAreRejected) {
  write("parts/box.svg", svg("<g id='box'><rect width='8' height='4' fill='url(#sky)'/></g>"));
  const fs::path broken = write("a.svg", svg("<use href='parts/box.svg#box'/><use href='parts/box.svg#lid'/>"
                                             "<use href='parts/no.svg#x'/><use href='../a.svg#x'/>"));
  EXPECT_THAT(
      faultsOf([&] { Drawing drawing(broken); }),
      AllOf(HasSubstr("'#sky'"), HasSubstr("box.svg#lid"), HasSubstr("no.svg#x"), HasSubstr("../a.svg#x")));
  const Drawing empty(write("b.svg", svg("")));
  EXPECT_THAT(faultsOf([&] { empty.render(8, 8); }), HasSubstr("is 8x4, not 8x8"));
  EXPECT_THAT(faultsOf([&] { writePicture(empty.render(8, 4), folder / "b.png"); }),
              HasSubstr("b: the picture is empty"));
}

TEST_F(Bake, aDrawingsSourceIncludesItsStylesAndTheirParts) {
  write("parts/light.svg", svg("<filter id='glow'/>"));
  write("parts/card.css", ".thing { filter: url(parts/light.svg#glow); }");
  const std::string link = "<?xml-stylesheet type='text/css' href=\"parts/card.css\"?>";
  const fs::path file = write("a.svg", link + svg("<rect class='thing'/>"));
  EXPECT_THAT(Drawing(file).textWithParts(), AllOf(HasSubstr(".thing"), HasSubstr("id='glow'")));
  write("parts/card.css", ".thing { filter: url(parts/light.svg#gleam); }");
  EXPECT_THAT(faultsOf([&] { Drawing drawing(file); }), HasSubstr("light.svg#gleam"));
}

TEST_F(Bake, paintingsAreSavedAsJpegOnlyIfOpaque) {
  const Drawing full(write("a.svg", svg("<rect width='8' height='4' fill='#0000FF'/>")));
  writePainting(full.render(8, 4), folder / "a.jpg");
  const Surface back = readPicture(folder / "a.jpg");
  EXPECT_GT(*reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(back.get())) & 0xFF, 0xF0u);
  const Drawing half(write("b.svg", svg("<rect width='4' height='4'/>")));
  EXPECT_THAT(faultsOf([&] { writePainting(half.render(8, 4), folder / "b.jpg"); }),
              HasSubstr("transparent"));
}

TEST_F(Bake, picturesThatTheGameDoesNotUseAreListed) {
  write("src/shop.cpp",
        "show(\"coin\"); show(\"seal_\" + colour); show(id + \"_skill\"); show(\"chest0\" + tier);");
  write("assets/layouts/shop.xml", "<picture picture='x'/><clip pictures=\"gem_\"/>");
  const auto pictures = readManifest(write(
      "manifest", "[gui]\n8x8 svg coin coins seal_red troll_skill chest01 gem_[0..3] egg_[0..3] hat\n"));
  EXPECT_THAT(unusedPictures(pictures, folder), testing::ElementsAre("coins", "egg_", "hat"));
}

TEST_F(Bake, onlyChangedProductsAreMadeAgain) {
  const auto make = [](const std::string& name, const std::string& text) {
    return Product{name, text, [=](const fs::path& file) { writeText(text, file); }};
  };
  const auto run = [&](const std::vector<Product>& products) {
    return makeProducts(products, folder / "out", folder / "record");
  };
  EXPECT_EQ(run({make("a", "1"), make("b", "1")}), 2);
  EXPECT_EQ(run({make("a", "1"), make("b", "2")}), 1);
  EXPECT_EQ(readText(folder / "out/b"), "2");
  fs::remove(folder / "out/a");
  EXPECT_EQ(run({make("a", "1")}), 1);
  EXPECT_FALSE(fs::exists(folder / "out/b")) << "products that are no longer listed are removed";

  const Product broken{"c", "", [](const fs::path&) { throw std::runtime_error("c is broken"); }};
  const Product worse{"d", "", [](const fs::path&) { throw std::runtime_error("d is broken"); }};
  for (int i = 0; i < 2; ++i)  // faults are reported again in each run
    EXPECT_EQ(faultsOf([&] { run({broken, make("a", "3"), worse}); }), "c is broken\nd is broken");
  EXPECT_EQ(readText(folder / "out/a"), "3") << "a faulty product must not prevent others";
}

TEST_F(Bake, allFaultsOfTheSoundRecipesAreListedAtOnce) {
  const fs::path recipes =
      write("recipes",
            "body wood 1:1:1 2:x:1\nknock 60\n  wood pitch\n  tin ring 20\n  noise colour 3\nknock 60\n");
  EXPECT_THAT(faultsOf([&] { readRecipes(recipes); }),
              AllOf(HasSubstr("line 1: 'x' is not a number"), HasSubstr("line 3: 'pitch' has no value"),
                    HasSubstr("line 4: 'tin' is an unknown body"), HasSubstr("line 5: 'colour' is unknown"),
                    HasSubstr("line 6: 'knock' is defined twice")));
  const fs::path silence = write("silence", "hush 60\n");
  EXPECT_EQ(faultsOf([&] { makeSound(readRecipes(silence)[0]); }), "hush: the sound is silent");
}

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
    double peak = 0, energy = 0, loudest = 0;
    const auto square = [&](size_t i) { return std::pow(samples[i] / 32767.0, 2); };
    for (size_t i = 0; i < samples.size(); ++i) {
      peak = std::max(peak, std::sqrt(square(i)));
      energy += square(i) - (i >= 2205 ? square(i - 2205) : 0);
      loudest = std::max(loudest, energy / 2205);
    }
    EXPECT_LE(peak, 0.801) << "the game plays them at half volume";
    EXPECT_GT(std::sqrt(loudest) / recipe.volume, 0.15);
    EXPECT_EQ(samples.front(), 0);
    EXPECT_EQ(samples.back(), 0);
  }
}

TEST_F(Bake, allFaultsOfAScoreAreListedAtOnce) {
  const fs::path score = write("score",
                               "instrument lute 1:1:1\npart a\nlute H4 D4\nharp D4\npart b\nlute D4/2 A4+D5\n"
                               "instrument drum 1:1:1\ndrum D2/1 D2 -\nplay b c\n");
  EXPECT_THAT(faultsOf([&] { readScore(score); }),
              AllOf(HasSubstr("line 3: 'H4' is not a valid note"),
                    HasSubstr("line 4: 'harp' is an unknown instrument"),
                    HasSubstr("line 9: a voice of part 'b' has another length than the part")));
}

TEST_F(Bake, scoreExpandsPhrasesAndRepeatsShortVoices) {
  const Score score =
      readScore(write("score",
                      "instrument lute 1:1:1\ninstrument drum 1:1:1\nphrase tune A4 D5/2 -/1\n"
                      "part a\nlute tune D4/2 - tune\ndrum D2/2 -\nplay a a\n"));
  std::vector<double> beats[2];
  for (const Score::Note& note : score.notes) beats[note.instrument].push_back(note.at);
  EXPECT_THAT(beats[0], testing::ElementsAre(0, 1, 4, 8, 9, 12, 13, 16, 20, 21));
  EXPECT_THAT(beats[1], testing::ElementsAre(0, 4, 8, 12, 16, 20));
}

TEST_F(Bake, musicRepeatsWithoutASeam) {
  const fs::path file = write(
      "score",
      "tempo 120\ninstrument lute 1:1:1 2:0.5:1 ring 400\npart a\nlute D4 A4/.5 F4 D4+A4/1\nplay a a\n");
  Score score = readScore(file);
  EXPECT_EQ(score.beats, 6);
  const Stereo music = playScore(score);
  const double seconds = music[0].size() / 44100.0;
  EXPECT_NEAR(seconds, 3, 0.001);
  for (const auto& side : music) {
    const auto loudest = [](auto first, auto last) { return *std::max_element(first, last); };
    EXPECT_GT(loudest(side.end() - 441, side.end()), 0.01) << "the last notes still ring";
    EXPECT_NEAR(side.front(), side.back(), 0.05);
  }
  writeMusic(music, folder / "a.mp3");
  EXPECT_NEAR(runtime::Sound::load(folder / "a.mp3")->seconds(), seconds, 0.03);

  score.loudness = -6;
  EXPECT_NEAR(loudness(playScore(score)[0], 1) / loudness(music[0], 1), 0.5, 0.02);
}

TEST_F(Bake, picturesArePackedOnlyInSectionsWithASheet) {
  const fs::path manifest = write(
      "manifest", "[gui]\n8x8 svg coin\n[gui/cups 64x32 1.5]\n8x8 svg coin cup[1..2]\n[ui]\n8x8 svg star\n");
  const auto pictures = readManifest(manifest);
  ASSERT_EQ(pictures.size(), 5u);
  EXPECT_FALSE(pictures[0].sheet || pictures[4].sheet);
  EXPECT_EQ(pictures[3].sheet, pictures[1].sheet);
  EXPECT_EQ(pictures[1].folder, "gui");
  EXPECT_EQ(pictures[1].sheet->file, "gui/cups");
  EXPECT_EQ(pictures[1].sheet->height, 32);
  EXPECT_EQ(pictures[1].sheet->duration, 1.5);
  EXPECT_THAT(faultsOf([&] { readManifest(write("manifest", "[gui/cups 64]\n8x8 svg coin\n")); }),
              HasSubstr("line 1: '64' is not a valid size"));
}

}  // namespace
