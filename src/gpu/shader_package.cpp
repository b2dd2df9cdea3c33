#include "gpu/shader_package.h"

#include <optional>
#include <stdexcept>

#include "runtime/bytes.h"
#include "runtime/log.h"

namespace gpu {

namespace {

using runtime::ByteReader;

constexpr std::int32_t formatMark = 100;

void require(bool holds) {
  if (!holds) throw std::runtime_error("a shader package is broken");
}

std::string_view from(std::string_view bytes, std::uint32_t offset) {
  require(offset <= bytes.size());
  return bytes.substr(offset);
}

std::string_view section(ByteReader& reader) { return reader.take(reader.read<std::uint32_t>()); }

// Looks up a number in a table of numbers and offsets, and returns the bytes from its offset on. Offsets
// count from the table's end.
std::optional<std::string_view> find(std::string_view bytes, std::uint32_t count, std::uint32_t number) {
  require(count <= bytes.size() / 8);
  ByteReader table(bytes);
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto key = table.read<std::uint32_t>(), offset = table.read<std::uint32_t>();
    if (key == number) return from(bytes.substr(8 * std::size_t{count}), offset);
  }
  return {};
}

std::optional<std::string_view> find(std::string_view bytes, std::uint32_t number) {
  const auto count = ByteReader(bytes).read<std::uint32_t>();
  return find(bytes.substr(4), count, number);
}

void bind(std::string_view bindings, std::uint32_t count, std::span<UniformBinding> bindtab) {
  for (UniformBinding& binding : bindtab) {
    const auto record = find(bindings, count, binding.hash);
    binding.active = record.has_value();
    if (!record) continue;
    ByteReader reader(*record);
    ASSERT(reader.read<std::int32_t>() == 1);
    ASSERT(reader.read<std::int32_t>() == static_cast<std::int32_t>(binding.type));
    binding.index = reader.read<std::uint32_t>();
    binding.count = reader.read<std::uint32_t>();
  }
}

ShaderSource extract(ByteReader& reader, std::size_t numRegisters) {
  ShaderSource source{std::string(section(reader)), {}, {}, {}};
  for (ByteReader blocks(section(reader)); blocks.left() > 0;) {
    ShaderSource::ConstantBlock block{blocks.read<std::uint8_t>(), {}};
    block.registers.resize(blocks.read<std::uint8_t>());
    require(block.index + block.registers.size() <= numRegisters);
    for (Register& values : block.registers) {
      for (float& value : values) value = blocks.read<float>();
    }
    source.constant_blocks.push_back(std::move(block));
  }
  for (ByteReader attributes(section(reader)); attributes.left() > 0;) {
    const auto stream = attributes.read<std::uint8_t>(), semantic = attributes.read<std::uint8_t>();
    attributes.read<std::uint8_t>();  // skips the type, which is also in the vertex declaration
    require(stream < 8 && semantic <= static_cast<std::uint8_t>(VertexAttributeSemantic::XYZRHW));
    source.attributes.push_back({stream, static_cast<VertexAttributeSemantic>(semantic)});
  }
  for (ByteReader patches(section(reader)); patches.left() > 0;) {
    const auto stage = patches.read<std::uint32_t>();
    patches.read<std::uint32_t>();  // skips an offset in the code, which only other devices need
    require(stage < 8);
    source.stages.push_back(stage);
  }
  return source;
}

}  // namespace

ShaderSourcePtr PreShader3D::queryShaderSource(std::uint32_t entry_hash, Profile profile, std::uint32_t hash,
                                               std::span<UniformBinding> bindtab) {
  ASSERT(ByteReader(package_).read<std::int32_t>() == formatMark);
  const auto entry = find(from(package_, 4), entry_hash);
  ASSERT(entry.has_value());
  const auto variants = find(*entry, profile);
  const auto variant = variants ? find(*variants, hash) : std::nullopt;
  if (!variant) return nullptr;

  ByteReader reader(*variant);
  const auto numBindings = reader.read<std::uint32_t>();
  bind(section(reader), numBindings, bindtab);
  ShaderSourcePtr& source = source_cache_[{entry_hash, hash}];
  if (!source) source = std::make_shared<ShaderSource>(extract(reader, profile == PROFILE_VP ? 128 : 28));
  return source;
}

}  // namespace gpu
