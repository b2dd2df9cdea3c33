// Caches pictures of display objects, one for each object and size.
#pragma once

#include <cstddef>
#include <vector>

#include "runtime/application.h"

namespace gui {

class BackedObjectsCache {
 public:
  explicit BackedObjectsCache(runtime::Application& application) : application_(application) {}

  // Returns a picture of the object, stretched to this size in pixels.
  runtime::TexturePtr getCachedBakedObject(runtime::DisplayObject& object, int width, int height);
  void purge();  // empties the cache; pictures in use stay valid

 private:
  struct CachedPicture {
    std::weak_ptr<runtime::DisplayObject> object;
    int width, height;
    runtime::TexturePtr texture;
  };

  runtime::Application& application_;
  std::vector<CachedPicture> pictures_;
  std::size_t total_bytes_ = 0;
};

}  // namespace gui
