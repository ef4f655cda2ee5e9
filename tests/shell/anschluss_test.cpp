#include "shell/mcp/anschluss.h"

#include <gtest/gtest.h>

#include <sstream>

namespace tamrek::mcp {
namespace {

TEST(Anschluss, TheSystemsTableTellsWhoseItIs) {
  constexpr const char* kopf =
      "  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode\n";
  const auto zeile = [](const char* hier, const char* zustand, const char* benutzer) {
    return std::string("   0: ") + hier + " 00000000:0000 " + zustand +
           " 00000000:00000000 00:00000000 00000000  " + benutzer + "        0 3082 1 0000000076faa08a 100\n";
  };
  constexpr const char* hier = "0100007F:9649";  // 127.0.0.1:38473
  const std::string eigener = zeile(hier, "0A", "1000"), fremder = zeile(hier, "0A", "1001"),
                    anderer = zeile("0100007F:0277", "0A", "0"), verbunden = zeile(hier, "01", "1001");
  const struct {
    std::string tabelle;
    bool fremd;
  } faelle[] = {
      {anderer + eigener + verbunden, false},
      {eigener + fremder, true},
      {eigener + kopf + zeile("00000000000000000000000000000000:9649", "0A", "0"), true},
      {anderer, true},  // gone meanwhile, and nobody knows who it was
      {"", true},
  };
  for (const auto& fall : faelle) {
    std::istringstream tabelle(kopf + fall.tabelle);
    EXPECT_EQ(fremder_lauscht(38473, tabelle, 1000), fall.fremd) << fall.tabelle;
  }
}

}  // namespace
}  // namespace tamrek::mcp
