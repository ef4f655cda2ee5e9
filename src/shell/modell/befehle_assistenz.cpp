// What language models do with messages and with the user's own texts, and how far they may go.
#include "agent/schreiben.h"
#include "app/ausgenommen.h"
#include "app/dto/assistent.h"
#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser/ki.h"
#include "app/leser/mail.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/vergessen.h"
#include "shell/modell/einschaetzung.h"
#include "shell/modell/modell.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/hilfen.h"

namespace tamrek {
namespace {

using tamrek_agent::AssistTask;
using tamrek_agent::ReplyLength;
using tamrek_agent::Schreibhilfe;
using tamrek_app::KiUmfang;

auto assist(AppState& state, Leitung& leitung, std::string id, Kontowahl konto,
            std::optional<bool> erzwingen) {
  const Modellarbeit arbeit(state);
  return einschaetzung(state, id, konto, erzwingen.value_or(false), wartender(leitung));
}

Result<tamrek_agent::AssistResult> assist_task(AppState& state, Leitung& leitung, std::string id,
                                               AssistTask task, Kontowahl konto) {
  const Modellarbeit arbeit(state);
  const auto modell = TRY(modell_nehmen(state));
  const auto auftrag = TRY(assist_eingabe(*TRY(sperren(*state.leser, "leser")), konto, id));
  return gebucht(state, tamrek_agent::run_task(*modell, auftrag.eingabe, task, wartender(leitung)),
                 auftrag.konto, tamrek_agent::verbrauchsanlass(task.art), modell->name());
}

struct Schreibbitte {
  Schreibhilfe hilfe;
  std::string text;
  std::optional<std::string> betreff, empfaenger, konto;
  FIELDS(hilfe, text, betreff, empfaenger, konto)
};

Result<tamrek_agent::Schreibergebnis> schreibhilfe(AppState& state, Leitung& leitung, Schreibbitte bitte) {
  const Modellarbeit arbeit(state);
  const auto modell = TRY(modell_nehmen(state));
  const auto auftrag = TRY(schreibeingabe(*TRY(sperren(*state.leser, "leser")), bitte.konto, bitte.text,
                                          bitte.betreff.value_or(""), bitte.empfaenger.value_or("")));
  return gebucht(state,
                 tamrek_agent::run_schreibhilfe(*modell, bitte.hilfe, auftrag.eingabe, wartender(leitung)),
                 auftrag.konto, base::text_of(bitte.hilfe.art), modell->name());
}

Result<tamrek_agent::Wunschergebnis> schreibwunsch(AppState& state, Leitung& leitung, std::string anweisung,
                                                   std::optional<std::string> vorlage, Kontowahl konto) {
  const Modellarbeit arbeit(state);
  const auto modell = TRY(modell_nehmen(state));
  auto leser = TRY(sperren(*state.leser, "leser"));
  const std::string wessen = TRY(gemeintes_konto(*leser, konto));
  if (konto) TRY(tamrek_app::ki_erlaubt(leser->store(), wessen));  // the text is from one of its files
  leser.loslassen();
  return gebucht(state,
                 tamrek_agent::run_schreibwunsch(*modell, {std::move(anweisung), vorlage.value_or("")},
                                                 wartender(leitung)),
                 wessen, "auftrag", modell->name());
}

// ---- how far they may go

Result<void> ki_laenge_setzen(AppState& state, std::string laenge) {
  const auto bekannt = base::enum_from<ReplyLength>(laenge);
  if (!bekannt) return std::unexpected("Unbekannte Länge: " + laenge);
  return tamrek_app::ki_laenge_setzen(*TRY(sperren(*state.leser, "leser")), *bekannt);
}

struct KiUmfangDto {
  std::string konto;
  KiUmfang wirksam = KiUmfang::voll;
  bool eigen = false;  // the mailbox has a setting of its own
  FIELDS(konto, wirksam, eigen)
};

Result<std::vector<KiUmfangDto>> ki_umfaenge(Leser& leser) {
  std::vector<KiUmfangDto> umfaenge;
  for (const tamrek_app::KontoDto& konto : TRY(konten_uebersicht(leser)))
    umfaenge.push_back({konto.adresse, TRY(ki_umfang_wirksam(leser, konto.adresse)),
                        TRY(ki_umfang(leser, konto.adresse)).has_value()});
  return umfaenge;
}

Result<void> ki_umfang_setzen(AppState& state, std::string konto, std::optional<std::string> umfang) {
  const std::string_view wort = base::trim(umfang ? std::string_view(*umfang) : "");
  const auto bekannt = base::enum_from<KiUmfang>(wort);
  if (!bekannt && !wort.empty()) return std::unexpected("Unbekannter Umfang: " + std::string(wort));
  auto leser = TRY(sperren(*state.leser, "leser"));
  TRY(tamrek_app::ki_umfang_setzen(*leser, konto, bekannt));
  const auto ausgeschaltete = TRY(tamrek_app::Ausgenommene::lesen(leser->store())).postfaecher();
  leser.loslassen();
  auto speicher = mitarbeiter::Speicher::oeffnen(state.datenverzeichnis);
  const auto verborgen =
      speicher ? mitarbeiter::verbergen(*speicher, {ausgeschaltete.begin(), ausgeschaltete.end()}, now_ms())
               : std::unexpected(speicher.error());
  if (!verborgen) return std::unexpected(verborgen.error().text());
  return {};
}

}  // namespace

BEFEHLE(assistenz) {
  return {
      befehl("assist", assist, "id", "konto", "erzwingen").nebenher(),
      befehl("assist_task", assist_task, "id", "task", "konto").nebenher(),
      befehl("assist_marken", konto_zuletzt(tamrek_app::assist_marken), "folder", "konto"),
      befehl("assist_vorhanden", konto_zuletzt(tamrek_app::assist_vorhanden), "folder", "konto"),
      befehl("ki_automatisch", tamrek_app::ki_automatisch),
      befehl("ki_automatisch_setzen", tamrek_app::ki_automatisch_setzen, "an"),
      befehl("ki_gesperrt", tamrek_app::ki_gesperrt),
      befehl("ki_gesperrt_setzen", tamrek_app::ki_gesperrt_setzen, "liste"),
      befehl("ki_laenge", tamrek_app::ki_laenge),
      befehl("ki_laenge_setzen", ki_laenge_setzen, "laenge"),
      befehl("ki_umfaenge", ki_umfaenge),
      befehl("ki_umfang_setzen", ki_umfang_setzen, "konto", "umfang").fuer_sich(),
      befehl("modell_reichweite", tamrek_app::modell_reichweite),
      befehl("schreibhilfe", schreibhilfe).nebenher(),
      befehl("schreibwunsch", schreibwunsch, "anweisung", "vorlage", "konto").nebenher(),
      befehl("verbrauch", tamrek_app::verbrauch, "abMs"),
  };
}

}  // namespace tamrek
