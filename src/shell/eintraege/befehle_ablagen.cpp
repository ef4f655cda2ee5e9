// Appointments, contacts, tasks and notes as they are kept here. Changes are in befehle_termine.cpp and
// befehle_eintraege.cpp.
#include "app/dto/ablage.h"
#include "base/unicode.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

constexpr uint32_t aufgaben_hoechstens = 500, kontakte_hoechstens = 200, notizen_hoechstens = 200;

auto aufgaben(Leser& leser, bool nur_offene, Kontowahl konto) {
  return nur_offene ? leser.aufgaben_offen(konto, aufgaben_hoechstens)
                    : leser.aufgaben(konto, aufgaben_hoechstens);
}

auto kontakte_suchen(Leser& leser, std::string suche, std::optional<std::string> ordner, Kontowahl konto) {
  return leser.kontakte_suchen(konto, suche, ordner, kontakte_hoechstens);
}

auto notizen(Leser& leser, std::optional<std::string> suche, std::optional<std::string> ordner,
             Kontowahl konto) {
  const std::string text(base::trim(suche.value_or("")));
  return text.empty() ? leser.notizen(konto, notizen_hoechstens, ordner)
                      : leser.notizen_suchen(konto, text, notizen_hoechstens);
}

}  // namespace

BEFEHLE(ablagen) {
  return {
      befehl("aufgaben", aufgaben, "nurOffene", "konto"),
      befehl("aufgaben_zu_nachricht", konto_zuletzt(&Leser::aufgaben_zu_nachricht), "nachricht", "konto"),
      befehl("aufgabenordner", &Leser::aufgabenordner, "konto"),
      befehl("aufgabenordner_rang", konto_zuletzt(&Leser::aufgabenordner_rang), "kennungen", "konto"),
      befehl("kontakt_zu_adresse", konto_zuletzt(&Leser::kontakt_zu_adresse), "adresse", "konto"),
      befehl("kontakte", konto_zuletzt(&Leser::kontakte), "ordner", "konto"),
      befehl("kontakte_suchen", kontakte_suchen, "suche", "ordner", "konto"),
      befehl("kontaktordner", &Leser::kontaktordner, "konto"),
      befehl("kontaktordner_rang", konto_zuletzt(&Leser::kontaktordner_rang), "kennungen", "konto"),
      befehl("notizen", notizen, "suche", "ordner", "konto"),
      befehl("notizordner", &Leser::notizordner, "konto"),
      befehl("notizordner_rang", konto_zuletzt(&Leser::notizordner_rang), "kennungen", "konto"),
      befehl("termine", konto_zuletzt(&Leser::termine), "vonMs", "bisMs", "konto"),
  };
}

}  // namespace tamrek
