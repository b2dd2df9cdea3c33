// Parses model files. A file consists of a tree of elements with typed attributes, and a region of raw
// vertices and indices. The last four bytes contain the offset of this region.
//
// An element begins with its tag and the number of its attributes. Then follow the attributes, each preceded
// by its code, and the child elements. TAG_TERMINAL ends the element.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "models/quaternion3d.h"

namespace models {

enum Tag : std::uint8_t {
  TAG_INVALID,
  TAG_MODEL,
  TAG_RIGIDMODEL,
  TAG_SKINNEDMODEL,
  TAG_MESH,
  TAG_FACECHUNK,
  TAG_INITTM,
  TAG_BOUNDINGSPHERE,
  TAG_AABB,
  TAG_OBB,
  TAG_CUSTOMPROPERTIES,
  TAG_CUSTOMPROPERTY,
  TAG_INITSKINTM,
  TAG_BONES,
  TAG_BONE,
  TAG_OFFSETTM,
  TAG_LINKEDMESHES,
  TAG_DUMMIES,
  TAG_DUMMY,
  TAG_TM,
  TAG_SPLINES,
  TAG_SPLINE,
  TAG_MATERIALLIST,
  TAG_MATERIAL,
  TAG_SUBMATERIAL,
  TAG_MATERIALPROPERTY,
  TAG_SAMPLER,
  TAG_UVTRANSFORM,
  TAG_STATISTICS,
  TAG_SCENE,  // this and the tags up to TAG_JOINT are for other kinds of files
  TAG_BODY,
  TAG_BODIES = 32,
  TAG_COMPOSITEBODY,
  TAG_LIMOT,
  TAG_JOINTS,
  TAG_JOINT,
  TAG_TERMINAL = 255
};

enum Attribute : std::uint8_t {
  ATTRIB_DATE = 1,
  ATTRIB_NAME,
  ATTRIB_FILENAME,
  ATTRIB_SCENEFILENAME,
  ATTRIB_NUMVERTICES,
  ATTRIB_VERTEXSIZE,
  ATTRIB_VERTEXFORMAT,
  ATTRIB_MATERIALINDEX,
  ATTRIB_NUMINDICES,
  ATTRIB_BONEGROUP,
  ATTRIB_FIRSTVERTEX,
  ATTRIB_ROWS,
  ATTRIB_COUNT,
  ATTRIB_PRSMATRIX,
  ATTRIB_DECOMPOSEDMATRIX,
  ATTRIB_PARENT,
  ATTRIB_VEC3VALUE,
  ATTRIB_FLOATVALUE,
  ATTRIB_UTF8VALUE,
  ATTRIB_INTVALUE,
  ATTRIB_ID,
  ATTRIB_OFFSET,
  ATTRIB_CENTER,
  ATTRIB_RADIUS,
  ATTRIB_AXISX,
  ATTRIB_AXISY,
  ATTRIB_AXISZ,
  ATTRIB_EXTENTS,
  ATTRIB_AABBMINS,
  ATTRIB_AABBMAXS,
  ATTRIB_CACHE,
  ATTRIB_AMOUNT,
  ATTRIB_UWRAP,
  ATTRIB_VWRAP,
  ATTRIB_MAPCHANNEL,
  ATTRIB_TWOSIDED,
  ATTRIB_INDEX,
  ATTRIB_TYPE,
  ATTRIB_IS32BIT,
  ATTRIB_SPLINETHICKNESS,
  ATTRIB_SPLINESIDES,
  ATTRIB_KNOTCOUNT,
  ATTRIB_HASH,
  ATTRIB_MASS,
  ATTRIB_FROZEN,
  ATTRIB_DISABLECOLLISION,
  ATTRIB_SPHERICALTENSOR,
  ATTRIB_WIDTH,
  ATTRIB_LENGTH,
  ATTRIB_HEIGHT,
  ATTRIB_DATABLOCK,
  ATTRIB_BSRADIUS,
  ATTRIB_BSCENTER,
  ATTRIB_MATERIALTYPE,
  ATTRIB_LIMOTSUFFIX,
  ATTRIB_LIMOTLO,
  ATTRIB_LIMOTHI,
  ATTRIB_RESTITUTION,
  ATTRIB_BOUNCEFACTOR,
  ATTRIB_MAXFORCE,
  ATTRIB_SOFTNESS,
  ATTRIB_DESIREDVELOCITY,
  ATTRIB_JOINTBODY1,
  ATTRIB_JOINTBODY2,
  ATTRIB_ANCHOR,
  ATTRIB_SOLVERGROUP,
  ATTRIB_BREAKLINEARACCEL,
  ATTRIB_BREAKANGULARACCEL,
  ATTRIB_AXIS,
  ATTRIB_KSTRETCH,
  ATTRIB_KCOMPRESS,
  ATTRIB_DAMPING,
  ATTRIB_MINLENGTH,
  ATTRIB_MAXLENGTH,
  ATTRIB_RESTLENGTH
};

// Values for the HASH of a MATERIALPROPERTY and the TYPE of a SAMPLER
enum MaterialCode : std::uint32_t {
  MTLPROP_DIFFUSE = 0x546E2A3D,
  MTLPROP_AMBIENT = 0x1C9640EB,
  MTLPROP_SPECULAR = 0xBE73C6E0,
  MTLPROP_EMISSIVE = 0xBFC71F57,
  MTLPROP_OPACITY = 0xC6C2DD66,
  MTLPROP_GLOSSINESSLEVEL = 0x464DEA0B,
  MTLPROP_SPECULARPOWER = 0x6888C019,
  SAMPLERTYPE_DIFFUSE = 0x9DBCA009,
  SAMPLERTYPE_NORMAL = 0xAD6DAABC,
  SAMPLERTYPE_SPECULAR = 0x0ABD6B56,
  SAMPLERTYPE_OPACITY = 0xB363D460,
  SAMPLERTYPE_REFLECTION = 0x4F27118A
};

// Walks through the tree of elements. Missing or unexpected data throws.
class BinaryXMLParser {
 public:
  virtual ~BinaryXMLParser() = default;

  // These read the attributes of the element that was opened last. All of them have to be read, in the file's
  // order.
  void verifyAttributesNumber(int expected_num);
  int verifyAttributesNumberAtleast(int minimum);
  std::string readString(Attribute expected_attrib);
  std::int32_t readInteger(Attribute expected_attrib);
  float readFloat(Attribute expected_attrib);
  Vector3 readVector3(Attribute expected_attrib);
  // For attributes whose value isn't needed
  void skipString(Attribute expected_attrib) { readString(expected_attrib); }
  void skipInteger(Attribute expected_attrib) { readInteger(expected_attrib); }
  XForm3D readXForm();  // accepts any attribute code, and so does readRawMatrix
  Matrix4 readRawMatrix();

  std::string_view take(std::size_t size);  // reads raw bytes
  std::size_t position() const { return position_; }

 protected:
  void parse(std::string_view file);
  virtual void onScopeOpened(Tag, Tag /*parent_tag*/) {}  // has to read all attributes
  virtual void onScopeClosed(Tag) {}

 private:
  template <class Number>
  Number read();
  void readCode(Attribute expected);
  template <std::size_t count>
  std::array<double, count> readFloats();

  std::string_view stream_;
  std::size_t position_ = 0;
};

}  // namespace models
