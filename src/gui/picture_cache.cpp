#include "gui/picture_cache.h"

#include <algorithm>
#include <filesystem>

namespace gui {

runtime::TexturePtr PictureCache::get(const std::string& name) {
  const auto cached = pictures_.find(name);
  if (cached != pictures_.end()) return cached->second;

  const runtime::TexturePtr texture = load(name);
  if (texture) pictures_[name] = texture;
  return texture;
}

// Looks for the picture's file in the folders of assets/. Returns null if there is none.
runtime::TexturePtr PictureCache::load(const std::string& name) const {
  if (name.empty()) return nullptr;
  constexpr struct {
    const char *folder, *extension;
    double pixelsPerUnit;  // pictures of layouts have twice the resolution
  } places[]{{"assets/gui/", ".png", 2},
             {"assets/gui/", ".jpg", 2},
             {"assets/cards/", ".png", 1},
             {"assets/ui/", ".png", 1}};
  for (const auto& [folder, extension, pixelsPerUnit] : places) {
    const std::filesystem::path file = application_.files.path(folder + name + extension);
    if (!exists(file)) continue;

    const runtime::PicturePtr picture = runtime::Picture::load(file);
    // Mipmaps keep pictures clear that are shown smaller than they are: those of cards and avatars, and small
    // ones of layouts, such as icons.
    const bool isOfLayouts = pixelsPerUnit == 2;
    const bool mipmaps = !isOfLayouts || picture->width() <= 512;
    return std::make_shared<runtime::Texture>(picture, pixelsPerUnit, mipmaps);
  }
  return nullptr;
}

std::vector<runtime::TexturePtr> PictureCache::getAll(const std::string& prefix) {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(application_.files.path("assets/gui"))) {
    const std::filesystem::path& file = entry.path();
    const std::string name = file.stem();
    const bool isSearched = file.extension() == ".png" && name.starts_with(prefix);
    if (isSearched) names.push_back(name);
  }
  std::ranges::sort(names);  // the folder's files are in any order

  std::vector<runtime::TexturePtr> pictures;
  for (const std::string& name : names) pictures.push_back(get(name));
  return pictures;
}

std::string PictureCache::nameOf(const runtime::Texture& texture) const {
  for (const auto& [name, loaded] : pictures_) {
    if (loaded->picture() == texture.picture()) return name;
  }
  return "";
}

std::vector<runtime::TexturePtr> PictureCache::loaded() const {
  std::vector<runtime::TexturePtr> pictures;
  for (const auto& [name, texture] : pictures_) pictures.push_back(texture);
  return pictures;
}

long PictureCache::loadedPixels() const {
  long sum = 0;
  for (const auto& [name, texture] : pictures_) {
    const runtime::Picture& picture = *texture->picture();
    sum += long{picture.width()} * picture.height();
  }
  return sum;
}

void PictureCache::forgetUnused() {
  std::erase_if(pictures_, [](const auto& entry) {
    const runtime::TexturePtr& texture = entry.second;
    return texture.use_count() == 1;  // only `pictures_` still uses it
  });
}

}  // namespace gui
