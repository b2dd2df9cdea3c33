// From the list of pictures to their files.
#pragma once

#include <map>

#include "batch.h"
#include "manifest.h"
#include "painter.h"

// Makes the pictures of art/manifest from their drawings and painters.
class PictureBake {
 public:
  explicit PictureBake(const std::filesystem::path& art);

  std::vector<Product> products();

 private:
  Product product(const Picture& picture);

  const std::filesystem::path art_;
  const std::string program_;  // painted pictures change with the painters
  std::map<std::string, Paint> painters_;
};
