// Appointments, contacts, tasks and notes as they are kept here. Changes are in befehle_termine.cpp and
// befehle_eintraege.cpp.
#include "app/dto/ablage.h"
#include "app/leser/ablage.h"
#include "base/unicode.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

constexpr uint32_t aufgaben_hoechstens = 500, kontakte_hoechstens = 200, notizen_hoechstens = 200;

auto aufgaben(Leser& leser, bool nur_offene, Kontowahl konto) {
  return nur_offene ? aufgaben_offen(leser, konto, aufgaben_hoechstens)
                    : tamrek_app::aufgaben(leser, konto, aufgaben_hoechstens);
}

auto kontakte_suchen(Leser& leser, std::string suche, std::optional<std::string> ordner, Kontowahl konto) {
  return tamrek_app::kontakte_suchen(leser, konto, suche, ordner, kontakte_hoechstens);
}

auto notizen(Leser& leser, std::optional<std::string> suche, std::optional<std::string> ordner,
             Kontowahl konto) {
  const std::string text(base::trim(suche.value_or("")));
  return text.empty() ? tamrek_app::notizen(leser, konto, notizen_hoechstens, ordner)
                      : notizen_suchen(leser, konto, text, notizen_hoechstens);
}

}  // namespace

BEFEHLE(ablagen) {
  return {
      befehl("aufgaben", aufgaben, "nurOffene", "konto"),
      befehl("aufgaben_zu_nachricht", konto_zuletzt(tamrek_app::aufgaben_zu_nachricht), "nachricht", "konto"),
      befehl("aufgabenordner", tamrek_app::aufgabenordner, "konto"),
      befehl("aufgabenordner_rang", konto_zuletzt(tamrek_app::aufgabenordner_rang), "kennungen", "konto"),
      befehl("kontakt_zu_adresse", konto_zuletzt(tamrek_app::kontakt_zu_adresse), "adresse", "konto"),
      befehl("kontakte", konto_zuletzt(tamrek_app::kontakte), "ordner", "konto"),
      befehl("kontakte_suchen", kontakte_suchen, "suche", "ordner", "konto"),
      befehl("kontaktordner", tamrek_app::kontaktordner, "konto"),
      befehl("kontaktordner_rang", konto_zuletzt(tamrek_app::kontaktordner_rang), "kennungen", "konto"),
      befehl("notizen", notizen, "suche", "ordner", "konto"),
      befehl("notizordner", tamrek_app::notizordner, "konto"),
      befehl("notizordner_rang", konto_zuletzt(tamrek_app::notizordner_rang), "kennungen", "konto"),
      befehl("termine", konto_zuletzt(tamrek_app::termine), "vonMs", "bisMs", "konto"),
  };
}

}  // namespace tamrek
