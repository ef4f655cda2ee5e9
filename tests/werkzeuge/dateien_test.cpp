#include "shell/dateien/dateien.h"
#include "base/testordner.h"

#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace tamrek::dateien {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Dateien : testing::Test {
  std::string anlegen(const std::string& name, const std::string& inhalt = "x") const {
    std::ofstream(ort / name) << inhalt;
    return (ort / name).string();
  }
  std::vector<std::string> namen() const {
    std::vector<std::string> namen;
    const Ordnerinhalt inhalt = ordner(ort.string()).value();
    for (const Eintrag& jeder : inhalt.eintraege) namen.push_back(jeder.name);
    return namen;
  }

  const Testordner eigener;
  const std::filesystem::path& ort = eigener.pfad;
};

TEST_F(Dateien, ListsAFolderAsPeopleSortIt) {
  for (const char* name : {"b.txt", "Ärger.pdf", "A.txt", ".versteckt"}) anlegen(name);
  std::filesystem::create_directories(ort / "Zeta");
  std::filesystem::create_directory_symlink(ort / "Zeta", ort / "verweis");
  anlegen("kaputt-\xff.txt");
  EXPECT_THAT(namen(), ElementsAre("Zeta", "A.txt", "b.txt", "kaputt-\uFFFD.txt", "verweis", "Ärger.pdf"));

  const Ordnerinhalt inhalt = ordner(ort.string()).value();
  EXPECT_EQ(inhalt.aufwaerts, ort.parent_path().string());
  EXPECT_EQ(inhalt.eintraege[0].groesse, std::nullopt);
  EXPECT_FALSE(inhalt.eintraege[3].verweis);
  EXPECT_TRUE(inhalt.eintraege[4].verweis);
  EXPECT_EQ(inhalt.eintraege[1].groesse, 1u);
  EXPECT_TRUE(inhalt.eintraege[1].zeigbar);
  EXPECT_EQ(ordner("/")->name, "/");
  EXPECT_EQ(ordner("/")->aufwaerts, std::nullopt);
  EXPECT_THAT(ordner(anlegen("b.txt")).error().text(), HasSubstr("b.txt“ ist kein Ordner"));
}

TEST_F(Dateien, FindsWhatHasANameInAnOldEncoding) {
  std::filesystem::create_directories(ort /
                                      "Stra\xDF"
                                      "e");
  anlegen(
      "Stra\xDF"
      "e/Pl\xE4ne.txt",
      "abc");
  const Eintrag strasse = ordner(ort.string())->eintraege.at(0);
  const Eintrag plaene = ordner(strasse.pfad).value().eintraege.at(0);
  EXPECT_EQ(plaene.name, "Pl\uFFFDne.txt");
  EXPECT_EQ(datei_lesen(plaene.pfad, 3), "abc");
  EXPECT_EQ(anhang_lesen(plaene.pfad)->groesse, 3u);
  anlegen(
      "Stra\xDF"
      "e/Pl\xE5ne.txt",
      "another one that looks the same");
  EXPECT_FALSE(datei_lesen(plaene.pfad, 100));
}

TEST_F(Dateien, StopsAt5000Entries) {
  for (int i = 0; i < 5000; ++i) anlegen(std::to_string(i));
  EXPECT_FALSE(ordner(ort.string())->gekuerzt);
  anlegen("zuviel");
  EXPECT_TRUE(ordner(ort.string())->gekuerzt);
  EXPECT_EQ(ordner(ort.string())->eintraege.size(), 5000u);
}

TEST_F(Dateien, TakesFilesAsAttachmentsUpToWhatServersAccept) {
  const Anhangdatei plan = anhang_lesen(anlegen("Plan.DOCX", "abc")).value();
  EXPECT_EQ(plan.art, "application/vnd.openxmlformats-officedocument.wordprocessingml.document");
  EXPECT_EQ(plan.daten, "YWJj");
  EXPECT_EQ(anhang_lesen(anlegen("README"))->art, "application/octet-stream");

  const std::string gross = anlegen("gross.zip");
  std::filesystem::resize_file(gross, 26'214'400);
  EXPECT_EQ(anhang_lesen(gross)->groesse, 26'214'400u);
  std::filesystem::resize_file(gross, 26'214'401);
  EXPECT_EQ(anhang_lesen(gross).error().text(),
            "„gross.zip“ ist 25 MB gross — mehr als 25 MB nimmt kaum ein Server an.");
  const std::string rohr = (ort / "rohr.txt").string();
  ASSERT_EQ(mkfifo(rohr.c_str(), 0600), 0);
  for (const std::string& endlos : {rohr, std::string("/dev/zero")})
    EXPECT_THAT(anhang_lesen(endlos).error().text(), HasSubstr("ist keine Datei."));
  EXPECT_THAT(anhang_lesen(ort.string()).error().text(), HasSubstr("ist ein Ordner, keine Datei."));
  EXPECT_THAT(anhang_lesen((ort / "fehlt").string()).error().text(),
              HasSubstr("ist nicht lesbar: Die Datei oder der Ordner ist nicht da."));
}

TEST_F(Dateien, GivesTheViewerOnlyWhatItCanShow) {
  EXPECT_EQ(datei_lesen(anlegen("a.TXT", "abc"), 3), "abc");
  EXPECT_THAT(datei_lesen(anlegen("a.txt", "abcd"), 3).error().text(), HasSubstr("der Betrachter nimmt bis"));
  EXPECT_FALSE(datei_lesen(anlegen("geheim.key") + std::string("\0.txt", 5), 100));
  EXPECT_THAT(datei_lesen("/fehlt/notizen.md", 3).error().text(),
              HasSubstr("kann QXV Vemra nicht selbst anzeigen"));
  EXPECT_EQ(anfang_lesen(anlegen("a.pdf", "%PDF-1.7"), 4), "%PDF");
}

}  // namespace
}  // namespace tamrek::dateien
