#include "auth/speicher.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "auth/schluesselbund.h"
#include "auth/schluesselfragen.h"

namespace tamrek_auth {
namespace {

constexpr const char* dienst = "QXV Vemra Probe";

std::optional<std::string> roh(const std::string& konto) {
  auto eintrag = schluesselbund::eintrag(dienst, konto);
  EXPECT_TRUE(eintrag) << eintrag.error().text;
  return *eintrag->lesen();
}

// The entries of the account that exist, whichever set they belong to.
std::string vorhanden(const std::string& konto) {
  std::string namen;
  if (roh(konto)) namen += "0 ";
  for (const char* satz : {"a", "b"})
    for (int i = 1; i < 70; ++i)
      if (roh(konto + "#" + satz + std::to_string(i))) namen += satz + std::to_string(i) + " ";
  return namen;
}

TEST(Anmeldespeicher, LongSecretsComeBackWholeAndLeaveNothingBehind) {
  Anmeldespeicher speicher(dienst);
  std::string lang;  // characters of one and two UTF-16 units, so that a cut would fall into one
  while (lang.size() < 5000) lang += "a😀\"ß\n";
  const std::string konto = "lang@example.org";
  for (const std::string& geheim : {lang, std::string("kurz"), lang + lang, std::string(), lang}) {
    ASSERT_TRUE(speicher.schreiben({konto, "zugriff", geheim, 5, true}));
    auto gelesen = speicher.lesen(konto);
    ASSERT_TRUE(gelesen && *gelesen);
    EXPECT_EQ((*gelesen)->erneuerung, geheim);
    EXPECT_EQ((*gelesen)->zugriff, "");
    EXPECT_TRUE((*gelesen)->oauth);
  }
  EXPECT_NE(vorhanden(konto), "");
  ASSERT_TRUE(speicher.schreiben({konto, "", "kurz", 0, false}));
  EXPECT_EQ(vorhanden(konto), "0 ");

  auto zu_lang = speicher.schreiben({konto, "", std::string(60'000, 'x'), 0, false});
  EXPECT_EQ(zu_lang.error().text(), "Anmeldespeicher: Der Eintrag ist zu lang.");
  EXPECT_EQ((*speicher.lesen(konto))->erneuerung, "kurz");

  ASSERT_TRUE(speicher.schreiben({konto, "", lang, 0, false}));
  ASSERT_TRUE(speicher.loeschen(konto));
  EXPECT_EQ(vorhanden(konto), "");
  EXPECT_TRUE(speicher.loeschen(konto));
  EXPECT_FALSE(*speicher.lesen(konto));
}

TEST(Anmeldespeicher, InterruptedWriteKeepsTheOldSecret) {
  Anmeldespeicher speicher(dienst);
  const std::string konto = "bruch@example.org", alt(2000, 'x');
  ASSERT_TRUE(speicher.schreiben({konto, "", alt, 0, true}));  // set a
  // What a write leaves that broke off before its last step.
  for (int i = 1; i < 9; ++i)
    ASSERT_TRUE(schluesselbund::eintrag(dienst, konto + "#b" + std::to_string(i))->setzen("halb"));
  EXPECT_EQ((*speicher.lesen(konto))->erneuerung, alt);
  ASSERT_TRUE(speicher.schreiben({konto, "", std::string(1500, 'y'), 0, true}));
  EXPECT_EQ(vorhanden(konto), "0 b1 ");
  ASSERT_TRUE(schluesselbund::eintrag(dienst, konto + "#b1")->loeschen());
  EXPECT_EQ(speicher.lesen(konto).error().text(),
            "Anmeldespeicher: Der Eintrag ist beschädigt. Bitte neu anmelden.");
  ASSERT_TRUE(speicher.schreiben({konto, "", "neu", 0, true}));
  EXPECT_EQ((*speicher.lesen(konto))->erneuerung, "neu");
}

TEST(Anmeldespeicher, RefreshDoesNotReplaceWhatTheUserChanged) {
  Anmeldespeicher speicher(dienst);
  const Anmeldung neu{"tausch@example.org", "", "neu", 0, true};
  EXPECT_EQ(speicher.austauschen(neu, "alt"), false);
  EXPECT_FALSE(*speicher.lesen(neu.konto));
  ASSERT_TRUE(speicher.schreiben({neu.konto, "", "alt", 0, false}));  // a password of the same text
  EXPECT_EQ(speicher.austauschen(neu, "alt"), false);
  ASSERT_TRUE(speicher.schreiben({neu.konto, "", "alt", 0, true}));
  EXPECT_EQ(speicher.austauschen(neu, "alt"), true);
  EXPECT_EQ((*speicher.lesen(neu.konto))->erneuerung, "neu");
}

// These need a process and a keychain of their own; CMakeLists.txt starts them.

// Updates restart the keychain while the program runs.
TEST(Schluesselbund, DISABLED_AnswersAfterARestart) {
  auto eintrag = schluesselbund::eintrag(dienst, "neustart");
  ASSERT_TRUE(eintrag && eintrag->setzen("wert"));
  ASSERT_EQ(std::system("printf 'test\\n' | gnome-keyring-daemon --replace --unlock --components=secrets"),
            0);
  EXPECT_EQ(eintrag->lesen(), "wert");
  EXPECT_TRUE(eintrag->setzen("neu"));
}

// A keychain that the user leaves locked must not look like one without the entry: the program would ask
// for a new sign-in, or think it had deleted a secret.
TEST(Schluesselbund, DISABLED_LockedIsNotEmpty) {
  auto eintrag = schluesselbund::eintrag(dienst, "gesperrt");
  ASSERT_TRUE(eintrag && eintrag->setzen("wert"));
  Anmeldespeicher gelesener(dienst);
  ASSERT_TRUE(gelesener.schreiben({"bekannt", "", "alt", 0, true}));
  EXPECT_TRUE(schluesselbund::offen(dienst));
  ASSERT_EQ(std::system("gdbus call --session --dest org.freedesktop.secrets --object-path "
                        "/org/freedesktop/secrets --method org.freedesktop.Secret.Service.Lock "
                        "\"['/org/freedesktop/secrets/collection/login']\""),
            0);
  EXPECT_FALSE(schluesselbund::offen(dienst));
  const int vorher = fragen();
  EXPECT_EQ(gelesener.austauschen({"bekannt", "", "neu", 0, true}, "alt"), true);
  EXPECT_EQ((*gelesener.lesen("bekannt"))->erneuerung, "alt") << "as it is in the keychain";
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(eintrag->lesen());
  EXPECT_EQ(fragen(), vorher + 2) << "a no is a no, and nobody is asked for what is known";
  schluesselbund::wieder_fragen();
  EXPECT_FALSE(eintrag->lesen());
  EXPECT_EQ(fragen(), vorher + 4);
  EXPECT_EQ(eintrag->setzen("anders").error().grund, base::Grund::schluessel_gesperrt);
  EXPECT_FALSE(eintrag->loeschen());
  EXPECT_EQ(Anmeldespeicher(dienst).lesen("gesperrt").error().kind(), AuthErrorKind::Speicher);
}

TEST(Schluesselbund, DISABLED_MissingIsAnError) {
  Anmeldespeicher speicher(dienst);
  const auto gelesen = speicher.lesen("x");
  const auto geschrieben = speicher.schreiben({"x", "", "geheim", 0, true});
  ASSERT_FALSE(gelesen || geschrieben);
  EXPECT_EQ(gelesen.error().grund(), base::Grund::schluessel_fehlt) << gelesen.error().text();
  EXPECT_EQ(geschrieben.error().grund(), base::Grund::schluessel_fehlt) << geschrieben.error().text();
}

// The bus starts the service, but nobody has ever set a password for the keychain.
TEST(Schluesselbund, DISABLED_WithoutAPasswordItSaysSo) {
  const auto fehler = Anmeldespeicher(dienst).schreiben({"x", "", "geheim", 0, true});
  ASSERT_FALSE(fehler);
  EXPECT_EQ(fehler.error().text(), "Anmeldespeicher: Der Schlüsselbund hat noch kein Kennwort.");
}

}  // namespace
}  // namespace tamrek_auth
