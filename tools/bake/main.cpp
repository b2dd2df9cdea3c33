// Bakes art/ into the application's assets:  bake PROJECT_FOLDER ASSETS_FOLDER RECORD_FILE
// or draws one picture:                       bake DRAWING.svg PICTURE.png|NAME.texture [SCALE]

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

#include "drawing.h"
#include "files.h"
#include "font.h"
#include "formats.h"
#include "music.h"
#include "picture_bake.h"
#include "sound.h"
#include "unused.h"

namespace fs = std::filesystem;

namespace {

// Adds the battle's font: its picture, and a description of where each character is in it. `textFile`
// contains the texts for which the font needs characters.
void addFont(const fs::path& textFile, const fs::path& typeface, std::vector<Product>& products) {
  const std::u32string characters = fontCharacters(readText(textFile));
  // The cache keys contain source code, so that a file is made again when the code that makes it changes.
  const std::string lowBytes(characters.begin(), characters.end());  // enough to notice added characters
  const std::string cacheKey = sourceCode("font") + readText(typeface) + lowBytes;
  const std::string pictureCacheKey = cacheKey + sourceCode("formats");  // which defines writePicture

  const auto makePicture = [=](const fs::path& file) {
    const BitmapFont font = makeFont(typeface, characters);
    writePicture(font.picture, file);
  };
  const auto makeDescription = [=](const fs::path& file) {
    const BitmapFont font = makeFont(typeface, characters);
    writeText(font.description, file);
  };
  products.push_back({"fonts/font_main.png", pictureCacheKey, makePicture});
  products.push_back({"fonts/font_main.fnt", cacheKey, makeDescription});
}

// Adds a file for each take of each sound, such as "sounds/knock.wav" and "sounds/knock.1.wav".
void addSounds(const fs::path& recipeFile, std::vector<Product>& products) {
  // Sounds are made again when their recipe or this code changes.
  const std::string code = sourceCode("recipes") + sourceCode("sound") + sourceCode("sound.h");
  for (const SoundRecipe& recipe : readRecipes(recipeFile)) {
    for (int take = 0; take < recipe.takes; ++take) {
      std::string name = recipe.name;
      if (take > 0) name += "." + std::to_string(take);
      const auto make = [=](const fs::path& file) {
        const std::vector<float> samples = makeSound(recipe, take);
        writeSound(samples, file);
      };
      products.push_back({recipe.folder + "/" + name + ".wav", code + recipe.cacheKey, make});
    }
  }
}

// Adds the longest score first. It takes longer than anything else in the bake, so an early start saves time.
void addMusic(const fs::path& folder, std::vector<Product>& products) {
  std::vector<fs::path> scores;
  for (const auto& entry : fs::directory_iterator(folder)) {
    // Scores have no extension, unlike the files that Windows adds to downloads, such as
    // "lobby:Zone.Identifier".
    const bool isScore = !entry.path().has_extension();
    if (isScore) scores.push_back(entry.path());
  }
  const auto sizeOfFile = [](const fs::path& score) { return fs::file_size(score); };
  std::ranges::sort(scores, std::greater(), sizeOfFile);

  const std::string code = sourceCode("music") + sourceCode("sound.h");
  for (const fs::path& score : scores) {
    const auto make = [score](const fs::path& file) {
      const Stereo music = playScore(readScore(score));
      writeMusic(music, file);
    };
    const std::string name = score.filename().string();
    products.push_back({"music/" + name + ".mp3", code + readText(score), make});
  }
}

// Draws one SVG file, `scale` times as large as its own size.
void drawPicture(const fs::path& svg, const fs::path& file, double scale) {
  const Drawing drawing(fs::absolute(svg));
  const int width = static_cast<int>(drawing.width() * scale);
  const int height = static_cast<int>(drawing.height() * scale);
  const Surface picture = newSurface(width, height);
  cairo_t* canvas = cairo_create(picture.get());
  drawing.draw(canvas, /*x=*/0, /*y=*/0, scale);
  cairo_destroy(canvas);

  if (file.extension() == ".texture") {
    writeTexture(picture, file);
  } else {
    writePicture(picture, file);
  }
}

// Makes all files whose sources have changed since the last run. `recordFile` stores what was made then.
void bakeAssets(const fs::path& project, const fs::path& assets, const fs::path& recordFile) {
  const auto start = std::chrono::steady_clock::now();
  std::vector<Product> products;
  // Music comes first, because one piece takes as long as hundreds of pictures.
  addMusic(project / "art/music", products);
  PictureBake pictures(project / "art");
  for (const Product& picture : pictures.products()) products.push_back(picture);
  addFont(project / "assets/data/cards.json", assets / "gui/typeface.ttf", products);
  addSounds(project / "art/sounds/recipes", products);

  const int numMade = makeProducts(products, assets, recordFile);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::printf("art: baked %d files in %.1f s\n", numMade, seconds.count());
}

// Prints the pictures that the game doesn't use yet.
void printUnusedPictures(const fs::path& project) {
  const std::vector<Picture> pictures = readManifest(project / "art/manifest");
  std::string names;
  for (const std::string& name : unusedPictures(pictures, project)) names += " " + name;
  if (!names.empty()) std::printf("art: nobody asks yet for%s\n", names.c_str());
}

}  // namespace

int main(int count, char** arguments) {
  // "bake DRAWING.svg PICTURE.png 2" only draws one picture, twice as large.
  const bool drawsOnePicture = count > 2 && fs::path(arguments[1]).extension() == ".svg";
  const bool hasAllFolders = count == 4;  // the program's name, two folders and the record file
  if (!drawsOnePicture && !hasAllFolders) {
    std::fputs("usage: bake PROJECT_FOLDER ASSETS_FOLDER RECORD_FILE\n", stderr);
    return 2;
  }

  try {
    if (drawsOnePicture) {
      const double scale = count > 3 ? std::stod(arguments[3]) : 1;
      drawPicture(arguments[1], arguments[2], scale);
    } else {
      bakeAssets(arguments[1], arguments[2], arguments[3]);
      printUnusedPictures(arguments[1]);
    }
  } catch (const std::exception& error) {
    if (!drawsOnePicture) std::fputs("art: the bake found faults\n", stderr);
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
