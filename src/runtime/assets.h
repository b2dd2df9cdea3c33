// Loads pictures, sounds and XML documents, a few in each turn, and finds them by name.
#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <pugixml.hpp>
#include <string>

#include "runtime/signal.h"
#include "runtime/sound.h"
#include "runtime/texture.h"

namespace runtime {

class Application;
using XmlPtr = std::shared_ptr<const pugi::xml_document>;

// An asset's name is its file name without extension. A texture, a sound and an XML document may have the
// same name. A broken file is logged and still counts as loaded. Broken pictures show a placeholder.
class Assets {
 public:
  explicit Assets(Application& application, double scale = 1, bool mipmaps = false);
  ~Assets();  // cancels what is still queued

  // False: pictures are decoded while they are loaded, so that the game never has to wait for one.
  bool decodesAtFirstUse = false;

  // Queues all files in this folder of the application, including its subfolders.
  void enqueue(const std::string& folder);
  int queued() const { return static_cast<int>(queue_.size()); }
  // Loads the queued files in the following turns. `onLoaded` is called after each file. `onProgress` is
  // called with the share of files that are done, and exactly once with 1 at the end.
  void load(std::function<void(double progress)> onProgress,
            std::function<void(const std::string& name)> onLoaded = {});

  void addSound(const std::string& name, SoundPtr sound);
  void addXml(const std::string& name, XmlPtr document);

  // Look-up: null for an unknown name
  TexturePtr texture(const std::string& name) const;
  std::vector<TexturePtr> textures(const std::string& prefix) const;  // with this prefix, sorted by name
  std::vector<std::string> textureNames(const std::string& prefix) const;
  SoundPtr sound(const std::string& name) const;
  XmlPtr xml(const std::string& name) const;

 private:
  // What `load` was called with. `isOver` becomes true when all files are loaded, `load` is called again, or
  // the assets are destroyed.
  struct Load {
    std::function<void(double progress)> onProgress;
    std::function<void(const std::string& name)> onLoaded;
    std::size_t numLoaded = 0;
    bool isOver = false;
  };
  void endLoad();
  void loadSome();
  bool loadNext();
  void loadFile(const std::filesystem::path& file);
  void loadPicture(const std::string& name, const std::filesystem::path& file);
  void loadXml(const std::string& name, const std::filesystem::path& file);

  Application& application_;
  double scale_;
  bool mipmaps_;
  std::deque<std::filesystem::path> queue_;
  std::map<std::string, TexturePtr> textures_;
  std::map<std::string, SoundPtr> sounds_;
  std::map<std::string, XmlPtr> documents_;
  std::shared_ptr<Load> load_;  // null: nothing is being loaded
  Listener pollListener_;       // calls `loadSome` during a load
};

}  // namespace runtime
