// Draws the baked pictures as the battle does.
#pragma once

#include <map>
#include <string>

#include "drawing.h"
#include "formats.h"
#include "manifest.h"

// The baked pictures by name.
class Gallery {
 public:
  Gallery(const std::vector<Picture>& pictures, const std::filesystem::path& assets);

  // Returns the picture multiplied by a colour; null if there is none of that name.
  cairo_surface_t* get(const std::string& name, unsigned tint);

 private:
  struct Packed {
    std::filesystem::path sheet;
    int width, height;
  };
  Surface unpack(const std::string& name, const Packed& packed);

  std::map<std::string, std::filesystem::path> files_;          // of pictures with a file of their own
  std::map<std::string, Packed> packed_;                        // the others, which share a sheet
  std::map<std::filesystem::path, Surface> sheets_;             // those that have been loaded
  std::map<std::pair<std::string, unsigned>, Surface> loaded_;  // by name and tint
};

// How the battle shows a picture.
struct Look {
  double scale = 1;
  unsigned tint = 0xFFFFFF;
  double alpha = 1;
  bool added = false;
  double turn = 0;  // in radians
  bool mirrored = false;
};

// A sheet on which pictures are drawn as in the battle.
class Canvas {
 public:
  Canvas(Gallery& gallery, int width, int height, unsigned ground);

  // Draws a picture around (x, y). Nothing happens if there is none of this name.
  void centred(const std::string& name, double x, double y, const Look& look = {});
  // Draws a whole picture around (x, y) from its upper left quarter, which is mirrored.
  void wholeFromQuarter(const std::string& name, double x, double y, const Look& look = {});
  // Draws a picture with this size.
  void stretched(const std::string& name, double left, double top, double width, double height);
  // Draws a line of text in the game's font, centred on (x, y).
  void text(const std::string& text, double x, double y, double size, unsigned colour = 0xFFFFFF);
  // Fills a rectangle. Its upper left corner is at (x, y).
  void bar(double x, double y, double width, double height, unsigned colour);
  // Draws the name of a picture, beginning at (x, y).
  void label(const std::string& text, double x, double y);

  // Moves the origin to (x, y) and scales everything that is drawn until `leave`.
  void enter(double x, double y, double scale);
  void leave();

  void save(const std::filesystem::path& file) const { writePicture(surface_, file); }

 private:
  void draw(const std::string& name, double x, double y, const Look& look);

  Gallery& gallery_;
  Surface surface_;
  std::unique_ptr<cairo_t, void (*)(cairo_t*)> cairo_;
};
