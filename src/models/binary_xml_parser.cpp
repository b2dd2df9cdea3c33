#include "models/binary_xml_parser.h"

#include "runtime/bytes.h"
#include "runtime/log.h"

namespace models {

std::string_view BinaryXMLParser::take(std::size_t size) {
  const std::string_view bytes = runtime::ByteReader(stream_.substr(position_)).take(size);
  position_ += size;
  return bytes;
}

template <class Number>
Number BinaryXMLParser::read() {
  return runtime::ByteReader(take(sizeof(Number))).read<Number>();
}

template <std::size_t count>
std::array<double, count> BinaryXMLParser::readFloats() {
  std::array<double, count> values;
  for (double& value : values) value = read<float>();
  return values;
}

void BinaryXMLParser::parse(std::string_view file) {
  stream_ = file;
  position_ = 0;
  std::vector<Tag> open;
  do {
    const Tag tag{read<std::uint8_t>()}, enclosing = open.empty() ? TAG_INVALID : open.back();
    if (tag == TAG_TERMINAL) {
      if (!open.empty()) open.pop_back();
      onScopeClosed(enclosing);
    } else {
      open.push_back(tag);
      onScopeOpened(tag, enclosing);
    }
  } while (!open.empty());
}

void BinaryXMLParser::verifyAttributesNumber(int expected_num) {
  ASSERT(read<std::uint8_t>() == expected_num, "an element has another number of attributes");
}

int BinaryXMLParser::verifyAttributesNumberAtleast(int minimum) {
  const int number = read<std::uint8_t>();
  ASSERT(number >= minimum, "an element lacks attributes");
  return number;
}

void BinaryXMLParser::readAttribute(Attribute expected) {
  const int found = read<std::uint8_t>();
  ASSERT(found == expected,
         ("attribute " + std::to_string(found) + " stands where " + std::to_string(expected) + " is expected")
             .c_str());
}

std::string BinaryXMLParser::readString(Attribute expected_attrib) {
  readAttribute(expected_attrib);
  return std::string(take(read<std::uint8_t>()));
}

std::int32_t BinaryXMLParser::readInteger(Attribute expected_attrib) {
  readAttribute(expected_attrib);
  return read<std::int32_t>();
}

float BinaryXMLParser::readFloat(Attribute expected_attrib) {
  readAttribute(expected_attrib);
  return read<float>();
}

Vector3 BinaryXMLParser::readVector3(Attribute expected_attrib) {
  readAttribute(expected_attrib);
  const auto [x, y, z] = readFloats<3>();
  return {x, y, z};
}

XForm3D BinaryXMLParser::readXForm() {
  read<std::uint8_t>();
  XForm3D xform;
  const auto [x, y, z] = readFloats<3>();
  xform.pos = {x, y, z};
  const auto [i, j, k, w] = readFloats<4>();
  xform.rot = {i, j, k, w};
  for (int column = 0; column < 3; ++column) {
    const auto [a, b, c] = readFloats<3>();
    Matrix4::SetColumn3(xform.scale, {a, b, c}, column);
  }
  xform.dsign = read<float>();
  return xform;
}

Matrix4 BinaryXMLParser::readRawMatrix() {
  read<std::uint8_t>();
  Matrix4 tm;
  for (int i = 0; i < 12; ++i) tm.column_major[i] = read<float>();
  tm.column_major[15] = 1;
  return tm;
}

}  // namespace models
