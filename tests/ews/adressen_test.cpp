#include "ews/adressen.h"

#include <gtest/gtest.h>

namespace tamrek_ews {
namespace {

TEST(Adressen, WhatIsTypedBecomesTheEndpoint) {
  const std::string ok = "https://mail.firma.de/EWS/Exchange.asmx";
  const struct {
    const char *text, *erwartet;
  } faelle[] = {
      {" mail.firma.de ", ok.c_str()},
      {"HTTPS://mail.firma.de/owa?x#y", ok.c_str()},
      {"mail.firma.de:444/a", "https://mail.firma.de:444/EWS/Exchange.asmx"},
      {"\u00A0 ", "Es fehlt die Serveradresse."},
      {"HtTp://mail.firma.de",
       "Ohne Verschluesselung geht es nicht: Die Anmeldung wuerde im Klartext uebertragen. Bitte eine "
       "https-Adresse angeben."},
      {" ftp://a ", "Keine https-Adresse: ftp://a"},
      {"https:///x", "Es fehlt der Servername."},
      {"boese@mail.firma.de", "Keine https-Adresse: boese@mail.firma.de"},
      {"mail.firma.de\\@x", "Keine https-Adresse: mail.firma.de\\@x"},
      {"mail firma.de", "Keine https-Adresse: mail firma.de"},
  };
  for (const auto& fall : faelle) {
    const auto ergebnis = adresse_normalisieren(fall.text);
    EXPECT_EQ(ergebnis ? *ergebnis : ergebnis.error(), fall.erwartet);
  }
  EXPECT_EQ(*endpunkt_vom_wirt("https://mail.firma.de/owa"), ok);
  EXPECT_EQ(endpunkt_vom_wirt("HTTPS://mail.firma.de").error(), "Keine https-Adresse: HTTPS://mail.firma.de");
  EXPECT_EQ(endpunkt_vom_wirt("https:///").error(), "Es fehlt der Servername.");
}

TEST(Adressen, OnlyDelegatedMailboxes) {
  EXPECT_EQ(alternative_postfaecher(
                "<Autodiscover><Response><Account>"
                "<AlternativeMailbox><Type>Delegate</Type><DisplayName>Büro</DisplayName>"
                "<SmtpAddress> Buero@Firma.DE </SmtpAddress></AlternativeMailbox>"
                "<AlternativeMailbox><Type>delegate</Type><SmtpAddress>a@b</SmtpAddress></AlternativeMailbox>"
                "<AlternativeMailbox><Type>Delegate</Type><SmtpAddress> </SmtpAddress></AlternativeMailbox>"
                "</Account></Response></Autodiscover>"),
            (std::vector<Entdeckt>{{"buero@firma.de", "Büro"}}));
  EXPECT_TRUE(alternative_postfaecher("<html><br></html>").empty());
}

}  // namespace
}  // namespace tamrek_ews
