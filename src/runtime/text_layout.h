// The layout of a text: its lines, and where their characters are.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "runtime/font.h"

namespace runtime {

// All lengths are in units of the font.
class TextLayout {
 public:
  // Lines that would be longer than `longestLine` are broken between words. `even` makes them about equally
  // long, so that the last one isn't a single word.
  static TextLayout make(std::string_view text, const Font& font, double longestLine, bool even);

  // Characters that are drawn as a unit: mostly one, sometimes a letter with its accents.
  struct Cluster : Font::Cluster {
    double x = 0;  // of its left end, relative to its line
    bool isRightToLeft() const { return level % 2 == 1; }
    double startX() const { return isRightToLeft() ? x + advance : x; }
    double endX() const { return isRightToLeft() ? x : x + advance; }
  };
  struct Line {
    std::size_t firstCluster, firstCharacter;
    double width;
  };

  Point size() const { return size_; }
  bool breaksWord() const { return breaksWord_; }  // whether a word was longer than a line
  std::size_t numCharacters() const { return numCharacters_; }
  const std::vector<Line>& lines() const { return lines_; }
  // These are in the order of the text.
  std::span<const Cluster> clustersOf(std::size_t line) const;
  std::span<const Font::Glyph> glyphsOf(const Cluster& cluster) const {
    return {glyphs_.data() + cluster.firstGlyph, cluster.numGlyphs};
  }

  // Returns the cluster that begins with this character. Null for line breaks, and for accents, which belong
  // to the cluster of their letter.
  const Cluster* clusterAt(std::size_t character) const;
  struct Caret {
    std::size_t line;
    double x;  // relative to the line
  };
  // If the index is too large, the caret is at the end of the text.
  Caret caretBefore(std::size_t character) const;

 private:
  struct Source;
  class LineBreaker;
  TextLayout(const Source& source, double longestLine);
  void placeClusters(std::size_t first, std::size_t end);

  std::vector<Cluster> clusters_;  // in the order of the text
  std::vector<Font::Glyph> glyphs_;
  std::vector<Line> lines_;
  Point size_;
  std::size_t numCharacters_;
  bool breaksWord_ = false;
};

}  // namespace runtime
