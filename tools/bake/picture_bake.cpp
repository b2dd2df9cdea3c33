#include "picture_bake.h"

#include <future>

#include "cuts.h"
#include "faults.h"
#include "files.h"
#include "formats.h"

namespace fs = std::filesystem;

namespace {

// Calls a painter for one picture.
Surface paintPicture(const Picture& picture, Paint paint) {
  Surface surface = newSurface(picture.width, picture.height);
  cairo_t* canvas = cairo_create(surface.get());
  paint(canvas, picture.width, picture.height, picture.frame, picture.frames);
  cairo_destroy(canvas);
  return surface;
}

// Returns the pictures that are saved together with the first one: those of its sheet, or only itself.
std::span<const Picture> firstGroup(std::span<const Picture> pictures) {
  const auto& sheet = pictures[0].sheet;
  if (!sheet) return pictures.first(1);
  std::size_t count = 1;
  while (count < pictures.size() && pictures[count].sheet == sheet) ++count;
  return pictures.first(count);
}

}  // namespace

PictureBake::PictureBake(const fs::path& art) : art_(art) {
  addPainters("fire", firePainters());
  addPainters("ice", icePainters());
  addPainters("earth", earthPainters());
  addPainters("air", airPainters());
  addPainters("light", lightPainters());
  addPainters("things", thingsPainters());
}

// Adds the painters of the file painters/SUBJECT.cpp. The code is stored with each painter, because pictures
// are painted again when it changes.
void PictureBake::addPainters(const std::string& subject, std::span<const Painter> painters) {
  const std::string brushes = sourceCode("brushes") + sourceCode("brushes.h");  // used by all painters
  const std::string code = brushes + sourceCode("painters/" + subject);
  for (const Painter& painter : painters) painters_[painter.name] = {painter.paint, code};
}

std::vector<Product> PictureBake::products() {
  std::vector<Product> products;
  const std::vector<Picture> pictures = readManifest(art_ / "manifest");
  std::span<const Picture> rest = pictures;
  while (!rest.empty()) {
    const std::span<const Picture> group = firstGroup(rest);
    const Picture& first = group[0];
    try {
      if (first.sheet) {
        addSheet(products, group);
      } else {
        products.push_back(singlePicture(first));
      }
    } catch (const std::exception& error) {
      // The fault is reported later, together with those of other products: when this one should be made.
      const std::string fault = error.what();
      const auto reportFault = [fault](const fs::path&) { throw std::runtime_error(fault); };
      products.push_back({.file = first.name, .cacheKey = fault, .make = reportFault});
    }
    rest = rest.subspan(group.size());
  }
  return products;
}

// Returns the file of a picture that isn't packed into a sheet.
Product PictureBake::singlePicture(const Picture& picture) const {
  const Plan plan = planPicture(picture);
  const auto write = picture.opaque ? writePainting : writePicture;
  const auto make = [plan, write](const fs::path& file) {
    const Surface surface = plan.draw();
    write(surface, file);
  };
  const std::string cacheKey = plan.cacheKey + sourceCode("formats");  // which defines both functions
  return {picture.file(), cacheKey, make};
}

// Adds the picture and the layout of a sheet. They are only made again if their cache keys change.
void PictureBake::addSheet(std::vector<Product>& products, std::span<const Picture> frames) const {
  const Sheet& sheet = *frames[0].sheet;
  const std::string size = std::to_string(sheet.width) + "x" + std::to_string(sheet.height);
  std::string cacheKey = sourceCode("atlas") + size + " " + std::to_string(sheet.duration);
  if (sheet.texture) cacheKey += " texture";
  std::vector<Plan> plans;
  Faults faults;
  for (const Picture& frame : frames) {
    try {
      const Plan plan = planPicture(frame);
      plans.push_back(plan);
      cacheKey += frame.name + plan.cacheKey;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  }
  faults.throwIfAny();

  // The atlas contains the picture and the layout. `drawSheet` is called only once, by the first product that
  // calls `atlas.get()`.
  const std::vector<Picture> ownFrames(frames.begin(), frames.end());  // since `frames` won't exist then
  const std::shared_future<Atlas> atlas = std::async(std::launch::deferred, drawSheet, ownFrames, plans);
  const auto write = sheet.texture ? writeTexture : writePicture;
  const auto makePicture = [atlas, write](const fs::path& file) { write(atlas.get().picture, file); };
  const auto makeLayout = [atlas](const fs::path& file) { writeText(atlas.get().layout, file); };

  const std::string extension = sheet.texture ? ".texture" : ".png";
  const std::string pictureKey = cacheKey + sourceCode("formats");  // which defines both functions
  products.push_back({sheet.file + extension, pictureKey, makePicture});
  products.push_back({sheet.file + ".layout", cacheKey, makeLayout});
}

// Draws all frames of a sheet in parallel and packs them.
Atlas PictureBake::drawSheet(const std::vector<Picture>& frames, const std::vector<Plan>& plans) {
  std::vector<AtlasFrame> drawnFrames(frames.size());
  Faults faults;
  const auto drawFrame = [&](std::size_t i) {
    try {
      drawnFrames[i] = {frames[i].name, plans[i].draw()};
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  };
  runInParallel(frames.size(), drawFrame);
  faults.throwIfAny();
  const Sheet& sheet = *frames[0].sheet;
  return packAtlas(drawnFrames, sheet.width, sheet.height, sheet.duration, /*powersOfTwo=*/sheet.texture);
}

// Returns how to draw a picture, and its cache key. The key contains the source code that draws the picture,
// so that it is drawn again when the code changes.
PictureBake::Plan PictureBake::planPicture(const Picture& picture) const {
  if (picture.painted) return planPainting(picture);

  const std::string folder = picture.card ? "cards" : picture.source;
  const Drawing drawing(art_ / folder / (picture.drawing + ".svg"));
  // Needn't differ from the keys of other pictures: it is only compared with this picture's previous key.
  std::string cacheKey = std::to_string(picture.width) + "x" + std::to_string(picture.height);
  if (picture.triangle) cacheKey += "triangle";
  cacheKey += sourceCode("drawing") + drawing.textWithParts();
  const bool isCut = picture.card || picture.shard || picture.avatar || picture.room;
  if (!isCut) return {cacheKey, [=] { return drawing.render(picture.width, picture.height); }};

  if (picture.room) {
    if (picture.close) cacheKey += "close";
    if (picture.light) cacheKey += std::to_string(*picture.light);
  }
  cacheKey += sourceCode("cuts");  // the text of cuts.cpp, which defines the functions below
  if (picture.card) return {cacheKey, [=] { return cardIn(picture, drawing); }};
  if (picture.shard) return {cacheKey, [=] { return cutShard(picture, drawing); }};
  if (picture.avatar) return {cacheKey, [=] { return cutFace(picture, drawing); }};
  return {cacheKey, [=] { return cutRoom(picture, drawing); }};
}

// Returns how to paint a picture by code, and its cache key, which contains this code.
PictureBake::Plan PictureBake::planPainting(const Picture& picture) const {
  const auto found = painters_.find(picture.clip);
  if (found == painters_.end()) throw std::runtime_error(picture.clip + ": there is no painter for it");
  const CodedPainter& painter = found->second;
  const std::string size = std::to_string(picture.width) + "x" + std::to_string(picture.height);
  const auto draw = [picture, paint = painter.paint] { return paintPicture(picture, paint); };
  return {.cacheKey = size + painter.sourceCode, .draw = draw};
}
