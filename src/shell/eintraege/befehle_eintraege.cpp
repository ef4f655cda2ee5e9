// Changes to contacts, tasks and notes. They wait for the provider, if it keeps them.
#include "app/dto/ablage.h"
#include "base/bytes.h"
#include "base/unicode.h"
#include "core/zusammenfuehren.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"
#include "store/kennungen.h"
#include "store/notizen.h"

namespace tamrek {
namespace {

using std::string;
using tamrek_app::Postfach;

tamrek_app::Result<string> aufgabe_merken(AppState& state, tamrek_app::AufgabeEingabe eingabe,
                                          Kontowahl konto) {
  if (base::blank(eingabe.titel))
    return std::unexpected(
        tamrek_app::ApiError::ungueltig("Eine Aufgabe ohne Titel wäre in der Liste nicht wiederzufinden."));
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  return postfach.aufgabe_speichern(eingabe);
}

struct Notiztext {
  std::optional<string> id;
  string titel, text, html;
  bool nurLokal = false;
  std::optional<string> formular;
  std::optional<string> ordner;  // where a new one goes
  std::optional<string> vorher;  // the stored text, in HTML, that this one grew from
  FIELDS(id, titel, text, html, nurLokal, formular, ordner, vorher)
  DEFAULTED(html, nurLokal)
};

// What others have made of the note meanwhile, when this text would take its place.
Result<std::optional<tamrek_core::Note>> andere_fassung(AppState& state, const string& konto,
                                                        const Notiztext& neu) {
  if (!neu.id || !neu.vorher) return std::nullopt;
  auto leser = TRY(sperren(*state.leser, "leser"));
  tamrek_store::Store& store = leser->store();
  auto jetzt = TRY(notiz_lesen(store, konto, TRY(heutige_kennung(store, konto, *neu.id))));
  const tamrek_core::Note vorher{.html = *neu.vorher}, hier{.body = neu.text, .html = neu.html};
  if (jetzt && !widersprechen_sich(vorher, hier, *jetzt)) jetzt.reset();
  return jetzt;
}

Result<string> notiz_merken(AppState& state, Notiztext neu, Kontowahl konto) {
  if (base::blank(neu.titel) && base::blank(neu.text)) return std::unexpected("Die Notiz ist leer.");
  auto postfach = TRY(state.postfaecher->oeffnen(konto));
  if (const auto andere = TRY(andere_fassung(state, postfach.konto(), neu)))
    // By its words: whoever repeats this makes no second one.
    TRY(postfach.notiz_speichern({.titel = andere->title + " (andere Fassung)",
                                  .text = andere->body,
                                  .html = andere->html,
                                  .formular = base::hex(base::sha256(andere->id + andere->body))},
                                 now_ms()));
  const string id = TRY(postfach.notiz_speichern(
      {neu.id, neu.titel, neu.text, neu.html, neu.nurLokal, neu.formular}, now_ms()));
  return neu.ordner ? TRY(postfach.notiz_ablegen(id, *neu.ordner)) : id;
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
