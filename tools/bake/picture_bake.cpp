#include "picture_bake.h"

#include <algorithm>
#include <future>

#include "atlas.h"
#include "batch.h"
#include "faults.h"
#include "files.h"
#include "gpu/managed_texture.h"

namespace fs = std::filesystem;

namespace {

Surface paint(const Picture& picture, Paint paint) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  paint(canvas, picture.width, picture.height, picture.frame, picture.frames);
  cairo_destroy(canvas);
  return surface;
}

Surface cardIn(const Picture& picture, const Drawing& portrait) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  portrait.draw(canvas, (picture.width - portrait.width()) / 2, (picture.height - portrait.height()) / 2, 1);
  cairo_destroy(canvas);
  return surface;
}

std::string textureOf(const Surface& picture) {
  cairo_surface_flush(picture.get());
  const int width = cairo_image_surface_get_width(picture.get());
  const int height = cairo_image_surface_get_height(picture.get());
  const auto* first = reinterpret_cast<const std::uint32_t*>(cairo_image_surface_get_data(picture.get()));
  std::vector<std::uint32_t> pixels(first, first + std::size_t(width) * height);  // premultiplied, blue first
  for (std::uint32_t& pixel : pixels) {
    pixel = (pixel & 0xFF00FF00) | (pixel >> 16 & 255) | (pixel & 255) << 16;
  }
  return gpu::packTexture(pixels, width, height);
}

// The face of a portrait, which lies about 0 -12 of a drawing of 224 units: in a square, or in a triangle
// with its right angle at the upper left.
Surface cutFace(const Picture& picture, const Drawing& portrait) {
  const double side = picture.width, face = side * (picture.triangle ? .3 : .5);
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  if (picture.triangle) {
    cairo_move_to(canvas, 0, 0);
    cairo_line_to(canvas, side, 0);
    cairo_line_to(canvas, 0, side);
    cairo_clip(canvas);
  }
  cairo_set_source_rgb(canvas, .11, .07, .07);
  cairo_paint(canvas);
  const double scale = side * (picture.triangle ? .0048 : .0062);
  portrait.draw(canvas, face - portrait.width() / 2 * scale, face - (portrait.height() / 2 - 12) * scale,
                scale);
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
  const std::vector<Picture> pictures = readManifest(art_ / "manifest");
  for (auto picture = pictures.begin(); picture != pictures.end();) {
    const auto end = picture->sheet
                         ? std::find_if(picture, pictures.end(),
                                        [&](const Picture& next) { return next.sheet != picture->sheet; })
                         : picture + 1;
    try {
      if (picture->sheet) {
        addSheet(products, {picture, end});
      } else {
        const Plan plan = this->plan(*picture);
        products.push_back({picture->folder + "/" + picture->name + ".png", plan.ingredients,
                            [=](const fs::path& file) { writePicture(plan.draw(), file); }});
      }
    } catch (const std::exception& error) {  // reported together with the faults of the others
      const std::string fault = error.what();
      products.push_back({picture->name, fault, [=](const fs::path&) { throw std::runtime_error(fault); }});
    }
    picture = end;
  }
  return products;
}

// The picture and the layout are made together, by whoever comes first.
void PictureBake::addSheet(std::vector<Product>& products, std::span<const Picture> frames) const {
  const Sheet& sheet = *frames[0].sheet;
  std::string ingredients = sourceCode("atlas") + std::to_string(sheet.width) + "x" +
                            std::to_string(sheet.height) + " " + std::to_string(sheet.duration) +
                            (sheet.texture ? " texture" : "");
  std::vector<std::pair<std::string, Plan>> plans;
  Faults faults;
  for (const Picture& picture : frames) try {
      plans.emplace_back(picture.name, plan(picture));
      ingredients += picture.name + plans.back().second.ingredients;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  faults.raise();
  const std::shared_future<Atlas> atlas = std::async(std::launch::deferred, [=] {
    std::vector<AtlasFrame> pictures(plans.size());
    Faults faults;
    sideBySide(plans.size(), [&](std::size_t i) {
      try {
        pictures[i] = {plans[i].first, plans[i].second.draw()};
      } catch (const std::exception& error) {
        faults.add(error.what());
      }
    });
    faults.raise();
    return packAtlas(pictures, sheet.width, sheet.height, sheet.duration, sheet.texture);
  });
  if (sheet.texture) {
    products.push_back({sheet.file + ".texture", ingredients + sourceCode("picture_bake"),
                        [=](const fs::path& file) { writeText(textureOf(atlas.get().picture), file); }});
  }
  products.push_back({sheet.file + ".png", ingredients,
                      [=](const fs::path& file) { writePicture(atlas.get().picture, file); }});
  products.push_back({sheet.file + ".layout", ingredients,
                      [=](const fs::path& file) { writeText(atlas.get().layout, file); }});
}

PictureBake::Plan PictureBake::plan(const Picture& picture) const {
  const std::string size = std::to_string(picture.width) + "x" + std::to_string(picture.height);
  if (picture.painted) {
    const auto painter = painters_.find(picture.clip);
    if (painter == painters_.end()) throw std::runtime_error(picture.clip + ": nothing paints it");
    return {size + program_, [=, paintPicture = painter->second] { return paint(picture, paintPicture); }};
  }
  const Drawing drawing(art_ / (picture.card ? "cards" : picture.source) / (picture.name + ".svg"));
  const std::string ingredients =
      size + (picture.triangle ? "triangle" : "") + sourceCode("drawing") + drawing.source();
  if (picture.card)
    return {ingredients + sourceCode("picture_bake"), [=] { return cardIn(picture, drawing); }};
  if (picture.avatar)
    return {ingredients + sourceCode("picture_bake"), [=] { return cutFace(picture, drawing); }};
  return {ingredients, [=] { return drawing.render(picture.width, picture.height); }};
}
