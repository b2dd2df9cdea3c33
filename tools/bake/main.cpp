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
  const std::string ingredients =
      sourceCode("font") + readText(typeface) + std::string(characters.begin(), characters.end());
  products.push_back({"fonts/font_main.png", ingredients + sourceCode("formats"), [=](const fs::path& file) {
                        writePicture(makeFont(typeface, characters).picture, file);
                      }});
  products.push_back({"fonts/font_main.fnt", ingredients, [=](const fs::path& file) {
                        writeText(makeFont(typeface, characters).description, file);
                      }});
}

void addSounds(const fs::path& recipes, std::vector<Product>& products) {
  for (const SoundRecipe& recipe : readRecipes(recipes))
    for (int take = 0; take < recipe.takes; ++take)
      products.push_back(
          {recipe.folder + "/" + recipe.name + (take ? "." + std::to_string(take) : "") + ".wav",
           sourceCode("recipes") + sourceCode("sound") + sourceCode("sound.h") + recipe.text,
           [=](const fs::path& file) { writeSound(makeSound(recipe, take), file); }});
}

// Adds the longest score first. It takes longer than anything else in the bake, so an early start saves time.
void addMusic(const fs::path& folder, std::vector<Product>& products) {
  std::vector<fs::path> scores;
  for (const auto& score : fs::directory_iterator(folder)) scores.push_back(score.path());
  std::ranges::sort(scores, std::greater(), [](const fs::path& score) { return fs::file_size(score); });
  for (const fs::path& score : scores)
    products.push_back({"music/" + score.filename().string() + ".mp3", sourceCode("music") + readText(score),
                        [score](const fs::path& file) { writeMusic(playScore(readScore(score)), file); }});
}

int draw(int count, char** arguments) {
  try {
    const Drawing drawing(fs::absolute(arguments[1]));
    const double scale = count > 3 ? std::stod(arguments[3]) : 1;
    const Surface picture =
        newSurface(static_cast<int>(drawing.width() * scale), static_cast<int>(drawing.height() * scale));
    cairo_t* canvas = cairo_create(picture.get());
    drawing.draw(canvas, 0, 0, scale);
    cairo_destroy(canvas);
    const fs::path file = arguments[2];
    file.extension() == ".texture" ? writeTexture(picture, file) : writePicture(picture, file);
    return 0;
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "%s\n", error.what()), 1;
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count > 2 && fs::path(arguments[1]).extension() == ".svg") return draw(count, arguments);
  if (count != 4) return std::fputs("usage: bake PROJECT_FOLDER ASSETS_FOLDER RECORD_FILE\n", stderr), 2;
  const fs::path project = arguments[1], assets = arguments[2], record = arguments[3];
  const auto start = std::chrono::steady_clock::now();
  try {
    std::vector<Product> products;
    // Music comes first, because one piece takes as long as hundreds of pictures.
    addMusic(project / "art/music", products);
    for (Product& picture : PictureBake(project / "art").products()) products.push_back(std::move(picture));
    addFont(project / "assets/data/cards.json", assets / "gui/typeface.ttf", products);
    addSounds(project / "art/sounds/recipes", products);
    const int made = makeProducts(products, assets, record);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    std::printf("art: baked %d files in %.1f s\n", made, seconds.count());
    std::string unused;
    for (const std::string& name : unusedPictures(readManifest(project / "art/manifest"), project))
      unused += " " + name;
    if (!unused.empty()) std::printf("art: nobody asks yet for%s\n", unused.c_str());
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "art: the bake found faults\n%s\n", error.what()), 1;
  }
}
