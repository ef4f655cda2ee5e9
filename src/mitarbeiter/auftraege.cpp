#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/speicher.h"
#include "mitarbeiter/standbild.h"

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

// Of a job that carries an approved action: whether that is still to be done.
#define BESTAETIGT                                                                \
  "EXISTS(SELECT 1 FROM aktionen a WHERE a.id=CASE WHEN json_valid(inhalt) THEN " \
  "json_extract(inhalt,'$.aktion') END AND a.status='bestaetigt')"

}  // namespace

Result<void> Speicher::auftrag(std::string_view art, const Json& inhalt, int64_t now) {
  TRY(db_->run("INSERT INTO arbeit(art,inhalt,zeit,gespraech) VALUES (?,?,?,?)", art, inhalt.write(), now,
               gespraech));
  return {};
}

Result<void> Speicher::nebenarbeit_ruht_bis(int64_t zeit) {
  return setzen("nebenarbeitRuhtBis", std::to_string(zeit));
}
Result<void> Speicher::nebenarbeit_geht_weiter() {
  return db_->transaction([&]() -> Result<void> {
    TRY(db_->run("DELETE FROM meta WHERE id='nebenarbeitRuhtBis'"));
    TRY(
        db_->run("UPDATE arbeit SET inhalt=json_set(inhalt,'$.bereitMs',0) WHERE status='wartet' AND CASE "
                 "WHEN json_valid(inhalt) THEN json_extract(inhalt,'$.netzversuche')>0 END"));
    return setzen("status", "Bereit");
  });
}
Result<void> Speicher::modell_hat_geantwortet() {
  TRY(db_->run("DELETE FROM meta WHERE id='nebenarbeitRuhtBis'"));
  TRY(
      db_->run("INSERT INTO meta VALUES('modellantworten','1') ON CONFLICT(id) DO UPDATE SET "
               "wert=CAST(wert AS INTEGER)+1"));
  return {};
}
Result<int64_t> Speicher::modellantworten() {
  return TRY(
      db_->one<int64_t>("SELECT coalesce((SELECT CAST(wert AS INTEGER) FROM meta WHERE "
                        "id='modellantworten'),0)"));
}

Result<std::optional<Arbeit>> Speicher::naechster(const Belegung& belegung) {
  for (;;) {
    // Approved actions go first, then what the user waits for, then what he has told. A clock that was set
    // back must not make a pause longer, so one that lies too far ahead counts as over.
    const auto zeile = TRY(db_->first<Arbeitszeile>(
        "SELECT id,CASE status WHEN 'lernt' THEN 'lernen' ELSE art END AS was,inhalt,gespraech FROM arbeit "
        "WHERE status IN ('wartet','lernt') AND CASE WHEN json_valid(inhalt) THEN "
        "coalesce(json_extract(inhalt,'$.bereitMs'),0) ELSE 0 END NOT BETWEEN ?1+1 AND ?1+40000000 AND CASE "
        "WHEN status='wartet' AND art='freigabe' THEN 1 WHEN status='wartet' AND art='chat' THEN gespraech "
        "NOT IN (SELECT value FROM json_each(?2)) ELSE ?3=0 AND NOT EXISTS(SELECT 1 FROM meta WHERE "
        "id='nebenarbeitRuhtBis' AND CAST(wert AS INTEGER) BETWEEN ?1+1 AND ?1+600000) END ORDER BY CASE was "
        "WHEN 'freigabe' THEN 0 WHEN 'chat' THEN 1 WHEN 'lernen' THEN 2 ELSE 3 END,id LIMIT 1",
        now_ms(), base::to_json(belegung.gespraeche), belegung.nebenher));
    if (!zeile) return std::nullopt;
    auto inhalt = Json::parse(zeile->inhalt);
    if (inhalt && inhalt->is_object()) {
      inhalt->set("gespraech", zeile->gespraech);
      return Arbeit{zeile->id, zeile->art, std::move(*inhalt)};
    }
    // One that can't be read fails alone, or no other would ever have its turn.
    TRY(db_->transaction([&]() -> Result<void> {
      TRY(status(zeile->id, "fehler"));
      TRY(db_->run("INSERT INTO nachrichten(rolle,text,zeit,gespraech) VALUES('assistent',?,?,?)",
                   "Auftrag " + std::to_string(zeile->id) +
                       " ist nicht lesbar und wurde beendet. Bitte stelle ihn bei Bedarf neu.",
                   now_ms(), zeile->gespraech));
      return {};
    }));
  }
}

Result<bool> Speicher::spaeter_etwas() {
  return TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE status IN ('wartet','lernt'))"));
}

Result<void> Speicher::fortsetzen(int64_t arbeit, const Json& inhalt) {
  TRY(db_->run("UPDATE arbeit SET inhalt=?,status='wartet' WHERE id=? AND status!='abgebrochen'",
               inhalt.write(), arbeit));
  return {};
}
Result<void> Speicher::vormerken(int64_t arbeit, const Json& inhalt) {
  TRY(db_->run("UPDATE arbeit SET inhalt=? WHERE id=?", inhalt.write(), arbeit));
  return {};
}
Result<void> Speicher::status(int64_t arbeit, std::string_view status) {
  TRY(db_->run("UPDATE arbeit SET status=? WHERE id=? AND status!='abgebrochen'", status, arbeit));
  return {};
}

Result<bool> Speicher::abgebrochen(int64_t arbeit) {
  const auto ja = TRY(db_->first<bool>("SELECT status='abgebrochen' FROM arbeit WHERE id=?", arbeit));
  if (!ja) return std::unexpected("Diesen Auftrag gibt es nicht.");
  return *ja;
}

Result<void> Speicher::abbrechen(int64_t now) {
  return db_->transaction([&]() -> Result<void> {
    // What the work on the side found in the mailboxes he has not asked for here, and it stands here only
    // because there is no other place. But a yes that he gave to it is taken back, and its card is open
    // again.
    TRY(db_->run(
        "UPDATE arbeit SET status='abgebrochen' WHERE gespraech=? AND art IN ('chat','freigabe') AND "
        "status IN ('wartet','laeuft','freigabe','budget','pausiert')",
        gespraech));
    TRY(db_->run(
        "UPDATE aktionen SET status=CASE WHEN arbeit IN (SELECT id FROM arbeit WHERE art='chat') THEN "
        "'abgelehnt' ELSE 'freigabe' END WHERE gespraech=? AND status IN ('freigabe','bestaetigt')",
        gespraech));
    TRY(setzen("live:" + std::to_string(gespraech), ""));
    TRY(nachricht("assistent",
                  "Die Aufträge dieses Gesprächs sind gestoppt. Was schon getan ist, steht im Gespräch; "
                  "laufende Modellaufrufe werden verworfen, bevor weitere Aktionen starten.",
                  now));
    return {};
  });
}

Result<std::optional<Json>> Speicher::live() {
  auto stand = Json::parse(TRY(meta("live:" + std::to_string(gespraech))).value_or(""));
  if (!stand) return std::nullopt;
  if (!TRY(
          db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE id=? AND gespraech=? AND status='laeuft')",
                         (*stand)["arbeit"].int64().value_or(0), gespraech)))
    return std::nullopt;
  return std::move(*stand);
}

Result<bool> Speicher::antworten(int64_t arbeit, std::string_view antwort, int64_t now) {
  return db_->transaction([&]() -> Result<bool> {
    // Nothing is learned from a sentence that the assistant has put into his mouth, or that he has pasted.
    if (!TRY(db_->changed(
            "UPDATE arbeit SET status=CASE WHEN json_extract(inhalt,'$.nachricht')>=0 AND "
            "coalesce(json_extract(inhalt,'$.vorgeschlagen'),json_extract(inhalt,'$.eingefuegt')) "
            "IS NULL THEN 'lernt' ELSE 'erledigt' END "
            "WHERE id=? AND gespraech=? AND art='chat' AND "
            "status NOT IN ('abgebrochen','erledigt','lernt')",
            arbeit, gespraech)))
      return false;
    std::string text = TRY(mit_standbild(*this, ohne_zustimmungen(std::string(antwort)), now));
    if (base::blank(text))
      text = TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM aktionen WHERE arbeit=? AND status='erledigt')",
                                arbeit))
                 ? "Erledigt."
                 : "Es wurde nichts geändert.";
    TRY(db_->run(
        "INSERT INTO nachrichten(rolle,text,zeit,gespraech,arbeit,frage) VALUES('assistent',?,?,?,?,?)", text,
        now, gespraech, arbeit, frage));
    return true;
  });
}

Result<void> Speicher::wiederanlauf(int64_t now) {
  // All of it or nothing: the chat reads the same tables, and the process may end again at any moment.
  return db_->transaction([&]() -> Result<void> {
    TRY(db_->run("DELETE FROM meta WHERE id LIKE 'live:%'"));
    // "Vemra denkt …": not any more.
    TRY(db_->run("UPDATE meta SET wert='Bereit' WHERE id='status' AND wert LIKE 'Vemra %'"));
    // Approved, and it has not happened yet or happens only once: the user's yes still holds.
    TRY(
        db_->run("UPDATE aktionen SET status='bestaetigt',ergebnis=NULL WHERE status='laeuft' AND "
                 "ergebnis='\"wiederholbar\"'"));
    TRY(db_->run("UPDATE arbeit SET status=CASE WHEN " BESTAETIGT
                 " THEN 'wartet' ELSE 'abgelaufen' END WHERE art='freigabe' AND (status='wartet' OR "
                 "status!='abgebrochen' AND " BESTAETIGT ")"));
    TRY(db_->run(
        "UPDATE aktionen SET status='ausgang_unbekannt' WHERE status='bestaetigt' AND NOT EXISTS(SELECT 1 "
        "FROM arbeit b WHERE b.art='freigabe' AND b.status='wartet' AND json_extract(b.inhalt,'$.aktion')="
        "aktionen.id)"));
    TRY(db_->run(
        "INSERT INTO nachrichten(rolle,text,zeit,gespraech) SELECT 'assistent','Freigabe '||id||' war beim "
        "Beenden noch nicht ausgeführt. Ich hole das jetzt nach.',?,gespraech FROM aktionen WHERE "
        "status='bestaetigt'",
        now));

    const auto unterbrochene = TRY(db_->all<int64_t>("SELECT id FROM arbeit WHERE status='laeuft'"));
    TRY(db_->run("UPDATE arbeit SET status='unterbrochen' WHERE status='laeuft'"));
    // What else ran when the process ended may or may not have happened, and no card outlives it.
    TRY(db_->run("UPDATE aktionen SET status='ausgang_unbekannt' WHERE status='laeuft'"));
    TRY(db_->run("UPDATE aktionen SET status='abgelaufen' WHERE status='freigabe'"));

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
    // Whatever goes on says nothing about it.
    for (const int64_t jedes :
         TRY(db_->all<int64_t>("SELECT DISTINCT gespraech FROM arbeit WHERE status='unterbrochen' AND id IN "
                               "(SELECT value FROM json_each(?))",
                               base::to_json(unterbrochene)))) {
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
