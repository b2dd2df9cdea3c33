// Where pictures lie in the graphics memory.
#pragma once

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

#include "runtime/texture.h"

namespace runtime {

// Pictures share large pages, so that a screen full of them is drawn in a few batches. They also lie there at
// half and at quarter size. Very large ones, and mipmapped ones, have pages of their own, down to a
// sixteenth. The OpenGL context must be current whenever this is used.
class TexturePages {
 public:
  struct Place {
    unsigned page;             // its OpenGL name
    float x, y, unitX, unitY;  // of the picture's top left corner, and the steps from pixel to pixel
    int upload;                // its number: another picture may have lain there before
    bool isOpaque;             // nothing shines through it

    // Left, top, right and bottom of a part of the picture, in the page's coordinates.
    std::array<float, 4> part(const Rectangle& pixels) const;
  };

  TexturePages();
  ~TexturePages();
  TexturePages(const TexturePages&) = delete;

  // Copies a picture here when it is first asked for. It may be halved some times, or as often as there are
  // sizes; the steps are still those of its own pixels.
  const Place& findOrUpload(const Texture& texture, int halvings = 0);
  // A picture of what has been drawn there in the frame buffer that is read now.
  TexturePtr copyDrawn(int left, int top, int width, int height);
  void freeUnused();  // gives the room of pictures that are gone to others
  // Another frame of the stage. If its pictures take more than so many bytes, those go that weren't drawn for
  // some seconds, the longest first, but none that stays ready. Whoever is asked for again is copied anew.
  void beginFrame(std::size_t memory);

 private:
  // A shared page is cut into shelves from top to bottom, without room between them.
  struct Gap {
    int x, width;
  };
  struct Shelf {
    int y, height;
    std::vector<Gap> gaps;
  };
  struct Page {
    unsigned name;
    std::vector<Shelf> shelves;  // none in a page that a picture has for itself
  };
  struct Spot {
    unsigned page;
    int x, y, width;
  };
  struct Size {
    Place place;
    Spot spot;
  };
  struct Entry {
    std::weak_ptr<const Picture> picture;
    std::array<Size, 5> sizes;
    int numSizes;
    std::size_t bytes = 0;
    int lastFrame = 0;             // the last frame that shows it
    bool canBeCopiedAgain = true;  // otherwise it was drawn here
  };

  Entry upload(const Texture& texture);
  void makeRoom(Size& size, int width, int height, bool isAlone);  // binds its page
  bool fitsWithOthers(int width, int height) const;
  unsigned makePage(int width, int height) const;
  // Gives whether it is opaque.
  bool copy(const Picture& picture, std::uint32_t* target, int border, int fullWidth, int fullHeight) const;
  Spot reserve(int width, int height);
  Spot take(Page& page, std::size_t shelf, int width, int height);
  void release(const Entry& entry);
  void release(const Spot& spot);
  bool empty(const Shelf& shelf) const;

  int format_;  // of all pages
  int pageWidth_ = 0, pageHeight_ = 0;
  std::vector<Page> pages_;
  std::unordered_map<const Picture*, Entry> entries_;
  int uploads_ = 0, frame_ = 0;
  std::size_t bytes_ = 0;  // of all pictures
};

}  // namespace runtime
