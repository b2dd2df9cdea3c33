#include "shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <sstream>
#include <stdexcept>
#include <tuple>

#include "core/numbers.h"
#include "models/bezier_spline3d.h"

namespace packing {

namespace {

constexpr double defaultCrease = 40;  // degrees

Vector3 vectorFrom(const std::vector<double>& values, std::size_t first) {
  if (values.size() < first + 3) throw std::runtime_error("three numbers are needed");
  return {values[first], values[first + 1], values[first + 2]};
}

struct Corner {
  Vector3 pos;
  std::array<double, 2> uv{};
  std::array<int, 2> bones{};
  double weight = 1;
};

// Triangles without vertex normals. `addTo` computes these from the triangles' faces.
class Soup {
 public:
  // The corners of triangles and quads are counter-clockwise as seen from outside.
  void addTriangle(const Corner& a, const Corner& b, const Corner& c) {
    const Vector3 normal = CrossProduct(b.pos - a.pos, c.pos - a.pos);
    const bool hasArea = normal.length() >= 1e-12;  // not at a tip, where corners are in the same place
    if (!hasArea) return;
    for (const Corner& corner : {a, b, c}) corners_.push_back({corner, normal});
  }
  void addQuad(const Corner& a, const Corner& b, const Corner& c, const Corner& d) {
    addTriangle(a, b, c);
    addTriangle(a, c, d);
  }

  // Edges look sharp if the angle between their faces is larger than the crease, in degrees. Faces that meet
  // at smaller angles share a normal. Equal vertices are only added once.
  void addTo(Triangles& triangles, double crease) const {
    std::map<Key, std::vector<TriangleCorner>> cornersByPlace;
    for (const TriangleCorner& corner : corners_) cornersByPlace[keyOf(corner.pos)].push_back(corner);

    const double creaseCosine = std::cos(core::radians(crease));
    // By place, normal and texture. Corners of a shape that share a place also follow the same bones.
    std::map<std::tuple<Key, Key, std::array<double, 2>>, std::uint32_t> vertexIndices;
    for (const TriangleCorner& corner : corners_) {
      const Key place = keyOf(corner.pos);
      const Vector3 normal = smoothNormal(corner, cornersByPlace[place], creaseCosine);
      const auto nextIndex = static_cast<std::uint32_t>(triangles.vertices.size());
      const std::tuple vertexKey(place, keyOf(normal), corner.uv);
      const auto [entry, isNew] = vertexIndices.emplace(vertexKey, nextIndex);
      if (isNew) triangles.vertices.push_back({corner.pos, normal, corner.uv, corner.bones, corner.weight});
      const std::uint32_t index = entry->second;  // of the new vertex, or of the equal one that was there
      triangles.indices.push_back(index);
    }
  }

 private:
  struct TriangleCorner : Corner {
    Vector3 faceNormal;  // of its triangle; longer for larger triangles, which therefore count more
  };

  // Returns the mean normal of the faces that meet in a corner, without those behind a sharp edge. Larger
  // faces have longer normals, and so more influence.
  static Vector3 smoothNormal(const TriangleCorner& corner, const std::vector<TriangleCorner>& inSamePlace,
                              double creaseCosine) {
    Vector3 sum;
    for (const TriangleCorner& other : inSamePlace) {
      const double cosine = DotProduct(other.faceNormal.normalized(), corner.faceNormal.normalized());
      const bool isSmooth = cosine > creaseCosine;  // the angle is smaller than the crease
      if (isSmooth) sum = sum + other.faceNormal;
    }
    return sum.normalized();
  }

  // Vectors with the same key count as equal, in spite of rounding errors.
  using Key = std::tuple<long long, long long, long long>;
  static Key keyOf(Vector3 v) {
    const auto round = [](double value) { return std::llround(value * 1e5); };
    return {round(v.x), round(v.y), round(v.z)};
  }

  std::vector<TriangleCorner> corners_;  // three for each triangle
};

struct Region {  // the part of the texture that covers a shape
  explicit Region(const pugi::xml_node& shape) {
    const std::vector<double> given = numbers(shape.attribute("uv").value());
    const bool isGiven = given.size() == 4;  // otherwise, the shape is covered by the whole texture
    if (isGiven) std::ranges::copy(given, edges.begin());
  }
  // Returns texture coordinates. `u` and `v` are coordinates within the region, from 0 to 1.
  std::array<double, 2> at(double u, double v) const {
    const auto& [left, top, right, bottom] = edges;
    return {std::lerp(left, right, u), std::lerp(top, bottom, v)};
  }
  std::array<double, 4> edges{0, 0, 1, 1};  // left, top, right, bottom
};

const Bone& boneOf(const Skeleton& skeleton, const std::string& name) {
  const auto bone = skeleton.find(name);
  if (bone == skeleton.end()) throw std::runtime_error("there is no bone " + name);
  return bone->second;
}

// A box is a stack of rectangular layers. The bevel cuts off its corners and edges.
class Box {
 public:
  // `shape` is such as <box center="0 1 0" size="2 1 1" bevel="0.1" bone="head"/>.
  Box(const pugi::xml_node& shape, const Skeleton& skeleton)
      : center_(vectorOf(shape, "center")),
        half_(vectorOf(shape, "size", {1, 1, 1}) * 0.5),
        bevel_(shape.attribute("bevel").as_double()),
        rotation_(rotationOf(shape)),
        region_(shape) {
    const std::string bone = shape.attribute("bone").value();
    if (!bone.empty()) bone_ = boneOf(skeleton, bone).index;
  }

  // Stacks layers, and joins them by walls. A bevel makes the lowest and the highest layer smaller.
  void addTo(Soup& soup) const {
    const double top = half_.y;
    const double bottom = -half_.y;
    std::vector<Polygon> layers{layer(bottom, /*inset=*/bevel_)};
    if (bevel_ > 0) {
      layers.push_back(layer(bottom + bevel_, /*inset=*/0));
      layers.push_back(layer(top - bevel_, /*inset=*/0));
    }
    layers.push_back(layer(top, /*inset=*/bevel_));

    for (std::size_t i = 1; i < layers.size(); ++i) {
      const Polygon& below = layers[i - 1];
      const Polygon& above = layers[i];
      for (std::size_t side = 0; side < below.size(); ++side) {
        const std::size_t next = (side + 1) % below.size();  // the last wall ends where the first one begins
        addPolygon(soup, {below[side], below[next], above[next], above[side]});
      }
    }

    const Polygon& lowest = layers.front();
    const Polygon& highest = layers.back();
    addPolygon(soup, highest);
    addPolygon(soup, {lowest.rbegin(), lowest.rend()});  // reversed, since it is seen from below
  }

 private:
  using Polygon = std::vector<Vector3>;  // counter-clockwise as seen from outside

  // Returns a horizontal layer at the height `y`, smaller than the box by `inset` on each side. Its corners
  // are counter-clockwise as seen from above.
  Polygon layer(double y, double inset) const {
    const double x = half_.x - inset;
    const double z = half_.z - inset;
    if (bevel_ <= 0) return {{x, y, z}, {x, y, -z}, {-x, y, -z}, {-x, y, z}};

    // The bevel cuts off the rectangle's corners, so each of its sides ends before them.
    const double left = bevel_ - x;
    const double right = x - bevel_;
    const double back = bevel_ - z;
    const double front = z - bevel_;
    return {{x, y, front}, {x, y, back},   {right, y, -z}, {left, y, -z},
            {-x, y, back}, {-x, y, front}, {left, y, z},   {right, y, z}};
  }

  // Splits the polygon into triangles, which all have their first corner at its first point.
  void addPolygon(Soup& soup, const Polygon& points) const {
    const Vector3 normal = CrossProduct(points[1] - points[0], points[2] - points[0]).normalized();
    const Corner first = corner(points[0], normal);
    for (std::size_t i = 2; i < points.size(); ++i) {
      const Corner second = corner(points[i - 1], normal);
      const Corner third = corner(points[i], normal);
      soup.addTriangle(first, second, third);
    }
  }

  // Each side of the box shows the texture's whole region. A polygon belongs to the side that it faces most.
  Corner corner(Vector3 point, Vector3 normal) const {
    // From 0 to 1. `y` begins at the top, like the texture.
    const double x = point.x / half_.x / 2 + 0.5;
    const double y = 0.5 - point.y / half_.y / 2;
    const double z = point.z / half_.z / 2 + 0.5;

    const double alongX = std::abs(normal.x);
    const double alongY = std::abs(normal.y);
    const double alongZ = std::abs(normal.z);
    Corner result;
    // Seen from the right or from behind, z or x runs from right to left, so it is reversed for the texture.
    if (alongY > alongX && alongY > alongZ) {  // the top or the bottom
      result.uv = region_.at(x, z);
    } else if (alongX > alongZ) {  // the right side or the left one
      result.uv = region_.at(normal.x > 0 ? 1 - z : z, y);
    } else {  // the front or the back
      result.uv = region_.at(normal.z > 0 ? x : 1 - x, y);
    }
    result.pos = Quaternion3D::RotatePoint(rotation_, point) + center_;
    result.bones = {bone_, bone_};  // vertices have two, but a box only follows one
    return result;
  }

  const Vector3 center_, half_;  // half the size
  const double bevel_;
  const Quaternion3D rotation_;
  const Region region_;
  int bone_ = 0;
};

struct Ring {
  double place, sideRadius, frontRadius;  // the place on the line: see `Tube`
};

// Reads rings such as "0:1 0.5:1.2/0.8 1:0". If a ring has only one radius, it is used for both.
std::vector<Ring> ringsOf(const std::string& text) {
  std::vector<Ring> rings;
  std::istringstream words(text);
  for (std::string word; words >> word;) {
    const std::vector<double> values = numbers(word);
    if (values.size() < 2) throw std::runtime_error("a ring has to be place:radius or place:side/front");
    rings.push_back({.place = values[0], .sideRadius = values[1], .frontRadius = values.back()});
  }
  if (rings.size() < 2) throw std::runtime_error("at least two rings are needed");
  return rings;
}

// Rings around a line, joined to a tube with closed ends. Places on the line are numbers: 1.5 is halfway
// between the second point and the third.
class Tube {
 public:
  // `shape` is an element such as <rings points="0 0 0, 0 2 0" radii="0:1 1:0.5" sides="8" edge="0.8"/>.
  Tube(const pugi::xml_node& shape, const Skeleton& skeleton)
      : shape_(shape),
        isSmooth_(shape.attribute("smooth").as_bool()),
        sides_(shape.attribute("sides").as_int(16)),
        // An arc has a corner at each end, but a full ring ends at its first corner.
        numCorners_(shape.attribute("arc") ? sides_ + 1 : sides_),
        arcAngle_(core::radians(shape.attribute("arc").as_double(360))),
        roundness_(shape.attribute("edge").as_double(1)),     // 1 for ellipses, less for squarer rings
        bendLength_(shape.attribute("soft").as_double(0.3)),  // how far from a joint the tube bends
        rotation_(rotationOf(shape)),
        textureRegion_(shape) {
    readLine(skeleton);
    rings_ = ringsOf(shape.attribute("radii").value());
  }

  // Joins each ring to the next one, and closes both ends.
  void addTo(Soup& soup) const {
    for (std::size_t ring = 1; ring < rings_.size(); ++ring) {
      const std::size_t previous = ring - 1;
      for (int step = 0; step < numCorners_; ++step) {
        soup.addQuad(corner(previous, step), corner(previous, step + 1), corner(ring, step + 1),
                     corner(ring, step));
      }
    }
    closeEnd(soup, /*ring=*/0);
    closeEnd(soup, /*ring=*/rings_.size() - 1);
  }

 private:
  // The line goes through the bones, then through the given points, and ends at the tip.
  void readLine(const Skeleton& skeleton) {
    std::istringstream boneNames(shape_.attribute("bones").value());
    for (std::string name; boneNames >> name;) {
      const Bone& bone = boneOf(skeleton, name);
      linePoints_.push_back(bone.tm.extractTranslation());
      bones_.push_back(bone.index);
    }
    // With the attribute "bone", the whole tube follows this bone, even if its line goes through others.
    const pugi::xml_attribute onlyBone = shape_.attribute("bone");
    if (onlyBone) bones_ = {boneOf(skeleton, onlyBone.value()).index};

    const std::vector<double> points = numbers(shape_.attribute("points").value());
    for (std::size_t i = 0; i + 3 <= points.size(); i += 3) linePoints_.push_back(vectorFrom(points, i));
    if (shape_.attribute("tip")) linePoints_.push_back(linePoints_.back() + vectorOf(shape_, "tip"));
    if (linePoints_.size() < 2) throw std::runtime_error("rings need a line");
  }

  // Returns a corner of a ring, counted from 0. After the last one, the first one follows again.
  Corner corner(std::size_t ring, int number) const {
    const double place = rings_[ring].place;
    Corner result;
    // In the model, but before the tube is rotated about the beginning of its line
    const Vector3 unrotated = pointOnLine(place) + offsetFromLine(rings_[ring], number % numCorners_);
    const Vector3 pivot = linePoints_[0];
    result.pos = Quaternion3D::RotatePoint(rotation_, unrotated - pivot) + pivot;

    // The texture is wrapped around the tube once. Its bottom is at the first ring.
    const double firstPlace = rings_.front().place;
    const double lastPlace = rings_.back().place;
    const double u = double(number) / numCorners_;
    const double v = (lastPlace - place) / (lastPlace - firstPlace);
    result.uv = textureRegion_.at(u, v);
    bindToBones(result, place);
    return result;
  }

  // Returns where a corner is, relative to the middle of its ring. As seen from the front, four corners are
  // at the back, left, front and right. An arc has its middle in front.
  Vector3 offsetFromLine(const Ring& ring, int corner) const {
    const Vector3 along = lineDirection(ring.place);
    const Vector3 defaultFront = std::abs(along.z) > 0.9 ? Vector3{0, 1, 0} : Vector3{0, 0, 1};
    const Vector3 front = core::ProjectToPlane(vectorOf(shape_, "front", defaultFront), along).normalized();
    const Vector3 right = CrossProduct(along, front);

    const double angle = arcAngle_ * (double(corner) / sides_ - 0.5);  // 0 in front, negative at the left
    // The ring is a superellipse: an ellipse if the exponent is 1, and squarer if it is less.
    const auto signedPower = [this](double value) {
      return std::copysign(std::pow(std::abs(value), roundness_), value);
    };
    const double toTheRight = ring.sideRadius * signedPower(std::sin(angle));
    const double toTheFront = ring.frontRadius * signedPower(std::cos(angle));
    return right * toTheRight + front * toTheFront;
  }

  // Measured over a short distance, so that a ring at a bend faces halfway between both directions.
  Vector3 lineDirection(double place) const {
    constexpr double distance = 1e-3;
    const Vector3 before = pointOnLine(place - distance);
    const Vector3 after = pointOnLine(place + distance);
    return (after - before).normalized();
  }

  // Returns the point at a place such as 1.5, which is halfway between the second point and the third.
  Vector3 pointOnLine(double place) const {
    const int last = static_cast<int>(linePoints_.size()) - 1;
    const int index = std::clamp(static_cast<int>(std::floor(place)), 0, last - 1);
    const Vector3 start = linePoints_[index];
    const Vector3 end = linePoints_[index + 1];
    const double t = place - index;  // 0 at the start, 1 at the end
    if (!isSmooth_) return core::Lerp(start, end, t);

    // At each point, the curve runs parallel to the line between the points before and after it.
    const Vector3 beforeStart = linePoints_[std::max(0, index - 1)];
    const Vector3 afterEnd = linePoints_[std::min(last, index + 2)];
    const Vector3 startTangent = (end - beforeStart) * 0.5;
    const Vector3 endTangent = (afterEnd - start) * 0.5;
    models::BezierFunction3D curve;
    curve.setFromEnds(start, startTangent, end, endTangent);
    return curve.getValue(t);
  }

  // Near a joint, a corner follows both its bone and the previous one.
  void bindToBones(Corner& corner, double place) const {
    if (bones_.empty()) return;
    const int last = static_cast<int>(bones_.size()) - 1;
    const int joint = std::clamp(static_cast<int>(std::lround(place)), 0, last);
    const int previousJoint = std::max(0, joint - 1);
    corner.bones = {bones_[joint], bones_[previousJoint]};

    const double distance = (place - joint) / bendLength_;  // -1 to 1 where both bones have an influence
    const double progress = std::clamp(0.5 + distance / 2, 0., 1.);
    corner.weight = core::scurve(progress);  // of the joint's own bone
  }

  // Adds triangles between the middle of the first or last ring and its corners.
  void closeEnd(Soup& soup, std::size_t ring) const {
    Corner middle = corner(ring, 0);  // has the same texture coordinates and bones
    middle.pos = {};                  // the mean of all corners, which are added next
    for (int step = 0; step < numCorners_; ++step) {
      middle.pos = middle.pos + corner(ring, step).pos * (1. / numCorners_);
    }

    const bool isFirstRing = ring == 0;
    for (int step = 0; step < numCorners_; ++step) {
      const Corner a = corner(ring, step);
      const Corner b = corner(ring, step + 1);
      // Triangles are counter-clockwise as seen from outside, so the two ends need opposite orders.
      if (isFirstRing) {
        soup.addTriangle(middle, b, a);
      } else {
        soup.addTriangle(middle, a, b);
      }
    }
  }

  const pugi::xml_node shape_;
  const bool isSmooth_;
  const int sides_, numCorners_;
  const double arcAngle_, roundness_, bendLength_;  // the angle is in radians
  const Quaternion3D rotation_;
  const Region textureRegion_;
  std::vector<Vector3> linePoints_;
  std::vector<int> bones_;  // those at the line's first points
  std::vector<Ring> rings_;
};

// Adds a flat cloth, which consists of columns and rows of quads.
void addSheet(const pugi::xml_node& shape, Soup& soup) {
  const Vector3 corner = vectorOf(shape, "corner");
  const Vector3 across = vectorOf(shape, "across");
  const Vector3 down = vectorOf(shape, "down");
  const std::vector<double> cells = numbers(shape.attribute("cells").as_string("1 1"));
  const int columns = static_cast<int>(cells.at(0));
  const int rows = static_cast<int>(cells.at(1));
  const Region region(shape);
  const auto cornerAt = [&](int column, int row) {
    const double u = double(column) / columns;
    const double v = double(row) / rows;
    return Corner{corner + across * u + down * v, region.at(u, v)};
  };
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      soup.addQuad(cornerAt(column, row), cornerAt(column, row + 1), cornerAt(column + 1, row + 1),
                   cornerAt(column + 1, row));
    }
  }
}

}  // namespace

Triangles buildShapes(const pugi::xml_node& chunk, const Skeleton& skeleton) {
  Triangles triangles;
  for (const pugi::xml_node shape : chunk.children()) {
    const std::string kind = shape.name();
    Soup soup;
    if (kind == "box") {
      Box(shape, skeleton).addTo(soup);
    } else if (kind == "rings") {
      Tube(shape, skeleton).addTo(soup);
    } else if (kind == "sheet") {
      addSheet(shape, soup);
    } else {
      throw std::runtime_error("there is no shape " + kind);
    }
    soup.addTo(triangles, shape.attribute("crease").as_double(defaultCrease));
  }
  return triangles;
}

std::vector<double> numbers(const std::string& text) {
  std::vector<double> values;
  const char* rest = text.c_str();
  while (*rest) {  // until the zero at the text's end
    char* end = nullptr;
    const double value = std::strtod(rest, &end);  // sets `end` to the character after the number
    const bool isNumber = end != rest;
    if (isNumber) {
      values.push_back(value);
      rest = end;
    } else {
      ++rest;  // skips a separator
    }
  }
  return values;
}

Vector3 vectorOf(const pugi::xml_node& node, const char* attribute, Vector3 otherwise) {
  const pugi::xml_attribute given = node.attribute(attribute);
  if (!given) return otherwise;
  return vectorFrom(numbers(given.value()), /*first=*/0);
}

Quaternion3D rotationOf(const pugi::xml_node& node) {
  const char* attribute = node.attribute("ANGLES") ? "ANGLES" : "angles";  // shapes have lower-case names
  return rotationFrom(vectorOf(node, attribute));
}

Quaternion3D rotationFrom(Vector3 degrees) {
  const double aboutX = core::radians(degrees.x);
  const double aboutY = core::radians(degrees.y);
  const double aboutZ = core::radians(degrees.z);
  // `setFromEuler` takes the angles in this order, but rotates about X first, then about Y, then about Z.
  return Quaternion3D().setFromEuler(aboutY, aboutZ, aboutX);
}

}  // namespace packing
