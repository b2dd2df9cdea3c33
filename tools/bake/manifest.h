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
  double duration = 0;        // of all frames together, in seconds
  bool texture = false;       // in the form that the world map loads
};

// One picture that art/manifest lists.
struct Picture {
  std::string name;
  std::string folder;  // below build/assets
  std::string source;  // the folder below art/ that holds its drawing
  std::string drawing;
  int width = 0, height = 0;
  bool painted = false;                   // by code; otherwise drawn as SVG
  bool opaque = false;                    // without transparent pixels, so it is saved as JPEG
  bool avatar = false, triangle = false;  // the face of a portrait, in a square or a triangle
  bool shard = false;                     // a splinter of a card's portrait
  bool card = false;                      // a card's portrait in the middle, at its own size
  bool room = false;                      // a strip of a battle's setting
  bool close = false;                     // only the lower middle of the room
  std::optional<unsigned> light;          // colour of the room's light; not set: the setting's own light
  bool quarter = false, tinted = false, added = false;
  std::string clip;  // the prefix that all frames of its clip share, or its name
  int frame = 0, frames = 1;
  std::shared_ptr<const Sheet> sheet;  // null: it has a file of its own

  std::string file() const { return folder + "/" + name + (opaque ? ".jpg" : ".png"); }
};

// Reads art/manifest. Throws one error that lists every fault.
std::vector<Picture> readManifest(const std::filesystem::path& file);
