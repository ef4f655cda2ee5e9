#include <algorithm>
#include <limits>

#include "store/datenbank.h"
#include "store/konten.h"
#include "store/spalten.h"
#include "store/suche.h"

// Full-text search over the stored messages.
namespace tamrek_store {

namespace {

// "juergen" as the index has "Jürgen", and "" for words without an umlaut. Behind a vowel the two letters are
// none: "neue", "Steuer", "Quelle".
std::string mit_umlaut(std::string_view wort) {
  const std::string klein = base::lower_ascii(wort);
  std::string kurz;
  for (size_t i = 0; i < klein.size(); ++i) {
    kurz += klein[i];
    const bool zwei =
        i + 1 < klein.size() && klein[i + 1] == 'e' && std::string_view("aou").contains(klein[i]);
    if (zwei && (i == 0 || !std::string_view("aeiouyq").contains(klein[i - 1]))) ++i;
  }
  return kurz.size() < klein.size() ? kurz : "";
}

// What the user typed as a search expression: all words, or any, longer ones also as beginnings. Quoted words
// cannot be taken for operators. Empty when there is nothing to search for.
std::string suchausdruck(std::string_view query, const Suchfilter& filter) {
  std::string ausdruck;
  for (size_t i = 0; i < query.size();) {
    const size_t anfang = i;
    size_t ende = i, zeichen = 0;
    while (i < query.size() && base::is_alnum(base::next_char(query, i))) {
      ende = i;
      ++zeichen;
    }
    if (!zeichen) continue;
    if (!ausdruck.empty()) ausdruck += filter.ein_wort_genuegt ? " OR " : " AND ";
    const std::string_view wort = query.substr(anfang, ende - anfang);
    const char* schluss = zeichen > 2 ? "\"*" : "\"";
    const std::string andere = mit_umlaut(wort);
    if (!andere.empty()) ausdruck += "(\"" + andere + schluss + " OR ";
    ((ausdruck += '"') += wort) += schluss;
    if (!andere.empty()) ausdruck += ')';
  }
  return filter.nur_betreff && !ausdruck.empty() ? "subject:(" + ausdruck + ")" : ausdruck;
}

struct Fund {
  int64_t nr = 0;
  int64_t received_at = 0;
  double rang = 0;  // the lower the better
  FIELDS(nr, received_at)
  auto reihe() const { return std::pair(rang, -received_at); }
};
using Funde = std::vector<Fund>;  // by number

Fund* fund(Funde& funde, int64_t nr) {
  const auto stelle = std::ranges::lower_bound(funde, nr, {}, &Fund::nr);
  return stelle != funde.end() && stelle->nr == nr ? &*stelle : nullptr;
}

std::string nummern(const Funde& funde) {
  std::vector<int64_t> nummern;
  for (const Fund& fund : funde) nummern.push_back(fund.nr);
  return base::to_json(nummern);
}

// The messages that hold the words, by number. There may be hundreds of thousands: asking whether one is
// among them has to cost next to nothing.
class Wortfunde {
public:
  void dazu(int64_t nr) {
    const auto stelle = static_cast<size_t>(nr);
    if (stelle >= drin_.size()) drin_.resize(std::max(stelle + 1, 2 * drin_.size()));
    drin_[stelle] = true;
    ++anzahl_;
  }
  void weg(int64_t nr) {
    if (!contains(nr)) return;
    drin_[static_cast<size_t>(nr)] = false;
    --anzahl_;
  }
  bool contains(int64_t nr) const {
    return static_cast<size_t>(nr) < drin_.size() && drin_[static_cast<size_t>(nr)];
  }
  uint64_t size() const { return anzahl_; }
  std::string json() const {
    std::vector<int64_t> nummern;
    for (size_t nr = 0; nr < drin_.size(); ++nr)
      if (drin_[nr]) nummern.push_back(static_cast<int64_t>(nr));
    return base::to_json(nummern);
  }

private:
  std::vector<bool> drin_;
  uint64_t anzahl_ = 0;
};

template <class Tu, class... P>
Result<void> jede_nummer(Datenbank& db, Sql sql, Tu&& tu, const P&... parameter) {
  return db.each(
      sql,
      [&](Row& row) {
        int64_t nr = 0;
        row.read(nr);
        tu(nr);
      },
      parameter...);
}

Result<Wortfunde> woerter_finden(Datenbank& db, const std::string& ausdruck) {
  Wortfunde funde;
  TRY(jede_nummer(
      db, "SELECT rowid FROM mail_fts WHERE mail_fts MATCH ?1", [&](int64_t nr) { funde.dazu(nr); },
      ausdruck));
  // Mail in the trash and in the junk folder is not found once the provider has it there, and what is left of
  // a removed account never, nor what a job is to take away.
  if (funde.size()) {
    TRY(jede_nummer(db,
                    "SELECT m.nr FROM account_settings s CROSS JOIN messages m INDEXED BY messages_zeit "
                    "ON m.account = s.account WHERE s.key = 'entfernt' "
                    "UNION ALL SELECT nr FROM messages INDEXED BY messages_zeit WHERE account = 'outbox'",
                    [&](int64_t nr) { funde.weg(nr); }));
    std::vector<int64_t> unterwegs;
    TRY(jede_nummer(db,
                    "SELECT m.nr FROM outbox o CROSS JOIN messages m ON m.account = o.account "
                    "AND m.id = o.nachricht WHERE o.done_at IS NULL AND o.art = 'Move'",
                    [&](int64_t nr) {
                      if (funde.contains(nr)) unterwegs.push_back(nr);
                    }));
    // The index alone tells that. To look at their rows would take as long as all the rest.
    TRY(jede_nummer(db,
                    "SELECT m.nr FROM folders f CROSS JOIN messages m INDEXED BY messages_ordner "
                    "ON m.account = f.account AND m.folder = f.id WHERE f.role IN ('trash', 'junk')",
                    [&](int64_t nr) { funde.weg(nr); }));
    for (const int64_t nr : unterwegs)
      if (!funde.contains(nr)) funde.dazu(nr);
  }
  return funde;
}

#define ZEITRAUM "m.received_at >= ?3 AND m.received_at < ?4 "

// All messages that match and that the search is about, or of very many the newest ones; `gesamt` counts all.
// At least `genug` are there, with all that are as new as the last one.
Result<Funde> finden(Datenbank& db, const std::string& ausdruck, const Suchfilter& filter, size_t genug,
                     uint64_t& gesamt) {
  const std::string &account = filter.account, &folder = filter.folder;
  Wortfunde wortfunde = TRY(woerter_finden(db, ausdruck));
  const int64_t von = filter.von_ms.value_or(std::numeric_limits<int64_t>::min());
  const int64_t bis = filter.bis_ms.value_or(std::numeric_limits<int64_t>::max());
  Funde funde;
  if (wortfunde.size() < 1000 || filter.nur_anhang || !filter.von_adresse.empty()) {
    funde = TRY(db.all<Fund>(
        "SELECT m.nr, m.received_at FROM json_each(?7) CROSS JOIN messages m ON m.nr = value "
        "WHERE (?1 = '' OR m.account = ?1) AND (?2 = '' OR m.folder = ?2) AND " ZEITRAUM
        "AND (?5 = 0 OR m.has_attachments = 1) AND (?6 = '' OR m.from_email = ?6 COLLATE NOCASE) "
        "ORDER BY m.nr",
        account, folder, von, bis, filter.nur_anhang, filter.von_adresse, wortfunde.json()));
    gesamt = funde.size();
    return funde;
  }

  // A common word is in most of a hundred thousand messages, and their rows are slow to reach. So an index
  // tells which are the newest. All have to be looked at only when their number is not known otherwise.
  const auto konten = TRY(db.all<std::string>(
      "WITH RECURSIVE konten(account) AS (SELECT MIN(account) FROM messages UNION ALL "
      "SELECT (SELECT MIN(m.account) FROM messages m WHERE m.account > k.account) FROM konten k "
      "WHERE k.account IS NOT NULL) SELECT account FROM konten WHERE account IS NOT NULL"));
  bool gezaehlt = folder.empty() && !filter.von_ms && !filter.bis_ms;
  if (gezaehlt && !account.empty()) {
    // Beside a large mailbox the others are quickly taken out.
    gezaehlt = TRY(db.one<bool>(
        "SELECT COALESCE(SUM(CASE account WHEN ?1 THEN gesamt ELSE -gesamt END), 0) >= 0 FROM ordner_stand",
        account));
    for (const std::string& konto : konten)
      if (gezaehlt && konto != account)
        TRY(jede_nummer(
            db, "SELECT nr FROM messages INDEXED BY messages_zeit WHERE account = ?1",
            [&](int64_t nr) { wortfunde.weg(nr); }, konto));
  }
  gesamt = gezaehlt ? wortfunde.size() : 0;
  for (const std::string& konto : konten) {
    if (!account.empty() && konto != account) continue;
    size_t anzahl = 0;
    int64_t letzte = 0;
    TRY(db.each(
        folder.empty()
            ? Sql("SELECT m.nr, m.received_at FROM messages m INDEXED BY messages_zeit "
                  "WHERE m.account = ?1 AND ?2 = '' AND " ZEITRAUM "ORDER BY m.received_at DESC")
            : Sql("SELECT m.nr, m.received_at FROM messages m INDEXED BY messages_ordner "
                  "WHERE m.account = ?1 AND m.folder = ?2 AND " ZEITRAUM "ORDER BY m.received_at DESC"),
        [&](Row& row) {
          Fund fund;
          row.read(fund);
          if (!wortfunde.contains(fund.nr)) return true;
          if (!gezaehlt) ++gesamt;
          if (anzahl >= genug && fund.received_at != letzte) return !gezaehlt;
          letzte = fund.received_at;
          ++anzahl;
          funde.push_back(fund);
          return true;
        },
        konto, folder, von, bis));
  }
  std::ranges::sort(funde, {}, &Fund::nr);
  return funde;
}

// A word that is in thousands of messages says little about any of them, and weighing them all takes long. So
// only the newest ones are weighed then.
constexpr size_t hoechstens_bewertet = 5000;
Result<void> bewerten(Datenbank& db, const std::string& ausdruck, Funde& funde) {
  if (funde.size() > hoechstens_bewertet) {
    std::ranges::nth_element(funde, funde.begin() + hoechstens_bewertet, std::greater(), &Fund::received_at);
    funde.resize(hoechstens_bewertet);
    std::ranges::sort(funde, {}, &Fund::nr);
  }
  return db.each(
      "SELECT mail_fts.rowid, rang(mail_fts, d.sz, 10, 4, 4, 4, 1) "
      "FROM mail_fts CROSS JOIN mail_fts_docsize d ON d.id = mail_fts.rowid "
      "WHERE mail_fts MATCH ?1 AND mail_fts.rowid BETWEEN ?3 AND ?4 "
      // The plus keeps SQLite from searching again for each of them.
      "AND +mail_fts.rowid IN (SELECT value FROM json_each(?2))",
      [&](Row& row) {
        int64_t nr = 0;
        double rang = 0;
        row.read(nr, rang);
        if (Fund* gefunden = fund(funde, nr)) gefunden->rang = rang;
      },
      ausdruck, nummern(funde), funde.front().nr, funde.back().nr);
}

// Keeps the best ones, and more when some are as good as the last one: then their ids decide.
void auswaehlen(Funde& funde, size_t grenze) {
  if (funde.size() <= grenze) return;
  const auto letzter = funde.begin() + static_cast<ptrdiff_t>(grenze) - 1;
  std::ranges::nth_element(funde, letzter, {}, &Fund::reihe);
  const auto gleich_gut = [&](const Fund& fund) { return fund.reihe() == letzter->reihe(); };
  funde.erase(std::partition(letzter + 1, funde.end(), gleich_gut), funde.end());
  std::ranges::sort(funde, {}, &Fund::nr);
}

Result<std::vector<Suchtreffer>> zeigen(Datenbank& db, const std::string& ausdruck, Funde funde,
                                        size_t grenze) {
  std::vector<std::pair<double, Suchtreffer>> bewertet;
  TRY(db.each(
      "SELECT mail_fts.rowid, m.account, m.id, m.folder, COALESCE(f.name, ''), m.subject, m.from_name, "
      "m.from_email, m.empfaenger, m.received_at, m.is_read, "
      "auszug(mail_fts), "
      "m.anlass_art, m.anlass_start, m.anlass_ende, m.anlass_ort, m.einladung_art, m.einladung_zusage, "
      "m.has_attachments FROM mail_fts CROSS JOIN messages m ON m.nr = mail_fts.rowid "
      "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE mail_fts MATCH ?1 AND mail_fts.rowid BETWEEN ?3 AND ?4 "
      "AND +mail_fts.rowid IN (SELECT value FROM json_each(?2))",
      [&](Row& row) {
        int64_t nr = 0;
        auto& [rang, treffer] = bewertet.emplace_back();
        row.read(nr, treffer);
        if (const Fund* gefunden = fund(funde, nr)) rang = gefunden->rang;
      },
      ausdruck, nummern(funde), funde.front().nr, funde.back().nr));

  const auto neueste = [](const Suchtreffer& treffer) {
    return std::pair<int64_t, const std::string&>(-treffer.received_at, treffer.id);
  };
  std::ranges::sort(bewertet, [&](const auto& a, const auto& b) {
    return a.first != b.first ? a.first < b.first : neueste(a.second) < neueste(b.second);
  });
  if (bewertet.size() > grenze) bewertet.resize(grenze);
  std::vector<Suchtreffer> liste;
  for (auto& [rang, treffer] : bewertet) liste.push_back(std::move(treffer));
  std::ranges::sort(liste, {}, neueste);
  return liste;
}

}  // namespace

void read_row(Row& row, Suchtreffer& treffer) {
  row.read(treffer.account, treffer.id, treffer.folder, treffer.folder_name, treffer.subject,
           treffer.from_name, treffer.from_email, treffer.empfaenger, treffer.received_at, treffer.is_read,
           treffer.auszug, treffer.anlass, treffer.has_attachments);
}

Result<Suchfunde> volltext_suchen(Store& store, std::string_view query, const Suchfilter& filter,
                                  uint32_t grenze, bool newest_first) {
  const std::string ausdruck = suchausdruck(query, filter);
  if (ausdruck.empty()) return {};
  Suchfunde ergebnis;
  Funde funde =
      TRY(finden(store.db(), ausdruck, filter, newest_first ? grenze : hoechstens_bewertet, ergebnis.gesamt));
  if (funde.empty() || grenze == 0) return ergebnis;
  if (!newest_first) TRY(bewerten(store.db(), ausdruck, funde));
  auswaehlen(funde, grenze);
  ergebnis.treffer = TRY(zeigen(store.db(), ausdruck, std::move(funde), grenze));
  return ergebnis;
}

Result<void> volltext_ergaenzen(Datenbank& db) {
  if (!TRY(db.one<bool>("SELECT EXISTS (SELECT 1 FROM volltext_neu)"))) return {};
  TRY(
      db.run("INSERT INTO mail_fts (rowid, subject, from_name, from_email, empfaenger, body_text) "
             "SELECT m.nr, subject, from_name, from_email, empfaenger, body_text "
             "FROM volltext_neu n CROSS JOIN messages m ON m.nr = n.nr ORDER BY n.nr"));
  return db.run("DELETE FROM volltext_neu");
}

// Meta "volltext_aufbau" is the mark of a back-fill: messages numbered up to it are not in the full-text
// table yet. The triggers follow the same rule, since removing a row that is not there would damage the
// table.

#define MARKE "COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)"

Result<uint64_t> volltext_offen(Store& store) {
  // Counted in an index: the messages themselves are large.
  return store.db().one<uint64_t>(
      "SELECT CASE " MARKE
      " WHEN 0 THEN 0 ELSE (SELECT COUNT(*) FROM messages INDEXED BY messages_zeit "
      "WHERE account >= '' AND nr <= " MARKE ") END");
}

Result<uint64_t> volltext_aufbauen(Store& store, uint32_t batch) {
  if (batch == 0 || TRY(volltext_offen(store)) == 0) return 0;
  return store.db().transaction([&]() -> Result<uint64_t> {
    const auto marke = TRY(store.db().one<int64_t>("SELECT " MARKE));
    const auto unten = TRY(store.db().one<std::optional<int64_t>>(  // newest first: they are searched most
        "SELECT MIN(nr) FROM (SELECT nr FROM messages WHERE nr <= ?1 ORDER BY nr DESC LIMIT ?2)", marke,
        batch));
    if (unten)
      TRY(store.db().run(
          "INSERT INTO mail_fts (rowid, subject, from_name, from_email, empfaenger, body_text) "
          "SELECT nr, subject, from_name, from_email, empfaenger, body_text FROM messages "
          "WHERE nr BETWEEN ?1 AND ?2",
          *unten, marke));
    TRY(set_meta(store, "volltext_aufbau", std::to_string(unten ? *unten - 1 : 0)));
    const uint64_t offen = TRY(volltext_offen(store));
    if (offen == 0) TRY(set_meta(store, "volltext_aufbau", "0"));
    return offen;
  });
}

}  // namespace tamrek_store
