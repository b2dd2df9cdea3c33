#include "runtime/assets.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <stdexcept>
#include <utility>

#include "runtime/application.h"

namespace runtime {

static constexpr double loadingTime = 4;  // milliseconds per turn

Assets::Assets(Application& application, double scale, bool mipmaps)
    : application_(application), scale_(scale), mipmaps_(mipmaps) {}

Assets::~Assets() = default;

void Assets::enqueue(const std::string& folder) {
  const std::filesystem::path path = application_.file(folder);
  std::error_code error;
  std::set<std::filesystem::path> files;  // sorted, so that the order doesn't depend on the file system
  for (std::filesystem::recursive_directory_iterator entry(path, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->is_regular_file()) files.insert(entry->path());
  }
  if (error) application_.log.write(path.string() + ": " + error.message());
  queue_.insert(queue_.end(), files.begin(), files.end());
}

void Assets::load(std::function<void(double)> onProgress, std::function<void(const std::string&)> onLoaded) {
  onProgress_ = std::move(onProgress);
  onLoaded_ = std::move(onLoaded);
  numLoaded_ = 0;
  pollListener_ = std::make_shared<Listener>(application_.poll.add([this] { loadSome(); }));
}

void Assets::loadSome() {
  const double start = application_.clock->milliseconds();
  while (!queue_.empty()) {
    if (application_.clock->milliseconds() - start > loadingTime) {
      application_.pollSoon();  // calls this function again before the next turn
      return;
    }
    const bool isStillLoading = loadNext();
    if (!isStillLoading) return;  // a callback has destroyed this object or called `load` again
  }
  pollListener_.reset();
  onLoaded_ = nullptr;
  const auto onProgress = std::exchange(onProgress_, nullptr);
  if (onProgress) application_.errors.guard([&] { onProgress(1); });
}

// Loads the next file. Returns false if one of the callbacks destroys this object or calls `load` again.
bool Assets::loadNext() {
  // The listener is freed in both cases: `load` replaces it, and the destructor destroys it.
  const std::weak_ptr<Listener> listenerOfThisLoad = pollListener_;
  const auto isCancelled = [&] { return listenerOfThisLoad.expired(); };
  Errors& errors = application_.errors;  // outlives this object, which a callback may destroy
  const std::filesystem::path file = std::move(queue_.front());
  queue_.pop_front();
  ++numLoaded_;
  loadFile(file);

  const auto onLoaded = onLoaded_;  // a copy, because the callback may destroy the member
  if (onLoaded) errors.guard([&] { onLoaded(file.stem()); });
  if (isCancelled()) return false;
  if (queue_.empty()) return true;  // `loadSome` reports the end
  const double share = static_cast<double>(numLoaded_) / static_cast<double>(numLoaded_ + queue_.size());
  const auto onProgress = onProgress_;
  if (onProgress) errors.guard([&] { onProgress(share); });
  return !isCancelled();
}

void Assets::loadFile(const std::filesystem::path& file) {
  const std::string name = file.stem(), extension = file.extension();
  try {
    if (extension == ".png" || extension == ".jpg") {
      loadPicture(name, file);
    } else if (extension == ".wav" || extension == ".mp3" || extension == ".ogg") {
      sounds_[name] = Sound::load(file);
    } else if (extension == ".xml" || extension == ".fnt") {
      loadXml(name, file);
    } else {
      throw std::runtime_error(file.string() + ": not a kind of asset");
    }
  } catch (const std::exception& error) {
    application_.log.write(error.what());
  }
}

void Assets::loadPicture(const std::string& name, const std::filesystem::path& file) {
  // This placeholder stays if the file is broken.
  constexpr Picture::Pixel pink = 0xFFFF00FF;
  textures_[name] = std::make_shared<Texture>(std::make_shared<Picture>(32, 32, pink), scale_);

  const PicturePtr picture = Picture::load(file);
  const bool decodesNow = application_.draws() && !decodesAtFirstUse;
  if (decodesNow) std::as_const(*picture).pixels();  // the first access decodes the picture
  textures_[name] = std::make_shared<Texture>(picture, scale_, mipmaps_);
}

void Assets::loadXml(const std::string& name, const std::filesystem::path& file) {
  const auto document = std::make_shared<pugi::xml_document>();
  documents_[name] = document;
  const pugi::xml_parse_result result = document->load_file(file.c_str());
  if (!result) {
    document->reset();  // discards the part that was read before the error
    throw std::runtime_error(file.string() + ": " + result.description());
  }
}

void Assets::addSound(const std::string& name, SoundPtr sound) { sounds_[name] = std::move(sound); }
void Assets::addXml(const std::string& name, XmlPtr document) { documents_[name] = std::move(document); }

template <class Value>
static Value find(const std::map<std::string, Value>& values, const std::string& name) {
  const auto found = values.find(name);
  return found == values.end() ? nullptr : found->second;
}

TexturePtr Assets::texture(const std::string& name) const { return find(textures_, name); }
SoundPtr Assets::sound(const std::string& name) const { return find(sounds_, name); }
XmlPtr Assets::xml(const std::string& name) const { return find(documents_, name); }

// Since the map is sorted, names with the same prefix are neighbours.
static auto withPrefix(const std::map<std::string, TexturePtr>& textures, const std::string& prefix) {
  const auto first = textures.lower_bound(prefix);
  const auto end = std::find_if(first, textures.end(),
                                [&](const auto& entry) { return !entry.first.starts_with(prefix); });
  return std::ranges::subrange(first, end);
}

std::vector<TexturePtr> Assets::textures(const std::string& prefix) const {
  std::vector<TexturePtr> found;
  for (const auto& [name, texture] : withPrefix(textures_, prefix)) found.push_back(texture);
  return found;
}

std::vector<std::string> Assets::textureNames(const std::string& prefix) const {
  std::vector<std::string> names;
  for (const auto& [name, texture] : withPrefix(textures_, prefix)) names.push_back(name);
  return names;
}

}  // namespace runtime
