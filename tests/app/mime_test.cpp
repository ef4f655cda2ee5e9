#include "app/mime.h"
#include "app/texte.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/mimekopf.h"

namespace tamrek_app::mime {
namespace {

using tamrek_core::Address;

constexpr int64_t zeit = 1'750'000'000'000;
constexpr std::string_view text = "Schöne Grüße\n\nFrom hier\n.\n--grenze";

// What the script, which uses a mail reader that others wrote, prints of the message.
std::string gelesen(const std::string& programm, const std::string& mail) {
  std::string datei = (std::filesystem::temp_directory_path() / "tamrek-mail-XXXXXX").string();
  if (const int fd = ::mkstemp(datei.data()); fd >= 0) ::close(fd);
  std::ofstream(datei, std::ios::binary) << mail;
  std::string aus;
  FILE* rohr = ::popen((programm + " < '" + datei + "'").c_str(), "r");
  char stueck[4096];
  for (size_t n; (n = std::fread(stueck, 1, sizeof stueck, rohr)) > 0;) aus.append(stueck, n);
  const int ende = ::pclose(rohr);
  std::filesystem::remove(datei);
  if (ende != 0) ADD_FAILURE() << programm << " failed";
  return aus;
}
bool vorhanden(const std::string& befehl) {
  return std::system((befehl + " >/dev/null 2>&1").c_str()) == 0;
}

std::string teil(int tiefe, const std::string& art, const std::string& name = "", const std::string& cid = "",
                 std::optional<std::string_view> inhalt = {}) {
  return std::string(tiefe, '-') + art + "|" + name + "|" + cid +
         (inhalt ? "|" + base::base64_encode(*inhalt) : "") + "\n";
}

TEST(Mime, OtherReadersFindWhatWasWritten) {
  std::vector<std::string> leser;
  if (vorhanden("python3 --version")) leser.push_back("python3 " MAILLESER "/lesen.py");
  if (vorhanden("perl -MMail::Message -e 1")) leser.push_back("perl " MAILLESER "/lesen.pl");
  if (leser.empty()) GTEST_SKIP() << "neither python3 nor Perl's Mail::Message";

  std::string bytes;
  for (int i = 0; i < 700; ++i) bytes += static_cast<char>(i);
  const std::vector<NeuerAnhang> anhaenge = {
      {"Übersicht Köln.pdf", "application/pdf", bytes},
      {"Bericht \"final\"\r\n.txt", "text/plain", "a\r\nb\n"},
      {"leer.bin", "", ""},
      {"Weitergeleitet.eml", "message/rfc822", "Subject: innen\r\n\r\nText"},
  };
  const std::string anhangteile =
      teil(1, "application/pdf", "Übersicht Köln.pdf", "", bytes) +
      teil(1, "text/plain", "Bericht _final_  .txt", "", "a\r\nb\n") +
      teil(1, "application/octet-stream", "leer.bin", "", "") +
      teil(1, "application/octet-stream", "Weitergeleitet.eml", "", "Subject: innen\r\n\r\nText");

  const std::string bild = "\x89PNG\r\n\x1A\n";
  const std::string html = "<p>Schöne Grüße</p>", rest = "<img src='data:text/plain;base64,QQ=='>";
  const std::string mit_bild = html + "<img alt=x src=\"data:image/png;base64," + base::base64_encode(bild) +
                               "\"><img src='data:image/x-neu;base64, QQ'>" + rest;
  const auto alternative = [&](int tiefe, const std::string& fassung) {
    return teil(tiefe, "multipart/alternative") + teil(tiefe + 1, "text/plain", "", "", text) +
           teil(tiefe + 1, "text/html", "", "", fassung);
  };
  const auto verwandt = [&](int tiefe) {
    return teil(tiefe, "multipart/related") +
           alternative(
               tiefe + 1,
               html + "<img alt=x src=\"cid:bild1-qd-1@tamrek\"><img src='cid:bild2-qd-1@tamrek'>" + rest) +
           teil(tiefe + 1, "image/png", "bild1.png", "<bild1-qd-1@tamrek>", bild) +
           teil(tiefe + 1, "image/x-neu", "bild2.img", "<bild2-qd-1@tamrek>", "A");
  };

  struct Fall {
    std::optional<std::string_view> html;
    bool anhaenge;
    std::string teile;
  };
  const Fall faelle[] = {
      {{}, false, teil(0, "text/plain", "", "", text)},
      {html, false, alternative(0, html)},
      {mit_bild, false, verwandt(0)},
      {{}, true, teil(0, "multipart/mixed") + teil(1, "text/plain", "", "", text) + anhangteile},
      {html, true, teil(0, "multipart/mixed") + alternative(1, html) + anhangteile},
      {mit_bild, true, teil(0, "multipart/mixed") + verwandt(1) + anhangteile},
  };
  const std::vector<Address> an = {{"eva@firma.de", "Lang, Eva \"Evi\""}, {"x@y.de", "boss@firma.de"}},
                             bcc = {{"still@firma.de", "Jörg-Günther Überschär von Österreich-Größenwahn"}};
  for (const Fall& fall : faelle) {
    Nachrichtenteile teile{.von = {"anna@firma.de", "Anna Berg"},
                           .an = an,
                           .bcc = bcc,
                           .betreff = "Grüße\r\nCc: boese@x.de",
                           .text = text,
                           .html = fall.html};
    if (fall.anhaenge) teile.anhaenge = anhaenge;
    const std::string mail = nachricht(teile, zeit, "qd-1");
    for (const std::string& programm : leser)
      EXPECT_EQ(gelesen(programm, mail),
                "From: Anna Berg <anna@firma.de>\nTo: \"Lang, Eva \\\"Evi\\\"\" <eva@firma.de>, x@y.de\n"
                "Bcc: Jörg-Günther Überschär von Österreich-Größenwahn <still@firma.de>\n"
                "Subject: Grüße  Cc: boese@x.de\nDate: Sun, 15 Jun 2025 15:06:40 +0000\n"
                "Message-ID: <qd-1@tamrek>\nMIME-Version: 1.0\n" +
                    fall.teile)
          << programm;

    EXPECT_EQ(tamrek_core::mime_personen_aus(kopf_feld(mail, "To").value()),
              (std::vector<Address>{an[0], {"x@y.de", {}}}));
    EXPECT_EQ(tamrek_core::mime_personen_aus(kopf_feld(mail, "Bcc").value()), bcc);
    EXPECT_EQ(kopf_feld(mail, "subject"), "Grüße  Cc: boese@x.de");
    EXPECT_EQ(kopf_feld(mail, "Cc"), std::nullopt);
    EXPECT_EQ(rumpf_text(mail), text);
    if (!fall.html) continue;
    const NeueSendung wieder = sendung(mail);
    EXPECT_EQ(personen(wieder.bcc), bcc);
    teile.betreff = wieder.betreff;
    teile.html = wieder.html;
    teile.anhaenge = wieder.anhaenge;
    EXPECT_EQ(nachricht(teile, zeit, "qd-1"), mail);
  }
}

TEST(Mime, NothingInAMessageAddsAHeader) {
  const std::string boese = "x\r\nBcc: y@z.de\nBcc: y@z.de\rBcc: y@z.de\r\n\r\n";
  const std::vector<Address> liste = {{boese, "x\r\nBcc: y"}, {"a@b.de", "ö\r\nBcc: y"}};
  const std::vector<NeuerAnhang> anhaenge = {{boese, "text/" + boese, ""}};
  const std::string mail =
      nachricht({.von = {boese, boese}, .an = liste, .cc = liste, .betreff = boese, .anhaenge = anhaenge},
                zeit, "qd-3");
  EXPECT_FALSE(mail.contains("\nBcc") || mail.contains("\rBcc")) << mail;
}

TEST(Mime, ReadsOnlyWhatIsThere) {
  const std::string lang = nachricht({.text = std::string(3000, 'x')}, zeit, "qd-2");
  EXPECT_EQ(kopf_feld(lang, "To"), "");
  EXPECT_EQ(rumpf_text(lang).size(), 2000u);
  EXPECT_EQ(rumpf_text("Content-Type: text/html\r\n\r\n<p>"), "");
  EXPECT_EQ(rumpf_text("Content-Type: multipart/mixed; boundary=\"\r\n\r\nx"), "");
  EXPECT_EQ(rumpf_text(""), "");

  for (const char* falsch : {"Q", "QQ=", "QQ===", "QQ==QQ==", "QQ ==", "====", "Q\nQ", "QQ%%"})
    EXPECT_EQ(b64_dekodieren(falsch), std::nullopt) << falsch;
  for (const char* a : {"QQ==", "QQ", "QR"}) EXPECT_EQ(b64_dekodieren(a), "A") << a;
  EXPECT_EQ(b64_dekodieren(""), "");
}

}  // namespace
}  // namespace tamrek_app::mime
