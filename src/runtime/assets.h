// Pictures, sounds, XML documents by name, loaded a few in each turn.
#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <pugixml.hpp>
#include <string>

#include "runtime/mixer.h"
#include "runtime/signal.h"
#include "runtime/texture.h"

namespace runtime {

class Application;
using XmlPtr = std::shared_ptr<const pugi::xml_document>;

// An asset's name is its file name without extension. Textures, sounds and XML documents are separate name
// spaces. A missing or broken file is logged once, and `loaded` is called for it all the same. Broken
// pictures show a placeholder.
class Assets {
 public:
  explicit Assets(Application& application, double scale = 1, bool mipmaps = false);
  ~Assets();  // cancels what is still queued

  // False: pictures are decoded while they are loaded, so that the game never has to wait for one.
  bool decodesAtFirstUse = false;

  // Loading
  void enqueue(const std::string& folder);  // a folder of the application, with its subfolders
  int queued() const { return static_cast<int>(queue_.size()); }
  // Both callbacks are only called in later turns. `progress` gets 1 at the end, exactly once.
  void load(std::function<void(double progress)> progress,
            std::function<void(const std::string& name)> loaded = {});

  void addSound(const std::string& name, SoundPtr sound);
  void addXml(const std::string& name, XmlPtr document);

  // Look-up: null for an unknown name
  TexturePtr texture(const std::string& name) const;
  std::vector<TexturePtr> textures(const std::string& prefix) const;  // in name order
  std::vector<std::string> textureNames(const std::string& prefix) const;
  SoundPtr sound(const std::string& name) const;
  XmlPtr xml(const std::string& name) const;

 private:
  void loadSome();
  void loadFile(const std::filesystem::path& file);

  Application& application_;
  double scale_;
  bool mipmaps_;
  std::deque<std::filesystem::path> queue_;
  std::map<std::string, TexturePtr> textures_;
  std::map<std::string, SoundPtr> sounds_;
  std::map<std::string, XmlPtr> documents_;
  std::function<void(double)> progress_;
  std::function<void(const std::string&)> loaded_;
  std::size_t done_ = 0;
  std::shared_ptr<Listener> loading_;  // null: nothing is being loaded
};

}  // namespace runtime
