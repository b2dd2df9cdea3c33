// Counts what the whole program takes from the heap.
#pragma once

extern int allocations;
