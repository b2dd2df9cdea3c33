#include "models/material_loader.h"

#include "gpu/managed_context.h"

namespace models {

// Reads the attributes of a material or submaterial, one after another, in the file's order.
std::shared_ptr<StandartMaterial> MaterialLoader::readMaterial() {
  parser_.verifyAttributesNumber(4);
  parser_.skipInteger(ATTRIB_INDEX);
  auto material = std::make_shared<StandartMaterial>();
  material->name = parser_.readString(ATTRIB_NAME);
  const std::string type = parser_.readString(ATTRIB_TYPE);
  ASSERT(type == "Standart");
  material->twosided = parser_.readInteger(ATTRIB_TWOSIDED) != 0;
  return material;
}

// Returns the material to which properties and samplers belong.
StandartMaterial& MaterialLoader::innermostMaterial() const {
  ASSERT(!open_materials_.empty());
  return *open_materials_.back();
}

void MaterialLoader::openMaterial() {
  open_materials_ = {readMaterial()};
  curr_sampler = nullptr;
}

void MaterialLoader::openSubmaterial() {
  const std::shared_ptr<StandartMaterial> material = readMaterial();
  material->parent = &innermostMaterial();                    // may be a submaterial itself
  open_materials_.front()->submaterials.push_back(material);  // the outermost material lists them all
  open_materials_.push_back(material);
  curr_sampler = nullptr;
}

void MaterialLoader::closeSubmaterial() {
  ASSERT(!open_materials_.empty());
  open_materials_.pop_back();
}

void MaterialLoader::closeMaterial() {
  ASSERT(!open_materials_.empty());
  materials_.push_back(open_materials_.front());
  open_materials_.clear();
  curr_sampler = nullptr;
}

// Reads a property of the material, such as its diffuse colour. A code says which one it is.
void MaterialLoader::openMaterialProperty() {
  StandartMaterial& curr_mtl = innermostMaterial();
  parser_.verifyAttributesNumber(2);
  BasicMaterialParams& params = curr_mtl.params;
  const auto code = static_cast<std::uint32_t>(parser_.readInteger(ATTRIB_HASH));
  switch (code) {
    case MTLPROP_DIFFUSE:
      params.diffuse = parser_.readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_AMBIENT:
      params.ambient = parser_.readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_SPECULAR:
      params.specular = parser_.readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_EMISSIVE:
      params.emissive = parser_.readVector3(ATTRIB_VEC3VALUE);
      return;
    case MTLPROP_OPACITY:
      curr_mtl.opacity_factor = parser_.readFloat(ATTRIB_FLOATVALUE);
      return;
    case MTLPROP_GLOSSINESSLEVEL:
      params.specular_power = parser_.readFloat(ATTRIB_FLOATVALUE);
      return;
    case MTLPROP_SPECULARPOWER: {  // only resets the power, which is set by the glossiness level
      const float power = parser_.readFloat(ATTRIB_FLOATVALUE);
      if (power == 0) params.specular_power = 0;
      return;
    }
    default:
      ASSERT(false, ("unknown material property: " + std::to_string(code)).c_str());
  }
}

// `code` is a MaterialCode such as SAMPLERTYPE_DIFFUSE.
static Sampler& samplerOf(StandartMaterial& material, std::uint32_t code) {
  if (code == SAMPLERTYPE_DIFFUSE) return material.albedo;
  if (code == SAMPLERTYPE_NORMAL) return material.bump;
  if (code == SAMPLERTYPE_SPECULAR) return material.specular;
  if (code == SAMPLERTYPE_OPACITY) return material.opacity;
  ASSERT(code == SAMPLERTYPE_REFLECTION, ("unknown sampler type: " + std::to_string(code)).c_str());
  return material.reflection;
}

// Reads one of the material's textures, and how it is used.
void MaterialLoader::openSampler() {
  StandartMaterial& curr_mtl = innermostMaterial();
  parser_.verifyAttributesNumber(6);
  const auto code = static_cast<std::uint32_t>(parser_.readInteger(ATTRIB_TYPE));
  curr_sampler = &samplerOf(curr_mtl, code);

  const std::string name = parser_.readString(ATTRIB_FILENAME);
  const auto file = resolveTextureFile(name);
  if (file) {
    curr_sampler->tex = textures_.context.textures.TextureInstance(file);
  } else {
    curr_sampler->tex = nullptr;
    textures_.log.once("texture '" + name + "' not found");
  }
  curr_sampler->amount = parser_.readFloat(ATTRIB_AMOUNT);
  curr_sampler->u_wrap = parser_.readInteger(ATTRIB_UWRAP) != 0;
  curr_sampler->v_wrap = parser_.readInteger(ATTRIB_VWRAP) != 0;
  curr_sampler->channel = parser_.readInteger(ATTRIB_MAPCHANNEL) != 0 ? 1 : 0;
}

// Texture coordinates have no z, so the matrix's third row isn't needed.
static Vector3 columnWithoutZ(const Matrix4& tm, int column) {
  return {tm.element(0, column), tm.element(1, column), tm.element(3, column)};
}

void MaterialLoader::closeSampler(const Matrix4& uv_transform) {
  if (!curr_sampler) return;
  curr_sampler->uvtrans_col1 = columnWithoutZ(uv_transform, 0);
  curr_sampler->uvtrans_col2 = columnWithoutZ(uv_transform, 1);
  curr_sampler = nullptr;
}

// Returns the file from the first texture package that lists it; null if none does. Throws if the file is
// listed without its content, because the package is broken then.
std::shared_ptr<const std::string> MaterialLoader::resolveTextureFile(const std::string& fname) const {
  ASSERT(!textures_.package_names.empty(), "texture source packages are not specified");
  for (const std::string& package : textures_.package_names) {
    const Files& files = textures_.packages.BinaryFileList(package);
    const auto file = files.find(fname);
    if (file == files.end()) continue;
    const bool has_content = !file->second->empty();
    ASSERT(has_content, ("binary asset '" + fname + "' was not found in package").c_str());
    return file->second;
  }
  return nullptr;
}

}  // namespace models
