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
// spaces. A missing or broken file gives one log line and a stand-in; every load answers.
class Assets {
 public:
  explicit Assets(Application& application, double scale = 1, bool mipmaps = false);
  ~Assets();  // abandons what is still queued

  // Otherwise pictures are decoded as they are loaded, so that play never waits for one.
  bool decodesAtFirstUse = false;

  // Loading
  void enqueue(const std::string& folder);  // of the application, with its subfolders
  int queued() const { return static_cast<int>(queue_.size()); }
  // No call answers inside load itself; progress 1 comes exactly once.
  void load(std::function<void(double progress)> progress,
            std::function<void(const std::string& name)> loaded = {});

  void addSound(const std::string& name, SoundPtr sound);
  void addXml(const std::string& name, XmlPtr document);

  // Looking up: none for an unknown name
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
  std::shared_ptr<Listener> loading_;  // none: nothing is being loaded
};

}  // namespace runtime
