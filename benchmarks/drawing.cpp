// Measures a frame with 10,000 moving, rotating images, and one with grey images, drawn by Mesa's software
// driver.
#include <GLES3/gl3.h>
#include <SDL.h>
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <vector>

#include "runtime/application.h"
#include "runtime/canvas.h"
#include "runtime/filter.h"
#include "runtime/image.h"

namespace {

using namespace runtime;

constexpr int width = 1280, height = 720, numSprites = 10000, numPictures = 16;

// An image that both this project's canvas and SDL2 draw
struct Sprite {
  double x, y, rotation;
  int picture;

  void move() {
    rotation += 0.01;
    x = std::fmod(x + 1, width);
  }
};

std::vector<Sprite> makeSprites() {
  std::vector<Sprite> sprites;
  for (int i = 0; i < numSprites; ++i) {
    sprites.push_back({double(i * 7919 % width), double(i * 104729 % height), i * 0.1, i % numPictures});
  }
  return sprites;
}

Picture::Pixel colorOf(int picture) { return 0xC0000000 | picture * 0x010305; }

// Waits until the driver has drawn everything.
void finish() {
  std::uint32_t pixel = 0;
  glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);
}

class Ours {
 public:
  // Pictures are `reduction` times as large as they are shown, so they are scaled down.
  explicit Ours(int size, int reduction = 1) : sprites_(makeSprites()) {
    std::vector<TexturePtr> textures;
    for (int i = 0; i < numPictures; ++i) {
      const int side = size * reduction;
      textures.push_back(std::make_shared<Texture>(std::make_shared<Picture>(side, side, colorOf(i))));
    }
    for (const Sprite& sprite : sprites_) {
      application.stage.make<Image>(textures[sprite.picture]).center().setScale(1. / reduction);
    }
    move();
  }

  void move() {
    for (int i = 0; i < numSprites; ++i) {
      Sprite& sprite = sprites_[i];
      sprite.move();
      DisplayObject& image = application.stage.childAt(i);
      image.x = sprite.x, image.y = sprite.y, image.rotation = sprite.rotation;
    }
  }

  void draw() {
    application.turn();
    finish();
  }

  Application application{{.display = Application::Display::offscreen, .width = width, .height = height}};

 private:
  std::vector<Sprite> sprites_;
};

// SDL2's own renderer, on the same driver and with all pictures in one texture.
class Sdl {
 public:
  explicit Sdl(int size, int reduction) : sprites_(makeSprites()), size_(size), side_(size * reduction) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    setenv("LIBGL_ALWAYS_SOFTWARE", "1", 1);
    SDL_Init(SDL_INIT_VIDEO);
    window_ = SDL_CreateWindow("", 0, 0, width, height, SDL_WINDOW_OPENGL);
    renderer_ = SDL_CreateRenderer(window_, -1, SDL_RENDERER_ACCELERATED);
    if (!renderer_) return;
    context_ = SDL_GL_GetCurrentContext();
    SDL_SetHint(SDL_HINT_RENDER_SCALE_QUALITY, "linear");
    texture_ = SDL_CreateTexture(renderer_, SDL_PIXELFORMAT_ARGB8888, SDL_TEXTUREACCESS_STATIC, side_,
                                 side_ * numPictures);
    SDL_SetTextureBlendMode(texture_, SDL_BLENDMODE_BLEND);
    for (int i = 0; i < numPictures; ++i) {
      const std::vector<Picture::Pixel> pixels(side_ * side_, colorOf(i));
      const SDL_Rect part = partOf(i);
      SDL_UpdateTexture(texture_, &part, pixels.data(), side_ * 4);
    }
    SDL_GL_MakeCurrent(window_, nullptr);
  }
  ~Sdl() {
    SDL_GL_MakeCurrent(window_, context_);
    if (renderer_) SDL_DestroyRenderer(renderer_);
    SDL_DestroyWindow(window_);
    SDL_Quit();
  }

  bool works() const { return renderer_ != nullptr; }
  void move() {
    for (Sprite& sprite : sprites_) sprite.move();
  }

  void draw() {
    SDL_GL_MakeCurrent(window_, context_);
    SDL_RenderClear(renderer_);
    for (const Sprite& sprite : sprites_) {
      const SDL_Rect part = partOf(sprite.picture);
      const SDL_FRect place{float(sprite.x - size_ / 2.), float(sprite.y - size_ / 2.), float(size_),
                            float(size_)};
      SDL_RenderCopyExF(renderer_, texture_, &part, &place, sprite.rotation * 180 / M_PI, nullptr,
                        SDL_FLIP_NONE);
    }
    SDL_RenderFlush(renderer_);
    finish();
    SDL_RenderPresent(renderer_);
    SDL_GL_MakeCurrent(window_, nullptr);
  }

 private:
  SDL_Rect partOf(int picture) const { return {0, picture * side_, side_, side_}; }

  std::vector<Sprite> sprites_;
  SDL_Window* window_ = nullptr;
  SDL_Renderer* renderer_ = nullptr;
  SDL_GLContext context_ = nullptr;
  SDL_Texture* texture_ = nullptr;
  int size_, side_;
};

void walkAndBatch(benchmark::State& state) {
  Ours ours(8);
  TexturePages pages;
  Canvas canvas(pages);
  for (auto _ : state) {
    ours.move();
    benchmark::DoNotOptimize(canvas.collect(ours.application.stage, {}, width, height));
  }
  state.counters["batches"] = canvas.frame().batches().size();
}
BENCHMARK(walkAndBatch)->Unit(benchmark::kMillisecond);

// Compares whole frames with those of SDL2. Both take turns, so that other load of the machine affects them
// equally.
void wholeFrame(benchmark::State& state) {
  const int size = state.range(0), reduction = state.range(1);
  Ours ours(size, reduction);
  Sdl sdl(size, reduction);
  if (!sdl.works()) return state.SkipWithError("SDL2 has no renderer here");
  // `Window` makes the allocator return free memory to the system at once, which would slow SDL2 down.
  constexpr int mostFreeMemory = 16 << 20;  // bytes
  mallopt(M_TRIM_THRESHOLD, mostFreeMemory);

  const auto seconds = [](auto&& draw) {
    const auto start = std::chrono::steady_clock::now();
    draw();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  ours.draw(), sdl.draw();  // uploads pictures and compiles shaders
  double oursTook = 0, sdlTook = 0;
  for (auto _ : state) {
    ours.move(), sdl.move();
    oursTook += seconds([&] { ours.draw(); });
    sdlTook += seconds([&] { sdl.draw(); });
  }
  state.counters["ours_ms"] = oursTook / state.iterations() * 1000;
  state.counters["sdl2_ms"] = sdlTook / state.iterations() * 1000;
  state.counters["ratio"] = oursTook / sdlTook;
}
BENCHMARK(wholeFrame)
    ->ArgNames({"pixels", "reduced"})
    ->Args({8, 1})
    ->Args({32, 1})
    ->Args({128, 1})
    ->Args({64, 2})  // scaled down like the cards in a hand
    ->Unit(benchmark::kMillisecond);

// Compares a screen of cards, every other one grey, with the same cards in their own colours. Both take
// turns.
void greyPictures(benchmark::State& state) {
  constexpr int numCards = 24, size = 180;
  const auto texture = std::make_shared<Texture>(std::make_shared<Picture>(size, size, colorOf(7)));
  const auto grey = std::make_shared<ColorFilter>(ColorMatrix{.2, .7, .1, 0, 0, .2, .7, .1, 0, 0,  //
                                                              .2, .7, .1, 0, 0, 0,  0,  0,  1, 0});
  Application application({.display = Application::Display::offscreen, .width = width, .height = height});
  for (int i = 0; i < numCards; ++i) {
    application.stage.make<Image>(texture).setPosition({i % 6 * 200.0, i / 6 * 180.0});
  }
  const auto secondsFor = [&](bool isGrey) {
    for (int i = 0; i < numCards; i += 2) {
      auto& filters = application.stage.childAt(i).filters;
      isGrey ? filters.push_back(grey) : filters.clear();
    }
    const auto start = std::chrono::steady_clock::now();
    application.turn();
    finish();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  secondsFor(false), secondsFor(true);  // uploads the picture and compiles shaders
  double plainTook = 0, greyTook = 0;
  for (auto _ : state) {
    plainTook += secondsFor(false);
    greyTook += secondsFor(true);
  }
  state.counters["plain_ms"] = plainTook / state.iterations() * 1000;
  state.counters["grey_ms"] = greyTook / state.iterations() * 1000;
  state.counters["ratio"] = greyTook / plainTook;
}
BENCHMARK(greyPictures)->Unit(benchmark::kMillisecond)->Iterations(300);

}  // namespace
