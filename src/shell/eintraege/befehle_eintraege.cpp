// Changes to contacts, tasks and notes. They wait for the provider, if it keeps them.
#include "app/dto/ablage.h"
#include "base/unicode.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

using std::string;
using tamrek_app::Postfach;

tamrek_app::Result<string> aufgabe_merken(AppState& state, tamrek_app::AufgabeEingabe eingabe,
                                          Kontowahl konto) {
  if (base::blank(eingabe.titel))
    return std::unexpected(
        tamrek_app::ApiError::ungueltig("Eine Aufgabe ohne Titel wäre in der Liste nicht wiederzufinden."));
  return TRY(state.postfaecher->oeffnen(konto)).aufgabe_speichern(eingabe);
}

Result<string> notiz_merken(AppState& state, tamrek_app::NotizEingabe eingabe, Kontowahl konto) {
  if (base::blank(eingabe.titel) && base::blank(eingabe.text)) return std::unexpected("Die Notiz ist leer.");
  return TRY(TRY(state.postfaecher->oeffnen(konto)).notiz_speichern(eingabe, now_ms()));
}

constexpr std::string_view beim_anlegen = "Das Anlegen brach ab: ", beim_loeschen = "Das Loeschen brach ab: ",
                           beim_speichern = "Das Speichern brach ab: ",
                           beim_verschieben = "Das Verschieben brach ab: ";

}  // namespace

BEFEHLE(eintraege) {
  return {
      befehl("aufgabe_ablegen", am_postfach(&Postfach::aufgabe_ablegen), "id", "ordner", "konto")
          .bestellt()
          .abriss(beim_verschieben),
      befehl("aufgabe_loeschen", am_postfach(&Postfach::aufgabe_entfernen), "id", "konto")
          .bestellt()
          .abriss(beim_loeschen),
      befehl("aufgabe_merken", aufgabe_merken, "konto").bestellt().abriss(beim_speichern),
      befehl("aufgabenordner_anlegen", postfach_aendern(&Postfach::aufgabenordner_anlegen), "name", "konto")
          .zu_ende()
          .abriss(beim_anlegen),
      befehl("aufgabenordner_entfernen", postfach_aendern(&Postfach::aufgabenordner_entfernen), "id", "konto")
          .zu_ende()
          .abriss(beim_loeschen),
      befehl("kontakt_entfernen", am_postfach(&Postfach::kontakt_entfernen), "id", "konto")
          .bestellt()
          .abriss(beim_loeschen),
      befehl("kontakt_speichern", am_postfach(&Postfach::kontakt_speichern), "konto")
          .bestellt()
          .abriss(beim_speichern),
      befehl("kontakt_verschieben", am_postfach(&Postfach::kontakt_verschieben), "id", "nach", "konto")
          .bestellt()
          .abriss(beim_verschieben),
      befehl("notiz_ablegen", am_postfach(&Postfach::notiz_ablegen), "id", "ordner", "konto")
          .bestellt()
          .abriss(beim_verschieben),
      befehl("notiz_loeschen", am_postfach(&Postfach::notiz_entfernen), "id", "konto")
          .bestellt()
          .abriss(beim_loeschen),
      befehl("notiz_merken", notiz_merken, "konto").bestellt().abriss(beim_speichern),
      befehl("notizordner_anlegen", postfach_aendern(&Postfach::notizordner_anlegen), "name", "konto")
          .zu_ende()
          .abriss(beim_anlegen),
      befehl("notizordner_entfernen", postfach_aendern(&Postfach::notizordner_entfernen), "id", "konto")
          .zu_ende()
          .abriss(beim_loeschen),
  };
}

}  // namespace tamrek
