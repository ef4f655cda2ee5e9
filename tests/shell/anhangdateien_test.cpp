#include "shell/dateien/anhangdateien.h"
#include "base/testordner.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <fstream>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

TEST(Anhangdateien, names_become_harmless) {
  const std::pair<const char*, const char*> faelle[] = {
      {"Angebot März.pdf", "Angebot März.pdf"}, {" .. ", "Anhang"},
      {"../../.bashrc", "_.._.bashrc"},         {"C:\\Windows\\x.dll", "C__Windows_x.dll"},
      {"a\nb\u202Egpj.exe", "a_b_gpj.exe"},     {"CON.txt", "_CON.txt"},
      {"lpt1 .tar.gz", "_lpt1 .tar.gz"},        {"com10.txt", "com10.txt"},
  };
  for (const auto& [name, sauber] : faelle) EXPECT_EQ(tamrek::anhang_name_saeubern(name), sauber);
  std::string lang = "x";
  for (int i = 0; i < 150; ++i) lang += "ü";
  EXPECT_EQ(tamrek::anhang_name_saeubern(lang + ".pdf"), lang.substr(0, 195) + ".pdf");
  for (const char* name : {"a.pdf.EXE", "a.exe .", "a.js. . "})
    EXPECT_FALSE(tamrek::ablagename(name, "")) << name;
  EXPECT_EQ(tamrek::ablagename(" ", "a.exe.pdf"), "a.exe.pdf");
}

TEST(Anhangdateien, only_old_compartments_are_cleared) {
  const Testordner ordner;
  const fs::path& wurzel = ordner.pfad;
  const auto jetzt = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
  // A folder whose newest file has this age.
  const auto fach = [&](const char* name, std::chrono::seconds alter) {
    fs::create_directory(wurzel / name);
    for (const auto& [datei, wann] : {std::pair("alt", jetzt - 720h), std::pair("neu", jetzt - alter)}) {
      std::ofstream(wurzel / name / datei) << "x";
      const timespec zeit{wann.time_since_epoch().count(), 0}, zeiten[] = {zeit, zeit};
      ::utimensat(AT_FDCWD, (wurzel / name / datei).c_str(), zeiten, 0);
    }
  };
  fach("0123456789abcdef", 168h);
  fach("0123456789abcde0", 168h - 1s);
  fach("0123456789abcde1", -1h);
  fach("0123456789ABCDEF", 720h);
  std::ofstream(wurzel / "0123456789abcde2") << "x";
  // Of two that came a month ago, somebody has worked on one since.
  for (const char* name : {"0123456789abcde3", "0123456789abcde4"}) {
    fach(name, 200h);
    std::ofstream(wurzel / name / ".postfach") << "anna";
    const timespec zeit{(jetzt - (name[15] == '3' ? 300h : 190h)).time_since_epoch().count(), 0},
        zeiten[] = {zeit, zeit};
    ::utimensat(AT_FDCWD, (wurzel / name / ".postfach").c_str(), zeiten, 0);
  }

  // In the shared folder for temporary files, a link may be another user's.
  const fs::path link = wurzel.string() + "-link";
  fs::create_directory_symlink(wurzel, link);
  EXPECT_EQ(tamrek::anhaenge_aufraeumen(link, 168h, jetzt).geraeumt, 0);
  fs::remove(link);

  const auto bericht = tamrek::anhaenge_aufraeumen(wurzel, 168h, jetzt);
  EXPECT_TRUE(bericht.fehler.empty());
  EXPECT_EQ(std::tuple(bericht.geraeumt, bericht.behalten, bericht.fremd), std::tuple(2, 3, 2));
  EXPECT_FALSE(fs::exists(wurzel / "0123456789abcdef"));
  EXPECT_TRUE(fs::exists(wurzel / "0123456789abcde3" / "neu"));
}

}  // namespace
