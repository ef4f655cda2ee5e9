#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

struct Arbeitszeile {
  int64_t id = 0;
  std::string art, inhalt;
  int64_t gespraech = 0;
  FIELDS(id, art, inhalt, gespraech)
};
struct Ausgang {
  int64_t aktion = 0;
  std::string status, ergebnis;
  FIELDS(aktion, status, ergebnis)
};

}  // namespace

Ergebnis<void> Speicher::auftrag(std::string_view art, const Json& inhalt, int64_t now) {
  TRY(db_->run("INSERT INTO arbeit(art,inhalt,zeit,gespraech) VALUES (?,?,?,?)", art, inhalt.write(), now,
               gespraech));
  return {};
}

Ergebnis<void> Speicher::modell_fehlt_bis(int64_t zeit) {
  return setzen("modellFehltBis", std::to_string(zeit));
}
Ergebnis<bool> Speicher::modell_fehlt() {
  // A clock that was set back must not make the pause longer.
  return TRY(
      db_->one<bool>("SELECT EXISTS(SELECT 1 FROM meta WHERE id='modellFehltBis' AND CAST(wert AS "
                     "INTEGER) BETWEEN ?1+1 AND ?1+600000)",
                     now_ms()));
}
Ergebnis<void> Speicher::modell_ist_da() {
  TRY(db_->run("DELETE FROM meta WHERE id='modellFehltBis'"));
  return {};
}

Ergebnis<std::optional<Arbeit>> Speicher::naechster() {
  // Approved actions go first, then what the user waits for.
  const bool modell_da = !TRY(modell_fehlt());
  for (;;) {
    const auto zeile = TRY(db_->first<Arbeitszeile>(
        "SELECT id,art,inhalt,gespraech FROM arbeit WHERE status='wartet' AND CASE WHEN json_valid(inhalt) "
        "THEN coalesce(json_extract(inhalt,'$.bereitMs'),0) ELSE 0 END<=? AND (? OR art IN "
        "('freigabe','chat')) ORDER BY CASE art WHEN 'freigabe' "
        "THEN 0 WHEN 'chat' THEN 1 ELSE 2 END,id LIMIT 1",
        now_ms(), modell_da));
    if (!zeile) return std::nullopt;
    auto inhalt = Json::parse(zeile->inhalt);
    if (inhalt && inhalt->is_object()) {
      inhalt->set("gespraech", zeile->gespraech);
      return Arbeit{zeile->id, zeile->art, std::move(*inhalt)};
    }
    // One that can't be read fails alone, or no other would ever have its turn.
    TRY(db_->transaction([&]() -> Ergebnis<void> {
      TRY(status(zeile->id, "fehler"));
      TRY(db_->run("INSERT INTO nachrichten(rolle,text,zeit,gespraech) VALUES('assistent',?,?,?)",
                   "Auftrag " + std::to_string(zeile->id) +
                       " ist nicht lesbar und wurde beendet. Bitte stelle ihn bei Bedarf neu.",
                   now_ms(), zeile->gespraech));
      return {};
    }));
  }
}

Ergebnis<void> Speicher::fortsetzen(int64_t arbeit, const Json& inhalt) {
  TRY(db_->run("UPDATE arbeit SET inhalt=?,status='wartet' WHERE id=? AND status!='abgebrochen'",
               inhalt.write(), arbeit));
  return {};
}
Ergebnis<void> Speicher::status(int64_t arbeit, std::string_view status) {
  TRY(db_->run("UPDATE arbeit SET status=? WHERE id=? AND status!='abgebrochen'", status, arbeit));
  return {};
}

Ergebnis<bool> Speicher::abgebrochen(int64_t arbeit) {
  const auto ja = TRY(db_->first<bool>("SELECT status='abgebrochen' FROM arbeit WHERE id=?", arbeit));
  if (!ja) return std::unexpected("Diesen Auftrag gibt es nicht.");
  return *ja;
}

Ergebnis<void> Speicher::abbrechen(int64_t now) {
  return db_->transaction([&]() -> Ergebnis<void> {
    TRY(
        db_->run("UPDATE arbeit SET status='abgebrochen' WHERE gespraech=? AND status IN "
                 "('wartet','laeuft','freigabe','budget','pausiert')",
                 gespraech));
    TRY(db_->run(
        "UPDATE aktionen SET status='abgelehnt' WHERE gespraech=? AND status IN ('freigabe','bestaetigt')",
        gespraech));
    TRY(setzen("live:" + std::to_string(gespraech), ""));
    TRY(nachricht("assistent",
                  "Die Aufträge dieses Gesprächs sind gestoppt. Bereits ausgelöste Aktionen stehen im "
                  "Protokoll; laufende Modellaufrufe werden verworfen, bevor weitere Aktionen starten.",
                  now));
    return {};
  });
}

Ergebnis<std::optional<Json>> Speicher::live() {
  auto stand = Json::parse(TRY(meta("live:" + std::to_string(gespraech))).value_or(""));
  if (!stand) return std::nullopt;
  if (!TRY(
          db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE id=? AND gespraech=? AND status='laeuft')",
                         (*stand)["arbeit"].int64().value_or(0), gespraech)))
    return std::nullopt;
  return std::move(*stand);
}

Ergebnis<bool> Speicher::antworten(int64_t arbeit, std::string_view antwort, int64_t now) {
  return db_->transaction([&]() -> Ergebnis<bool> {
    if (!TRY(db_->changed("UPDATE arbeit SET status='erledigt' WHERE id=? AND gespraech=? AND art='chat' AND "
                          "status NOT IN ('abgebrochen','erledigt')",
                          arbeit, gespraech)))
      return false;
    TRY(db_->run(
        "INSERT INTO nachrichten(rolle,text,zeit,gespraech,arbeit) VALUES('assistent',?,?,?,?)",
        base::blank(antwort) ? "Erledigt; siehe Aktionsprotokoll." : ohne_zustimmungen(std::string(antwort)),
        now, gespraech, arbeit));
    return true;
  });
}

Ergebnis<void> Speicher::wiederanlauf(int64_t now) {
  // All of it or nothing: the chat reads the same tables, and the process may end again at any moment.
  return db_->transaction([&]() -> Ergebnis<void> {
    TRY(db_->run("DELETE FROM meta WHERE id LIKE 'live:%'"));
    // "Vemra denkt …": not any more.
    TRY(db_->run("UPDATE meta SET wert='Bereit' WHERE id='status' AND wert LIKE 'Vemra %'"));
    const auto unterbrochene =
        TRY(db_->all<int64_t>("SELECT DISTINCT gespraech FROM arbeit WHERE status='laeuft'"));
    TRY(db_->run("UPDATE arbeit SET status='unterbrochen' WHERE status='laeuft'"));
    // What ran when the process ended may or may not have happened, and no approval outlives it.
    TRY(db_->run("UPDATE aktionen SET status='ausgang_unbekannt' WHERE status='laeuft'"));
    // Where the user had already said yes, he has to know.
    TRY(db_->run(
        "INSERT INTO nachrichten(rolle,text,zeit,gespraech) SELECT 'assistent','Freigabe '||id||' ist beim "
        "Beenden verfallen; die Aktion wurde nicht ausgeführt. Bitte bei Bedarf neu vorbereiten lassen.',?,"
        "gespraech FROM aktionen WHERE status='bestaetigt'",
        now));
    TRY(db_->run("UPDATE aktionen SET status='abgelaufen' WHERE status IN ('freigabe','bestaetigt')"));
    TRY(db_->run("UPDATE arbeit SET status='abgelaufen' WHERE art='freigabe' AND status='wartet'"));

    // Decided and finished, but the job that asked has not heard of it. What it did before it asked doesn't
    // count: it knows that, and what it waits for has not been done.
    for (const Ausgang& jeder : TRY(db_->all<Ausgang>(
             "SELECT a.id,a.status,a.ergebnis FROM aktionen a JOIN arbeit b ON b.id=a.arbeit "
             "WHERE b.status='freigabe' AND a.status IN ('erledigt','abgelehnt') AND a.id=(SELECT max(id) "
             "FROM "
             "aktionen WHERE arbeit=b.id)")))
      TRY(rueckmeldung(jeder.aktion,
                       Json::object({{"status", jeder.status},
                                     {"ergebnis", flaches_json(jeder.ergebnis).value_or(Json())},
                                     {"hinweis", "Bereits bearbeitet. Nicht wiederholen."}})));

    TRY(
        db_->run("UPDATE arbeit SET status='wartet' WHERE status='unterbrochen' AND art!='freigabe' AND NOT "
                 "EXISTS(SELECT 1 FROM aktionen WHERE arbeit=arbeit.id AND status IN "
                 "('ausgang_unbekannt','ausgang_pruefen'))"));
    for (const int64_t jedes : unterbrochene) {
      gespraech = jedes;
      TRY(nachricht("assistent",
                    "Eine Arbeit wurde beim Beenden unterbrochen. Bitte das Aktionsprotokoll prüfen; ich "
                    "wiederhole Schreibaktionen nicht automatisch.",
                    now));
    }
    gespraech = 1;
    return {};
  });
}

}  // namespace tamrek::mitarbeiter
