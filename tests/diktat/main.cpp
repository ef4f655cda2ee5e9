#include <gmock/gmock.h>

#include "diktat/modell.h"
#include "diktat/nebenher.h"

int main(int argc, char** argv) {
  if (const auto status = tamrek_diktat::als_diktat_gestartet(argc, argv)) return *status;
  if (argc == 3 && std::string_view(argv[1]) == "--modell") {  // for tests of the whole program
    diktat_test::Modell(80, "F16", 3).schreiben(argv[2]);
    return 0;
  }
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
