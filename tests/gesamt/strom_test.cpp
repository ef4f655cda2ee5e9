#include <cstdlib>
#include <fstream>

#include "gesamt/gesamt.h"

using base::Json;
namespace fs = std::filesystem;

// The program on a computer whose power fails right after it has said that something is saved (see strom/).
struct Strom : Gesamt {
  const fs::path ort = daten / "TAMREK", platte = daten.string() + "-platte";

  void einschalten() {
    fs::remove_all(platte);
    fs::create_directories(platte);
    setenv("STROM_DATEN", ort.c_str(), 1);
    setenv("STROM_PLATTE", platte.c_str(), 1);
    starten_mit_bibliothek(STROM);
  }
  void ausfallen() {
    programm->abbrechen();
    programm.reset();
    fs::remove_all(ort);
    std::ifstream namen(platte / "namen");
    for (std::string kennung, name; namen >> kennung && std::getline(namen >> std::ws, name);) {
      fs::create_directories(fs::path(name).parent_path());
      if (fs::exists(platte / kennung))
        fs::copy_file(platte / kennung, name);
      else
        std::ofstream(name).flush();
    }
  }
  void TearDown() override {
    Gesamt::TearDown();
    fs::remove_all(platte);
  }
};

TEST_F(Strom, WhatIsSaidToBeSavedOutlivesAPowerCut) {
  einschalten();
  ASSERT_TRUE(exchange());
  rufen("sync_now");
  ews.fault({.kind = server::Fault::Kind::hang_up, .match = "CreateItem", .times = 1000});
  constexpr int runden = 5;
  for (int i = 0; i < runden; ++i) {
    const std::string nummer = std::to_string(i);
    rufen("agent_merken", {{"art", "regel"}, {"text", "Regel " + nummer}});
    rufen("entwurf_speichern",
          {{"an", Json::list({"bernd@kunde.example"})}, {"betreff", "Entwurf " + nummer}, {"html", "x"}});
    rufen("notiz_merken", {{"titel", "Notiz " + nummer}, {"text", ""}, {"html", ""}, {"nurLokal", true}});
    ausfallen();
    einschalten();
    const std::string notizen = rufen("notizen").write(), regeln = rufen("agent_stand").write(),
                      post = rufen("postausgang").write();
    EXPECT_THAT(notizen, testing::HasSubstr("Notiz " + nummer + "\""));
    EXPECT_THAT(regeln, testing::HasSubstr("Regel " + nummer + "\""));
    EXPECT_THAT(post, testing::HasSubstr("Entwurf " + nummer));
  }
}
