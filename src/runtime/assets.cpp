#include "runtime/assets.h"

#include <set>
#include <stdexcept>
#include <utility>

#include "runtime/application.h"
#include "runtime/lists.h"

namespace runtime {

static constexpr double loadingTime = 4;  // milliseconds in a row, before the loop continues with its turn

Assets::Assets(Application& application, double scale, bool mipmaps)
    : application_(application), scale_(scale), mipmaps_(mipmaps) {}

Assets::~Assets() { endLoad(); }

void Assets::enqueue(const std::string& folder) {
  const std::filesystem::path path = application_.files.path(folder);
  std::set<std::filesystem::path> files;  // sorted, so that the order doesn't depend on the file system
  std::error_code error;
  std::filesystem::recursive_directory_iterator entry(path, error);
  const std::filesystem::recursive_directory_iterator end;
  while (!error && entry != end) {
    if (entry->is_regular_file()) files.insert(entry->path());
    entry.increment(error);
  }
  if (error) application_.log.write(path.string() + ": " + error.message());
  queue_.insert(queue_.end(), files.begin(), files.end());
}

void Assets::load(std::function<void(double)> onProgress, std::function<void(const std::string&)> onLoaded) {
  endLoad();
  load_ = std::make_shared<Load>(std::move(onProgress), std::move(onLoaded));
  pollListener_ = application_.poll.add([this] { loadSome(); });
}

// Ends the current load, if there is one. Its callbacks aren't called any more.
void Assets::endLoad() {
  pollListener_.remove();
  if (load_) load_->isOver = true;  // for `loadNext`, if one of the callbacks is running
  load_.reset();
}

// Called by the loop until all queued files are loaded. Loads for a few milliseconds.
void Assets::loadSome() {
  const double start = application_.clock->milliseconds();
  while (!queue_.empty()) {
    const double timePassed = application_.clock->milliseconds() - start;
    if (timePassed > loadingTime) {
      application_.pollSoon();  // calls this function again before the next turn
      return;
    }
    const bool isStillLoading = loadNext();
    if (!isStillLoading) return;  // this object may have been destroyed
  }

  // All files are loaded.
  const auto onProgress = load_->onProgress;
  endLoad();
  if (onProgress) application_.errors.guard([&] { onProgress(1); });
}

// Loads the next file. Returns false if one of the callbacks has ended the load.
bool Assets::loadNext() {
  const std::shared_ptr<Load> load = load_;  // the callbacks may destroy this object, but not the load
  Errors& errors = application_.errors;

  const std::filesystem::path file = takeFirst(queue_);
  ++load->numLoaded;
  loadFile(file);
  if (load->onLoaded) errors.guard([&] { load->onLoaded(/*name=*/file.stem()); });
  if (load->isOver) return false;

  if (queue_.empty()) return true;  // `loadSome` reports the end
  const std::size_t numAll = load->numLoaded + queue_.size();
  const double share = static_cast<double>(load->numLoaded) / static_cast<double>(numAll);
  if (load->onProgress) errors.guard([&] { load->onProgress(share); });
  return !load->isOver;
}

// Loads a file, depending on its extension. If that fails, the error is logged.
void Assets::loadFile(const std::filesystem::path& file) {
  const std::string name = file.stem();
  const std::string extension = file.extension();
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

// Decodes a picture that would otherwise decode itself when it is first drawn.
static void decodePicture(const Picture& picture) { picture.pixels(); }

void Assets::loadPicture(const std::string& name, const std::filesystem::path& file) {
  // A pink square takes the place of the picture. It stays if the file is broken, because `load` throws then.
  constexpr Picture::Pixel pink = 0xFFFF00FF;
  const auto placeholder = std::make_shared<Picture>(/*width=*/32, /*height=*/32, pink);
  textures_[name] = std::make_shared<Texture>(placeholder, scale_);

  const PicturePtr picture = Picture::load(file);
  const bool decodesNow = application_.draws() && !decodesAtFirstUse;
  if (decodesNow) decodePicture(*picture);
  textures_[name] = std::make_shared<Texture>(picture, scale_, mipmaps_);
}

// If the file is broken, the document stays empty.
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

// Returns the asset with this name, or null.
template <class AssetPtr>
static AssetPtr findAsset(const std::map<std::string, AssetPtr>& assets, const std::string& name) {
  const auto found = assets.find(name);
  if (found == assets.end()) return nullptr;
  return found->second;
}

TexturePtr Assets::texture(const std::string& name) const { return findAsset(textures_, name); }
SoundPtr Assets::sound(const std::string& name) const { return findAsset(sounds_, name); }
XmlPtr Assets::xml(const std::string& name) const { return findAsset(documents_, name); }

std::vector<TexturePtr> Assets::textures(const std::string& prefix) const {
  std::vector<TexturePtr> found;
  for (const std::string& name : textureNames(prefix)) found.push_back(texture(name));
  return found;
}

std::vector<std::string> Assets::textureNames(const std::string& prefix) const {
  std::vector<std::string> names;
  // The map is sorted, so names with the same prefix are neighbours.
  auto entry = textures_.lower_bound(prefix);
  while (entry != textures_.end() && entry->first.starts_with(prefix)) {
    names.push_back(entry->first);
    ++entry;
  }
  return names;
}

}  // namespace runtime
