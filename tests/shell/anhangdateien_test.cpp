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

TEST(Anhangdateien, NamesBecomeHarmless) {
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

TEST(Anhangdateien, ProgramsAreKnownByTheirContent) {
  using namespace std::string_literals;
  const std::string fuer_windows = "MZ\x90\0\3\0\0\0\4\0\0\0\xff\xff"s;
  const std::tuple<const char*, std::string, bool> faelle[] = {
      {"Rechnung", fuer_windows, true},
      {"Rechnung.pdf", fuer_windows, true},
      {"Rechnung",
       "\x7f"
       "ELF\2\1\1\0\0\0\0\0\0\0\0\0\3\0"s,
       true},
      {"Rechnung", "#!/bin/sh\nrm -r ~", true},
      {"Rechnung", "[Desktop Entry]\nExec=rm -r ~", true},
      {"Angebot.jnlp", "<?xml version=\"1.0\"?><jnlp>", true},
      {"Angebot.jar", "PK\3\4", true},
      {"Rechnung.pdf", "%PDF-1.4", false},
      {"Angebot.docx", "PK\3\4", false},
      {"Angebot.doc", "\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1", false},
      {"Angebot", "Guten Tag", false},
      {"Preise.csv", "a;b", false},
      {"Foto.jpg", "\xff\xd8\xff\xe0", false},
      {"Leer.txt", "", false},
  };
  const Testordner ordner;
  for (const auto& [name, inhalt, startet] : faelle) {
    std::ofstream(ordner.pfad / name, std::ios::binary) << inhalt;
    EXPECT_EQ(tamrek::startende_art(ordner.pfad / name).has_value(), startet) << name << ": " << inhalt;
  }
}

TEST(Anhangdateien, OnlyOldCompartmentsAreCleared) {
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

  // A link may lead to what isn't ours.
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
