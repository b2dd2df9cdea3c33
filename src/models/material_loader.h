// Reads the materials of a model file: their colours, and the textures that they use.
#pragma once

#include "models/binary_xml_parser.h"
#include "models/materials.h"
#include "models/package_manager.h"
#include "runtime/log.h"

namespace models {

// The functions are called at the beginning and at the end of each element, in the file's order. Those that
// open an element read its attributes.
class MaterialLoader {
 public:
  struct Textures {
    gpu::ManagedContext3D& context;
    const PackageManager& packages;
    const std::vector<std::string>& package_names;  // a texture is in the first of these that contains it
    runtime::Log& log;                              // for textures that aren't found
  };
  MaterialLoader(BinaryXMLParser& parser, const Textures& textures) : parser_(parser), textures_(textures) {}

  // A material contains its submaterials, which can contain others.
  void openMaterial();
  void closeMaterial();
  void openSubmaterial();
  void closeSubmaterial();

  // These belong to the innermost open material.
  void openMaterialProperty();
  void openSampler();
  void closeSampler(const Matrix4& uv_transform);  // transforms the texture's coordinates

  using Materials = std::vector<std::shared_ptr<Material>>;
  Materials takeAll() { return std::move(materials_); }

 private:
  std::shared_ptr<StandartMaterial> readMaterial();
  StandartMaterial& innermostMaterial() const;
  std::shared_ptr<const std::string> resolveTextureFile(const std::string& fname) const;

  BinaryXMLParser& parser_;
  const Textures textures_;
  Materials materials_;
  // The open material, the open submaterial in it, and so on; empty between materials
  std::vector<std::shared_ptr<StandartMaterial>> open_materials_;
  Sampler* curr_sampler = nullptr;  // the open sampler, or null
};

}  // namespace models
