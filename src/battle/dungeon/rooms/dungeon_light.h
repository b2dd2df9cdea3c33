// The light of a tile, such as a brazier or a crystal. It can flicker.
#pragma once

#include <string>

#include "battle/board/entity.h"
#include "runtime/image.h"

namespace battle {

class CheckedReader;
struct RoomObject;

class DungeonLight : public Entity {
 public:
  // Reads the light of a tile, such as "360,-20,0.7,(0.3:0.7:1),1.2,true,true,true". Throws
  // std::runtime_error if it is invalid.
  DungeonLight(Game& game, const RoomObject& tile);

  void Update(double seconds) override;  // called in each frame if the light flickers

 private:
  static runtime::Rgb readColor(const CheckedReader& reader, const std::string& text);
  runtime::Image& AddPicture(const char* picture, double size, runtime::Rgb color);
  void AddSparks(runtime::Rgb color);
  double randomShare(double least, double most);
  void Shine();

  double fullStrength_ = 1, strength_ = 1;
  double targetStrength_ = 0;  // when it is reached, the light starts to fade or to brighten
  bool isBrightening_ = false;
  runtime::Image *flare_ = nullptr, *glow_ = nullptr;  // null if the light has none
};

}  // namespace battle
