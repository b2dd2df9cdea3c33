#include "sample_lobby.h"

const Samples screenSamples = {};
