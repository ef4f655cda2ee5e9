#include "mitarbeiter/vergessen.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/worte.h"
#include "store/protokoll.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Sql;

namespace {

// A key of meta: the files are still to be overwritten. Each deletion leaves another value there.
constexpr const char* spuren = "gedaechtnisSpuren";

// JSON as it stands in a text of other JSON.
std::string eingebettet(const std::string& json) {
  const std::string text = Json(json).write();
  return text.substr(1, text.size() - 2);
}

// What the memory's own tools have been told and have answered. The same words elsewhere are somebody's
// address or the text of a letter, and nobody has asked to forget those.
#define VOM_GEDAECHTNIS(werkzeug) "(" werkzeug " GLOB 'gedaechtnis.*' OR " werkzeug " GLOB 'auftrag.*')"
bool vom_gedaechtnis(const Json& ruf) {
  const std::string werkzeug = ruf["werkzeug"].text_or();
  return werkzeug.starts_with("gedaechtnis.") || werkzeug.starts_with("auftrag.") ||
         werkzeug == "mitarbeiter.stand";  // which lists what those did
}

// JSON without a text that is to be forgotten. Results of tools are texts of it.
Json ersetzt(const std::string& text, const Json& inhalt) {
  const std::string wert = Json(text).write(), leer = R"("[vergessen]")";
  const std::string neu =
      base::replace_all(base::replace_all(inhalt.write(), wert, leer), eingebettet(wert), eingebettet(leer));
  return Json::parse(neu).value_or(Json());
}

// ---- what is whose

// Whether JSON names one of these mailboxes as where something lies. Results of tools are texts in it.
class Postfachnennung {
public:
  explicit Postfachnennung(const std::vector<std::string>& konten) {
    for (const std::string& konto : konten) {
      const std::string glied = R"("konto":)" + Json(konto).write();
      merkmale_.push_back(eingebettet(glied));
      merkmale_.push_back(glied);
    }
  }
  bool in_text(std::string_view text) const {
    return std::ranges::any_of(merkmale_, [&](const std::string& jedes) { return text.contains(jedes); });
  }
  bool in(const Json& wert) const { return !wert.is_null() && in_text(wert.write()); }

private:
  std::vector<std::string> merkmale_;
};

struct Arbeitszeile {
  int64_t id = 0, gespraech = 0, frage = 0;
  Auftragsart art = Auftragsart::chat;
  Auftragsstand status = Auftragsstand::wartet;
  std::string inhalt;
  FIELDS(id, gespraech, frage, art, status, inhalt)

  bool offen() const {
    using enum Auftragsstand;
    return status == wartet || status == laeuft || status == freigabe || status == budget ||
           status == pausiert;
  }
  Auftrag auftrag() const { return base::from_json<Auftrag>(inhalt).value_or(Auftrag()); }
};
constexpr Sql alle_arbeiten = "SELECT id,gespraech,frage,art,status,inhalt FROM arbeit ORDER BY id";

// A job without what it has from some mailboxes.
struct Rest {
  Auftrag inhalt;
  bool erzaehlt = false;  // what it took out may have got into its answers
};
Rest ohne(Auftrag inhalt, const Postfachnennung& fremd) {
  Rest rest;
  for (Json* teil : {&inhalt.ausstehend, &inhalt.erinnerungsTreffer})
    if (fremd.in(*teil)) *teil = nullptr;
  if (fremd.in(inhalt.kontext)) {
    inhalt.kontext = nullptr;
    rest.erzaehlt = true;
  }
  if (const Json& alle = inhalt.ereignisse; alle.is_list()) {
    Json andere = Json::list();
    for (size_t i = 0; i < alle.size(); ++i)
      if (!fremd.in(alle.at(i))) andere.push_back(alle.at(i));
    rest.erzaehlt |= andere.size() < alle.size();
    inhalt.ereignisse = std::move(andere);
  }
  Json andere = Json::list();
  for (size_t i = 0; i < inhalt.dialog.size(); i += 2) {  // a call and its result
    const Json &ruf = inhalt.dialog.at(i),
               ergebnis = i + 1 < inhalt.dialog.size() ? inhalt.dialog.at(i + 1) : Json();
    if (fremd.in(ruf) || fremd.in(ergebnis)) {
      rest.erzaehlt |= ruf["werkzeug"] != Json("mail.ordner");  // which lists them all
      continue;
    }
    andere.push_back(ruf);
    if (!ergebnis.is_null()) andere.push_back(ergebnis);
  }
  inhalt.dialog = std::move(andere);
  rest.inhalt = std::move(inhalt);
  return rest;
}

// Wherever the assistant's database keeps what it had remembered.
Result<void> gemerktes_tilgen(Speicher& speicher, const std::string& text) {
  auto& db = speicher.db();
  const std::string wert = Json(text).write(), leer = R"("[vergessen]")";
  for (const Sql& jede :
       {Sql("UPDATE aktionen SET argumente=replace(replace(argumente,?1,?2),?3,?4),"
            "ergebnis=replace(replace(ergebnis,?1,?2),?3,?4) WHERE " VOM_GEDAECHTNIS("werkzeug")),
        Sql("UPDATE gedaechtnis_objekte SET inhalt=replace(replace(inhalt,?1,?2),?3,?4) "
            "WHERE instr(inhalt,?1) OR instr(inhalt,?3)"),
        Sql("UPDATE nachrichten SET text=replace(replace(text,?1,?2),?3,?4) WHERE rolle IN ('freigabe',"
            "'aktion') AND CASE WHEN json_valid(text) THEN " VOM_GEDAECHTNIS(
                "json_extract(text,'$.werkzeug')") " END")})
    TRY(db.run(jede, wert, leer, eingebettet(wert), eingebettet(leer)));
  std::vector<Arbeitszeile> arbeiten;
  TRY(db.each(alle_arbeiten, [&](tamrek_store::Row& row) {
    Arbeitszeile arbeit;
    row.read(arbeit);
    if (arbeit.inhalt.contains(wert) || arbeit.inhalt.contains(eingebettet(wert)))
      arbeiten.push_back(std::move(arbeit));
  }));
  for (const Arbeitszeile& jede : arbeiten) {
    const auto auftrag = base::from_json<Auftrag>(jede.inhalt);
    if (!auftrag) continue;
    Auftrag inhalt = ohne_vergessenes(*auftrag, text);
    if (!jede.offen() && inhalt.text.contains(text)) inhalt.text = "[vergessen]";
    TRY(speicher.vormerken(jede.id, inhalt));
  }
  return {};
}

}  // namespace

Result<Herkunft> herkunft(Speicher& speicher, const std::vector<std::string>& konten,
                          const std::vector<int64_t>& eigenstaendige) {
  Herkunft gefunden;
  const Postfachnennung fremd(konten);
  std::set<int64_t> zuletzt;  // conversations whose last answer was one of them
  TRY(speicher.db().each(alle_arbeiten, [&](tamrek_store::Row& row) {
    Arbeitszeile arbeit;
    row.read(arbeit);
    if (ohne_modell(arbeit.art)) return;
    const bool las = arbeit.inhalt.contains(R"("werkzeug":)") || arbeit.art != Auftragsart::chat;
    const bool nennt_sie = fremd.in_text(arbeit.inhalt);
    // What comes after it may still repeat what was said before.
    if (!las && !nennt_sie && std::ranges::count(eigenstaendige, arbeit.id)) return;
    const bool ihres =
        nennt_sie ? ohne(arbeit.auftrag(), fremd).erzaehlt : !las && zuletzt.contains(arbeit.gespraech);
    if (!ihres) {
      zuletzt.erase(arbeit.gespraech);
      return;
    }
    zuletzt.insert(arbeit.gespraech);
    gefunden.arbeiten.push_back(arbeit.id);
    for (const int64_t frage : {arbeit.auftrag().nachricht, arbeit.frage})
      if (frage > 0) gefunden.fragen.push_back(frage);
  }));
  return gefunden;
}

namespace {

// Orders in the chat that `tun` ends get an answer: the user waits for one.
template <class F>
Result<void> beendete_beantworten(Speicher& speicher, const char* grund, int64_t jetzt, F&& tun) {
  auto& db = speicher.db();
  const auto offene =
      TRY(db.all<int64_t>("SELECT id FROM arbeit WHERE art='chat' AND status IN "
                          "('wartet','laeuft','freigabe')"));
  TRY(tun());
  return db.run(
      "INSERT INTO nachrichten(rolle,text,zeit,gespraech,frage) SELECT 'assistent',?2,?3,gespraech,"
      "frage FROM arbeit WHERE status='abgebrochen' AND id IN (SELECT value FROM json_each(?1)) ORDER BY id",
      base::to_json(offene), std::string(grund) + " Deshalb habe ich diesen Auftrag beendet.", jetzt);
}

// Jobs that still wait end; news of other mailboxes goes on in a job of its own.
Result<void> arbeiten_bereinigen(Speicher& speicher, const Postfachnennung& fremd, int64_t jetzt,
                                 bool nur_offene = false) {
  auto& db = speicher.db();
  std::vector<Arbeitszeile> betroffene;
  TRY(db.each(alle_arbeiten, [&](tamrek_store::Row& row) {
    Arbeitszeile arbeit;
    row.read(arbeit);
    if (fremd.in_text(arbeit.inhalt) && (arbeit.offen() || !nur_offene))
      betroffene.push_back(std::move(arbeit));
  }));
  for (const Arbeitszeile& jede : betroffene) {
    const Auftrag rest = ohne(jede.auftrag(), fremd).inhalt;
    if (jede.offen() && rest.ereignisse.size() > 0)
      TRY(speicher.auftrag(jede.gespraech, jede.art, rest, jetzt, jede.frage));
    TRY(db.run("UPDATE arbeit SET inhalt=?,status=CASE WHEN ? THEN 'abgebrochen' ELSE status END WHERE id=?",
               base::to_json(rest), jede.offen(), jede.id));
  }
  return {};
}

// Parameters: the jobs and the questions of herkunft(), and how JSON names the mailbox.
#define WEG "WITH weg(arbeiten,fragen,konto) AS (VALUES(?1,?2,?3)) "
#define IHRE_ARBEITEN "(SELECT value FROM weg,json_each(arbeiten))"
#define IHRE_FRAGEN "(SELECT value FROM weg,json_each(fragen))"
#define NENNT_ES(text) "instr(" text ",(SELECT konto FROM weg))"
#define IHRE_AKTIONEN "(arbeit IN " IHRE_ARBEITEN " OR " NENNT_ES("argumente") ")"
#define IHRE_NACHRICHTEN "(arbeit IN " IHRE_ARBEITEN " OR frage IN " IHRE_FRAGEN " OR " NENNT_ES("text") ")"

// Memories from those jobs, also when the user had to allow them, and those that such a job has changed. What
// he told it himself isn't theirs.
#define IHR_WISSEN                                                                                        \
  "(EXISTS(SELECT 1 FROM arbeit a LEFT JOIN aktionen k ON k.arbeit=a.id LEFT JOIN arbeit f ON "           \
  "f.art='freigabe' AND json_extract(f.inhalt,'$.aktion')=k.id WHERE a.id IN " IHRE_ARBEITEN              \
  " AND (wissen.art='erinnerung' AND wissen.quelle IN (a.art||' · Auftrag '||a.id,'freigabe · Auftrag " \
  "'||f.id) OR "                                                                                          \
  "k.werkzeug='gedaechtnis.aendern' AND json_extract(k.argumente,'$.id')=wissen.id AND "                  \
  "json_extract(k.argumente,'$.text')=wissen.text) AND NOT "                                              \
  "instr(coalesce(json_extract(a.inhalt,'$.text'),''),wissen.text)))"

// Another memory may get the number of a deleted one.
#define NUMMERN_FREIGEBEN \
  "DELETE FROM gedaechtnis_entfernt WHERE art='wissen' AND id NOT IN (SELECT id FROM wissen)"

constexpr Sql aussagen[] = {
    NUMMERN_FREIGEBEN,
    // Approved or shown, but not done: neither the card nor the job that waits for it goes on.
    WEG "UPDATE arbeit SET status='abgebrochen' WHERE status IN ('freigabe','wartet') AND EXISTS(SELECT 1 "
        "FROM aktionen a WHERE a.status IN ('freigabe','bestaetigt') AND " NENNT_ES(
            "a.argumente") " AND (a.arbeit=arbeit.id OR arbeit.art='freigabe' AND "
                           "json_extract(inhalt,'$.aktion')=a.id))",
    WEG "UPDATE aktionen SET argumente='{}',ergebnis=NULL,status=CASE WHEN status IN "
        "('freigabe','bestaetigt') THEN 'abgelehnt' ELSE status END WHERE " IHRE_AKTIONEN,
    // A summary of what is taken out would bring it back; without it the messages count again.
    WEG "DELETE FROM nachrichten WHERE rolle='zusammenfassung' AND EXISTS(SELECT 1 FROM "
        "gedaechtnis_abschnitte a JOIN nachrichten n ON n.gespraech=a.gespraech AND n.id BETWEEN a.von AND "
        "a.bis WHERE a.gespraech=nachrichten.gespraech AND instr(nachrichten.text,'Nachrichten '||a.von||'–'"
        "||a.bis||'.') AND n.rolle='assistent' AND (n.arbeit IN " IHRE_ARBEITEN
        " OR n.frage IN " IHRE_FRAGEN "))",
    WEG "DELETE FROM gedaechtnis_abschnitte WHERE EXISTS(SELECT 1 FROM nachrichten n WHERE "
        "n.gespraech=gedaechtnis_abschnitte.gespraech AND n.id BETWEEN von AND bis AND n.rolle='assistent' "
        "AND (n.arbeit IN " IHRE_ARBEITEN " OR n.frage IN " IHRE_FRAGEN "))",
    WEG "DELETE FROM nachrichten WHERE rolle IN ('freigabe','quellen','fortschritt','aktion') "
        "AND " IHRE_NACHRICHTEN,
    WEG "DELETE FROM nachrichten WHERE rolle='freigabe' AND json_valid(text) AND json_extract(text,'$.id') IN "
        "(SELECT id FROM aktionen WHERE arbeit IN " IHRE_ARBEITEN ")",
    WEG "UPDATE nachrichten SET text='Diese Antwort gehörte zu einem Postfach, das du entfernt hast.' WHERE "
        "rolle='assistent' AND " IHRE_NACHRICHTEN,
    // The row stays, so that nothing else ever gets its number.
    WEG "INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'objekt',id FROM gedaechtnis_objekte WHERE arbeit "
        "IN " IHRE_ARBEITEN " OR " NENNT_ES("inhalt"),
    WEG "UPDATE gedaechtnis_objekte SET inhalt='',hash='entfernt:'||id WHERE arbeit IN " IHRE_ARBEITEN
        " OR " NENNT_ES("inhalt"),
};

}  // namespace

Result<void> postfach_vergessen(Speicher& speicher, const std::string& konto, int64_t jetzt) {
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    const std::string nennung = R"("konto":)" + Json(konto).write();
    const auto woanders_getan =
        TRY(db.all<int64_t>("SELECT DISTINCT arbeit FROM aktionen WHERE status='erledigt' AND "
                            "instr(argumente,'\"konto\":') AND NOT instr(argumente,?)",
                            nennung));
    const Herkunft ihre = TRY(herkunft(speicher, {konto}, woanders_getan));
    const std::string arbeiten = base::to_json(ihre.arbeiten), fragen = base::to_json(ihre.fragen);
    const auto gemerkt = TRY(db.all<std::string>(WEG "DELETE FROM wissen WHERE " IHR_WISSEN " RETURNING text",
                                                 arbeiten, fragen, nennung));
    for (const std::string& text : gemerkt) TRY(gemerktes_tilgen(speicher, text));
    TRY(beendete_beantworten(speicher, "Das Postfach, um das es hier ging, hast du entfernt.", jetzt,
                             [&]() -> Result<void> {
                               for (const Sql& jede : aussagen) TRY(db.run(jede, arbeiten, fragen, nennung));
                               return arbeiten_bereinigen(speicher, Postfachnennung({konto}), jetzt);
                             }));
    TRY(db.run("DELETE FROM gesehen WHERE konto=?", konto));
    TRY(
        db.run("DELETE FROM meta WHERE id LIKE 'live:%' OR id LIKE 'basis:%' AND substr(id,-length(?1)-1)="
               "':'||?1",
               konto));
    TRY(spuren_merken(speicher));
    return speicher.neue_revision();  // a model that is thinking with it has to begin anew
  });
}

namespace {

// The mailboxes that JSON names, also in texts of it, which may be cut off anywhere.
Json nur_postfaecher(const Json& wert) {
  constexpr std::string_view glied = R"("konto":")";
  const std::string text = base::replace_all(wert.write(), "\\", "");
  std::set<std::string> konten;
  for (size_t stelle = 0; (stelle = text.find(glied, stelle)) != text.npos;) {
    stelle += glied.size();
    konten.insert(text.substr(stelle, text.find('"', stelle) - stelle));
  }
  Json liste = Json::list();
  for (const std::string& jedes : konten) liste.push_back(Json::object({{"konto", jedes}}));
  return liste;
}

Auftrag ohne_gelesenes(Auftrag inhalt) {
  inhalt.ausstehend = inhalt.erinnerungsTreffer = nullptr;
  if (const Json mail = std::exchange(inhalt.kontext, Json()); mail.is_object())
    inhalt.kontext =
        Json::object({{"art", mail["art"]}, {"kennung", mail["kennung"]}, {"konto", mail["konto"]}});
  inhalt.anbindungenStand.reset();
  if (inhalt.ereignisse.is_list()) inhalt.ereignisse = nur_postfaecher(inhalt.ereignisse);
  Json dialog = Json::list();
  for (size_t i = 0; i + 1 < inhalt.dialog.size(); i += 2) {  // a call and its result
    const Json &ruf = inhalt.dialog.at(i), &ergebnis = inhalt.dialog.at(i + 1);
    dialog.push_back(Json::object({{"kennung", ruf["argumente"]["kennung"]}, {"werkzeug", ruf["werkzeug"]}}));
    dialog.push_back(nur_postfaecher(Json::list({ruf, ergebnis})));
  }
  inhalt.dialog = std::move(dialog);
  return inhalt;
}

// What was taken out of a long dialogue. The rows stay, so that nothing else ever gets their numbers.
Result<void> objekte_leeren(tamrek_store::Datenbank& db, int64_t arbeit) {
  TRY(
      db.run("INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'objekt',id FROM gedaechtnis_objekte WHERE "
             "arbeit=?",
             arbeit));
  return db.run("UPDATE gedaechtnis_objekte SET inhalt='',hash='entfernt:'||id WHERE arbeit=?", arbeit);
}

}  // namespace

Result<void> erledigtes_leeren(Speicher& speicher) {
  auto& db = speicher.db();
  const auto volle = TRY(
      db.all<Arbeitszeile>("SELECT id,gespraech,frage,art,status,inhalt FROM arbeit INDEXED BY arbeit_voll "
                           "WHERE status IN ('erledigt','fehler','abgebrochen','unterbrochen','abgelaufen') "
                           "AND (instr(inhalt,'\"argumente\":') OR instr(inhalt,'\"inhalt\":'))"));
  if (volle.empty()) return {};
  return db.transaction([&]() -> Result<void> {
    for (const Arbeitszeile& jede : volle) {
      TRY(speicher.vormerken(jede.id, ohne_gelesenes(jede.auftrag())));
      TRY(objekte_leeren(db, jede.id));
    }
    return {};
  });
}

Result<void> verbergen(Speicher& speicher, const std::vector<std::string>& konten, int64_t jetzt) {
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    TRY(db.run("DELETE FROM gedaechtnis_entfernt WHERE art IN ('postfach','wissen')"));
    if (!konten.empty()) {
      const Herkunft ihre = TRY(herkunft(speicher, konten));
      TRY(
          db.run("INSERT INTO gedaechtnis_entfernt SELECT 'postfach',id FROM nachrichten WHERE "
                 "rolle IN ('assistent','aktion') AND (arbeit IN (SELECT value FROM json_each(?)) OR frage "
                 "IN (SELECT value FROM json_each(?)))",
                 base::to_json(ihre.arbeiten), base::to_json(ihre.fragen)));
      TRY(
          db.run("WITH weg(arbeiten) AS (VALUES(?)) INSERT INTO gedaechtnis_entfernt SELECT 'wissen',id FROM "
                 "wissen WHERE " IHR_WISSEN,
                 base::to_json(ihre.arbeiten)));
      TRY(beendete_beantworten(
          speicher, "Für das Postfach, um das es hier ging, ist die KI ausgeschaltet.", jetzt,
          [&]() -> Result<void> {
            TRY(arbeiten_bereinigen(speicher, Postfachnennung(konten), jetzt, /*nur_offene=*/true));
            // A card may quote what lies there, and the model would get that with its outcome. It can still
            // be answered.
            for (const std::string& konto : konten)
              TRY(
                  db.run("UPDATE arbeit SET status='abgebrochen' WHERE status='freigabe' AND EXISTS(SELECT 1 "
                         "FROM aktionen a WHERE a.arbeit=arbeit.id AND a.status IN "
                         "('freigabe','abgelaufen','bestaetigt') AND instr(a.argumente,?))",
                         R"("konto":)" + Json(konto).write()));
            return {};
          }));
    }
    return speicher.neue_revision();
  });
}

// ---- facts and single memories

Result<void> fakten_leeren(Speicher& speicher, const std::vector<int64_t>& erinnerungen) {
#define DIESE "(SELECT value FROM json_each(?1))"
  for (const Sql& jeder :
       {Sql("INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'erinnerung',value FROM json_each(?1)"),
        Sql("DELETE FROM gedaechtnis_vektoren WHERE version IN (SELECT id FROM gedaechtnis_versionen WHERE "
            "erinnerung IN " DIESE ")"),
        Sql("DELETE FROM gedaechtnis_konflikte WHERE erinnerung IN " DIESE),
        Sql("DELETE FROM gedaechtnis_pflege WHERE erinnerung IN " DIESE),
        Sql("UPDATE gedaechtnis_versionen SET text='',beleg=0,zitat='',quelle='' WHERE erinnerung IN " DIESE),
        Sql("UPDATE gedaechtnis_erinnerungen SET schluessel='__bereinigt__:'||id,aktuell=0,gesperrt=1 WHERE "
            "id IN " DIESE)})
    TRY(speicher.db().run(jeder, base::to_json(erinnerungen)));
  return {};
}

namespace {

// Whether a line of the text has all these words, in whatever order. "Johanna" doesn't speak of Anna.
bool sagt(std::string_view text, const std::vector<std::string>& gesuchte) {
  return gesuchte.size() > 1 && std::ranges::any_of(base::split(text, '\n'), [&](std::string_view zeile) {
           const auto seine = worte(zeile);
           return std::ranges::all_of(
               gesuchte, [&](const std::string& wort) { return std::ranges::count(seine, wort) != 0; });
         });
}

struct Eintrag {
  std::string art, text;
  FIELDS(art, text)
};

// A rule may be kept as the user's whole message, which tells other things as well.
bool vor_allem(const Eintrag& eintrag, std::string_view fakt) {
  const std::string klein = base::lower(fakt);
  return eintrag.art != "regel" || std::ranges::all_of(saetze(eintrag.text), [&](std::string_view satz) {
           const auto alle = suchwoerter(satz);
           const auto gleiche =
               std::ranges::count_if(alle, [&](const std::string& wort) { return klein.contains(wort); });
           return 2 * static_cast<size_t>(gleiche) > alle.size();
         });
}
bool dasselbe(const Eintrag& eintrag, std::string_view fakt) {
  return gedeckt(eintrag.text, fakt) || (gedeckt(fakt, eintrag.text) && vor_allem(eintrag, fakt));
}

// Takes out what facts have from these messages and says the same. A fact that has another value by now only
// loses the former one.
Result<void> fakten_vergessen(Speicher& speicher, const Eintrag& eintrag, const std::string& nachrichten) {
  std::vector<int64_t> fakten, versionen;
  const auto pruefen = [&](tamrek_store::Row& row) {
    int64_t version = 0, fakt = 0;
    std::string text;
    bool gilt = false;
    row.read(version, fakt, text, gilt);
    if (!dasselbe(eintrag, text)) return;
    if (gilt)
      fakten.push_back(fakt);
    else
      versionen.push_back(version);
  };
  TRY(
      speicher.db().each("SELECT v.id,e.id,v.text,v.id=e.aktuell FROM gedaechtnis_versionen v JOIN "
                         "gedaechtnis_erinnerungen e ON "
                         "e.id=v.erinnerung WHERE v.beleg IN (SELECT value FROM json_each(?))",
                         pruefen, nachrichten));
  for (const Sql& jede :
       {Sql("DELETE FROM gedaechtnis_vektoren WHERE version IN " DIESE),
        Sql("DELETE FROM gedaechtnis_konflikte WHERE neu IN " DIESE " OR alt IN " DIESE),
        Sql("UPDATE gedaechtnis_versionen SET text='[vergessen]',zitat='',quelle='' WHERE id IN " DIESE)})
    TRY(speicher.db().run(jede, base::to_json(versionen)));
  return fakten_leeren(speicher, fakten);
}

}  // namespace

Auftrag ohne_vergessenes(Auftrag inhalt, const std::string& text) {
  Json dialog = Json::list();
  for (size_t i = 0; i < inhalt.dialog.size(); ++i) {  // a call and its result
    const Json& teil = inhalt.dialog.at(i);
    dialog.push_back(vom_gedaechtnis(inhalt.dialog.at(i / 2 * 2)) ? ersetzt(text, teil) : teil);
  }
  inhalt.dialog = std::move(dialog);
  inhalt.erinnerungsTreffer = ersetzt(text, inhalt.erinnerungsTreffer);
  return inhalt;
}

Result<std::optional<std::string>> vergessen(Speicher& speicher, int64_t id) {
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<std::optional<std::string>> {
    const auto eintrag =
        TRY(db.first<Eintrag>("DELETE FROM wissen WHERE id=? AND art!='bereinigt' RETURNING art,text", id));
    if (!eintrag) return std::nullopt;
    TRY(db.run(NUMMERN_FREIGEBEN));
    TRY(gemerktes_tilgen(speicher, eintrag->text));
    // What was said of it stays in the chat, for the user alone.
    std::vector<int64_t> nachrichten;
    const auto pruefen = [&, worte = suchwoerter(eintrag->text)](tamrek_store::Row& row) {
      int64_t nachricht = 0;
      std::string text;
      row.read(nachricht, text);
      if (sagt(text, worte)) nachrichten.push_back(nachricht);
    };
    TRY(db.each("SELECT id,text FROM nachrichten WHERE rolle IN ('nutzer','assistent')", pruefen));
    const std::string gesagt = base::to_json(nachrichten);
    TRY(db.run("INSERT OR IGNORE INTO gedaechtnis_entfernt SELECT 'nachricht',value FROM json_each(?)",
               gesagt));
    TRY(fakten_vergessen(speicher, *eintrag, gesagt));
    TRY(
        db.run("DELETE FROM gedaechtnis_abschnitte WHERE EXISTS(SELECT 1 FROM nachrichten n WHERE "
               "n.gespraech=gedaechtnis_abschnitte.gespraech AND n.id BETWEEN von AND bis AND n.id IN "
               "(SELECT value FROM json_each(?)))",
               gesagt));
    TRY(spuren_merken(speicher));
    TRY(speicher.neue_revision());  // a model that is thinking with it has to begin anew
    return eintrag->text;
  });
}

// ---- the files

Result<void> spuren_merken(Speicher& speicher) {
  return speicher.setzen(spuren, base::hex(base::random_bytes(8)));
}

Result<void> restlos(Speicher& speicher, std::string_view getan) {
  if (const auto getilgt = spuren_tilgen(speicher); !getilgt)
    return std::unexpected(std::string(getan) +
                           ", aber Reste davon liegen noch in der Datenbankdatei. Vemra überschreibt sie, "
                           "sobald die Datei frei ist. (" +
                           getilgt.error().text() + ")");
  return {};
}

Result<void> spuren_tilgen(Speicher& speicher) {
  // The worker looks for leftovers, too, and would only wait for the same locks.
  static std::mutex einer;
  const std::lock_guard sperre(einer);
  auto& db = speicher.db();
  const auto welche = TRY(speicher.meta(spuren));
  if (!welche) return {};
  // The index keeps deleted words until its parts are merged, the file until it is written anew, and the
  // write-ahead log until it is emptied.
  TRY(db.run("INSERT INTO gedaechtnis_suche(gedaechtnis_suche) VALUES('optimize')"));
  TRY(db.script("VACUUM"));
  {
    // SQLite doesn't wait for somebody else who is emptying it.
    const auto allein = db.protokoll().fuer_sich();
    if (TRY(db.one<bool>("PRAGMA wal_checkpoint(TRUNCATE)")))
      return std::unexpected("Die Datenbank wird gerade benutzt.");
  }
  // The safety copy would bring it back.
  tamrek_store::sicherheitskopie_loeschen(db.file());
  TRY(Speicher::sichern(db.file().parent_path()));
  TRY(db.run("DELETE FROM meta WHERE id=? AND wert=?", spuren, *welche));
  return {};
}

}  // namespace tamrek::mitarbeiter
