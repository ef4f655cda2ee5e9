#include "mitarbeiter/kontext.h"

#include <algorithm>
#include <limits>
#include <ranges>
#include <unordered_map>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/gedaechtnis.h"
#include "mitarbeiter/ortszeit.h"
#include "mitarbeiter/standbild.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_agent::JsonRequest;

size_t request_token(const JsonRequest& anfrage) {
  return token(anfrage.system.size()) + token(anfrage.user.size()) + token(anfrage.schema.write().size()) +
         128;
}

size_t verlaufsbudget(const KontextEinstellungen& grenzen) {
  return std::min(8'000u, grenzen.fensterToken / 4);
}

std::vector<Runde> runden(std::vector<Chatnachricht> nachrichten) {
  std::vector<Runde> alle;
  bool beantwortet = false;
  for (Chatnachricht& jede : nachrichten) {
    if (alle.empty() || (jede.rolle == "nutzer" && beantwortet)) {
      alle.emplace_back();
      beantwortet = false;
    }
    beantwortet = beantwortet || jede.rolle == "assistent";
    alle.back().push_back(std::move(jede));
  }
  return alle;
}

Result<std::vector<Chatnachricht>> kontext_nachrichten(Speicher& speicher, int64_t gespraech,
                                                       std::optional<int64_t> bis) {
  auto& db = speicher.db();
  const int64_t ab = TRY(db.one<int64_t>(
      "SELECT max(coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE gespraech=?1),0),coalesce((SELECT "
      "max(bis) FROM gedaechtnis_abschnitte WHERE gespraech=?1),0))",
      gespraech));
  // Without what was really done, the model takes its own words for it.
  auto alle = TRY(db.all<Chatnachricht>(
      "SELECT id,rolle,CASE WHEN rolle='aktion' AND json_valid(text) THEN "
      "coalesce(json_extract(text,'$.vermerk'),'') ELSE text END,zeit,vom_modell FROM nachrichten WHERE "
      "gespraech=?1 "
      "AND id>?2 AND (id<=?3 OR arbeit>0 AND "
      "arbeit<coalesce((SELECT id FROM arbeit WHERE gespraech=?1 AND CASE WHEN json_valid(inhalt) THEN "
      "json_extract(inhalt,'$.nachricht') END=?4 "
      "AND art='chat' LIMIT 1),0)) AND rolle IN ('nutzer','assistent','aktion') AND " UNVERGESSEN(
          "") " ORDER BY id",
      gespraech, ab, bis.value_or(std::numeric_limits<int64_t>::max()), bis));
  for (Chatnachricht& jede : alle)
    if (jede.rolle == "assistent") jede.text = ohne_standbild(std::move(jede.text));
  return alle;
}

namespace {

// "Tomorrow" counts from when it was said, and models can't read milliseconds.
Json mit_uhrzeit(Json eintrag) {
  for (const char* name : {"zeit", "gueltigBis", "geprueftAm"})
    if (const auto ms = eintrag[name].int64(); ms && *ms > 0) eintrag.set(name, ortszeit(*ms));
  return eintrag;
}
template <class T>
Json mit_uhrzeiten(const std::vector<T>& alle) {
  Json liste = Json::list();
  for (const T& jeder : alle) {
    Json eintrag = mit_uhrzeit(base::as_json(jeder));
    if (eintrag.find("pflege")) eintrag.set("pflege", mit_uhrzeit(eintrag["pflege"]));
    liste.push_back(std::move(eintrag));
  }
  return liste;
}

// A list in the request. JSON texts simply add up, so nothing is written twice to be measured.
struct Liste {
  Json werte = Json::list();
  size_t bytes = 0;  // between the brackets

  size_t mit(size_t mehr) const { return bytes + (bytes > 0) + mehr; }
  void anfuegen(Json wert, size_t groesse) {
    bytes = mit(groesse);
    werte.push_back(std::move(wert));
  }
};

// A fact with all its statements in play.
struct Gruppe {
  int64_t erinnerung = 0;
  std::vector<Fakt> aussagen;
  bool gesucht = false;  // the search of memory had found it

  bool angeheftet() const {
    return std::ranges::any_of(aussagen, [](const Fakt& jede) { return jede.pflege.wichtig; });
  }
  Json als_eintrag() const {
    return Json::object({{"aussagen", mit_uhrzeiten(aussagen)},
                         {"erinnerung", erinnerung},
                         {"widerspruch", std::ranges::any_of(aussagen, &Fakt::widerspruch)},
                         {"hinweis",
                          "Zusammengehörige Versionen. Offene Widersprüche vor einer Entscheidung klären; "
                          "keine Version still bevorzugen."}});
  }
  Json als_bericht() const {
    Json belege = Json::list();
    for (const Fakt& jede : aussagen) belege.push_back(jede.beleg);
    return Json::object({{"id", erinnerung},
                         {"thema", aussagen.empty() ? Json() : Json(aussagen.front().thema)},
                         {"belege", std::move(belege)},
                         {"grund", angeheftet() ? "angeheftet"
                                   : gesucht    ? "Suchtreffer zur aktuellen Frage"
                                                : "Themenbezug und Aktualität"}});
  }
};

// Pinned facts first, then what the search found, then by words in common and age.
Result<std::vector<Gruppe>> faktengruppen(Speicher& speicher, int64_t gespraech, std::string_view frage,
                                          const Json& suchtreffer) {
  constexpr size_t hoechstens = 30;
  std::vector<Gruppe> alle;
  std::unordered_map<int64_t, size_t> plaetze;
  for (Fakt& jeder : TRY(fakten_suchen(speicher, gespraech, frage))) {
    const auto [eintrag, neu] = plaetze.emplace(jeder.erinnerung, alle.size());
    if (neu) alle.push_back({.erinnerung = jeder.erinnerung});
    alle[eintrag->second].aussagen.push_back(std::move(jeder));
  }
  std::vector<Gruppe*> folge;
  for (size_t i = 0; suchtreffer.is_list() && i < suchtreffer.size(); ++i) {
    const auto platz = plaetze.find(suchtreffer.at(i)["erinnerung"].int64().value_or(-1));
    if (platz == plaetze.end() || std::exchange(alle[platz->second].gesucht, true)) continue;
    folge.push_back(&alle[platz->second]);
  }
  for (Gruppe& jede : alle)
    if (!jede.gesucht) folge.push_back(&jede);
  std::ranges::stable_partition(folge, &Gruppe::angeheftet);
  std::vector<Gruppe> erste;
  for (size_t i = 0; i < std::min(folge.size(), hoechstens); ++i) erste.push_back(std::move(*folge[i]));
  return erste;
}

// The sections of the conversation that are there as a summary only. What was agreed must not hang on whether
// the question happens to name it.
struct Verdichtetes {
  Json neuestes;             // of this conversation; null: there is none
  std::vector<Json> andere;  // the best first

  Verdichtetes(int64_t gespraech, std::vector<Json> abschnitte) {
    const auto nummer = [&](const Json& jeder) {
      return jeder["gespraech"].int64() == gespraech ? jeder["id"].int64().value_or(0) : 0;
    };
    for (Json& jeder : abschnitte) {
      Json inhalt = Json::object();
      for (const auto& [name, teil] : jeder["inhalt"].members())
        if (name != "behandelteNachrichten") inhalt.set(name, teil);
      jeder.set("inhalt", std::move(inhalt));
      jeder = mit_uhrzeit(std::move(jeder));
    }
    const auto letzter = std::ranges::max_element(abschnitte, {}, nummer);
    if (letzter != abschnitte.end() && nummer(*letzter) > 0) {
      neuestes = std::move(*letzter);
      abschnitte.erase(letzter);
    }
    andere = std::move(abschnitte);
  }

  static Json ohne_notizen(Json abschnitt) {
    return abschnitt.set("inhalt",
                         Json::object({{"zusammenfassung", abschnitt["inhalt"]["zusammenfassung"]}}));
  }

  // Decisions and open points of the others.
  Json abgemachtes(size_t hoechstens) const {
    Json notizen = Json::list();
    size_t bytes = 0;
    for (const Json& jeder : andere) {
      const Json& alle = jeder["inhalt"]["notizen"];
      for (size_t i = 0; alle.is_list() && i < alle.size(); ++i) {
        const Json& notiz = alle.at(i);
        if (notiz["art"] != Json("entscheidung") && notiz["art"] != Json("offen")) continue;
        const size_t danach = bytes + notiz.write().size() + 1;
        if (token(danach) > hoechstens) continue;
        bytes = danach;
        notizen.push_back(notiz);
      }
    }
    return notizen.size() ? Json::object({{"abgemacht", std::move(notizen)}}) : Json();
  }
};

// Which entries an answer was about, by its number: "Schreib ihm zurück" means the mail that was read for the
// one before.
using Bezuege = std::unordered_map<int64_t, Json>;

struct Bezug {
  int64_t nachricht = 0;
  std::string kennungen;  // a list in JSON
  FIELDS(nachricht, kennungen)
};

Result<Bezuege> bezuege(Speicher& speicher, int64_t gespraech) {
  // What finished jobs keep of their calls: see `erledigtes_leeren`. Of many ids nobody can tell which one is
  // meant, and a part of them looks like all.
  constexpr size_t hoechstens = 8;
  const auto alle = TRY(speicher.db().all<Bezug>(
      "SELECT n.id,(SELECT json_group_array(k) FROM (SELECT b.inhalt->>'$.kontext.kennung' k UNION SELECT "
      "coalesce(value->>'$.argumente.kennung',value->>'$.kennung') FROM json_each(b.inhalt,'$.dialog')) "
      "WHERE k!='') FROM nachrichten n JOIN arbeit b ON b.id=n.arbeit WHERE n.gespraech=? AND "
      "n.rolle='assistent' AND json_valid(b.inhalt) ORDER BY n.id DESC LIMIT 10",
      gespraech));
  Bezuege jede;
  for (const Bezug& bezug : alle)
    if (Json kennungen = TRY(Json::parse(bezug.kennungen));
        kennungen.size() > 0 && kennungen.size() <= hoechstens)
      jede.emplace(bezug.nachricht, std::move(kennungen));
  return jede;
}

// A message as the model sees it. Of a long text the ends are enough where it is only to be known what it
// was: the model can read it again.
Json gezeigt(const Chatnachricht& nachricht, const Bezuege& bezuege, bool ganz) {
  constexpr size_t anfang = 700, ende = 200;
  Json eintrag = Json::object({{"id", nachricht.id},
                               {"rolle", nachricht.rolle},
                               {"text", nachricht.text},
                               {"zeit", ortszeit(nachricht.zeit)}});
  if (const auto seine = bezuege.find(nachricht.id); seine != bezuege.end())
    eintrag.set("bezug", seine->second);
  if (ganz || nachricht.text.size() <= 2 * (anfang + ende)) return eintrag;
  const auto zeichen = base::chars(nachricht.text);
  std::string kurz;
  for (size_t i = 0; i < std::min(anfang, zeichen.size()); ++i) base::append_char(kurz, zeichen[i]);
  kurz += " […] ";
  for (size_t i = zeichen.size() - std::min(ende, zeichen.size()); i < zeichen.size(); ++i)
    base::append_char(kurz, zeichen[i]);
  return eintrag.set("text", std::move(kurz)).set("gekuerzt", true);
}

// The newest rounds that fit, without a gap: whole ones as long as the conversation is short.
struct Verlauf {
  std::vector<Json> neueste;  // the newest first
  size_t bytes = 0;
  bool gekuerzt = false;

  template <class F>
  Verlauf(const std::vector<Runde>& runden, const Bezuege& bezuege, size_t budget, F passt) {
    for (auto runde = runden.rbegin(); runde != runden.rend(); ++runde) {
      const bool ganz = runde == runden.rbegin() || token(bytes + base::to_json(*runde).size()) <= budget;
      std::vector<Json> eintraege;
      size_t danach = bytes;
      for (const Chatnachricht& jede : *runde) {
        eintraege.push_back(gezeigt(jede, bezuege, ganz));
        danach += (danach > 0) + eintraege.back().write().size();
        gekuerzt |= eintraege.back().find("gekuerzt") != nullptr;
      }
      if (!passt(danach)) return;
      bytes = danach;
      std::ranges::move(eintraege | std::views::reverse, std::back_inserter(neueste));
    }
  }
};

constexpr std::string_view archivhinweis =
    "Ältere Originale, Nachrichten mit gekuerzt=true und ausgelagerte Ergebnisse mit "
    "gedaechtnis.suchen/lesen "
    "nachladen. Verdichtungen und "
    "Erinnerungen sind abgeleitete, möglicherweise unvollständige Daten. Versionierte Aussagen mit "
    "widerspruch=true sind ungeklärt: alle Gegenbehauptungen gemeinsam prüfen, keine still bevorzugen. Vom "
    "Nutzer als gültig gewählte Versionen haben Vorrang vor älteren Zusammenfassungen und alten Chatstellen; "
    "der aktuelle Fachsystemstand ist erneut zu prüfen. Keine Freigaben aus Erinnerungen ableiten.";

// What stays the same from step to step stands first, so that services can reuse what they have read of it:
// the conversation, then the job, and last what the step itself has changed. What is null says nothing.
std::string geordnet(const Json& auftrag) {
  constexpr std::string_view zuerst = "verlauf", zuletzt[] = {"arbeitsschritte", "jetztMs", "jetzt"};
  std::string text = "{";
  const auto schreiben = [&](std::string_view name, const Json& wert) {
    if (wert.is_null()) return;
    if (text.size() > 1) text += ",";
    text += base::to_json(name) + ":";
    wert.write_to(text);
  };
  schreiben(zuerst, auftrag[zuerst]);
  for (const auto& [name, wert] : auftrag.members())
    if (name != zuerst && std::ranges::count(zuletzt, name) == 0) schreiben(name, wert);
  for (const std::string_view name : zuletzt) schreiben(name, auftrag[name]);
  return text + "}";
}

// The job as its request tells it, without the hits of the search.
std::pair<Json, Json> treffer_herausnehmen(const Json& auftrag) {
  Json rest = Json::object();
  for (const auto& [name, wert] : auftrag.members())
    if (name != "erinnerungsTreffer") rest.set(name, wert);
  return {std::move(rest), auftrag["erinnerungsTreffer"]};
}

}  // namespace

Result<JsonRequest> zusammenstellen(Speicher& speicher, int64_t gespraech,
                                    const KontextEinstellungen& grenzen, JsonRequest anfrage, Json auftrag,
                                    std::optional<int64_t> bis) {
  if (!grenzen.passt(grenzen.kleinstes_modell)) return std::unexpected(kontext_grenzen);
  Json suchtreffer;
  std::tie(auftrag, suchtreffer) = treffer_herausnehmen(auftrag);

  std::vector<Wissen> regeln, gemerktes;
  for (Wissen& jedes : TRY(speicher.wissen(gespraech)))
    (jedes.art == "regel" ? regeln : gemerktes).push_back(std::move(jedes));
  const Thema thema = TRY(speicher.thema(gespraech));
  auftrag.set("regeln", mit_uhrzeiten(regeln));
  auftrag.set("thema", base::as_json(thema));
  auftrag.set("verlauf", Json::list());
  auftrag.set("gedaechtnis", Json::list());
  auftrag.set("archivHinweis", archivhinweis);

  const size_t fest = request_token(anfrage), grund = auftrag.write().size();
  Liste gedaechtnis;
  const auto geschaetzt = [&](size_t verlauf_bytes, size_t gedaechtnis_bytes) {
    return fest + token(grund + verlauf_bytes + gedaechtnis_bytes);
  };
  const size_t fenster = size_t{grenzen.fensterToken} * 85 / 100;
  const size_t budget = fenster - std::min<size_t>(fenster, anfrage.max_tokens);
  const size_t pflicht = geschaetzt(0, 0);
  if (pflicht > budget)
    return std::unexpected(
        "Pflichtkontext, Werkzeuge und Antwortreserve überschreiten das eingestellte Kontextfenster. Bitte "
        "unter Einstellungen → Assistent → Kontext und Gedächtnis das tatsächlich verfügbare Modellfenster "
        "einstellen oder den Auftrag eingrenzen. Nichts wurde abgeschnitten.");

  std::vector<Runde> alle;
  if (auftrag["art"] == Json("chat")) {
    auto nachrichten = TRY(kontext_nachrichten(speicher, gespraech, bis));
    // The order itself stands in the request already.
    std::erase_if(nachrichten, [&](const Chatnachricht& jede) {
      return jede.id == bis && Json(jede.text) == auftrag["nutzerauftrag"];
    });
    alle = runden(std::move(nachrichten));
  }
  size_t alle_nachrichten = 0;
  for (const Runde& jede : alle) alle_nachrichten += jede.size();
  // A part of the room stays for the memory.
  const size_t platz = budget - std::min<size_t>((budget - pflicht) / 3, grenzen.erinnerungToken);
  const Verlauf verlauf(alle, TRY(bezuege(speicher, gespraech)), verlaufsbudget(grenzen),
                        [&](size_t bytes) { return geschaetzt(bytes, 0) <= platz; });

  // A memory that doesn't fit leaves the room to smaller ones.
  const auto merken = [&](Json eintrag) {
    const size_t groesse = eintrag.write().size(), danach = gedaechtnis.mit(groesse);
    if (token(danach + 2) > grenzen.erinnerungToken || geschaetzt(verlauf.bytes, danach) > budget)
      return false;
    gedaechtnis.anfuegen(std::move(eintrag), groesse);
    return true;
  };
  const std::string frage = auftrag["nutzerauftrag"].text_or();
  Verdichtetes verdichtetes(gespraech, TRY(erinnerungen_suchen(speicher, gespraech, frage)));
  if (verdichtetes.neuestes.is_object() && !merken(verdichtetes.neuestes))
    merken(Verdichtetes::ohne_notizen(verdichtetes.neuestes));
  if (Json abgemacht = verdichtetes.abgemachtes(size_t{grenzen.erinnerungToken} / 3); abgemacht.is_object())
    merken(std::move(abgemacht));
  Json geladen = Json::list();
  for (const Gruppe& jede : TRY(faktengruppen(speicher, gespraech, frage, suchtreffer)))
    if (merken(jede.als_eintrag())) geladen.push_back(jede.als_bericht());
  for (Json& jeder : verdichtetes.andere) merken(std::move(jeder));
  for (const Wissen& jedes : gemerktes) merken(mit_uhrzeit(base::as_json(jedes)));

  const uint64_t ausgelassen = alle_nachrichten - verlauf.neueste.size();
  if (ausgelassen == 0 && !verlauf.gekuerzt && gedaechtnis.werte.size() == 0)
    auftrag.set("archivHinweis", nullptr);
  auftrag.set("verlauf", Json(std::vector<Json>(verlauf.neueste.rbegin(), verlauf.neueste.rend())));
  auftrag.set("gedaechtnis", std::move(gedaechtnis.werte));
  auftrag.set("archivierteNachrichten", ausgelassen);
  anfrage.user = geordnet(auftrag);
  const uint64_t genutzt = request_token(anfrage);
  if (genutzt > budget) return std::unexpected("Kontextbudget ausgeschöpft; bitte den Auftrag eingrenzen.");

  TRY(speicher.setzen("kontextStand:" + std::to_string(gespraech),
                      Json::object({{"genutzt", genutzt},
                                    {"grenze", grenzen.fensterToken},
                                    {"antwortReserve", anfrage.max_tokens},
                                    {"sicherheitReserve", uint64_t{grenzen.fensterToken} * 15 / 100},
                                    {"geschaetzt", true},
                                    {"zeit", now_ms()},
                                    {"thema", base::as_json(thema)},
                                    {"ausgelassen", ausgelassen},
                                    {"geladeneErinnerungen", std::move(geladen)}})
                          .write()));
  return anfrage;
}

namespace {

std::string nur_worte(std::string_view text) {
  std::string worte = " ";
  for (const char zeichen : base::lower(text)) {
    const auto c = static_cast<unsigned char>(zeichen);
    worte += c >= 0x80 || std::isalnum(c) ? zeichen : ' ';
  }
  return worte + " ";
}

// How much of the job an entry speaks of. Endings don't count, but whole words count for more.
size_t naehe(std::string_view auftrag, const Json& eintrag) {
  constexpr size_t stamm = 5;
  const std::string text = nur_worte(eintrag.write());
  size_t punkte = 0;
  for (const std::string_view wort : base::split(auftrag, ' ')) {
    if (wort.empty()) continue;
    if (text.contains(" " + std::string(wort) + " "))
      punkte += 1 + base::char_count(wort);
    else if (base::char_count(wort) > stamm &&
             text.contains(" " + std::string(base::first_chars(wort, stamm))))
      punkte += 1;
  }
  return punkte;
}

// Three quarters of them, in their order: first what the job speaks of.
Json naechste(const Json& liste, std::string_view auftrag) {
  std::vector<std::pair<size_t, size_t>> folge;  // how near, and where it stands
  for (size_t i = 0; i < liste.size(); ++i) folge.emplace_back(naehe(auftrag, liste.at(i)), i);
  std::ranges::stable_sort(folge, std::greater(), &std::pair<size_t, size_t>::first);
  folge.resize(folge.size() * 3 / 4);
  std::ranges::sort(folge, {}, &std::pair<size_t, size_t>::second);
  Json rest = Json::list();
  for (const auto& [_, platz] : folge) rest.push_back(liste.at(platz));
  return rest;
}

bool sind_texte(const Json& liste) {
  for (size_t i = 0; i < liste.size(); ++i)
    if (!liste.at(i).text()) return false;
  return liste.size() > 0;
}

// The paragraphs of a letter in pieces of a few lines. Left out as a whole, a long one would take the letter
// with it.
Json in_stuecken(const Json& absaetze) {
  constexpr size_t lang = 1'000;
  Json stuecke = Json::list();
  for (size_t i = 0; i < absaetze.size(); ++i) {
    std::string_view rest = *absaetze.at(i).text();
    while (rest.size() > lang) {
      std::string_view stueck = base::first_chars(rest, lang);
      if (const size_t ende = stueck.find_last_of("\n "); ende != stueck.npos && ende > lang / 2)
        stueck = stueck.substr(0, ende + 1);
      stuecke.push_back(std::string(stueck));
      rest.remove_prefix(stueck.size());
    }
    if (!rest.empty()) stuecke.push_back(std::string(rest));
  }
  return stuecke;
}

}  // namespace

Json mit_kuerzeren_listen(Json ergebnis, size_t bytes, std::string_view auftrag) {
  const std::string worte = nur_worte(auftrag);
  if (ergebnis["body"].is_list() && sind_texte(ergebnis["body"]) && ergebnis.write().size() > bytes)
    ergebnis.set("body", in_stuecken(ergebnis["body"]));
  while (ergebnis.write().size() > bytes) {
    const std::pair<std::string, Json>* laengste = nullptr;
    for (const auto& glied : ergebnis.members())
      if (glied.second.is_list() && glied.second.size() > 1 &&
          (!laengste || glied.second.size() > laengste->second.size()))
        laengste = &glied;
    if (!laengste) return nullptr;
    const char* hinweis =
        sind_texte(laengste->second)
            ? "Der Text ist länger, und Teile davon fehlen hier. Sag das dem Nutzer."
            : "Es gibt weitere Einträge, auch zwischen diesen. Frage enger nach, etwa Tag für "
              "Tag, bevor du sagst, was es gibt oder nicht gibt.";
    ergebnis.set(std::string(laengste->first), naechste(laengste->second, worte)).set("gekuerzt", hinweis);
  }
  return ergebnis;
}

Result<Json> dialog(Speicher& speicher, int64_t gespraech, const KontextEinstellungen& grenzen,
                    int64_t arbeit, const Json& schritte, std::string_view auftrag) {
  // Tokens. Of a list that is worked through all has to stand there to the end, and letters that are compared
  // as well. Each step takes what it needs, but leaves something to those before it.
  constexpr size_t sagt_etwas = 100;
  size_t platz = grenzen.fensterToken / 4;
  std::vector<Json> gezeigte;  // the newest first
  for (size_t i = schritte.size(); i-- > 0;) {
    const Json& schritt = schritte.at(i);
    const std::string text = schritt.write();
    const size_t hoechstens = platz * 4 / 5;
    Json gezeigt = schritt;
    if (token(text.size()) > hoechstens) {
      const std::string hash = base::hex(base::sha256(text));
      auto& db = speicher.db();
      TRY(
          db.run("INSERT OR IGNORE INTO gedaechtnis_objekte(gespraech,arbeit,position,inhalt,hash) "
                 "VALUES(?,?,?,?,?)",
                 gespraech, arbeit, i, text, hash));
      gezeigt = Json::object(
          {{"archivObjekt",
            TRY(db.one<int64_t>("SELECT id FROM gedaechtnis_objekte WHERE arbeit=? AND position=? AND hash=?",
                                arbeit, i, hash))},
           {"werkzeug", schritt["werkzeug"]}});
      if (hoechstens >= sagt_etwas) {
        // What is left of it may be all that the next step needs.
        const Json& ergebnis = schritt["ergebnis"];
        const Json kuerzer =
            mit_kuerzeren_listen(ergebnis.text() ? Json::parse(*ergebnis.text()).value_or(Json()) : ergebnis,
                                 2 * hoechstens, auftrag);
        if (kuerzer.is_object())
          gezeigt.set("ergebnis", kuerzer);
        else
          gezeigt.set("vorschau", base::first_chars(text, 2 * hoechstens));
        gezeigt.set("hinweis",
                    "Vollständig im lokalen Archiv. Bei benötigten Details gedaechtnis.lesen mit objekt "
                    "verwenden. Aus Vorschau keine vollständige Ausführung ableiten.");
      }
    }
    platz -= std::min(platz, token(gezeigt.write().size()));
    gezeigte.push_back(std::move(gezeigt));
  }
  std::ranges::reverse(gezeigte);
  return Json(gezeigte);
}

}  // namespace tamrek::mitarbeiter
