#include <gmock/gmock.h>

#include "diktat/nebenher.h"

int main(int argc, char** argv) {
  if (const auto status = tamrek_diktat::als_diktat_gestartet(argc, argv)) return *status;
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
