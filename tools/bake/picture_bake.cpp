#include "picture_bake.h"

#include "drawing.h"
#include "files.h"

namespace fs = std::filesystem;

namespace {

Surface paint(const Picture& picture, Paint paint) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  paint(canvas, picture.width, picture.height, picture.frame, picture.frames);
  cairo_destroy(canvas);
  return surface;
}

}  // namespace

PictureBake::PictureBake(const fs::path& art)
    : art_(art), program_(std::to_string(std::hash<std::string>()(readText("/proc/self/exe")))) {
  for (const Painter& painter : effectPainters()) painters_[painter.name] = painter.paint;
}

std::vector<Product> PictureBake::products() {
  std::vector<Product> products;
  for (const Picture& picture : readManifest(art_ / "manifest")) try {
      products.push_back(product(picture));
    } catch (const std::exception& error) {  // reported together with the faults of the others
      const std::string fault = error.what();
      products.push_back({picture.name, fault, [=](const fs::path&) { throw std::runtime_error(fault); }});
    }
  return products;
}

Product PictureBake::product(const Picture& picture) {
  Product product{picture.folder + "/" + picture.name + ".png",
                  std::to_string(picture.width) + "x" + std::to_string(picture.height),
                  {}};
  if (picture.painted) {
    const auto painter = painters_.find(picture.clip);
    if (painter == painters_.end()) throw std::runtime_error(picture.clip + ": nothing paints it");
    product.ingredients += program_;
    product.make = [=, paintPicture = painter->second](const fs::path& file) {
      writePicture(paint(picture, paintPicture), file);
    };
  } else {
    const Drawing drawing(art_ / picture.sourceFolder() / (picture.name + ".svg"));
    product.ingredients += sourceCode("drawing") + drawing.source();
    product.make = [=](const fs::path& file) {
      writePicture(drawing.render(picture.width, picture.height), file);
    };
  }
  return product;
}
