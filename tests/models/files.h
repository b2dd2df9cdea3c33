// Packs and loads models and animations that tests describe in a few lines of XML.
#pragma once

#include <gmock/gmock.h>

#include "animation_writer.h"
#include "gpu/managed_context.h"
#include "model_writer.h"
#include "models/asset_cache.h"
#include "near.h"
#include "tests/folders.h"

namespace models {

// Packs descriptions into files as the tools do, and loads them as the game does. The package "empty" exists,
// but hasn't been loaded.
struct FileTest : testing::Test {
  using File = AssetCache::File;
  static constexpr const char* assertionWithoutText = "ASSERT";  // the error of a check that has no text

  static File fileWith(std::string bytes) { return std::make_shared<const std::string>(std::move(bytes)); }
  static pugi::xml_document parseXml(const std::string& text) {
    pugi::xml_document document;
    EXPECT_TRUE(document.load_string(text.c_str())) << text;
    return document;
  }

  // These turn XML into the files that the game loads.
  static File packModel(const std::string& model) { return fileWith(packing::packModel(parseXml(model))); }
  static File packAnimation(const std::string& animation, const std::string& model) {
    return fileWith(packing::packAnimation(parseXml(animation), parseXml(model)));
  }

  // Returns null if the model is of another kind. Textures are looked up in the packages.
  template <class Kind = RigidModel3D>
  std::shared_ptr<Kind> loadModel(const File& file, const std::vector<std::string>& packages = {}) {
    return std::dynamic_pointer_cast<Kind>(cache.ModelInstance(file, packages));
  }
  std::shared_ptr<RigidModel3D> loadModel(const std::string& xml) { return loadModel(packModel(xml)); }

  // Returns the message of the exception that a call throws.
  template <class Call>
  static std::string errorOf(Call&& call) {
    try {
      call();
    } catch (const std::exception& error) {
      return error.what();
    }
    return "no error";
  }
  // Packs the model, tries to load it, and returns the error.
  std::string errorOfLoading(const std::string& model) {
    const File file = packModel(model);
    const std::size_t resourcesBefore = context.numResources();
    const std::string error = errorOf([&] { loadModel(file); });
    EXPECT_EQ(context.numResources(), resourcesBefore) << "a rejected file should leave nothing in memory";
    return error;
  }

  runtime::Application application{{.folder = applicationFolder()}};
  core::GameClock clock;
  gpu::ManagedContext3D context{application};
  PackageManager packages{application, {{"empty", {PackageManager::Makers()}}}};
  AssetCache cache{clock, context, packages, application.log};
};

}  // namespace models
