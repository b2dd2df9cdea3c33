// Packs animations from XML.
//
// <ANIMATION MODEL="knight.xml" KEYS="24" DURATION="1.2">
//   <POSE AT="0.25"> <NODE NAME="thigh" ANGLES="30 0 0" POS="0 0.1 0" SCALE="1 1 1"/> </POSE>
//       AT runs from 0 to 1. ANGLES turn the node from its place in the model, and POS moves it. A pose names
//       only what it changes. Keys between poses are interpolated; those after the last pose lead back to the
//       first one.
//   <LIKE NAME="right_thigh" OTHER="thigh" SHIFT="0.5"/>
//       the mirror image of another node's motion, shifted in time
//   <WAVES NODE="cloth" FRAMES="16" DURATION="2"
//          FROM="0 0 0" ALONG="1 0 0" PUSH="0 0 1" LENGTH="1" HEIGHT="0.1"/>
//       waves that run through a mesh and move its vertices
// ADDITIVE="1" leaves out the nodes' places in the model, because the animation is played on top of others.
#pragma once

#include <pugixml.hpp>
#include <string>

namespace packing {

// Throws std::runtime_error if a source is invalid.
std::string packAnimation(const pugi::xml_document& source, const pugi::xml_document& model);

}  // namespace packing
