// Decodes sound files as the game's mixer does.
#pragma once

#include <SDL2/SDL.h>
#include <SDL2/SDL_mixer.h>

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <vector>

#include "sound.h"

class Decoder {
 public:
  // A sample of both channels, from -1 to 1
  struct Pair {
    float left, right;
  };

  Decoder() {
    SDL_SetHint(SDL_HINT_AUDIODRIVER, "dummy");  // plays nothing, and needs no sound card
    SDL_InitSubSystem(SDL_INIT_AUDIO);
    const int error = Mix_OpenAudio(SAMPLE_RATE, AUDIO_S16SYS, /*channels=*/2, /*chunksize=*/4096);
    if (error != 0) throw std::runtime_error(Mix_GetError());
  }
  ~Decoder() {
    Mix_CloseAudio();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  Decoder(const Decoder&) = delete;

  // Throws if the file can't be decoded.
  std::vector<Pair> read(const std::filesystem::path& file) const {
    const std::unique_ptr<Mix_Chunk, void (*)(Mix_Chunk*)> chunk(Mix_LoadWAV(file.c_str()), Mix_FreeChunk);
    if (!chunk) throw std::runtime_error(file.string() + ": " + Mix_GetError());
    const auto* samples = reinterpret_cast<const std::int16_t*>(chunk->abuf);  // left, right, left, right...
    std::vector<Pair> pairs(chunk->alen / 4);                                  // each pair has four bytes
    for (std::size_t i = 0; i < pairs.size(); ++i) {
      const float left = samples[2 * i];
      const float right = samples[2 * i + 1];
      pairs[i] = {left / 32768, right / 32768};
    }
    return pairs;
  }
};
