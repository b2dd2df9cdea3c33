#include "canvas.h"

#include "core/frame_layout.h"
#include "files.h"
#include "formats.h"

namespace {

void setColour(cairo_t* cairo, unsigned colour) {
  cairo_set_source_rgb(cairo, (colour >> 16 & 0xFF) / 255.0, (colour >> 8 & 0xFF) / 255.0,
                       (colour & 0xFF) / 255.0);
}

void multiply(cairo_surface_t* surface, unsigned tint) {
  cairo_surface_flush(surface);
  auto* pixels = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface));
  const int count = cairo_image_surface_get_stride(surface) / 4 * cairo_image_surface_get_height(surface);
  for (int i = 0; i < count; ++i) {
    uint32_t tinted = pixels[i] & 0xFF000000;  // the alpha stays
    for (const int shift : {0, 8, 16}) {
      const uint32_t channel = pixels[i] >> shift & 0xFF, factor = tint >> shift & 0xFF;
      tinted |= channel * factor / 255 << shift;
    }
    pixels[i] = tinted;
  }
  cairo_surface_mark_dirty(surface);
}

}  // namespace

Gallery::Gallery(const std::vector<Picture>& pictures, const std::filesystem::path& assets) {
  for (const Picture& picture : pictures) {
    if (picture.card) continue;  // the world map's copy of a portrait has the same name as the portrait
    if (picture.sheet) {
      const std::string extension = picture.sheet->texture ? ".texture" : ".png";
      packed_[picture.name] = {assets / (picture.sheet->file + extension), picture.width, picture.height};
    } else {
      files_[picture.name] = assets / picture.folder / std::filesystem::path(picture.file()).filename();
    }
  }
}

// Cuts a picture out of its sheet, and gives it back its empty edges.
Surface Gallery::unpack(const std::string& name, const Packed& packed) {
  Surface& sheet = sheets_[packed.sheet];
  if (!sheet) sheet = readPicture(packed.sheet);
  const double sheetWidth = cairo_image_surface_get_width(sheet.get());
  const double sheetHeight = cairo_image_surface_get_height(sheet.get());
  const auto layoutFile = std::filesystem::path(packed.sheet).replace_extension(".layout");
  const core::FrameLayout layout(readText(layoutFile), {sheetWidth, sheetHeight}, /*named=*/true);
  const int frame = layout.element(name + ".png");
  const runtime::Rectangle& part = layout.texture(frame);
  const runtime::Rectangle source = {part.x * sheetWidth, part.y * sheetHeight, part.width * sheetWidth,
                                     part.height * sheetHeight};
  const runtime::Rectangle place = layout.place(frame, {0, 0, double(packed.width), double(packed.height)});

  Surface surface = newSurface(packed.width, packed.height);
  cairo_t* canvas = cairo_create(surface.get());
  cairo_rectangle(canvas, place.x, place.y, place.width, place.height);
  cairo_clip(canvas);
  cairo_translate(canvas, place.x, place.y);
  cairo_scale(canvas, place.width / source.width, place.height / source.height);
  cairo_set_source_surface(canvas, sheet.get(), -source.x, -source.y);
  cairo_paint(canvas);
  cairo_destroy(canvas);
  return surface;
}

cairo_surface_t* Gallery::get(const std::string& name, unsigned tint) {
  const auto packed = packed_.find(name);
  const auto file = files_.find(name);
  if (packed == packed_.end() && file == files_.end()) return nullptr;
  Surface& cached = loaded_[{name, tint}];
  if (!cached) {
    cached = packed != packed_.end() ? unpack(name, packed->second) : readPicture(file->second);
    if (tint != 0xFFFFFF) multiply(cached.get(), tint);
  }
  return cached.get();
}

Canvas::Canvas(Gallery& gallery, int width, int height, unsigned ground)
    : gallery_(gallery),
      surface_(newSurface(width, height)),
      cairo_(cairo_create(surface_.get()), cairo_destroy) {
  setColour(cairo_.get(), ground);
  cairo_paint(cairo_.get());
}

void Canvas::enter(double x, double y, double scale) {
  cairo_save(cairo_.get());
  cairo_translate(cairo_.get(), x, y);
  cairo_scale(cairo_.get(), scale, scale);
}

void Canvas::leave() { cairo_restore(cairo_.get()); }

void Canvas::centred(const std::string& name, double x, double y, const Look& look) {
  cairo_surface_t* picture = gallery_.get(name, look.tint);
  if (!picture) return;
  enter(x, y, 1);
  cairo_rotate(cairo_.get(), look.turn);
  cairo_scale(cairo_.get(), look.mirrored ? -look.scale : look.scale, look.scale);
  draw(name, -cairo_image_surface_get_width(picture) / 2.0, -cairo_image_surface_get_height(picture) / 2.0,
       look);
  leave();
}

void Canvas::wholeFromQuarter(const std::string& name, double x, double y, const Look& look) {
  cairo_surface_t* picture = gallery_.get(name, look.tint);
  if (!picture) return;
  for (const int signY : {1, -1})
    for (const int signX : {1, -1}) {  // -1 mirrors the quarter
      enter(x, y, 1);
      cairo_scale(cairo_.get(), signX * look.scale, signY * look.scale);
      // The quarters overlap by a pixel, so that no gap shows between them. `draw` ignores the look's scale.
      draw(name, 1 - cairo_image_surface_get_width(picture), 1 - cairo_image_surface_get_height(picture),
           look);
      leave();
    }
}

void Canvas::stretched(const std::string& name, double left, double top, double width, double height) {
  cairo_surface_t* picture = gallery_.get(name, 0xFFFFFF);
  if (!picture) return;
  enter(left, top, 1);
  cairo_rectangle(cairo_.get(), 0, 0, width, height);
  cairo_clip(cairo_.get());
  cairo_scale(cairo_.get(), width / cairo_image_surface_get_width(picture),
              height / cairo_image_surface_get_height(picture));
  cairo_set_source_surface(cairo_.get(), picture, 0, 0);
  // Otherwise the edges of an enlarged picture would become transparent.
  cairo_pattern_set_extend(cairo_get_source(cairo_.get()), CAIRO_EXTEND_PAD);
  cairo_paint(cairo_.get());
  leave();
}

void Canvas::draw(const std::string& name, double x, double y, const Look& look) {
  cairo_set_operator(cairo_.get(), look.added ? CAIRO_OPERATOR_ADD : CAIRO_OPERATOR_OVER);
  cairo_set_source_surface(cairo_.get(), gallery_.get(name, look.tint), x, y);
  cairo_paint_with_alpha(cairo_.get(), look.alpha);
  cairo_set_operator(cairo_.get(), CAIRO_OPERATOR_OVER);
}

void Canvas::text(const std::string& text, double x, double y, double size, unsigned colour) {
  cairo_select_font_face(cairo_.get(), "Vollkorn SemiBold", CAIRO_FONT_SLANT_NORMAL,
                         CAIRO_FONT_WEIGHT_NORMAL);
  cairo_set_font_size(cairo_.get(), size);
  cairo_text_extents_t extents;
  cairo_text_extents(cairo_.get(), text.c_str(), &extents);
  setColour(cairo_.get(), colour);
  enter(x, y, 1);
  cairo_scale(cairo_.get(), 0.95, 1);  // as narrow as the game's font
  cairo_move_to(cairo_.get(), -extents.x_advance / 2, 0.34 * size);
  cairo_show_text(cairo_.get(), text.c_str());
  leave();
}

void Canvas::bar(double x, double y, double width, double height, unsigned colour) {
  setColour(cairo_.get(), colour);
  cairo_rectangle(cairo_.get(), x, y, width, height);
  cairo_fill(cairo_.get());
}

void Canvas::label(const std::string& text, double x, double y) {
  cairo_select_font_face(cairo_.get(), "sans", CAIRO_FONT_SLANT_NORMAL, CAIRO_FONT_WEIGHT_NORMAL);
  cairo_set_font_size(cairo_.get(), 13);
  setColour(cairo_.get(), 0xBFB3A6);
  cairo_move_to(cairo_.get(), x, y);
  cairo_show_text(cairo_.get(), text.c_str());
}
