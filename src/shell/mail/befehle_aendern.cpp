// Edits of single messages. They show at once; the provider learns of them in the background.
#include "app/leser/aenderungen.h"
#include "app/leser/senden.h"
#include "base/try.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

// Moved and deleted messages stand elsewhere at once, and get another id later: the lists must hear of both.
enum class Danach { still, listen_neu };

template <auto operation, Danach danach, class... Wert>
auto aendern(AppState& state, std::string id, Kontowahl konto, Wert... wert)
    -> Result<typename std::invoke_result_t<decltype(operation), tamrek_store::Store&, Kontowahl, std::string,
                                            Wert..., int64_t>::value_type> {
  auto leser = TRY(sperren(*state.leser, "leser"));
  auto ergebnis = operation(*leser, konto, id, wert..., now_ms());
  leser.loslassen();
  if (ergebnis && danach == Danach::listen_neu) ++*state.sync_stand;
  if (ergebnis) postausgang_im_hintergrund(state);
  return ergebnis;
}

tamrek_app::Result<void> antwort_nach_brief(tamrek_store::Store& store, const Kontowahl& konto,
                                            std::string_view id, tamrek_core::Antwort antwort,
                                            const std::string& brief, int64_t now) {
  return tamrek_app::antwort_setzen(store, konto, id, antwort, now,
                                    TRY(tamrek_app::briefmarke(store, brief, true)));
}

struct Beantwortete {
  std::string id;
  Kontowahl konto;
  std::string art;
  std::optional<std::string> brief;  // what its window calls the letter that does so
  FIELDS(id, konto, art, brief)
};

Result<void> beantwortet(AppState& state, Beantwortete nachricht) {
  using enum tamrek_core::Antwort;
  const std::string& art = nachricht.art;
  const auto antwort = art == "geantwortet"      ? geantwortet
                       : art == "allen"          ? allen_geantwortet
                       : art == "weitergeleitet" ? weitergeleitet
                                                 : keine;
  if (antwort == keine) return std::unexpected("Unbekannte Antwortart „" + art + "“.");
  return aendern<antwort_nach_brief, Danach::still>(state, nachricht.id, nachricht.konto, antwort,
                                                    nachricht.brief.value_or(""));
}

struct Kategorienwahl {
  std::string id;
  Kontowahl konto;
  std::vector<std::string> kategorien;
  std::optional<std::vector<std::string>> vorher;  // as the user saw them
  FIELDS(id, konto, kategorien, vorher)
};

tamrek_app::Result<void> kategorien_nach(tamrek_store::Store& store, const Kontowahl& konto,
                                         std::string_view id, const Kategorienwahl& wahl, int64_t now) {
  return tamrek_app::kategorien_setzen(store, konto, id, wahl.kategorien, now, wahl.vorher);
}

Result<void> kategorien_setzen(AppState& state, Kategorienwahl wahl) {
  return aendern<kategorien_nach, Danach::still>(state, wahl.id, wahl.konto, wahl);
}

// ---- undoing an edit: its job is called back, or what became of the message tells where to undo it

struct AuftragstandDto {
  bool vorhanden = false, erledigt = false;
  std::string kennung;    // the message's new id, "" when it kept its own; of a saved letter its draft's
  bool gesendet = false;  // a letter that went into the outbox, and not only to the drafts
  FIELDS(vorhanden, erledigt, kennung, gesendet)
};

// Of a letter that was written here the `kennung` will do, too.
Result<AuftragstandDto> auftrag_stand(Leser& leser, std::string marke) {
  const auto stand = TRY(tamrek_app::auftrag_stand(leser, marke));
  if (!stand) {
    const bool gesendet = TRY(eingereiht(leser, marke, true));
    const std::string entwurf = gesendet ? "" : TRY(briefmarke(leser, marke, false));
    return AuftragstandDto{
        .vorhanden = gesendet || !entwurf.empty(), .kennung = entwurf, .gesendet = gesendet};
  }
  return AuftragstandDto{true, stand->erledigt, stand->new_id.value_or("")};
}

// `vielleichtGesendet` is what the user was told when he was asked: the letter may have gone out since.
Result<bool> auftrag_verwerfen(AppState& state, std::string marke, std::optional<bool> vielleicht_gesendet) {
  auto leser = TRY(Leser::oeffnen(state.datenverzeichnis));  // its own: letters may be large
  TRY(abgelehntes_behalten(leser, marke, now_ms()));
  if (!TRY(auftrag_verwerfen_falls_offen(leser, marke, vielleicht_gesendet.value_or(true)))) return false;
  nach_dem_verwerfen(state);
  return true;
}

}  // namespace

BEFEHLE(aendern) {
  using enum Danach;
  using std::string;
  return {
      befehl("auftrag_stand", auftrag_stand, "marke"),
      befehl("auftrag_verwerfen", auftrag_verwerfen, "marke", "vielleichtGesendet").zu_ende(),
      befehl("beantwortet", beantwortet).zu_ende(),
      befehl("gelesen", aendern<tamrek_app::gelesen_setzen, still, bool>, "id", "konto", "gelesen").zu_ende(),
      befehl("kategorien_setzen", kategorien_setzen).zu_ende(),
      befehl("loeschen", aendern<tamrek_app::loeschen, listen_neu>, "id", "konto").zu_ende(),
      befehl("markiert", aendern<tamrek_app::markiert_setzen, still, bool>, "id", "konto", "markiert")
          .zu_ende(),
      befehl("verschieben", aendern<tamrek_app::verschieben, listen_neu, string>, "id", "konto", "ziel")
          .zu_ende(),
  };
}

}  // namespace tamrek
