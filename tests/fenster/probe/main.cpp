// tamrek-fenster: the program with its real windows, connected and driven as tamrek-probe is.
#include "fenster/probe/bildschirm.h"
#include "probe/lauf.h"

int main(int argc, char** argv) {
  return probe::laufen(argc, argv, [](auto bereit, auto browserliste) {
    return std::make_unique<probe::Bildschirm>(std::move(bereit), std::move(browserliste));
  });
}
