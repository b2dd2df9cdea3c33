// The list of pictures, art/manifest.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

// A file into which several pictures are packed.
struct Sheet {
  std::string file;           // below build/assets, without its extension
  int width = 0, height = 0;  // maximum size
  double duration = 0;        // of the whole animation, in seconds
  bool texture = false;       // saved in the texture format that the world map loads
};

// One picture that art/manifest lists.
struct Picture {
  std::string name;
  std::string folder;  // below build/assets
  std::string source;  // the folder below art/ that holds its drawing
  std::string drawing;
  int width = 0, height = 0;
  bool painted = false;  // painted by code instead of drawn as SVG
  bool opaque = false;   // without transparent pixels, so it is saved as JPEG
  // The face of a portrait: `avatar` alone makes it a square, `triangle` a triangle.
  bool avatar = false, triangle = false;
  bool shard = false;             // a splinter of a card's portrait
  bool card = false;              // a card's portrait in the middle, at its own size
  bool room = false;              // a strip of a battle's setting, as the background of a screen
  bool close = false;             // zoomed in on the lower middle of the setting
  std::optional<unsigned> light;  // tint of a background; not set: the setting keeps its colours
  bool quarter = false;           // the upper left quarter of a figure, mirrored into the other three
  bool tinted = false;            // multiplied by a colour when it is shown
  bool added = false;             // shown with additive blending, as light
  std::string clip;  // name prefix that all frames of a clip share; for a single picture, its name
  int frame = 0, frames = 1;
  std::shared_ptr<const Sheet> sheet;  // the file into which it is packed; null if it has a file of its own

  std::string file() const { return folder + "/" + name + (opaque ? ".jpg" : ".png"); }
};

// Reads art/manifest. Throws one error that lists every fault.
std::vector<Picture> readManifest(const std::filesystem::path& file);
