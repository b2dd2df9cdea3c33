// The pictures of the game's own files. Each is loaded when it is first needed, and then shared by all views.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "runtime/application.h"
#include "runtime/texture.h"

namespace gui {

class PictureCache {
 public:
  explicit PictureCache(const runtime::Application& application) : application_(application) {}

  // Returns the picture of this name from assets/gui/, assets/cards/ or assets/ui/, or null if there is none.
  runtime::TexturePtr get(const std::string& name);
  // Returns the PNG pictures of assets/gui/ whose names begin with the prefix, sorted by name. They are the
  // frames of an animation.
  std::vector<runtime::TexturePtr> getAll(const std::string& prefix);

  std::string nameOf(const runtime::Texture& texture) const;  // "" if it doesn't show one of these pictures

  std::vector<runtime::TexturePtr> loaded() const;
  long loadedPixels() const;  // the number of pixels in all loaded pictures
  void forgetUnused();        // frees pictures that no view uses any more

 private:
  runtime::TexturePtr load(const std::string& name) const;

  const runtime::Application& application_;
  std::map<std::string, runtime::TexturePtr> pictures_;  // by name
};

}  // namespace gui
