#include "picture_bake.h"

#include <algorithm>
#include <future>

#include "cuts.h"
#include "faults.h"
#include "files.h"
#include "formats.h"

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

PictureBake::PictureBake(const fs::path& art) : art_(art) {
  // The code is stored with each painter, because pictures are painted again when it changes.
  const std::string brushes = sourceCode("brushes") + sourceCode("brushes.h");
  const auto add = [&](const std::string& subject, std::span<const Painter> painters) {
    const std::string code = brushes + sourceCode("painters/" + subject);
    for (const Painter& painter : painters) painters_[painter.name] = {painter.paint, code};
  };
  add("fire", firePainters());
  add("ice", icePainters());
  add("earth", earthPainters());
  add("air", airPainters());
  add("light", lightPainters());
  add("things", thingsPainters());
}

std::vector<Product> PictureBake::products() {
  std::vector<Product> products;
  const std::vector<Picture> pictures = readManifest(art_ / "manifest");
  for (auto picture = pictures.begin(); picture != pictures.end();) {
    const auto isOnOtherSheet = [&](const Picture& other) { return other.sheet != picture->sheet; };
    const auto next = picture->sheet ? std::find_if(picture, pictures.end(), isOnOtherSheet) : picture + 1;
    try {
      if (picture->sheet)
        addSheet(products, {picture, next});
      else
        products.push_back(singlePicture(*picture));
    } catch (const std::exception& error) {
      // A product that can't be made reports the fault later, together with those of other products.
      const std::string fault = error.what();
      const auto fail = [=](const fs::path&) { throw std::runtime_error(fault); };
      products.push_back({.file = picture->name, .cacheKey = fault, .make = fail});
    }
    picture = next;
  }
  return products;
}

Product PictureBake::singlePicture(const Picture& picture) const {
  const Plan plan = this->plan(picture);
  const auto write = picture.opaque ? writePainting : writePicture;
  const std::string cacheKey = plan.cacheKey + sourceCode("formats");  // which defines both functions
  return {picture.file(), cacheKey, [=](const fs::path& file) { write(plan.draw(), file); }};
}

// Adds the picture and the layout of a sheet. They are only made again if their cache keys change.
void PictureBake::addSheet(std::vector<Product>& products, std::span<const Picture> frames) const {
  const Sheet& sheet = *frames[0].sheet;
  const std::string size = std::to_string(sheet.width) + "x" + std::to_string(sheet.height);
  std::string cacheKey =
      sourceCode("atlas") + size + " " + std::to_string(sheet.duration) + (sheet.texture ? " texture" : "");
  std::vector<Plan> plans;
  Faults faults;
  for (const Picture& frame : frames) {
    try {
      plans.push_back(plan(frame));
      cacheKey += frame.name + plans.back().cacheKey;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  }
  faults.throwIfAny();

  // The atlas contains the picture and the layout. It is drawn once, by the first product that needs it.
  const std::shared_future<Atlas> atlas =
      std::async(std::launch::deferred, drawSheet, std::vector(frames.begin(), frames.end()), plans);
  const auto write = sheet.texture ? writeTexture : writePicture;
  const std::string pictureKey = cacheKey + sourceCode("formats");  // which defines both functions
  products.push_back({sheet.file + (sheet.texture ? ".texture" : ".png"), pictureKey,
                      [=](const fs::path& file) { write(atlas.get().picture, file); }});
  products.push_back(
      {sheet.file + ".layout", cacheKey, [=](const fs::path& file) { writeText(atlas.get().layout, file); }});
}

// Draws all frames of a sheet in parallel and packs them.
Atlas PictureBake::drawSheet(const std::vector<Picture>& frames, const std::vector<Plan>& plans) {
  std::vector<AtlasFrame> drawnFrames(frames.size());
  Faults faults;
  runInParallel(frames.size(), [&](std::size_t i) {
    try {
      drawnFrames[i] = {frames[i].name, plans[i].draw()};
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  });
  faults.throwIfAny();
  const Sheet& sheet = *frames[0].sheet;
  return packAtlas(drawnFrames, sheet.width, sheet.height, sheet.duration, sheet.texture);
}

// Returns how to draw a picture, and its cache key. The key contains the source code that draws the picture,
// so that it is drawn again when the code changes.
PictureBake::Plan PictureBake::plan(const Picture& picture) const {
  const std::string size = std::to_string(picture.width) + "x" + std::to_string(picture.height);
  if (picture.painted) {
    const auto painter = painters_.find(picture.clip);
    if (painter == painters_.end()) throw std::runtime_error(picture.clip + ": there is no painter for it");
    const auto& [paintFrame, code] = painter->second;
    return {.cacheKey = size + code, .draw = [=] { return paint(picture, paintFrame); }};
  }

  const Drawing drawing(art_ / (picture.card ? "cards" : picture.source) / (picture.drawing + ".svg"));
  const std::string cacheKey =
      size + (picture.triangle ? "triangle" : "") + sourceCode("drawing") + drawing.textWithParts();
  if (picture.card) return {cacheKey + sourceCode("cuts"), [=] { return cardIn(picture, drawing); }};
  if (picture.shard) return {cacheKey + sourceCode("cuts"), [=] { return cutShard(picture, drawing); }};
  if (picture.avatar) return {cacheKey + sourceCode("cuts"), [=] { return cutFace(picture, drawing); }};
  if (picture.room) {
    const std::string view = picture.close ? "close" : "";
    const std::string light = picture.light ? std::to_string(*picture.light) : "";
    return {cacheKey + view + light + sourceCode("cuts"), [=] { return cutRoom(picture, drawing); }};
  }
  return {cacheKey, [=] { return drawing.render(picture.width, picture.height); }};
}
