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

void addFont(const fs::path& texts, const fs::path& typeface, std::vector<Product>& products) {
  const std::u32string characters = fontCharacters(readText(texts));
  const std::string lowBytes(characters.begin(), characters.end());  // enough to notice added characters
  // The cache keys contain source code, so that a file is made again when the code that makes it changes.
  const std::string cacheKey = sourceCode("font") + readText(typeface) + lowBytes;
  const std::string pictureCacheKey = cacheKey + sourceCode("formats");  // which defines writePicture
  const auto font = [=] { return makeFont(typeface, characters); };
  products.push_back({"fonts/font_main.png", pictureCacheKey,
                      [=](const fs::path& file) { writePicture(font().picture, file); }});
  products.push_back(
      {"fonts/font_main.fnt", cacheKey, [=](const fs::path& file) { writeText(font().description, file); }});
}

void addSounds(const fs::path& recipes, std::vector<Product>& products) {
  // Sounds are made again when their recipe or this code changes.
  const std::string code = sourceCode("recipes") + sourceCode("sound") + sourceCode("sound.h");
  for (const SoundRecipe& recipe : readRecipes(recipes))
    for (int take = 0; take < recipe.takes; ++take) {
      const std::string takeSuffix = take > 0 ? "." + std::to_string(take) : "";
      products.push_back({.file = recipe.folder + "/" + recipe.name + takeSuffix + ".wav",
                          .cacheKey = code + recipe.cacheKey,
                          .make = [=](const fs::path& file) { writeSound(makeSound(recipe, take), file); }});
    }
}

// Adds the longest score first. It takes longer than anything else in the bake, so an early start saves time.
void addMusic(const fs::path& folder, std::vector<Product>& products) {
  std::vector<fs::path> scores;
  for (const auto& score : fs::directory_iterator(folder)) scores.push_back(score.path());
  std::ranges::sort(scores, std::greater(), [](const fs::path& score) { return fs::file_size(score); });
  const std::string code = sourceCode("music") + sourceCode("sound.h");
  for (const fs::path& score : scores)
    products.push_back({"music/" + score.filename().string() + ".mp3", code + readText(score),
                        [score](const fs::path& file) { writeMusic(playScore(readScore(score)), file); }});
}

void drawPicture(const fs::path& svg, const fs::path& file, double scale) {
  const Drawing drawing(fs::absolute(svg));
  const Surface picture =
      newSurface(static_cast<int>(drawing.width() * scale), static_cast<int>(drawing.height() * scale));
  cairo_t* canvas = cairo_create(picture.get());
  drawing.draw(canvas, 0, 0, scale);
  cairo_destroy(canvas);
  if (file.extension() == ".texture")
    writeTexture(picture, file);
  else
    writePicture(picture, file);
}

void bakeAssets(const fs::path& project, const fs::path& assets, const fs::path& record) {
  const auto start = std::chrono::steady_clock::now();
  std::vector<Product> products;
  // Music comes first, because one piece takes as long as hundreds of pictures.
  addMusic(project / "art/music", products);
  for (Product& picture : PictureBake(project / "art").products()) products.push_back(std::move(picture));
  addFont(project / "assets/data/cards.json", assets / "gui/typeface.ttf", products);
  addSounds(project / "art/sounds/recipes", products);
  const int made = makeProducts(products, assets, record);
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::printf("art: baked %d files in %.1f s\n", made, seconds.count());
}

void printUnusedPictures(const fs::path& project) {
  std::string names;
  for (const std::string& name : unusedPictures(readManifest(project / "art/manifest"), project))
    names += " " + name;
  if (!names.empty()) std::printf("art: nobody asks yet for%s\n", names.c_str());
}

}  // namespace

int main(int count, char** arguments) {
  // "bake DRAWING.svg PICTURE.png 2" only draws one picture, twice as large.
  const bool drawsOnePicture = count > 2 && fs::path(arguments[1]).extension() == ".svg";
  if (!drawsOnePicture && count != 4) {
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
