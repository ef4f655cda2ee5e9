#include <set>

#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/ortszeit.h"
#include "mitarbeiter/speicher.h"
#include "mitarbeiter/standbild.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

using enum Auftragsstand;

struct Arbeitszeile {
  int64_t id = 0, gespraech = 0;
  Auftragsart art = Auftragsart::chat;
  bool lernt = false;
  std::string inhalt;
  FIELDS(id, gespraech, art, lernt, inhalt)
};
// An order whose card nobody has answered.
struct Unterbrochener {
  int64_t arbeit = 0, gespraech = 0;
  std::string auftrag, argumente;
  FIELDS(arbeit, gespraech, auftrag, argumente)

  // As the program notes what it has to say itself: a "ja" below it still means the card. What that is about
  // the model may not be allowed to know.
  std::string vermerk() const {
    constexpr size_t zeichen = 100;
    const std::string text = base::collapse_space(auftrag), anfang(base::first_chars(text, zeichen)),
                      was = sache(flaches_json(argumente).value_or(Json())),
                      worum = "Dein Auftrag „" + anfang + (anfang.size() < text.size() ? " …" : "") +
                              "“ blieb beim Beenden stehen: ";
    return Json::object({{"argumente", Json()},
                         {"grund", worum + "Die Freigabe" + (was.empty() ? "" : " „" + was + "“") +
                                       " wartet noch auf dich. Mit „Neu vorbereiten“ geht er weiter."},
                         {"vermerk", worum + "Eine Freigabe wartet."},
                         {"was", ""},
                         {"werkzeug", ""}})
        .write();
  }
};

// Of a job that carries an approved action: whether that is still to be done.
#define BESTAETIGT                                                                \
  "EXISTS(SELECT 1 FROM aktionen a WHERE a.id=CASE WHEN json_valid(inhalt) THEN " \
  "json_extract(inhalt,'$.aktion') END AND a.status='bestaetigt')"

// An order that has asked the user something: what he writes since goes first.
#define HAT_GEFRAGT "EXISTS(SELECT 1 FROM aktionen a WHERE a.arbeit=arbeit.id AND a.gefragt>0)"

// Of a job that nobody has asked for: it waits for its turn.
#define HINTERGRUND "status IN ('wartet','budget','pausiert') AND art IN ('ereignis','impuls')"

struct Mailstau {
  int64_t anzahl = 0;
  std::optional<int64_t> seit;
  FIELDS(anzahl, seit)
};
Result<std::string> wartende_mails(tamrek_store::Datenbank& db) {
  const auto [anzahl, seit] =
      TRY(db.one<Mailstau>("SELECT count(*),min(coalesce(json_extract(e.value,'$.empfangMs'),a.zeit)) FROM "
                           "(SELECT zeit,inhalt FROM arbeit WHERE " HINTERGRUND
                           " AND json_valid(inhalt)) a,json_each(a.inhalt,'$.ereignisse') e WHERE "
                           "json_extract(e.value,'$.art')='mail'"));
  if (!seit) return std::string();
  return (anzahl == 1 ? " Eine Mail wartet seit "
                      : " " + std::to_string(anzahl) + " Mails warten, die erste seit ") +
         ortszeit(*seit) + ".";
}

}  // namespace

Result<void> Speicher::auftrag(int64_t gespraech, Auftragsart art, const Auftrag& inhalt, int64_t now,
                               int64_t frage) {
  TRY(db_->run("INSERT INTO arbeit(art,inhalt,status,zeit,gespraech,frage) VALUES (?,?,?,?,?,?)", art,
               base::to_json(inhalt), wartet, now, gespraech, frage));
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
        "SELECT id,gespraech,art,status='lernt',inhalt FROM arbeit WHERE status IN ('wartet','lernt') AND "
        "CASE WHEN json_valid(inhalt) THEN coalesce(json_extract(inhalt,'$.bereitMs'),0) ELSE 0 END NOT "
        "BETWEEN ?1+1 AND ?1+40000000 AND CASE WHEN status='wartet' AND art IN ('freigabe','klaerung') THEN "
        "1 WHEN "
        "status='wartet' AND art='chat' THEN gespraech NOT IN (SELECT value FROM json_each(?2)) ELSE ?3=0 "
        "AND NOT EXISTS(SELECT 1 FROM meta WHERE id='nebenarbeitRuhtBis' AND CAST(wert AS INTEGER) BETWEEN "
        "?1+1 AND ?1+600000) END ORDER BY CASE WHEN status='lernt' THEN 3 WHEN art='freigabe' THEN 0 WHEN "
        "art='chat' THEN 1+" HAT_GEFRAGT " ELSE 4 END,id LIMIT 1",
        now_ms(), belegung.gespraeche, belegung.nebenher));
    if (!zeile) return std::nullopt;
    if (auto inhalt = base::from_json<Auftrag>(zeile->inhalt))
      return Arbeit{zeile->id, zeile->gespraech, zeile->art, zeile->lernt, std::move(*inhalt)};
    // One that can't be read fails alone, or no other would ever have its turn.
    TRY(db_->transaction([&]() -> Result<void> {
      TRY(beenden(zeile->id, /*gelungen=*/false));
      TRY(sagen(zeile->id, "assistent",
                "Auftrag " + std::to_string(zeile->id) +
                    " ist nicht lesbar und wurde beendet. Bitte stelle ihn bei Bedarf neu.",
                now_ms()));
      return {};
    }));
  }
}

Result<Auftragsstand> Speicher::hintergrundstand(const Einstellungen& geltende, int64_t now) {
  if (!geltende.aktiv) return pausiert;
  return TRY(aufrufe(now)) < int64_t{geltende.tageslimit} ? wartet : Auftragsstand::budget;
}

Result<void> Speicher::hintergrund_einteilen(int64_t now) {
  return db_->run("UPDATE arbeit SET status=?1 WHERE status!=?1 AND " HINTERGRUND,
                  TRY(hintergrundstand(TRY(einstellungen()), now)));
}

Result<std::optional<std::string>> Speicher::hintergrund_steht(int64_t now) {
  const auto geltende = TRY(lesbare_einstellungen());
  if (!geltende || !geltende->aktiv) return std::nullopt;
  if (TRY(hintergrundstand(*geltende, now)) == Auftragsstand::budget &&
      TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE " HINTERGRUND ")")))
    return "Tageslimit erreicht. Wartende Arbeit wird morgen fortgesetzt; das Limit kannst du im Chat "
           "anpassen." +
           TRY(wartende_mails(*db_));
  // An answer to anybody since then shows that the model is there again.
  const bool ohne_modell = TRY(
      db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE status IN ('wartet','laeuft') AND art IN "
                     "('ereignis','impuls') AND CASE WHEN json_valid(inhalt) THEN "
                     "json_extract(inhalt,'$.netzversuche')>0 AND json_extract(inhalt,'$.modellantworten')=? "
                     "END)",
                     TRY(modellantworten())));
  if (!ohne_modell) return std::nullopt;
  return "Die KI war zuletzt nicht erreichbar. Die Hintergrundarbeit wartet und versucht es von selbst "
         "wieder.";
}

Result<bool> Speicher::geht_vor(int64_t gespraech) {
  return TRY(
      db_->one<bool>("SELECT count(*)>0 AND sum(status='laeuft')=0 FROM arbeit WHERE gespraech=? AND "
                     "art='chat' AND status IN ('wartet','laeuft') AND NOT " HAT_GEFRAGT,
                     gespraech));
}

Result<bool> Speicher::spaeter_etwas() {
  return TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM arbeit WHERE status IN ('wartet','lernt'))"));
}

Result<void> Speicher::sagen(int64_t arbeit, std::string_view rolle, std::string_view text, int64_t now,
                             bool vom_modell) {
  TRY(
      db_->run("INSERT INTO nachrichten(rolle,text,zeit,vom_modell,gespraech,frage,arbeit) SELECT ?,?,?,?,"
               "gespraech,frage,id FROM arbeit WHERE id=?",
               rolle, text, now, vom_modell, arbeit));
  return {};
}

// ---- where a job stands

Result<void> Speicher::beginnen(int64_t arbeit) {
  TRY(db_->run("UPDATE arbeit SET status=? WHERE id=? AND status=?", laeuft, arbeit, wartet));
  return {};
}
Result<void> Speicher::fortsetzen(int64_t arbeit, const Auftrag& inhalt) {
  TRY(db_->run("UPDATE arbeit SET inhalt=?,status=? WHERE id=? AND status!=?", base::to_json(inhalt), wartet,
               arbeit, Auftragsstand::abgebrochen));
  return {};
}
Result<void> Speicher::vormerken(int64_t arbeit, const Auftrag& inhalt) {
  TRY(db_->run("UPDATE arbeit SET inhalt=? WHERE id=?", base::to_json(inhalt), arbeit));
  return {};
}
Result<void> Speicher::beenden(int64_t arbeit, bool gelungen) {
  TRY(db_->run("UPDATE arbeit SET status=? WHERE id=? AND status!=?",
               gelungen ? erledigt : Auftragsstand::fehler, arbeit, Auftragsstand::abgebrochen));
  return {};
}

Result<bool> Speicher::abgebrochen(int64_t arbeit) {
  const auto stand = TRY(db_->first<Auftragsstand>("SELECT status FROM arbeit WHERE id=?", arbeit));
  if (!stand) return std::unexpected("Diesen Auftrag gibt es nicht.");
  return *stand == Auftragsstand::abgebrochen;
}

Result<void> Speicher::abbrechen(int64_t gespraech, int64_t now, const std::string& noch) {
  return db_->transaction([&]() -> Result<void> {
    TRY(halbe_antwort_behalten(gespraech, now));
    // What the work on the side found in the mailboxes he has not asked for here, and it stands here only
    // because there is no other place. But a yes that he gave to it is taken back, and its card is open
    // again.
    TRY(db_->run(
        "UPDATE arbeit SET status='abgebrochen' WHERE gespraech=? AND art IN ('chat','freigabe') AND "
        "status IN ('wartet','laeuft','freigabe')",
        gespraech));
    TRY(db_->run(
        "UPDATE aktionen SET status=CASE WHEN arbeit IN (SELECT id FROM arbeit WHERE art='chat') THEN "
        "'abgelehnt' ELSE 'freigabe' END WHERE gespraech=? AND status IN ('freigabe','bestaetigt')",
        gespraech));
    TRY(nachricht(
        gespraech, "assistent",
        std::string("Die Aufträge dieses Gesprächs sind gestoppt. Was schon getan ist, steht im Gespräch; "
                    "laufende Modellaufrufe werden verworfen, bevor weitere Aktionen starten.") +
            (noch.empty() ? "" : "\n\n" + noch),
        now));
    return {};
  });
}

Result<std::optional<Json>> Speicher::live(int64_t gespraech) {
  auto stand = Json::parse(TRY(meta("live:" + std::to_string(gespraech))).value_or(""));
  if (!stand) return std::nullopt;
  const auto frage =
      TRY(db_->first<int64_t>("SELECT frage FROM arbeit WHERE id=? AND gespraech=? AND status=?",
                              (*stand)["arbeit"].int64().value_or(0), gespraech, laeuft));
  if (!frage) return std::nullopt;
  stand->set("frage", *frage);
  return std::move(*stand);
}

Result<void> Speicher::halbe_antwort_behalten(int64_t gespraech, int64_t now) {
  const auto stand = TRY(live(gespraech));
  if (!stand) return {};
  TRY(setzen("live:" + std::to_string(gespraech), ""));
  const std::string text((*stand)["text"].text_or());
  if (base::blank(text)) return {};
  return sagen((*stand)["arbeit"].int64().value_or(0), "assistent", ohne_zustimmungen(text + " …"), now,
               /*vom_modell=*/true);
}

Result<bool> Speicher::antworten(int64_t arbeit, std::string_view antwort, int64_t now) {
  return db_->transaction([&]() -> Result<bool> {
    // Nothing is learned from a sentence that the assistant has put into his mouth, or that he has pasted.
    const auto gespraech = TRY(db_->first<int64_t>(
        "UPDATE arbeit SET status=CASE WHEN json_extract(inhalt,'$.nachricht')>0 AND NOT "
        "(json_extract(inhalt,'$.vorgeschlagen') OR json_extract(inhalt,'$.eingefuegt')) THEN "
        "'lernt' ELSE 'erledigt' END WHERE id=? AND art='chat' AND status NOT IN "
        "('abgebrochen','erledigt','lernt') RETURNING gespraech",
        arbeit));
    if (!gespraech) return false;
    std::string text = TRY(mit_standbild(*this, *gespraech, ohne_zustimmungen(std::string(antwort)), now));
    if (base::blank(text))
      text = TRY(db_->one<bool>("SELECT EXISTS(SELECT 1 FROM aktionen WHERE arbeit=? AND status=?)", arbeit,
                                Aktionsstand::erledigt))
                 ? "Erledigt."
                 : "Es wurde nichts geändert.";
    TRY(sagen(arbeit, "assistent", text, now, /*vom_modell=*/true));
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
    TRY(db_->run("UPDATE aktionen SET status='bestaetigt' WHERE status='versendet'"));
    TRY(db_->run("UPDATE arbeit SET status=CASE WHEN " BESTAETIGT
                 " THEN 'wartet' ELSE 'abgelaufen' END WHERE art='freigabe' AND (status='wartet' OR "
                 "status!='abgebrochen' AND " BESTAETIGT ")"));
    TRY(db_->run(
        "UPDATE aktionen SET status='ausgang_unbekannt' WHERE status='bestaetigt' AND NOT EXISTS(SELECT 1 "
        "FROM arbeit b WHERE b.art='freigabe' AND b.status='wartet' AND json_extract(b.inhalt,'$.aktion')="
        "aktionen.id)"));
    TRY(
        db_->run("INSERT INTO nachrichten(rolle,text,zeit,gespraech,frage) SELECT 'assistent','Freigabe "
                 "'||a.id||' war beim Beenden noch nicht ausgeführt. Ich hole das jetzt "
                 "nach.',?,a.gespraech,b.frage FROM aktionen a JOIN arbeit b ON b.art='freigabe' AND "
                 "b.status='wartet' AND json_extract(b.inhalt,'$.aktion')=a.id WHERE a.status='bestaetigt'",
                 now));
    // What else ran when the process ended may or may not have happened, and no card outlives it.
    for (const int64_t jede : TRY(db_->all<int64_t>(
             "UPDATE aktionen SET status='ausgang_unbekannt' WHERE status='laeuft' RETURNING id"))) {
      TRY(klaeren_lassen(jede, now));
      TRY(rueckmeldung(jede));
    }
    for (const Unterbrochener& jeder : TRY(db_->all<Unterbrochener>(
             "SELECT b.id,b.gespraech,coalesce(json_extract(b.inhalt,'$.text'),''),a.argumente FROM aktionen "
             "a JOIN "
             "arbeit b ON b.id=a.arbeit WHERE a.status='freigabe' AND b.art='chat' AND json_valid(b.inhalt) "
             "ORDER BY a.id")))
      TRY(db_->run("INSERT INTO nachrichten(rolle,text,zeit,gespraech,arbeit) VALUES ('aktion',?,?,?,?)",
                   jeder.vermerk(), now, jeder.gespraech, jeder.arbeit));
    TRY(db_->run("UPDATE aktionen SET status='abgelaufen' WHERE status='freigabe'"));

    // Decided and finished, but the job that asked has not heard of it.
    TRY(db_->run(
        "UPDATE arbeit SET status='wartet' WHERE status='freigabe' AND (SELECT status FROM aktionen WHERE "
        "arbeit=arbeit.id AND gefragt>0 ORDER BY id DESC LIMIT 1) IN ('erledigt','abgelehnt')"));

    // Whatever can go on says nothing about it.
    const auto unterbrochen = TRY(db_->all<int64_t>(
        "UPDATE arbeit SET status='unterbrochen' WHERE status='laeuft' AND (art='freigabe' OR EXISTS(SELECT "
        "1 FROM aktionen WHERE arbeit=arbeit.id AND status IN ('ausgang_unbekannt','ausgang_pruefen'))) "
        "RETURNING gespraech"));
    TRY(db_->run("UPDATE arbeit SET status='wartet' WHERE status='laeuft'"));
    for (const int64_t jedes : std::set(unterbrochen.begin(), unterbrochen.end()))
      TRY(nachricht(
          jedes, "assistent",
          "Eine Arbeit wurde beim Beenden unterbrochen. Vielleicht ist sie ausgeführt: Bitte sieh nach, ich "
          "wiederhole sie nicht automatisch.",
          now));
    return {};
  });
}

}  // namespace tamrek::mitarbeiter
