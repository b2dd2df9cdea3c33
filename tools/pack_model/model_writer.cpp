#include "model_writer.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "gpu/vertex_declaration.h"
#include "models/binary_xml_parser.h"
#include "models/bounding_volumes.h"
#include "models/nodes.h"

namespace packing {

namespace {

using namespace models;

// The tables of the format

enum class Kind { text, integer, number, vector, transform, matrix, knotsOffset };
struct Field {
  Attribute code;
  const char* name;
  Kind kind;
};
constexpr Attribute anyCode{};
constexpr Field DATE{ATTRIB_DATE, "DATE", Kind::text}, NAME{ATTRIB_NAME, "NAME", Kind::text},
    FILENAME{ATTRIB_FILENAME, "FILENAME", Kind::text},
    SCENEFILENAME{ATTRIB_SCENEFILENAME, "SCENEFILENAME", Kind::text},
    NUMVERTICES{ATTRIB_NUMVERTICES, "NUMVERTICES", Kind::integer},
    VERTEXSIZE{ATTRIB_VERTEXSIZE, "VERTEXSIZE", Kind::integer},
    VERTEXFORMAT{ATTRIB_VERTEXFORMAT, "VERTEXFORMAT", Kind::text},
    MATERIALINDEX{ATTRIB_MATERIALINDEX, "MATERIALINDEX", Kind::integer},
    NUMINDICES{ATTRIB_NUMINDICES, "NUMINDICES", Kind::integer},
    BONEGROUP{ATTRIB_BONEGROUP, "BONEGROUP", Kind::text},
    FIRSTVERTEX{ATTRIB_FIRSTVERTEX, "FIRSTVERTEX", Kind::integer},
    COUNT{ATTRIB_COUNT, "COUNT", Kind::integer}, PARENT{ATTRIB_PARENT, "PARENT", Kind::text},
    VEC3VALUE{ATTRIB_VEC3VALUE, "VEC3VALUE", Kind::vector},
    FLOATVALUE{ATTRIB_FLOATVALUE, "FLOATVALUE", Kind::number},
    UTF8VALUE{ATTRIB_UTF8VALUE, "UTF8VALUE", Kind::text}, ID{ATTRIB_ID, "ID", Kind::integer},
    OFFSET{ATTRIB_OFFSET, "OFFSET", Kind::integer}, CENTER{ATTRIB_CENTER, "CENTER", Kind::vector},
    RADIUS{ATTRIB_RADIUS, "RADIUS", Kind::number}, AXISX{ATTRIB_AXISX, "AXISX", Kind::vector},
    AXISY{ATTRIB_AXISY, "AXISY", Kind::vector}, AXISZ{ATTRIB_AXISZ, "AXISZ", Kind::vector},
    EXTENTS{ATTRIB_EXTENTS, "EXTENTS", Kind::vector}, AABBMINS{ATTRIB_AABBMINS, "AABBMINS", Kind::vector},
    AABBMAXS{ATTRIB_AABBMAXS, "AABBMAXS", Kind::vector}, CACHE{ATTRIB_CACHE, "CACHE", Kind::integer},
    AMOUNT{ATTRIB_AMOUNT, "AMOUNT", Kind::number}, UWRAP{ATTRIB_UWRAP, "UWRAP", Kind::integer},
    VWRAP{ATTRIB_VWRAP, "VWRAP", Kind::integer}, MAPCHANNEL{ATTRIB_MAPCHANNEL, "MAPCHANNEL", Kind::integer},
    TWOSIDED{ATTRIB_TWOSIDED, "TWOSIDED", Kind::integer}, INDEX{ATTRIB_INDEX, "INDEX", Kind::integer},
    TYPE{ATTRIB_TYPE, "TYPE", Kind::integer}, TYPENAME{ATTRIB_TYPE, "TYPE", Kind::text},
    IS32BIT{ATTRIB_IS32BIT, "IS32BIT", Kind::integer},
    KNOTCOUNT{ATTRIB_KNOTCOUNT, "KNOTCOUNT", Kind::integer},
    KNOTSOFFSET{ATTRIB_OFFSET, "OFFSET", Kind::knotsOffset}, HASH{ATTRIB_HASH, "HASH", Kind::integer},
    TRANSFORM{anyCode, "", Kind::transform}, MATRIX{anyCode, "MATRIX", Kind::matrix};

struct Element {
  Tag tag;
  const char* name;
  std::vector<Field> fields;
};
const Element elements[] = {
    {TAG_MODEL, "MODEL", {DATE, SCENEFILENAME}},
    {TAG_RIGIDMODEL, "RIGIDMODEL", {FILENAME}},
    {TAG_SKINNEDMODEL,
     "SKINNEDMODEL",
     {NAME, FILENAME, PARENT, NUMVERTICES, VERTEXSIZE, VERTEXFORMAT, CACHE}},
    {TAG_MESH, "MESH", {NAME, HASH, ID, OFFSET, PARENT, NUMVERTICES, VERTEXSIZE, VERTEXFORMAT, CACHE}},
    {TAG_FACECHUNK,
     "FACECHUNK",
     {TYPE, MATERIALINDEX, NUMINDICES, OFFSET, BONEGROUP, FIRSTVERTEX, NUMVERTICES, IS32BIT, CACHE}},
    {TAG_INITTM, "INITTM", {TRANSFORM}},
    {TAG_BOUNDINGSPHERE, "BOUNDINGSPHERE", {CENTER, RADIUS}},
    {TAG_AABB, "AABB", {AABBMINS, AABBMAXS}},
    {TAG_OBB, "OBB", {CENTER, AXISX, AXISY, AXISZ, EXTENTS}},
    {TAG_CUSTOMPROPERTIES, "CUSTOMPROPERTIES", {}},
    {TAG_CUSTOMPROPERTY, "CUSTOMPROPERTY", {NAME, UTF8VALUE}},
    {TAG_INITSKINTM, "INITSKINTM", {MATRIX}},
    {TAG_BONES, "BONES", {COUNT}},
    {TAG_BONE, "BONE", {NAME, HASH, PARENT}},
    {TAG_OFFSETTM, "OFFSETTM", {MATRIX}},
    {TAG_LINKEDMESHES, "LINKEDMESHES", {}},
    {TAG_DUMMIES, "DUMMIES", {}},
    {TAG_DUMMY, "DUMMY", {NAME, HASH, ID, PARENT}},
    {TAG_TM, "TM", {MATRIX}},
    {TAG_SPLINES, "SPLINES", {}},
    {TAG_SPLINE, "SPLINE", {NAME, HASH, ID, PARENT, KNOTCOUNT, MATERIALINDEX, KNOTSOFFSET}},
    {TAG_MATERIALLIST, "MATERIALLIST", {COUNT}},
    {TAG_MATERIAL, "MATERIAL", {INDEX, NAME, TYPENAME, TWOSIDED}},
    {TAG_SUBMATERIAL, "SUBMATERIAL", {INDEX, NAME, TYPENAME, TWOSIDED}},
    {TAG_MATERIALPROPERTY, "MATERIALPROPERTY", {HASH, VEC3VALUE}},  // FLOATVALUE can replace VEC3VALUE
    {TAG_SAMPLER, "SAMPLER", {TYPE, FILENAME, AMOUNT, UWRAP, VWRAP, MAPCHANNEL}},
    {TAG_UVTRANSFORM, "UVTRANSFORM", {MATRIX}},
    {TAG_STATISTICS, "STATISTICS", {UTF8VALUE}}};

// Returns null for names that aren't part of the format, such as those of shapes.
const Element* elementOfFormat(const std::string& name) {
  const auto found = std::ranges::find(elements, name, &Element::name);
  return found == std::end(elements) ? nullptr : found;
}

struct CodeName {
  std::string_view name;
  std::uint32_t code;
};
constexpr CodeName propertyCodes[] = {{"DIFFUSE", MTLPROP_DIFFUSE},
                                      {"AMBIENT", MTLPROP_AMBIENT},
                                      {"SPECULAR", MTLPROP_SPECULAR},
                                      {"EMISSIVE", MTLPROP_EMISSIVE},
                                      {"OPACITY", MTLPROP_OPACITY},
                                      {"GLOSSINESSLEVEL", MTLPROP_GLOSSINESSLEVEL},
                                      {"SPECULARPOWER", MTLPROP_SPECULARPOWER}};
constexpr CodeName samplerCodes[] = {{"DIFFUSE", SAMPLERTYPE_DIFFUSE},
                                     {"NORMAL", SAMPLERTYPE_NORMAL},
                                     {"SPECULAR", SAMPLERTYPE_SPECULAR},
                                     {"OPACITY", SAMPLERTYPE_OPACITY},
                                     {"REFLECTION", SAMPLERTYPE_REFLECTION}};

// Returns numbers as they are written in attributes, such as "0 1 0.5 ".
std::string textOf(std::span<const double> values) {
  std::ostringstream text;
  text.precision(9);
  for (const double value : values) text << value << ' ';
  return text.str();
}
std::string textOf(Vector3 v) { return textOf(std::array{v.x, v.y, v.z}); }

// Adding what the source leaves out

constexpr int noEarlierMesh = -1;  // the CACHE of a mesh or chunk that doesn't reuse the triangles of another

// Adds an attribute, unless the source already contains it.
template <class Value>
void setIfMissing(pugi::xml_node node, const char* name, const Value& value) {
  if (node.attribute(name)) return;
  pugi::xml_attribute added = node.append_attribute(name);
  if constexpr (std::is_same_v<Value, std::string>) {
    added.set_value(value.c_str());
  } else {
    added.set_value(value);
  }
}

pugi::xml_node childOrNewOne(pugi::xml_node node, const char* name) {
  const pugi::xml_node child = node.child(name);
  return child ? child : node.append_child(name);
}

// Reads an element such as <INITTM POS="0 1 0" ANGLES="0 0 90" SCALE="1 1 1"/>. DSIGN="-1" adds a reflection.
XForm3D readTransform(const pugi::xml_node& element) {
  const Vector3 scale = vectorOf(element, "SCALE", {1, 1, 1});
  return {.dsign = element.attribute("DSIGN").as_double(1),
          .scale = Matrix4().setIdentity().appendScale(scale.x, scale.y, scale.z),
          .rot = rotationOf(element),
          .pos = vectorOf(element, "POS")};
}

// Collects vertices and indices for the end of the file, and writes their offsets into the elements.
class Geometry {
 public:
  explicit Geometry(const Skeleton& skeleton) : skeleton_(skeleton) {}

  std::string bytes;

  enum class Kind { skin, rigid };  // the vertices of a skin follow bones

  // Adds a mesh. If it has a CACHE, it shows the triangles of the earlier mesh with this number.
  void addMesh(pugi::xml_node mesh, Kind kind) {
    const int earlierMesh = mesh.attribute("CACHE").as_int(noEarlierMesh);
    if (earlierMesh != noEarlierMesh) {
      reuseChunks(mesh, earlierMesh);
      meshes_.push_back(mesh);
      return;
    }
    addTriangles(mesh, kind);
    if (kind == Kind::rigid) meshes_.push_back(mesh);  // a CACHE can't name the skin
  }

 private:
  // Adds the vertices of all chunks of the mesh, and then their indices.
  void addTriangles(pugi::xml_node mesh, Kind kind) {
    setIfMissing(mesh, "VERTEXFORMAT", "XYZ_NORMAL_TEX1");
    const std::string format = mesh.attribute("VERTEXFORMAT").value();
    // All rigid meshes share one vertex buffer. The skin has its own.
    const std::size_t firstVertex = kind == Kind::rigid ? rigidVertices_ : 0;

    std::string vertices;
    // Written after the vertices of all chunks
    std::vector<std::pair<pugi::xml_node, std::vector<std::uint32_t>>> indicesByChunk;
    std::size_t numVertices = 0;
    for (const pugi::xml_node chunk : mesh.children("FACECHUNK")) {
      Triangles triangles = buildShapes(chunk, skeleton_);
      std::vector<int> bones;
      if (kind == Kind::skin) bones = addBoneGroup(chunk, triangles);

      const auto firstOfChunk = static_cast<std::uint32_t>(firstVertex + numVertices);
      setIfMissing(chunk, "FIRSTVERTEX", firstOfChunk);
      setIfMissing(chunk, "NUMVERTICES", static_cast<unsigned>(triangles.vertices.size()));
      setIfMissing(chunk, "NUMINDICES", static_cast<unsigned>(triangles.indices.size()));
      for (std::uint32_t& index : triangles.indices) index += firstOfChunk;  // they begin at 0 so far

      vertices += packVertices(triangles, format, bones);
      numVertices += triangles.vertices.size();
      indicesByChunk.emplace_back(chunk, triangles.indices);
    }

    constexpr std::size_t mostVertices = 65535;  // since indices have 16 bits
    if (firstVertex + numVertices > mostVertices) throw std::runtime_error("there are too many vertices");
    if (kind == Kind::rigid) rigidVertices_ += numVertices;

    setIfMissing(mesh, "OFFSET", static_cast<unsigned>(bytes.size()));
    setIfMissing(mesh, "NUMVERTICES", static_cast<unsigned>(numVertices));
    const gpu::VertexDeclaration* declaration = gpu::KnownVertexDeclarations::find(format);
    if (declaration) {
      setIfMissing(mesh, "VERTEXSIZE", static_cast<unsigned>(declaration->vertexSizeInBytes()));
    }

    bytes += vertices;
    for (const auto& [chunk, indices] : indicesByChunk) {
      setIfMissing(chunk, "OFFSET", static_cast<unsigned>(bytes.size()));
      for (const std::uint32_t index : indices) put(bytes, static_cast<std::uint16_t>(index));
    }
  }

  // Lets the mesh show the triangles of an earlier one, whose number is the CACHE of each chunk. A mesh
  // without chunks gets copies of all chunks of the earlier one.
  void reuseChunks(pugi::xml_node mesh, int earlierMesh) {
    for (const pugi::xml_node chunk : mesh.children("FACECHUNK")) setIfMissing(chunk, "CACHE", earlierMesh);
    const bool hasChunks = mesh.child("FACECHUNK");
    if (hasChunks) return;
    const bool exists = earlierMesh >= 0 && static_cast<std::size_t>(earlierMesh) < meshes_.size();
    if (!exists) return;  // a wrong number is kept, so that tests can make invalid files

    for (const pugi::xml_node chunk : meshes_[earlierMesh].children("FACECHUNK")) {
      pugi::xml_node copy = mesh.append_child("FACECHUNK");
      for (const char* name : {"MATERIALINDEX", "NUMINDICES", "FIRSTVERTEX", "NUMVERTICES"}) {
        copy.append_attribute(name).set_value(chunk.attribute(name).value());
      }
      copy.append_attribute("CACHE").set_value(earlierMesh);
    }
  }

  // Lists the bones that a chunk follows in its BONEGROUP, and returns them.
  static std::vector<int> addBoneGroup(pugi::xml_node chunk, const Triangles& triangles) {
    std::set<int> group;
    for (const Vertex& vertex : triangles.vertices) group.insert(vertex.bones.begin(), vertex.bones.end());
    if (group.size() > MAX_BONES_PER_CHUNK) {
      const std::string count = std::to_string(group.size());
      const std::string limit = std::to_string(MAX_BONES_PER_CHUNK);
      throw std::runtime_error("a FACECHUNK stands on " + count + " bones, at most " + limit + ": split it");
    }
    if (!group.empty()) setIfMissing(chunk, "BONEGROUP", textOf(group));
    return {group.begin(), group.end()};
  }

  // Returns a text such as "3: 0 4 5".
  static std::string textOf(const std::set<int>& group) {
    std::string text = std::to_string(group.size()) + ":";
    for (const int bone : group) text += " " + std::to_string(bone);
    return text;
  }

  const Skeleton& skeleton_;
  std::vector<pugi::xml_node> meshes_;  // without the skin; the number in CACHE is an index in this list
  std::size_t rigidVertices_ = 0;
};

// Returns the mesh whose shapes this one shows: the mesh itself, or the one with the number in its CACHE.
pugi::xml_node meshWithShapes(const pugi::xml_node& mesh, const pugi::xml_node& model) {
  const int earlierMesh = mesh.attribute("CACHE").as_int(noEarlierMesh);
  if (earlierMesh < 0) return mesh;
  const pugi::xpath_node_set meshes = model.select_nodes(".//MESH");  // all meshes in the model
  const bool exists = static_cast<std::size_t>(earlierMesh) < meshes.size();
  return exists ? meshes[earlierMesh].node() : mesh;
}

// Returns the smallest box that contains all points.
AABB3D boxAround(const std::vector<Vector3>& points) {
  if (points.empty()) return {};
  AABB3D box{points[0], points[0]};
  for (const auto& [x, y, z] : points) {
    box.mins = {std::min(box.mins.x, x), std::min(box.mins.y, y), std::min(box.mins.z, z)};
    box.maxs = {std::max(box.maxs.x, x), std::max(box.maxs.y, y), std::max(box.maxs.z, z)};
  }
  return box;
}

// Adds a bounding sphere and two bounding boxes to the mesh, unless the source contains them.
void addBounds(pugi::xml_node mesh, const Skeleton& skeleton, const pugi::xml_node& model) {
  std::vector<Vector3> points;
  // A mesh can reuse the shapes of an earlier one, instead of containing its own.
  const pugi::xml_node meshOfShapes = meshWithShapes(mesh, model);
  for (const pugi::xml_node chunk : meshOfShapes.children("FACECHUNK")) {
    const Triangles triangles = buildShapes(chunk, skeleton);
    for (const Vertex& vertex : triangles.vertices) points.push_back(vertex.pos);
  }
  const AABB3D box = boxAround(points);
  const Vector3 center = (box.mins + box.maxs) * 0.5;
  double radius = 0;
  for (const Vector3& point : points) radius = std::max(radius, Distance(center, point));

  const pugi::xml_node sphere = childOrNewOne(mesh, "BOUNDINGSPHERE");
  setIfMissing(sphere, "CENTER", textOf(center));
  setIfMissing(sphere, "RADIUS", radius);

  const pugi::xml_node alignedBox = childOrNewOne(mesh, "AABB");
  setIfMissing(alignedBox, "AABBMINS", textOf(box.mins));
  setIfMissing(alignedBox, "AABBMAXS", textOf(box.maxs));

  const pugi::xml_node orientedBox = childOrNewOne(mesh, "OBB");  // here, it is the same box
  setIfMissing(orientedBox, "CENTER", textOf(center));
  setIfMissing(orientedBox, "AXISX", "1 0 0");
  setIfMissing(orientedBox, "AXISY", "0 1 0");
  setIfMissing(orientedBox, "AXISZ", "0 0 1");
  setIfMissing(orientedBox, "EXTENTS", textOf((box.maxs - box.mins) * 0.5));
}

// Replaces a name such as "DIFFUSE". Keeps other values, such as codes that are given as numbers.
void replaceNameByCode(pugi::xml_attribute attribute, std::span<const CodeName> codes) {
  const auto found = std::ranges::find(codes, attribute.value(), &CodeName::name);
  if (found != codes.end()) attribute.set_value(found->code);
}

// Adds the matrix that transforms from the model's space into the bone's, in the default pose.
void addOffsetMatrix(pugi::xml_node bone, const Skeleton& skeleton) {
  const std::string name = bone.attribute("NAME").value();
  Matrix4 fromModelToBone = skeleton.at(name).tm;
  fromModelToBone.invert();
  const auto threeColumns = std::span(fromModelToBone.column_major).first(12);  // the last is 0 0 0 1
  setIfMissing(childOrNewOne(bone, "OFFSETTM"), "MATRIX", textOf(threeColumns));
}

// Adds the attributes and elements that the XML leaves out but the packed file needs, such as hashes and
// counts, to an element and to all elements within it. The skeleton is needed for the matrices of bones.
void addMissingAttributes(pugi::xml_node node, const Skeleton& skeleton) {
  const std::string name = node.name();
  if (name == "MESH" || name == "BONE" || name == "DUMMY" || name == "SPLINE") {
    setIfMissing(node, "HASH", nameHash(node.attribute("NAME").value()));
    childOrNewOne(node, "INITTM");  // if it is empty, the node isn't moved, turned or scaled
  }
  if (name == "BONE") addOffsetMatrix(node, skeleton);
  if (name == "BONES" || name == "MATERIALLIST") {
    const auto numChildren = std::distance(node.begin(), node.end());
    setIfMissing(node, "COUNT", static_cast<int>(numChildren));
  }
  if (name == "MATERIAL" || name == "SUBMATERIAL") {
    setIfMissing(node, "TYPE", "Standart");  // as the format spells it
  }
  if (name == "MATERIALPROPERTY") replaceNameByCode(node.attribute("HASH"), propertyCodes);
  if (name == "SAMPLER") {
    replaceNameByCode(node.attribute("TYPE"), samplerCodes);
    for (const char* attribute : {"AMOUNT", "UWRAP", "VWRAP"}) setIfMissing(node, attribute, 1);
    childOrNewOne(node, "UVTRANSFORM");
  }
  if (name == "SPLINE") {
    const std::size_t numCoordinates = numbers(node.attribute("KNOTS").value()).size();
    setIfMissing(node, "KNOTCOUNT", static_cast<int>(numCoordinates / 3));
  }
  if (name == "FACECHUNK" || name == "SKINNEDMODEL" || name == "MESH") {
    setIfMissing(node, "CACHE", noEarlierMesh);  // it has triangles of its own
  }
  for (const pugi::xml_node child : node.children()) {
    // Shapes, such as <box>, only exist in the XML. The packed file contains their vertices instead.
    const bool isShape = !elementOfFormat(child.name());
    if (!isShape) addMissingAttributes(child, skeleton);
  }
}

// The file

// Writes a text after its length, which is a single byte.
void writeText(std::string& file, const std::string& text, const char* attribute) {
  if (text.size() > 255) throw std::runtime_error(std::string(attribute) + " is longer than 255 bytes");
  file += static_cast<char>(text.size());
  file += text;
}

void writeTransform(std::string& file, const XForm3D& xform) {
  const auto& [determinantSign, scaleMatrix, rotation, position] = xform;
  put(file, position);
  put(file, Vector3{rotation.x, rotation.y, rotation.z});
  put(file, static_cast<float>(rotation.w));
  for (int column = 0; column < 3; ++column) put(file, Matrix4::ExtractColumn3(scaleMatrix, column));
  put(file, static_cast<float>(determinantSign));  // -1 if the scale contains a reflection, otherwise 1
}

void writeMatrix(std::string& file, const std::vector<double>& columns) {
  if (columns.size() != 12) throw std::runtime_error("a matrix needs 12 numbers");
  for (const double value : columns) put(file, static_cast<float>(value));
}

// Writes where the knots of a spline are: right after this number, unless the source says otherwise.
void writeKnotsOffset(std::string& file, const pugi::xml_attribute& given) {
  auto offset = static_cast<std::uint32_t>(file.size() + sizeof(std::uint32_t));
  if (given) offset = static_cast<std::uint32_t>(given.as_llong());
  put(file, offset);
}

// Writes an attribute's code and value.
void writeField(std::string& file, const pugi::xml_node& node, const Field& field) {
  const pugi::xml_attribute attribute = node.attribute(field.name);
  file += static_cast<char>(field.code);
  switch (field.kind) {
    case Kind::text:
      return writeText(file, attribute.value(), field.name);
    case Kind::integer:  // read as 64 bits, since hashes can be too large for a signed number
      return put(file, static_cast<std::int32_t>(static_cast<std::int64_t>(attribute.as_llong())));
    case Kind::number:
      return put(file, attribute.as_float());
    case Kind::vector:
      return put(file, vectorOf(node, field.name));
    case Kind::transform:
      return writeTransform(file, readTransform(node));
    case Kind::matrix:  // by default, one that changes nothing
      return writeMatrix(file, numbers(attribute.as_string("1 0 0 0  0 1 0 0  0 0 1 0")));
    case Kind::knotsOffset:
      return writeKnotsOffset(file, attribute);
  }
}

// Writes an element: its tag, the number of its fields, the fields, the elements within it, and an end mark.
void writeElement(std::string& file, const pugi::xml_node& node) {
  const Element* element = elementOfFormat(node.name());
  if (!element) return;  // a shape such as <box>: the file only has its vertices
  file += static_cast<char>(element->tag);
  file += static_cast<char>(element->fields.size());
  for (const Field& field : element->fields) {
    // The value of a material's property is a colour, VEC3VALUE="1 0 0", or a number, FLOATVALUE="0.5".
    const bool isNumber = field.code == ATTRIB_VEC3VALUE && node.attribute("FLOATVALUE");
    writeField(file, node, isNumber ? FLOATVALUE : field);
  }
  if (element->tag == TAG_SPLINE) {  // its knots follow the fields, where KNOTCOUNT is their number
    const std::vector<double> knots = numbers(node.attribute("KNOTS").value());
    for (const double coordinate : knots) put(file, static_cast<float>(coordinate));
  }
  for (const pugi::xml_node child : node.children()) writeElement(file, child);
  file += static_cast<char>(TAG_TERMINAL);
}

}  // namespace

// Returns the name's FNV-1a hash.
std::uint32_t nameHash(std::string_view name) {
  std::uint32_t hash = 2166136261u;
  for (const char character : name) {
    hash ^= static_cast<unsigned char>(character);
    hash *= 16777619u;
  }
  return hash;
}

std::string packNormal(Vector3 normal) {
  std::string bytes;
  for (const double value : {normal.x, normal.y, normal.z}) {
    const double share = std::clamp(value, -1., 1.) * 0.5 + 0.5;  // 0 to 1
    bytes += static_cast<char>(std::lround(share * 255));
  }
  return bytes + '\0';  // the fourth byte isn't used
}

// Packs the two bones that a vertex follows, as indices in the chunk's bone group.
static std::string packBones(const Vertex& vertex, const std::vector<int>& boneGroup) {
  std::string bytes;
  for (const int bone : vertex.bones) {
    const auto index = std::ranges::find(boneGroup, bone) - boneGroup.begin();
    bytes += static_cast<char>(index);
  }
  return bytes + std::string(2, '\0');  // there is room for four bones
}

// Appends one attribute of a vertex, such as its position.
static void putAttribute(std::string& bytes, const Vertex& vertex, gpu::VertexAttributeSemantic attribute,
                         const std::string& format, const std::vector<int>& boneGroup) {
  using enum gpu::VertexAttributeSemantic;
  switch (attribute) {
    case POSITION:
    case POSITION2:
      return put(bytes, vertex.pos);
    case NORMAL:
      return put(bytes, vertex.normal);
    case NORMALQ:
    case NORMALQ2:
      bytes += packNormal(vertex.normal);
      return;
    case TEXCOORD0:
    case TEXCOORD1:
      for (const double value : vertex.uv) put(bytes, static_cast<float>(value));
      return;
    case BLENDWEIGHT:
      return put(bytes, static_cast<float>(vertex.weight));
    case BLENDINDICES0:
      bytes += packBones(vertex, boneGroup);
      return;
    case DIFFUSE:
      return put(bytes, ~std::uint32_t{});  // white
    default:
      throw std::runtime_error("vertices of the format " + format + " can't be made of shapes");
  }
}

std::string packVertices(const Triangles& triangles, const std::string& format,
                         const std::vector<int>& boneGroup) {
  const gpu::VertexDeclaration* declaration = gpu::KnownVertexDeclarations::find(format);
  if (!declaration) throw std::runtime_error("unknown vertex format: " + format);
  std::string bytes;
  for (const Vertex& vertex : triangles.vertices) {
    for (const gpu::VertexDeclaration::Element& element : declaration->elements()) {
      putAttribute(bytes, vertex, element.semantic, format, boneGroup);
    }
  }
  return bytes;
}

ModelSource::ModelSource(const pugi::xml_document& source) {
  document.reset(source);
  for (const pugi::xpath_node& found : document.select_nodes("//BONE")) {  // parents come first
    const pugi::xml_node bone = found.node();
    const std::string name = bone.attribute("NAME").value();
    const std::string parent = bone.attribute("PARENT").value();
    Matrix4 tm = readTransform(bone.child("INITTM")).evalMatrix();  // relative to the parent
    if (skeleton.contains(parent)) tm.multiply(skeleton[parent].tm);
    const int index = static_cast<int>(skeleton.size());
    skeleton[name] = {index, tm};
  }
}

// Returns an empty node if there is none of this name.
pugi::xml_node ModelSource::find(const std::string& node) const {
  const auto hasName = [&](const pugi::xml_node& other) { return node == other.attribute("NAME").value(); };
  return document.find_node(hasName);
}

std::string packModel(const pugi::xml_document& source) {
  const ModelSource model(source);
  const pugi::xml_node root = model.document.document_element();
  Geometry geometry(model.skeleton);
  const pugi::xml_node skin = root.child("SKINNEDMODEL");
  if (skin) geometry.addMesh(skin, Geometry::Kind::skin);
  for (const pugi::xpath_node& mesh : root.select_nodes(".//MESH")) {
    geometry.addMesh(mesh.node(), Geometry::Kind::rigid);
    addBounds(mesh.node(), model.skeleton, root);  // in the format, the skin has none
  }
  addMissingAttributes(root, model.skeleton);  // such as hashes and counts

  std::string file;
  writeElement(file, root);
  const auto geometryOffset = static_cast<std::uint32_t>(file.size());
  file += geometry.bytes;
  put(file, geometryOffset);  // readers begin with these last four bytes
  return file;
}

}  // namespace packing
