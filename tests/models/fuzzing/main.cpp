// fuzz_models [--seconds 600 | --runs 1000] [--seed 1] [--samples FOLDER]: cuts and changes the models,
// animations and archives of show_model at random, loads them and animates those that load. It stops at a
// failure and prints the seed; --seed SEED --runs 1 repeats it. To look for more than crashes:
//   cmake --preset sanitize && cmake --build build-sanitize --target fuzz_models
//   export ASAN_OPTIONS=max_allocation_size_mb=128:hard_rss_limit_mb=1024 UBSAN_OPTIONS=halt_on_error=1
//   build-sanitize/fuzz_models --seconds 600 --samples build/models
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <random>

#include "gpu/managed_context.h"
#include "models/asset_cache.h"
#include "runtime/file.h"

namespace {

using namespace models;
namespace fs = std::filesystem;
using File = AssetCache::File;

struct Samples {
  explicit Samples(const fs::path& folder) {
    for (const auto& entry : fs::directory_iterator(folder)) {
      const auto file = std::make_shared<const std::string>(runtime::readFile(entry.path()));
      if (entry.path().extension() == ".model") models.push_back(file);
      if (entry.path().extension() == ".animation") animations.push_back(file);
      if (entry.path().extension() == ".zip") archives.push_back(file);
    }
    if (models.empty() || animations.empty() || archives.empty())
      throw std::runtime_error("there are no samples");
  }
  std::vector<File> models, animations, archives;
};

// One test run. The seed determines its files and all changes to them.
class Run {
 public:
  Run(const Samples& samples, std::uint32_t seed) : samples_(samples), random_(seed) {}

  int play(runtime::Application& application) {  // returns how many files could be loaded
    int loaded = 0;
    core::GameClock clock;
    clock.setGametime(0);
    gpu::ManagedContext3D context(application);
    const File archive = maybeChanged(samples_.archives);
    PackageManager packages(application, {{"textures", {PackageManager::Bytes{*archive}}}});
    packages.Require({"textures"}, [](bool) {});
    AssetCache cache(clock, context, packages, application.log);
    {
      const File model = maybeChanged(samples_.models);
      const Model3DPtr first = load([&] { return cache.ModelInstance(model, {"textures"}); });
      const Model3DPtr second = first ? cache.ModelInstance(model, {"textures"}) : nullptr;
      for (int i = 0; i < 3; ++i) {
        const File file = maybeChanged(samples_.animations);
        const AnimationSetPtr animation = load([&] { return cache.AnimlInstance(file); });
        loaded += animation != nullptr;
        for (const Model3DPtr& shown : {first, second}) {
          if (shown) move(*shown, animation.get());
        }
      }
      loaded += first != nullptr;
    }
    if (context.numResources() > 0) throw std::logic_error("something of a file stays");
    return loaded;
  }

 private:
  std::size_t upTo(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit)(random_);
  }
  bool chance(int of) { return upTo(of - 1) == 0; }
  const File& any(const std::vector<File>& files) { return files[upTo(files.size() - 1)]; }
  File maybeChanged(const std::vector<File>& files) {
    const File& file = any(files);
    return chance(4) ? file : std::make_shared<const std::string>(change(*file));
  }

  // Most changes are near the beginning, where a file describes its content.
  std::string change(std::string bytes) {
    for (std::size_t i = upTo(4) + 1; i > 0 && bytes.size() > 8; --i) {
      const std::size_t place = upTo(upTo(upTo(bytes.size() - 5)));
      constexpr std::uint32_t numbers[]{0,          1,          2,   255,        65535,     65536,
                                        0x7FFFFFFF, 0x80000000, ~0u, 0x7F800000, 0x7FC00000};
      const std::uint32_t number = chance(3) ? static_cast<std::uint32_t>(upTo(2 * bytes.size()))
                                             : numbers[upTo(std::size(numbers) - 1)];
      const std::size_t length = upTo(std::min<std::size_t>(bytes.size() - place, 200));
      switch (upTo(6)) {
        case 0:
          bytes.resize(bytes.size() - upTo(upTo(bytes.size() - 5)));
          break;
        case 1:
          bytes.erase(place, length);
          break;
        case 2:
          bytes.insert(upTo(bytes.size()), bytes.substr(place, length));
          break;
        case 3:
          std::memcpy(&bytes[place], &number, 4);
          break;
        case 4:  // overwrites the last four bytes, often an offset or a length
          std::memcpy(&bytes[bytes.size() - 4], &number, 4);
          break;
        default:
          bytes[place] = static_cast<char>(chance(2) ? upTo(255) : upTo(40));
      }
    }
    return bytes;
  }

  template <class Load>
  auto load(const Load& call) -> decltype(call()) {
    try {
      return call();
    } catch (const std::exception&) {
      return nullptr;  // the file was rejected, as it should be
    }
  }

  void move(Model3D& model, const AnimationSet* animation) {
    try {
      if (animation) {
        model.allNodes.bindAnimation(*animation, static_cast<AnimationQuality>(upTo(3)),
                                     static_cast<AnimationController>(upTo(2)), chance(2), 0);
        model.allNodes.startPlayback(static_cast<unsigned>(upTo(6)), 0);
      }
    } catch (const runtime::AssertionError&) {
      // The animation was made for a different model.
    }
    for (int i = 0; i < 5; ++i) {
      model.update(0.3 * static_cast<double>(upTo(20)));
      for (const auto& mesh : model.meshes) mesh->aabb_ws();
      for (const auto& spline : model.splines)
        spline->evalTangent(0.1 * static_cast<double>(upTo(10)), SplineCurve3D::world_space);
    }
    if (const auto* skinned = dynamic_cast<const SkinnedModel3D*>(&model)) {
      std::vector<float> bones(12 * skinned->bones.size());
      skinned->extractBoneTransforms(bones);
    }
  }

  const Samples& samples_;
  std::mt19937 random_;
};

// Memory that is shared with the process that may crash
struct Progress {
  std::uint32_t seed = 0, loaded = 0;
};

// Tries `count` seeds in a separate process. Returns false if it crashed or hung; `progress.seed` is then the
// seed that caused it.
bool attempt(const Samples& samples, std::uint32_t count, Progress& progress) {
  const std::uint32_t end = progress.seed + count;
  const pid_t child = fork();
  if (child == 0) {
    runtime::Application application({});
    application.log.sink = [](const std::string&) {};
    for (; progress.seed != end; ++progress.seed) {
      alarm(20);
      try {
        progress.loaded += Run(samples, progress.seed).play(application);
      } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        _exit(1);
      }
    }
    _exit(0);
  }
  int status = 0;
  waitpid(child, &status, 0);
  return status == 0;
}

}  // namespace

int main(int argc, char** argv) {
  std::uint32_t seed = 1, runs = 1000;
  double seconds = 0;
  fs::path folder = fs::path(argv[0]).parent_path() / "models";
  for (int i = 1; i + 1 < argc; i += 2) {
    const std::string name = argv[i], value = argv[i + 1];
    if (name == "--seed") seed = static_cast<std::uint32_t>(std::stoul(value));
    if (name == "--runs") runs = static_cast<std::uint32_t>(std::stoul(value));
    if (name == "--seconds") seconds = std::stod(value);
    if (name == "--samples") folder = value;
  }
  const Samples samples(folder);
  const auto begin = std::chrono::steady_clock::now();
  const auto passed = [&] {
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
  };
  void* shared = mmap(nullptr, sizeof(Progress), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  Progress& progress = *new (shared) Progress{seed};
  do {
    if (attempt(samples, seconds > 0 ? 500 : runs, progress)) continue;
    return std::printf("failed: --seed %u --runs 1\n", progress.seed), 1;
  } while (passed() < seconds);
  std::printf("%u runs without a failure; %u files could be loaded\n", progress.seed - seed, progress.loaded);
}
