// Changes to contacts, tasks and notes. They wait for the provider, if it keeps them.
#include "app/api.h"
#include "app/dto/ablage.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/befehle/hilfen.h"
#include "shell/rahmen/befehl.h"

namespace tamrek {
namespace {

using std::string;
using tamrek_app::Api;

Antwort<string> aufgabe_merken(AppState& state, tamrek_app::AufgabeEingabe eingabe, Kontowahl konto) {
  if (base::blank(eingabe.titel))
    return std::unexpected("Eine Aufgabe ohne Titel wäre in der Liste nicht wiederzufinden.");
  auto kern = TRY(sperren(*state.kern));
  return TRY(listen_neu(state, kern->aufgabe_speichern(konto, eingabe, now_ms())));
}

Antwort<string> notiz_merken(AppState& state, tamrek_app::NotizEingabe eingabe, Kontowahl konto) {
  if (base::blank(eingabe.titel) && base::blank(eingabe.text)) return std::unexpected("Die Notiz ist leer.");
  auto kern = TRY(sperren(*state.kern));
  return TRY(listen_neu(state, kern->notiz_speichern(konto, eingabe, now_ms())));
}

// As konto_zuletzt(), for changes after which the lists are read again.
template <class R, class... P>
auto aendern(R (Api::*operation)(const Kontowahl&, P...)) {
  return [operation](AppState& state, Api& kern, P... argumente, Kontowahl konto) {
    return listen_neu(state, (kern.*operation)(konto, argumente...));
  };
}

constexpr std::string_view beim_anlegen = "Das Anlegen brach ab: ", beim_loeschen = "Das Loeschen brach ab: ",
                           beim_speichern = "Das Speichern brach ab: ",
                           beim_verschieben = "Das Verschieben brach ab: ";

}  // namespace

BEFEHLE(eintraege) {
  return {
      befehl("aufgabe_ablegen", aendern(&Api::aufgabe_ablegen), "id", "ordner", "konto")
          .abriss(beim_verschieben),
      befehl("aufgabe_loeschen", aendern(&Api::aufgabe_entfernen), "id", "konto").abriss(beim_loeschen),
      befehl("aufgabe_merken", aufgabe_merken, "konto").abriss(beim_speichern),
      befehl("aufgabenordner_anlegen", aendern(&Api::aufgabenordner_anlegen), "name", "konto")
          .abriss(beim_anlegen),
      befehl("aufgabenordner_entfernen", aendern(&Api::aufgabenordner_entfernen), "id", "konto")
          .abriss(beim_loeschen),
      befehl("kontakt_entfernen", konto_zuletzt(&Api::kontakt_entfernen), "id", "konto")
          .abriss(beim_loeschen),
      befehl("kontakt_speichern", konto_zuletzt(&Api::kontakt_speichern), "konto").abriss(beim_speichern),
      befehl(
          "kontakt_verschieben",
          [](Api& kern, string id, string nach, Kontowahl konto) {
            return kern.kontakt_verschieben(konto, id, nach);
          },
          "id", "nach", "konto")
          .abriss(beim_verschieben),
      befehl("notiz_ablegen", aendern(&Api::notiz_ablegen), "id", "ordner", "konto").abriss(beim_verschieben),
      befehl("notiz_loeschen", aendern(&Api::notiz_entfernen), "id", "konto").abriss(beim_loeschen),
      befehl("notiz_merken", notiz_merken, "konto").abriss(beim_speichern),
      befehl("notizordner_anlegen", aendern(&Api::notizordner_anlegen), "name", "konto").abriss(beim_anlegen),
      befehl("notizordner_entfernen", aendern(&Api::notizordner_entfernen), "id", "konto")
          .abriss(beim_loeschen),
  };
}

}  // namespace tamrek
