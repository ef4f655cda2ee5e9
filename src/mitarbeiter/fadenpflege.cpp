#include "mitarbeiter/fadenpflege.h"

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/quellen.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

// Of the topic; parameter 1 is the chosen conversation, as in ARCHIV.
#define FAEDEN "(SELECT id FROM gedaechtnis_faeden WHERE gespraech IN " ARCHIV ")"
#define NACHRICHTEN "(SELECT id FROM nachrichten WHERE gespraech IN " ARCHIV ")"

// Everything that the changes below touch.
Result<std::string> inhalt_jetzt(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().one<std::string>(
      "SELECT json_object("
      "'faeden',json((SELECT json_group_array(json_array(id,gespraech,titel)) FROM gedaechtnis_faeden WHERE "
      "gespraech IN " ARCHIV
      ")),'zuordnung',json((SELECT json_group_array(json_array(nachricht,faden,sicherheit)) FROM "
      "gedaechtnis_zuordnung WHERE faden IN " FAEDEN " AND nachricht IN " NACHRICHTEN
      ")),'erinnerungen',json((SELECT json_group_array(json_array(id,faden)) FROM gedaechtnis_erinnerungen "
      "WHERE faden IN " FAEDEN " AND gespraech IN " ARCHIV
      ")),'aliases',json((SELECT json_group_array(json_array(quelle,ziel)) FROM gedaechtnis_faden_alias "
      "WHERE "
      "quelle IN " FAEDEN ")))",
      gespraech));
}

Result<void> titel_pruefen(Speicher& speicher, int64_t gespraech, std::string_view titel,
                           int64_t eigener_faden) {
  if (base::blank(titel) || base::char_count(titel) > 120)
    return std::unexpected("Thementitel braucht 1–120 Zeichen.");
  if (TRY(speicher.db().one<bool>("SELECT EXISTS(SELECT 1 FROM gedaechtnis_faeden WHERE gespraech IN " ARCHIV
                                  " AND lower(trim(titel))=lower(?2) AND id!=?3)",
                                  gespraech, base::trim(titel), eigener_faden)))
    return std::unexpected("Dieser Thementitel ist bereits vorhanden; bitte zuordnen oder zusammenführen.");
  return {};
}

// Its messages come along, but stay in the old thread, too, when another fact there rests on them.
Result<void> faden_zuordnen(Speicher& speicher, int64_t gespraech, int64_t erinnerung, int64_t faden) {
  auto& db = speicher.db();
  const auto alt = TRY(db.one<int64_t>("SELECT faden FROM gedaechtnis_erinnerungen WHERE id=?", erinnerung));
  TRY(db.run("UPDATE gedaechtnis_erinnerungen SET faden=? WHERE id=?", faden, erinnerung));
  TRY(db.run(
      "INSERT OR IGNORE INTO gedaechtnis_zuordnung SELECT beleg,?3,1.0 FROM gedaechtnis_versionen WHERE "
      "erinnerung=?2 AND beleg IN " NACHRICHTEN,
      gespraech, erinnerung, faden));
  TRY(
      db.run("DELETE FROM gedaechtnis_zuordnung WHERE faden=?3 AND nachricht IN (SELECT beleg FROM "
             "gedaechtnis_versionen WHERE erinnerung=?2) AND nachricht IN " NACHRICHTEN
             " AND NOT EXISTS(SELECT 1 FROM gedaechtnis_versionen v JOIN gedaechtnis_erinnerungen e ON "
             "e.id=v.erinnerung WHERE v.beleg=gedaechtnis_zuordnung.nachricht AND e.faden=?3)",
             gespraech, erinnerung, alt));
  return {};
}

// ---- one function for each change

struct Pflegegang {
  Speicher& speicher;
  int64_t gespraech;
  const Pflegeort& ort;
  int64_t jetzt;
};

Result<void> tun(const Pflegegang& gang, const Einstellen& was) {
  return pflege_einstellen(gang.speicher, gang.gespraech, was.id, was.einstellung, gang.ort.datenverzeichnis);
}

Result<void> tun(const Pflegegang& gang, const Umbenennen& was) {
  TRY(faden_im_bereich(gang.speicher, gang.gespraech, was.faden));
  TRY(titel_pruefen(gang.speicher, gang.gespraech, was.titel, was.faden));
  TRY(gang.speicher.db().run("UPDATE gedaechtnis_faeden SET titel=? WHERE id=?", base::trim(was.titel),
                             was.faden));
  return {};
}

Result<void> tun(const Pflegegang& gang, const Zusammenfuehren& was) {
  const auto& [speicher, gespraech, ort, jetzt] = gang;
  TRY(faden_im_bereich(speicher, gespraech, was.quelle));
  TRY(faden_im_bereich(speicher, gespraech, was.ziel));
  if (was.quelle == was.ziel) return std::unexpected("Zwei verschiedene Themenfäden auswählen.");
  auto& db = speicher.db();
  TRY(db.run("UPDATE gedaechtnis_erinnerungen SET faden=?3 WHERE faden=?2 AND gespraech IN " ARCHIV,
             gespraech, was.quelle, was.ziel));
  TRY(
      db.run("INSERT OR IGNORE INTO gedaechtnis_zuordnung SELECT nachricht,?3,sicherheit FROM "
             "gedaechtnis_zuordnung WHERE faden=?2 AND nachricht IN " NACHRICHTEN,
             gespraech, was.quelle, was.ziel));
  TRY(db.run("DELETE FROM gedaechtnis_zuordnung WHERE faden=?2 AND nachricht IN " NACHRICHTEN, gespraech,
             was.quelle));
  // What is learned for the old thread later goes to the other one.
  TRY(db.run("INSERT INTO gedaechtnis_faden_alias VALUES(?,?)", was.quelle, was.ziel));
  return {};
}

Result<void> tun(const Pflegegang& gang, const Zuordnen& was) {
  TRY(erinnerung_im_bereich(gang.speicher, gang.gespraech, was.id));
  TRY(faden_im_bereich(gang.speicher, gang.gespraech, was.ziel));
  return faden_zuordnen(gang.speicher, gang.gespraech, was.id, was.ziel);
}

Result<void> tun(const Pflegegang& gang, const Abtrennen& was) {
  TRY(erinnerung_im_bereich(gang.speicher, gang.gespraech, was.id));
  TRY(titel_pruefen(gang.speicher, gang.gespraech, was.titel, 0));
  const auto neuer = TRY(gang.speicher.db().one<int64_t>(
      "INSERT INTO gedaechtnis_faeden(gespraech,titel) VALUES(?,?) RETURNING id", gang.gespraech,
      base::trim(was.titel)));
  return faden_zuordnen(gang.speicher, gang.gespraech, was.id, neuer);
}

Result<void> tun(const Pflegegang& gang, const Rueckgaengig& was) {
  const auto& [speicher, gespraech, ort, jetzt] = gang;
  auto& db = speicher.db();
  const auto vorher = TRY(db.first<std::string>(
      "SELECT vorher FROM gedaechtnis_pflege_protokoll WHERE id=? AND gespraech=? AND revision=? AND "
      "rueckgaengig=0",
      was.id, gespraech, ort.revision));
  if (!vorher)
    return std::unexpected(
        "Seit dieser Änderung wurde weitergearbeitet. Bitte die aktuelle Zuordnung gezielt korrigieren.");
  TRY(db.run("DELETE FROM gedaechtnis_zuordnung WHERE faden IN " FAEDEN " AND nachricht IN " NACHRICHTEN,
             gespraech));
  TRY(db.run("DELETE FROM gedaechtnis_faden_alias WHERE quelle IN " FAEDEN, gespraech));
  // Titles are unique at every moment, also while two threads swap theirs.
  TRY(db.run("UPDATE gedaechtnis_faeden SET titel='__undo_'||id||'_'||?2 WHERE gespraech IN " ARCHIV,
             gespraech, gang.jetzt));
  TRY(
      db.run("UPDATE gedaechtnis_faeden SET titel=v.value->>2 FROM json_each(?,'$.faeden') v WHERE "
             "gedaechtnis_faeden.id=v.value->>0",
             *vorher));
  TRY(
      db.run("UPDATE gedaechtnis_erinnerungen SET faden=v.value->>1 FROM json_each(?,'$.erinnerungen') v "
             "WHERE gedaechtnis_erinnerungen.id=v.value->>0",
             *vorher));
  TRY(
      db.run("INSERT INTO gedaechtnis_zuordnung SELECT value->>0,value->>1,value->>2 FROM "
             "json_each(?,'$.zuordnung')",
             *vorher));
  TRY(db.run("INSERT INTO gedaechtnis_faden_alias SELECT value->>0,value->>1 FROM json_each(?,'$.aliases')",
             *vorher));
  TRY(db.run("DELETE FROM gedaechtnis_faeden WHERE gespraech IN " ARCHIV
             " AND id NOT IN (SELECT value->>0 FROM json_each(?2,'$.faeden'))",
             gespraech, *vorher));
  TRY(db.run("UPDATE gedaechtnis_pflege_protokoll SET rueckgaengig=1 WHERE id=?", was.id));
  return {};
}

Result<void> tun(const Pflegegang& gang, const IndexLeeren&) {
  TRY(gang.speicher.db().run(
      "DELETE FROM gedaechtnis_vektoren WHERE version IN (SELECT v.id FROM gedaechtnis_versionen v JOIN "
      "gedaechtnis_erinnerungen e ON e.id=v.erinnerung WHERE e.gespraech IN " ARCHIV ")",
      gang.gespraech));
  return {};
}

// What the journal calls the changes that can be undone; null pointer for the others.
constexpr const char* titel_von(const Umbenennen&) {
  return "Themenfaden umbenannt";
}
constexpr const char* titel_von(const Zusammenfuehren&) {
  return "Themenfäden zusammengeführt";
}
constexpr const char* titel_von(const Zuordnen&) {
  return "Erinnerung neu zugeordnet";
}
constexpr const char* titel_von(const Abtrennen&) {
  return "Neuen Themenfaden abgetrennt";
}
constexpr const char* titel_von(const auto&) {
  return nullptr;
}

}  // namespace

base::Result<Pflegebefehl, base::ReadError> Pflegebefehl::read_json(const Json& json) {
  const auto art = TRY(base::read_field<std::string>(json, "art"));
  Json felder = Json::object();
  for (const auto& [name, wert] : json.members()) {
    if (name == "art") continue;
    if (felder.find(name))
      return std::unexpected(
          base::ReadError{base::ReadError::Kind::repeated, "", "duplicate field `" + name + "`"});
    felder.set(name, wert);
  }
  base::Result<Pflegebefehl, base::ReadError> befehl =
      std::unexpected(base::ReadError{base::ReadError::Kind::type, "art", "unknown variant `" + art + "`"});
  const auto versuchen = [&]<class T>(std::in_place_type_t<T>) {
    if (T::art != art) return;
    auto gelesen = base::read_json<T>(felder);
    if (gelesen)
      befehl = Pflegebefehl{std::move(*gelesen)};
    else
      befehl = std::unexpected(std::move(gelesen).error());
  };
  [&]<class... T>(std::type_identity<std::variant<T...>>) {
    (versuchen(std::in_place_type<T>), ...);
  }(std::type_identity<decltype(was)>());
  return befehl;
}

Result<void> pflege_befehl(Speicher& speicher, int64_t gespraech, const Pflegebefehl& befehl,
                           const Pflegeort& ort, int64_t jetzt) {
  return speicher.db().transaction([&]() -> Result<void> {
    if (TRY(speicher.gedaechtnis_revision()) != ort.revision)
      return std::unexpected(Fehler::veraltet("Gedächtnis wurde inzwischen geändert. Bitte neu laden."));
    const char* titel = std::visit([](const auto& was) { return titel_von(was); }, befehl.was);
    const std::string vorher = titel ? TRY(inhalt_jetzt(speicher, gespraech)) : "";
    const Pflegegang gang{speicher, gespraech, ort, jetzt};
    TRY(std::visit([&](const auto& was) { return tun(gang, was); }, befehl.was));
    TRY(speicher.revision_erhoehen(gespraech, jetzt));
    if (!titel) return {};
    TRY(speicher.db().run(
        "INSERT INTO gedaechtnis_pflege_protokoll(gespraech,revision,art,vorher,zeit) VALUES(?,?,?,?,?)",
        gespraech, TRY(speicher.gedaechtnis_revision()), titel, vorher, jetzt));
    return {};
  });
}

Result<std::vector<Protokollzeile>> pflege_protokoll(Speicher& speicher, int64_t gespraech) {
  return TRY(speicher.db().all<Protokollzeile>(
      "SELECT id,art,zeit,revision=? AND rueckgaengig=0 FROM gedaechtnis_pflege_protokoll WHERE gespraech=? "
      "ORDER BY id DESC LIMIT 20",
      TRY(speicher.gedaechtnis_revision()), gespraech));
}

}  // namespace tamrek::mitarbeiter
