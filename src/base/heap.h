#pragma once

namespace base {

// What the C library does with memory that the program has freed. Each needs no care where there are other
// libraries: they do nothing there.

// Most goes back to the system at once. Only takes effect before the first thread starts.
void heap_klein_halten();

// Large pieces are kept for those who soon need the same again.
void heap_grosses_behalten();

// Gives back all that is free now, in the heaps of all threads.
void heap_zurueckgeben();

}  // namespace base
