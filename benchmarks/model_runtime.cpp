// Measures models: posing a crowd, loading a large one, and creating one more instance of a loaded file.
#include <benchmark/benchmark.h>

#include "animation_writer.h"
#include "gpu/managed_context.h"
#include "model_writer.h"
#include "models/asset_cache.h"
#include "tests/runtime/allocations.h"

namespace {

using namespace models;

pugi::xml_document parse(const std::string& text) {
  pugi::xml_document document;
  document.load_string(text.c_str());
  return document;
}

// Members are created in the order of their declaration and destroyed in reverse. The cache comes
// last because it is built from the clock, the context, the packages and the application's log.
struct Scene {
  Scene() { clock.setGametime(0); }
  Model3DPtr load(const AssetCache::File& file) { return cache.ModelInstance(file, {}); }

  runtime::Application application{{}};
  core::GameClock clock;
  gpu::ManagedContext3D context{application};
  PackageManager packages{application, {}};
  AssetCache cache{clock, context, packages, application.log};
};

// A model with thirty bones, each of which turns and moves
struct Snake : Scene {
  // Builds the model and its animation as text, packs both and keeps the results. The bones form a
  // chain: bone0 has no parent, and bone7 hangs on bone6, so a turn of one bone carries on to all
  // after it.
  Snake() {
    std::string bones, poses[2];
    for (int i = 0; i < 30; ++i) {
      const std::string name = "bone" + std::to_string(i),
                        parent = i > 0 ? "bone" + std::to_string(i - 1) : "";
      bones += "<BONE NAME='" + name + "' PARENT='" + parent + "'><INITTM POS='0 1 0'/></BONE>";
      // The two poses differ in both angle and position: 0 degrees and 0.0 in the first, 30
      // degrees and 0.1 in the second.
      for (int k = 0; k < 2; ++k)
        poses[k] += "<NODE NAME='" + name + "' ANGLES='" + std::to_string(30 * k) + " 5 0' POS='0 0." +
                    std::to_string(k) + " 0'/>";
    }
    const pugi::xml_document source =
        parse("<MODEL><SKINNEDMODEL VERTEXFORMAT='XYZ_NORMAL_TEX1_BLENDWEIGHT_BLENDINDICES0'><BONES>" +
              bones + "</BONES><LINKEDMESHES/></SKINNEDMODEL></MODEL>");
    model = std::make_shared<const std::string>(packing::packModel(source));
    // The animation is packed together with the model's source, so the names of its nodes must
    // match those of the bones.
    animation = cache.AnimlInstance(std::make_shared<const std::string>(
        packing::packAnimation(parse("<ANIMATION KEYS='30' DURATION='1'><POSE AT='0'>" + poses[0] +
                                     "</POSE><POSE AT='0.5'>" + poses[1] + "</POSE></ANIMATION>"),
                               source)));
  }
  AssetCache::File model;
  AnimationSetPtr animation;
};

// Measures posing a hundred models.
void posing(benchmark::State& state) {
  Snake scene;
  std::vector<Model3DPtr> crowd;
  for (int i = 0; i < 100; ++i) {
    crowd.push_back(scene.load(scene.model));
    crowd.back()->allNodes.bindAnimation(*scene.animation, static_cast<AnimationQuality>(state.range(0)));
    // Every model gets a different start, from 0 for the first to -0.99 for the last, so that the
    // crowd isn't in one and the same pose.
    crowd.back()->allNodes.startPlayback(core::Playback::CYCLIC, -0.01 * i);
  }
  double time = 0;
  const int before = allocations;
  for (auto _ : state) {
    time += 1 / 60.;
    for (const Model3DPtr& model : crowd) model->update(time);
  }
  // This is the total for the whole run and not an average, so even a single allocation shows.
  state.counters["allocations"] = allocations - before;
}
BENCHMARK(posing)->ArgName("quality")->Arg(0)->Arg(2)->Unit(benchmark::kMillisecond);

// Returns a model with as many vertices as a buffer can hold.
AssetCache::File largeModel() {
  return std::make_shared<const std::string>(
      packing::packModel(parse("<MODEL><RIGIDMODEL><MESH><FACECHUNK><sheet across='1 0 0' down='0 0 1' "
                               "cells='254 256'/></FACECHUNK></MESH>"
                               "</RIGIDMODEL></MODEL>")));
}

void loading(benchmark::State& state) {
  Scene scene;
  const AssetCache::File file = largeModel();
  for (auto _ : state) {
    // The instance is released at the end of each iteration, so none is alive when the next load
    // begins. In oneMore, the first instance stays alive throughout.
    const Model3DPtr model = scene.load(file);
    state.counters["vertices"] = static_cast<double>(model->meshes[0].vbuff->elementsNumber());
  }
}
BENCHMARK(loading)->Unit(benchmark::kMillisecond);

void oneMore(benchmark::State& state) {
  Scene scene;
  const AssetCache::File file = largeModel();
  const Model3DPtr first = scene.load(file);
  const int before = allocations;
  for (auto _ : state) benchmark::DoNotOptimize(scene.load(file));
  state.counters["allocations"] =
      benchmark::Counter(allocations - before, benchmark::Counter::kAvgIterations);
  // Read after the loop, when only the first instance is still held, so buffers left over from the
  // others would raise it.
  state.counters["buffers"] = static_cast<double>(scene.context.numResources());
}
BENCHMARK(oneMore)->Unit(benchmark::kMicrosecond);

}  // namespace
