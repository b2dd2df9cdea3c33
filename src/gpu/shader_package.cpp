#include "gpu/shader_package.h"

#include <optional>
#include <stdexcept>

#include "runtime/bytes.h"

namespace gpu {

namespace {

using runtime::ByteReader;

// The numbers with which a package and each description of a parameter begin
constexpr std::int32_t formatMark = 100, bindingMark = 1;

void require(bool condition) {
  if (!condition) throw std::runtime_error("a shader package is broken");
}

// Reads the bytes of a section, which follow its length.
std::string_view readSection(ByteReader& reader) {
  const std::size_t length = reader.read<std::uint32_t>();
  return reader.take(length);
}

// Looks up a key in a table, which consists of `count` pairs of a key and an offset. Offsets count from the
// table's end. Returns everything from the offset on; not set if the table doesn't contain the key.
std::optional<std::string_view> findInTable(std::string_view table, std::uint32_t count,
                                            std::uint32_t wantedKey) {
  constexpr std::size_t pairSize = 8;
  require(count <= table.size() / pairSize);
  const std::string_view content = table.substr(pairSize * count);
  ByteReader pairs(table);
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto key = pairs.read<std::uint32_t>();
    const auto offset = pairs.read<std::uint32_t>();
    if (key != wantedKey) continue;
    require(offset <= content.size());
    return content.substr(offset);
  }
  return {};
}

// For a table that begins with its count
std::optional<std::string_view> findInTable(std::string_view countAndTable, std::uint32_t wantedKey) {
  const auto count = ByteReader(countAndTable).read<std::uint32_t>();
  return findInTable(countAndTable.substr(sizeof count), count, wantedKey);
}

// Sets where the shader variant has its parameters. `table` has a record for each of them, which is found by
// the hash of the parameter's name. It contains a fixed mark, the type, the first register and their number.
void updateBindings(std::span<UniformBinding> bindtab, std::string_view table, std::uint32_t count) {
  for (UniformBinding& binding : bindtab) {
    const std::optional<std::string_view> record = findInTable(table, count, binding.hash);
    binding.active = record.has_value();
    if (!record) continue;  // this variant doesn't use the parameter

    ByteReader reader(*record);
    const auto mark = reader.read<std::int32_t>();
    require(mark == bindingMark);
    const auto type = reader.read<std::int32_t>();
    require(type == static_cast<std::int32_t>(binding.type));
    binding.index = reader.read<std::uint32_t>();
    binding.count = reader.read<std::uint32_t>();
  }
}

// Reads the constants that are part of the shader. `numRegisters` is how many constants a shader can have.
std::vector<ShaderSource::ConstantBlock> readConstantBlocks(ByteReader reader, std::size_t numRegisters) {
  std::vector<ShaderSource::ConstantBlock> blocks;
  while (reader.left() > 0) {
    ShaderSource::ConstantBlock block{};
    block.index = reader.read<std::uint8_t>();
    const std::size_t count = reader.read<std::uint8_t>();
    require(block.index + count <= numRegisters);
    block.registers.resize(count);
    for (Register& values : block.registers) {
      for (float& value : values) value = reader.read<float>();
    }
    blocks.push_back(std::move(block));
  }
  return blocks;
}

// Reads which vertex attributes the shader needs, and the number that its code gives to each.
std::vector<ShaderSource::Attribute> readAttributes(ByteReader reader) {
  std::vector<ShaderSource::Attribute> attributes;
  while (reader.left() > 0) {
    const auto stream = reader.read<std::uint8_t>();
    const auto semantic = static_cast<VertexAttributeSemantic>(reader.read<std::uint8_t>());
    reader.read<std::uint8_t>();  // skips the type, which is also in the vertex declaration
    require(stream < 8 && semantic <= VertexAttributeSemantic::XYZRHW);  // the last one
    attributes.push_back({stream, semantic});
  }
  return attributes;
}

// Returns the stages of the textures that the shader reads.
std::vector<std::size_t> readTextureStages(ByteReader reader) {
  std::vector<std::size_t> stages;
  while (reader.left() > 0) {
    const auto stage = reader.read<std::uint32_t>();
    reader.read<std::uint32_t>();  // skips an offset in the code, which only other devices need
    require(stage < 8);
    stages.push_back(stage);
  }
  return stages;
}

// Reads the sections of a shader variant.
ShaderSource readShader(ByteReader& reader, std::size_t numRegisters) {
  ShaderSource source;
  source.code = readSection(reader);
  const ByteReader constants(readSection(reader));
  source.constant_blocks = readConstantBlocks(constants, numRegisters);
  const ByteReader attributes(readSection(reader));
  source.attributes = readAttributes(attributes);
  const ByteReader textureStages(readSection(reader));
  source.textureStages = readTextureStages(textureStages);
  return source;
}

}  // namespace

// Returns everything from the variant's description on; not set if the package doesn't contain it. The
// description begins with its parameters, which the shader's own sections follow.
std::optional<std::string_view> PreShader3D::find(const Variant& variant) const {
  const auto mark = ByteReader(package_).read<std::int32_t>();
  require(mark == formatMark);
  // After the mark, a table lists the shaders. Each has a table of its profiles (for vertices or pixels), and
  // each profile has one of its variants.
  const std::string_view shaders = std::string_view(package_).substr(sizeof formatMark);
  const std::optional<std::string_view> profiles = findInTable(shaders, variant.entryHash);
  require(profiles.has_value());
  const std::optional<std::string_view> variants = findInTable(*profiles, variant.profile);
  if (!variants) return std::nullopt;
  return findInTable(*variants, variant.variantHash);
}

ShaderSourcePtr PreShader3D::queryShaderSource(const Variant& variant) {
  const auto known = sources_.find(variant);
  if (known != sources_.end()) return known->second;

  const std::optional<std::string_view> description = find(variant);
  if (!description) return nullptr;
  ByteReader reader(*description);
  reader.read<std::uint32_t>();  // skips the parameters: their number, and the section that describes them
  readSection(reader);
  const std::size_t numRegisters = variant.profile == PROFILE_VP ? vertexRegisters : pixelRegisters;
  const auto source = std::make_shared<ShaderSource>(readShader(reader, numRegisters));
  sources_[variant] = source;
  return source;
}

void PreShader3D::bindParameters(const Variant& variant, std::span<UniformBinding> bindtab) const {
  const std::optional<std::string_view> description = find(variant);
  if (!description) return;
  ByteReader reader(*description);
  const auto numParameters = reader.read<std::uint32_t>();
  const std::string_view parameters = readSection(reader);
  updateBindings(bindtab, parameters, numParameters);
}

}  // namespace gpu
