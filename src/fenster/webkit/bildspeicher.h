#pragma once

namespace fenster {

// What the processor has painted goes to an X server through memory that both share. By itself it comes anew
// from the system for each frame, which takes longer than to fill it. From now on it is kept.
void bildspeicher_behalten();

}  // namespace fenster
