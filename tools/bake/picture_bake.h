// Turns the list of pictures into files.
#pragma once

#include <functional>
#include <map>
#include <span>

#include "atlas.h"
#include "batch.h"
#include "drawing.h"
#include "manifest.h"
#include "painter.h"

// Makes the pictures of art/manifest from their drawings and painters. `art` is the folder art/.
class PictureBake {
 public:
  explicit PictureBake(const std::filesystem::path& art);

  // Returns all files with pictures. They are only made when `makeProducts` calls their functions.
  std::vector<Product> products();

 private:
  // How to draw a picture
  struct Plan {
    std::string cacheKey;  // the picture is only drawn again if this text changes
    std::function<Surface()> draw;
  };
  // A function that paints pictures, and its source code
  struct CodedPainter {
    Paint paint;
    std::string sourceCode;
  };
  void addPainters(const std::string& subject, std::span<const Painter> painters);
  Plan planPicture(const Picture& picture) const;
  Plan planPainting(const Picture& picture) const;
  Product singlePicture(const Picture& picture) const;
  void addSheet(std::vector<Product>& products, std::span<const Picture> frames) const;
  static Atlas drawSheet(const std::vector<Picture>& frames, const std::vector<Plan>& plans);

  const std::filesystem::path art_;
  std::map<std::string, CodedPainter> painters_;  // by the name of the clip or picture
};
