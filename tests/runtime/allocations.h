// Counts all heap allocations of the test program.
#pragma once

extern int allocations;
