#include "canvas.h"

#include "core/frame_layout.h"
#include "files.h"
#include "formats.h"

namespace {

// Sets the colour for what is drawn next, given as 0xRRGGBB.
void setColour(cairo_t* cairo, unsigned colour) {
  const double red = (colour >> 16 & 0xFF) / 255.0;
  const double green = (colour >> 8 & 0xFF) / 255.0;
  const double blue = (colour & 0xFF) / 255.0;
  cairo_set_source_rgb(cairo, red, green, blue);
}

// Multiplies each pixel by a colour. White changes nothing.
void multiply(cairo_surface_t* surface, unsigned tint) {
  cairo_surface_flush(surface);
  auto* pixels = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface));
  const int pixelsPerRow = cairo_image_surface_get_stride(surface) / 4;
  const int count = pixelsPerRow * cairo_image_surface_get_height(surface);
  for (int i = 0; i < count; ++i) {
    uint32_t tinted = pixels[i] & 0xFF000000;  // the alpha stays
    for (const int shift : {0, 8, 16}) {       // blue, green and red
      const uint32_t channel = pixels[i] >> shift & 0xFF;
      const uint32_t factor = tint >> shift & 0xFF;
      const uint32_t product = channel * factor / 255;
      tinted |= product << shift;
    }
    pixels[i] = tinted;
  }
  cairo_surface_mark_dirty(surface);
}

}  // namespace

// Notes where each picture is: in a file of its own, or packed into a sheet.
Gallery::Gallery(const std::vector<Picture>& pictures, const std::filesystem::path& assets) {
  for (const Picture& picture : pictures) {
    const bool isCopyForWorldMap = picture.card;  // of a portrait, which has the same name
    if (isCopyForWorldMap) continue;
    if (picture.sheet) {
      const std::string extension = picture.sheet->texture ? ".texture" : ".png";
      packed_[picture.name] = {assets / (picture.sheet->file + extension), picture.width, picture.height};
    } else {
      files_[picture.name] = assets / picture.folder / std::filesystem::path(picture.file()).filename();
    }
  }
}

// Cuts a picture out of its sheet, and adds the empty edges that the sheet leaves out.
Surface Gallery::unpack(const std::string& name, const Packed& packed) {
  Surface& sheet = sheets_[packed.sheet];
  if (!sheet) sheet = readPicture(packed.sheet);
  const double sheetWidth = widthOf(sheet);
  const double sheetHeight = heightOf(sheet);
  const auto layoutFile = std::filesystem::path(packed.sheet).replace_extension(".layout");
  const core::FrameLayout layout(readText(layoutFile), {sheetWidth, sheetHeight}, /*named=*/true);
  const int frame = layout.element(name + ".png");

  // Where the picture is on the sheet, in pixels
  const runtime::Rectangle& part = layout.texture(frame);  // from 0 to 1
  const double sourceX = part.x * sheetWidth;
  const double sourceY = part.y * sheetHeight;
  const double sourceWidth = part.width * sheetWidth;
  const double sourceHeight = part.height * sheetHeight;

  Surface surface = newSurface(packed.width, packed.height);
  const runtime::Rectangle place = layout.place(frame, {0, 0, double(packed.width), double(packed.height)});
  cairo_t* canvas = cairo_create(surface.get());
  cairo_rectangle(canvas, place.x, place.y, place.width, place.height);
  cairo_clip(canvas);
  cairo_translate(canvas, place.x, place.y);
  cairo_scale(canvas, place.width / sourceWidth, place.height / sourceHeight);
  cairo_set_source_surface(canvas, sheet.get(), -sourceX, -sourceY);
  cairo_paint(canvas);
  cairo_destroy(canvas);
  return surface;
}

cairo_surface_t* Gallery::get(const std::string& name, unsigned tint) {
  const bool isPacked = packed_.contains(name);
  const bool hasFile = files_.contains(name);
  if (!isPacked && !hasFile) return nullptr;

  Surface& cached = loaded_[{name, tint}];
  if (!cached) {
    cached = isPacked ? unpack(name, packed_.at(name)) : readPicture(files_.at(name));
    const bool isTinted = tint != 0xFFFFFF;
    if (isTinted) multiply(cached.get(), tint);
  }
  return cached.get();
}

// Creates a picture that is filled with the colour `ground`.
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
  enter(x, y, /*scale=*/1);
  cairo_rotate(cairo_.get(), look.turn);
  const double scaleX = look.mirrored ? -look.scale : look.scale;
  cairo_scale(cairo_.get(), scaleX, look.scale);
  const double left = -cairo_image_surface_get_width(picture) / 2.0;
  const double top = -cairo_image_surface_get_height(picture) / 2.0;
  draw(name, left, top, look);
  leave();
}

void Canvas::wholeFromQuarter(const std::string& name, double x, double y, const Look& look) {
  cairo_surface_t* picture = gallery_.get(name, look.tint);
  if (!picture) return;
  // The quarters overlap by a pixel, so that no gap shows between them.
  const int left = 1 - cairo_image_surface_get_width(picture);
  const int top = 1 - cairo_image_surface_get_height(picture);
  for (const int signY : {1, -1}) {  // -1 mirrors the quarter
    for (const int signX : {1, -1}) {
      enter(x, y, /*scale=*/1);
      cairo_scale(cairo_.get(), signX * look.scale, signY * look.scale);
      draw(name, left, top, look);  // ignores the look's scale, which is set already
      leave();
    }
  }
}

void Canvas::stretched(const std::string& name, double left, double top, double width, double height) {
  cairo_surface_t* picture = gallery_.get(name, /*tint=*/0xFFFFFF);
  if (!picture) return;
  const double scaleX = width / cairo_image_surface_get_width(picture);
  const double scaleY = height / cairo_image_surface_get_height(picture);
  enter(left, top, /*scale=*/1);
  cairo_rectangle(cairo_.get(), 0, 0, width, height);
  cairo_clip(cairo_.get());
  cairo_scale(cairo_.get(), scaleX, scaleY);
  cairo_set_source_surface(cairo_.get(), picture, 0, 0);
  // Otherwise the edges of an enlarged picture would become transparent.
  cairo_pattern_set_extend(cairo_get_source(cairo_.get()), CAIRO_EXTEND_PAD);
  cairo_paint(cairo_.get());
  leave();
}

// Draws a picture with its upper left corner at (x, y), in the canvas's current transformation.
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

  enter(x, y, /*scale=*/1);            // until `leave`, (x, y) is the origin
  cairo_scale(cairo_.get(), 0.95, 1);  // as narrow as the game's font
  const double left = -extents.x_advance / 2;
  const double baseline = 0.34 * size;  // centres capitals vertically
  cairo_move_to(cairo_.get(), left, baseline);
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
