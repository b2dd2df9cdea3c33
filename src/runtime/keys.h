// Key codes of the keyboard.
#pragma once

#include <string>

namespace runtime {

// Letters and digits are their own codes: 'A', '1'.
enum Key : int {
  keyBackspace = 8,
  keyTab = 9,
  keyEnter = 13,
  keyDelete = 127,
  keyBack = 0x1000016,  // a phone's back key, or Escape on a desktop

  keyF1 = 0x4000003A,
  keyF2,
  keyF3,
  keyF4,
  keyF5,
  keyF6,
  keyF7,
  keyF8,
  keyF9,
  keyF10,
  keyF11,
  keyF12,

  keyInsert = 0x40000049,
  keyHome,
  keyPageUp,
  keyEnd = 0x4000004D,
  keyPageDown,
  arrowRight,
  arrowLeft,
  arrowDown,
  arrowUp,

  // The number pad
  padDivide = 0x40000054,
  padMultiply,
  padMinus,
  padPlus,
  padEnter,  // reported as keyEnter
  pad1,
  pad2,
  pad3,
  pad4,
  pad5,
  pad6,
  pad7,
  pad8,
  pad9,
  pad0,
  padPoint
};

std::string keyName(int code);  // for display, such as "PAGE DOWN"

}  // namespace runtime
