// Keeps copies of pictures in the graphics memory.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "runtime/shelves.h"
#include "runtime/texture.h"

namespace runtime {

// Pictures share large textures ("pages"), so that a screen full of them is drawn in a few batches. Each
// picture is also stored at half and at quarter size. Very large and mipmapped ones have their own pages, and
// are stored down to a sixteenth of their size. The OpenGL context must be current for every call.
class TexturePages {
 public:
  struct Place {
    unsigned page;                        // OpenGL name of the texture
    float x, y, pixelWidth, pixelHeight;  // texture coordinates of the picture's corner, and of one pixel
    int contentVersion;                   // distinguishes it from earlier pictures in the same place
    bool isOpaque;                        // it has no transparent pixels

    // Texture coordinates of a part of the picture: left, top, right, bottom.
    std::array<float, 4> coordinatesOf(const Rectangle& pixels) const;
  };

  TexturePages();
  ~TexturePages();
  TexturePages(const TexturePages&) = delete;

  // Returns where the picture is in the graphics memory, after copying it there if necessary. `halvings`
  // selects a reduced copy: 1 for half the size, 2 for a quarter. If there are fewer copies, it selects the
  // smallest. `pixelWidth` and `pixelHeight` still refer to the pixels of the full size.
  const Place& findOrUpload(const Texture& texture, int halvings = 0);
  // Copies a part of the current frame buffer into a new picture.
  TexturePtr copyFromFramebuffer(int left, int top, int width, int height);
  void freeUnused();  // frees the memory of pictures that no longer exist
  // To be called before each frame of the stage. If the pictures take more than `memory` bytes, it removes
  // those that haven't been drawn for some seconds, beginning with the oldest. Pictures with
  // `staysInGraphicsMemory` are never removed. A removed picture is copied again when it is needed.
  void beginFrame(std::size_t memory);

 private:
  struct Page {
    unsigned name;                   // OpenGL name of the texture
    std::optional<Shelves> shelves;  // the space for several pictures; not set if it belongs to a single one
  };
  struct Area {  // in pixels of the page, while `Place` has texture coordinates
    unsigned page;
    int left, top, width;
  };
  struct Copy {
    Place place;
    Area area;  // with the border around the picture
  };
  static constexpr int mostHalvings = 4;
  struct Entry {
    std::weak_ptr<const Picture> picture;
    std::array<Copy, mostHalvings + 1> copies;  // the picture at its full size, at half of it, and so on
    int numCopies;
    std::size_t bytes = 0;           // see `uploadedBytes_`
    int lastFrame = 0;               // number of the last frame that showed it
    bool canBeUploadedAgain = true;  // false if its pixels are only in the graphics memory
  };

  Entry upload(const Texture& texture);
  // Reserves space on a shared page, or a whole page if `isAlone` is set, and binds the page's texture.
  Copy reserveAndBind(int width, int height, bool isAlone);
  bool fitsWithOthers(int width, int height) const;
  unsigned makePage(int width, int height) const;
  Area reserve(int width, int height);
  void removeIdlePictures(std::size_t memory);
  void release(const Entry& entry);
  void release(const Area& area);

  int format_;  // OpenGL format of all pages
  int pageWidth_ = 0, pageHeight_ = 0;
  std::vector<Page> pages_;
  std::unordered_map<const Picture*, Entry> entries_;
  int latestContentVersion_ = 0, frameNumber_ = 0;
  // Graphics memory of the pictures that can be uploaded again, without those copied from a frame buffer
  std::size_t uploadedBytes_ = 0;
};

}  // namespace runtime
