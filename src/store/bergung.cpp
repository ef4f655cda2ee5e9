#include "store/bergung.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <vector>

#include "base/unicode.h"
#include "store/datenbank.h"

namespace tamrek_store {

namespace {

using Anweisung = Rohverbindung::Anweisung;

// One table on its way. The two files are never attached to one another: damage in one would undo what was
// written to the other.
class Tabelle {
public:
  Tabelle(const Rohverbindung& neu, const Rohverbindung& alt, std::string name, std::string bedingung,
          Weise weise)
      : neu_(neu), alt_(alt), name_(std::move(name)), bedingung_(std::move(bedingung)) {
    const std::string info = " FROM pragma_table_info('" + name_ + "')";
    mit_nummern_ =
        !neu.texte("SELECT 1 FROM pragma_table_list WHERE schema = 'main' AND wr = 0 AND name = '" + name_ +
                   "'")
             .empty();
    schluessel_ = base::join(neu.texte("SELECT name || ' DESC'" + info + " WHERE pk ORDER BY pk"), ", ");
    // The old file may lack columns that came later.
    std::vector<std::string> spalten = neu.texte("SELECT name" + info);
    const std::vector<std::string> alte = alt.texte("SELECT name" + info);
    std::erase_if(spalten, [&](const std::string& jede) { return std::ranges::count(alte, jede) == 0; });
    ergebnis_.vollstaendig = !spalten.empty();  // or the old file has no such table
    if (spalten.empty()) return;
    const bool bleiben = weise == Weise::ergaenzen;
    if (bleiben && schluessel_.empty() && !neu.texte("SELECT 1 FROM " + name_ + " LIMIT 1").empty()) return;
    for (const std::string& jede : spalten)
      arten_.push_back(base::join(neu.texte("SELECT type" + info + " WHERE name = '" + jede + "'"), ""));
    if (mit_nummern_) {
      spalten.insert(spalten.begin(), "rowid");
      arten_.insert(arten_.begin(), "");
    }
    spalten_ = base::join(spalten, ", ");
    std::vector<std::string> werte(spalten.size(), "?");
    if (weise != Weise::umziehen && mit_nummern_)
      werte.front() = "iif(?, NULL, NULL)";  // the same number may be another row's
    schreiben_ = neu.vorbereiten(std::string("INSERT OR ") + (bleiben ? "IGNORE" : "REPLACE") + " INTO " +
                                 name_ + " (" + spalten_ + ") VALUES (" + base::join(werte, ",") + ")");
  }

  // None when the new file refuses to be written.
  std::optional<Bergung> bergen() {
    if (!schreiben_) return neu_.fehlercode() == SQLITE_OK ? std::optional(ergebnis_) : std::nullopt;
    alles_bergen();
    if (gescheitert_) return std::nullopt;
    return ergebnis_;
  }

private:
  void alles_bergen() {
    if (!mit_nummern_) {  // from both ends up to the damage
      if (!kopieren("", "")) kopieren("", " ORDER BY " + schluessel_);
      return;
    }
    constexpr int64_t letzte = std::numeric_limits<int64_t>::max();
    for (int64_t ab = std::numeric_limits<int64_t>::min();
         !kopieren(" AND rowid >= " + std::to_string(ab), "") && !gescheitert_;) {
      // Jumps ahead until there is something to read again, and fetches from there what it jumped over.
      const int64_t bis = zuletzt_.value_or(std::max<int64_t>(ab, 0));
      int64_t weiter = bis;
      for (int64_t sprung = 1; !lesbar_ab(weiter); sprung *= 2) {
        if (sprung > letzte / 4 || bis > letzte - sprung) return;
        weiter = bis + sprung;
      }
      kopieren(" AND rowid < " + std::to_string(weiter) + " AND rowid > " + std::to_string(bis),
               " ORDER BY rowid DESC");
      ab = weiter;
    }
  }

  std::string abfrage(const std::string& bereich, const std::string& ordnung) const {
    return "SELECT " + spalten_ + " FROM " + name_ + " WHERE " + bedingung_ + bereich + ordnung;
  }
  bool lesbar_ab(int64_t nummer) {
    const Anweisung lesen = alt_.vorbereiten(abfrage(" AND rowid > " + std::to_string(nummer), " LIMIT 1"));
    const int ergebnis = sqlite3_step(lesen.get());
    return ergebnis == SQLITE_ROW || ergebnis == SQLITE_DONE;
  }

  // Where the list of tables is lost, too, a place may hold another table than it is taken for. SQLite keeps
  // no number in a column for text, and this program no text in one for numbers.
  bool gehoert_hierher(sqlite3_stmt* zeile) const {
    for (int i = 0; i < sqlite3_column_count(zeile); ++i) {
      const std::string& art = arten_[static_cast<size_t>(i)];
      const int wert = sqlite3_column_type(zeile, i);
      if (art == "TEXT" && (wert == SQLITE_INTEGER || wert == SQLITE_FLOAT)) return false;
      if (art == "INTEGER" && (wert == SQLITE_TEXT || wert == SQLITE_BLOB)) return false;
    }
    return true;
  }

  // False when it came upon damage, here or there; zuletzt_ is the last row before it.
  bool kopieren(const std::string& bereich, const std::string& ordnung) {
    const Anweisung lesen = alt_.vorbereiten(abfrage(bereich, ordnung));
    zuletzt_.reset();
    int ergebnis = SQLITE_CORRUPT;
    while (lesen && (ergebnis = sqlite3_step(lesen.get())) == SQLITE_ROW) {
      if (mit_nummern_) zuletzt_ = sqlite3_column_int64(lesen.get(), 0);
      if (!gehoert_hierher(lesen.get())) {
        ergebnis_.vollstaendig = false;
        continue;
      }
      for (int i = 0; i < sqlite3_column_count(lesen.get()); ++i)
        sqlite3_bind_value(schreiben_.get(), i + 1, sqlite3_column_value(lesen.get(), i));
      const bool geschrieben = sqlite3_step(schreiben_.get()) == SQLITE_DONE;
      ergebnis_.zeilen += geschrieben;
      // A row that doesn't fit is one of the damaged. A full disk is another matter.
      if (!geschrieben) ergebnis_.vollstaendig = false;
      gescheitert_ =
          !geschrieben && neu_.fehlercode() != SQLITE_CONSTRAINT && neu_.fehlercode() != SQLITE_MISMATCH;
      if (gescheitert_) return false;
      sqlite3_reset(schreiben_.get());
    }
    if (ergebnis != SQLITE_DONE) ergebnis_.vollstaendig = false;
    return ergebnis == SQLITE_DONE;
  }

  const Rohverbindung &neu_, &alt_;
  std::string name_, bedingung_, schluessel_, spalten_;
  std::vector<std::string> arten_;  // of these columns
  bool mit_nummern_ = false;
  Anweisung schreiben_;
  std::optional<int64_t> zuletzt_;
  Bergung ergebnis_;
  bool gescheitert_ = false;
};

}  // namespace

Result<Bergung> zeilen_bergen(const Rohverbindung& neu, const Rohverbindung& alt, const std::string& tabelle,
                              const std::string& bedingung, Weise weise) {
  const auto pruefen = [&](bool gelungen) -> Result<void> {
    if (gelungen) return {};
    const auto fehler = StoreError::datenbank(ursache(neu.fehlercode(), neu.meldung()));
    neu.ausfuehren("ROLLBACK");
    return std::unexpected(fehler);
  };
  TRY(pruefen(neu.ausfuehren("BEGIN IMMEDIATE")));
  const auto geborgen = Tabelle(neu, alt, tabelle, bedingung, weise).bergen();
  TRY(pruefen(geborgen.has_value()));
  TRY(pruefen(neu.ausfuehren("COMMIT")));
  return *geborgen;
}

}  // namespace tamrek_store
