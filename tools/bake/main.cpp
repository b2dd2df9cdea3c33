// Bakes art/ into the application's assets:  bake ART_FOLDER ASSETS_FOLDER RECORD_FILE

#include <chrono>
#include <cstdio>
#include <map>
#include <set>

#include "batch.h"
#include "drawing.h"
#include "faults.h"
#include "manifest.h"
#include "painter.h"
#include "stand_in.h"

namespace fs = std::filesystem;

namespace {

Surface paint(const Picture& picture, Paint paint) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  paint(canvas, picture.width, picture.height, picture.frame, picture.frames);
  cairo_destroy(canvas);
  return surface;
}

class PictureBake {
 public:
  explicit PictureBake(const fs::path& art) : art_(art) {
    for (const Painter& painter : effectPainters()) painters_[painter.name] = painter.paint;
  }

  std::vector<Product> products() {
    Faults faults;
    std::vector<Product> products;
    for (const Picture& picture : readManifest(art_ / "manifest")) try {
        products.push_back(product(picture));
      } catch (const std::exception& error) {
        faults.add(error.what());
      }
    faults.raise();
    return products;
  }

  /// Clips and pictures that nobody has drawn yet.
  const std::set<std::string>& missing() const { return missing_; }

 private:
  Product product(const Picture& picture) {
    Product product{picture.folder + "/" + picture.name + ".png",
                    std::to_string(picture.width) + "x" + std::to_string(picture.height),
                    {}};
    const fs::path source = art_ / picture.sourceFolder() / (picture.name + ".svg");
    const auto painter = painters_.find(picture.clip);
    if (picture.painted && painter != painters_.end()) {
      product.ingredients += program_;
      product.make = [=, paintPicture = painter->second](const fs::path& file) {
        writePicture(paint(picture, paintPicture), file);
      };
    } else if (!picture.painted && fs::exists(source)) {
      const Drawing drawing(source);
      product.ingredients += drawing.source();
      product.make = [=](const fs::path& file) {
        writePicture(drawing.render(picture.width, picture.height), file);
      };
    } else {
      missing_.insert(picture.clip);
      product.make = [=](const fs::path& file) { writePicture(standIn(picture), file); };
    }
    return product;
  }

  const fs::path art_;
  const std::string program_ = readText("/proc/self/exe");  // painted pictures change with the painters
  std::map<std::string, Paint> painters_;
  std::set<std::string> missing_;
};

}  // namespace

int main(int count, char** arguments) {
  if (count != 4) return std::fputs("usage: bake ART_FOLDER ASSETS_FOLDER RECORD_FILE\n", stderr), 2;
  const fs::path art = arguments[1], assets = arguments[2], record = arguments[3];
  const auto start = std::chrono::steady_clock::now();
  try {
    PictureBake pictures(art);
    const int made = makeProducts(pictures.products(), assets, record);
    const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
    std::printf("art: baked %d files in %.1f s\n", made, seconds.count());
    if (!pictures.missing().empty()) {
      std::printf("art: %zu stand-ins for:", pictures.missing().size());
      for (const std::string& name : pictures.missing()) std::printf(" %s", name.c_str());
      std::puts("");
    }
  } catch (const std::exception& error) {
    return std::fprintf(stderr, "art: the bake found faults\n%s\n", error.what()), 1;
  }
}
