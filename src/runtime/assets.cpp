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
  std::error_code error;
  std::set<std::filesystem::path> files;
  for (std::filesystem::recursive_directory_iterator entry(application_.file(folder), error), end;
       !error && entry != end; entry.increment(error)) {
    if (entry->is_regular_file()) files.insert(entry->path());
  }
  if (error) application_.log.write(application_.file(folder).string() + ": " + error.message());
  queue_.insert(queue_.end(), files.begin(), files.end());
}

void Assets::load(std::function<void(double)> progress, std::function<void(const std::string&)> loaded) {
  progress_ = std::move(progress);
  loaded_ = std::move(loaded);
  done_ = 0;
  loading_ = std::make_shared<Listener>(application_.poll.add([this] { loadSome(); }));
}

void Assets::loadSome() {
  const double start = application_.clock->milliseconds();
  const std::weak_ptr<Listener> alive = loading_;  // expires if a callback destroys this object
  Errors& errors = application_.errors;
  while (!queue_.empty()) {
    if (application_.clock->milliseconds() - start > loadingTime) return application_.network.wake();
    const auto file = std::move(queue_.front());
    queue_.pop_front();
    ++done_;
    loadFile(file);
    if (const auto loaded = loaded_) errors.guard([&] { loaded(file.stem()); });
    if (alive.expired()) return;
    if (queue_.empty()) break;
    if (const auto progress = progress_) {
      errors.guard(
          [&] { progress(static_cast<double>(done_) / static_cast<double>(done_ + queue_.size())); });
    }
    if (alive.expired()) return;
  }
  loading_.reset();
  loaded_ = nullptr;
  const auto progress = std::exchange(progress_, nullptr);
  if (progress) errors.guard([&] { progress(1); });
}

void Assets::loadFile(const std::filesystem::path& file) {
  const std::string name = file.stem(), kind = file.extension();
  try {
    if (kind == ".png" || kind == ".jpg") {
      textures_[name] = std::make_shared<Texture>(std::make_shared<Picture>(32, 32, 0xFFFF00FF), scale_);
      const PicturePtr picture = Picture::load(file);
      if (application_.draws() && !decodesAtFirstUse) std::as_const(*picture).pixels();
      textures_[name] = std::make_shared<Texture>(picture, scale_, mipmaps_);
    } else if (kind == ".wav" || kind == ".mp3" || kind == ".ogg") {
      sounds_[name] = Sound::load(file);
    } else if (kind == ".xml" || kind == ".fnt") {
      const auto document = std::make_shared<pugi::xml_document>();
      documents_[name] = document;
      if (const auto result = document->load_file(file.c_str()); !result) {
        document->reset();  // discards the part that was read before the error
        throw std::runtime_error(file.string() + ": " + result.description());
      }
    } else {
      throw std::runtime_error(file.string() + ": not a kind of asset");
    }
  } catch (const std::exception& error) {
    application_.log.write(error.what());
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

static auto withPrefix(const std::map<std::string, TexturePtr>& textures, const std::string& prefix) {
  const auto first = textures.lower_bound(prefix);
  const auto last = std::find_if(first, textures.end(),
                                 [&](const auto& entry) { return !entry.first.starts_with(prefix); });
  return std::ranges::subrange(first, last);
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
