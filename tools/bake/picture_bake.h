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

// Makes the pictures of art/manifest from their drawings and painters.
class PictureBake {
 public:
  explicit PictureBake(const std::filesystem::path& art);

  std::vector<Product> products();

 private:
  struct Plan {
    std::string cacheKey;  // the picture is only drawn again if this text changes
    std::function<Surface()> draw;
  };
  Plan plan(const Picture& picture) const;
  Product singlePicture(const Picture& picture) const;
  void addSheet(std::vector<Product>& products, std::span<const Picture> frames) const;
  static Atlas drawSheet(const std::vector<Picture>& frames, const std::vector<Plan>& plans);

  const std::filesystem::path art_;
  std::map<std::string, std::pair<Paint, std::string>> painters_;  // by name, with their source code
};
