// Packs and loads models and animations that tests describe in a few lines.
#pragma once

#include <gmock/gmock.h>

#include "animation_writer.h"
#include "gpu/managed_context.h"
#include "model_writer.h"
#include "models/asset_cache.h"
#include "near.h"
#include "tests/folders.h"

namespace models {

struct FileTest : testing::Test {
  using File = AssetCache::File;

  static pugi::xml_document parse(const std::string& text) {
    pugi::xml_document document;
    EXPECT_TRUE(document.load_string(text.c_str())) << text;
    return document;
  }
  static File pack(const std::string& model) {
    return std::make_shared<const std::string>(packing::packModel(parse(model)));
  }
  static File packAnimation(const std::string& animation, const std::string& model) {
    return std::make_shared<const std::string>(packing::packAnimation(parse(animation), parse(model)));
  }
  template <class Kind = RigidModel3D>
  std::shared_ptr<Kind> load(const File& file, const std::vector<std::string>& packages = {}) {
    return std::dynamic_pointer_cast<Kind>(cache.ModelInstance(file, packages));
  }
  template <class Call>
  static std::string errorOf(Call&& call) {
    try {
      call();
    } catch (const std::exception& error) {
      return error.what();
    }
    return "no error";
  }
  std::string loadError(const std::string& model) {
    const File file = pack(model);
    const std::size_t resources = context.numResources();
    const std::string error = errorOf([&] { load(file); });
    EXPECT_EQ(context.numResources(), resources) << "parts of a broken file stay in memory";
    return error;
  }

  runtime::Application application{{.folder = applicationFolder()}};
  core::GameClock clock;
  gpu::ManagedContext3D context{application};
  PackageManager packages{application, {{"empty", {PackageManager::Makers()}}}};
  AssetCache cache{clock, context, packages, application.log};
};

}  // namespace models
