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
  struct Pair {
    float left, right;
  };

  Decoder() {
    SDL_SetHint(SDL_HINT_AUDIODRIVER, "dummy");
    SDL_InitSubSystem(SDL_INIT_AUDIO);
    if (Mix_OpenAudio(SAMPLE_RATE, AUDIO_S16SYS, 2, 4096)) throw std::runtime_error(Mix_GetError());
  }
  ~Decoder() {
    Mix_CloseAudio();
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
  }
  Decoder(const Decoder&) = delete;

  std::vector<Pair> read(const std::filesystem::path& file) const {
    const std::unique_ptr<Mix_Chunk, void (*)(Mix_Chunk*)> chunk(Mix_LoadWAV(file.c_str()), Mix_FreeChunk);
    if (!chunk) throw std::runtime_error(file.string() + ": " + Mix_GetError());
    const auto* samples = reinterpret_cast<const std::int16_t*>(chunk->abuf);
    std::vector<Pair> pairs(chunk->alen / 4);
    for (std::size_t i = 0; i < pairs.size(); ++i)
      pairs[i] = {static_cast<float>(samples[2 * i]) / 32768, static_cast<float>(samples[2 * i + 1]) / 32768};
    return pairs;
  }
};
