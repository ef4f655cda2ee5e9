// tamrek-probe: the whole program without a window.
#include "probe/lauf.h"

int main(int argc, char** argv) {
  return probe::laufen(argc, argv, [](auto bereit, auto browserliste) {
    return std::make_unique<probe::OhneBildschirm>(std::move(bereit), std::move(browserliste));
  });
}
