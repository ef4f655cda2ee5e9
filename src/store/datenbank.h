#pragma once

#include <atomic>
#include <chrono>
#include <concepts>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <unordered_map>

#include "base/record.h"
#include "store/fehler.h"

struct sqlite3;
struct sqlite3_stmt;

// A thin layer over SQLite that keeps an operation about as short as its SQL:
//
//   db.run("UPDATE messages SET is_read = ?3 WHERE account = ?1 AND id = ?2", account, id, read);
//   db.all<ItemId>("SELECT id FROM messages WHERE account = ?1", account);
//
// Each statement is prepared once for a connection. Rows are read completely before an operation returns, so
// that no open read keeps the write-ahead log from being emptied.
namespace tamrek_store {

// The text of a statement. It has to be a constant, so values cannot get into it except as parameters, and
// its address can stand for it in the cache. Lists go in as JSON text: "IN (SELECT value FROM
// json_each(?2))".
class Sql {
public:
  consteval Sql(const char* text) : text_(text) {}
  const char* text() const { return text_; }

  // One that is put together from such constants, the first time it is needed: `teile` is a lambda that takes
  // and captures nothing.
  template <auto teile>
  static Sql aus() {
    static const std::string ganzes = teile();
    Sql sql("");
    sql.text_ = ganzes.c_str();
    return sql;
  }

private:
  const char* text_;
};

// A parameter that is no text.
struct Bytes {
  std::string_view inhalt;
};

// Marks a field whose column holds JSON text.
template <class T>
struct JsonSpalte {
  T& ziel;
  bool nachsichtig;  // an unreadable text counts as empty instead of making the row a damaged one
};
template <class T>
JsonSpalte<T> json(T& ziel) {
  return {ziel, false};
}
template <class T>
JsonSpalte<T> json_oder_leer(T& ziel) {
  return {ziel, true};
}

// The columns that a record's FIELDS take: "id, folder".
template <base::Record T>
std::string spalten() {
  std::string alle;
  T zeile;
  T::each_field(zeile, [&](std::string_view name, auto&) {
    if (!alle.empty()) alle += ", ";
    alle += name;
  });
  return alle;
}

// The current row. Fields take the columns from left to right: read(a, b) reads the next two. A record with
// FIELDS takes one column for each; other records have a function `void read_row(Row&, T&)` beside them. The
// column of a list holds JSON text; one that can't be read counts as empty. So does a name that this version
// doesn't know, where there may be none.
class Row {
public:
  template <class... T>
  void read(T&&... ziele) {
    (read_one(ziele), ...);
  }
  // The same number again, in this process, for as long as nothing changes in any of its columns.
  uint64_t abdruck() const;
  void damaged(std::string meldung);  // ends the operation with "damaged record"
  // Whether it is damaged so far. Then it is passed over: the operation goes on with the next row.
  bool verwirf();

private:
  friend class Datenbank;
  explicit Row(sqlite3_stmt* stmt) : stmt_(stmt) {}

  bool is_null() const;
  int64_t next_integer();
  double next_real();
  std::string_view next_text();  // valid until the next row
  void next_string(std::string& ziel);

  template <class T>
  void read_one(T& ziel) {
    if constexpr (requires { read_row(*this, ziel); }) {
      read_row(*this, ziel);
    } else if constexpr (std::same_as<T, std::string>) {
      next_string(ziel);
    } else if constexpr (std::same_as<T, bool>) {
      ziel = next_integer() != 0;
    } else if constexpr (std::integral<T>) {
      ziel = static_cast<T>(next_integer());
    } else if constexpr (std::floating_point<T>) {
      ziel = next_real();
    } else if constexpr (base::detail::is_optional<T>) {
      if (is_null()) {
        ziel.reset();
        ++spalte_;
      } else if constexpr (base::NamedEnum<typename T::value_type>) {
        ziel = base::enum_from<typename T::value_type>(next_text());
      } else {
        read_one(ziel.emplace());
      }
    } else if constexpr (base::detail::is_vector<T>) {
      auto spalte = json_oder_leer(ziel);
      read_one(spalte);
    } else if constexpr (base::NamedEnum<T>) {
      const std::string_view text = next_text();
      if (auto wert = base::enum_from<T>(text))
        ziel = *wert;
      else
        damaged("unknown variant `" + std::string(text) + "`");
    } else {
      T::each_field(ziel, [this](std::string_view, auto& feld) { read_one(feld); });
    }
  }
  template <class T>
  void read_one(JsonSpalte<T>& spalte) {
    const std::string_view text = next_text();
    if (text.empty() || text == "[]" || text == "{}") return;  // spares most rows the parser
    if (auto wert = base::from_json<T>(text))
      spalte.ziel = std::move(*wert);
    else if (!spalte.nachsichtig)
      damaged(wert.error().text());
  }

  sqlite3_stmt* stmt_;
  int spalte_ = 0;
  std::string fehler_;  // empty: none
};

// What SQLite's result means for the user. What comes from the program rather than from the computer has no
// words: `sonst`.
std::string ursache(int art, const char* sonst = "");

class Protokoll;

class Datenbank {
public:
  static Result<std::unique_ptr<Datenbank>> open(const std::filesystem::path& pfad);
  static Result<std::unique_ptr<Datenbank>> open_readonly(const std::filesystem::path& pfad);
  static Result<std::unique_ptr<Datenbank>> open_in_memory();
  ~Datenbank();
  Datenbank(const Datenbank&) = delete;
  Datenbank& operator=(const Datenbank&) = delete;

  bool on_disk() const { return !file().empty(); }
  std::filesystem::path file() const;  // empty: in memory
  Result<void> use_write_ahead_log();
  // After a change, a log of so many pages is emptied into the file, beside its writer.
  void protokoll_bis(int seiten) { protokoll_bis_ = seiten; }
  // For large changes: they wait when the log has become much longer, for then the disk can't follow.
  void auf_platte_warten() { wartet_auf_platte_ = true; }
  Protokoll& protokoll() { return *protokoll_; }
  // Waits until the disk has all that was stored before. Nobody else waits meanwhile, as they would for a
  // transaction that does so at its end.
  Result<void> sichern();
  // What is opened for moments leaves its log as it is: emptying it at the end takes the disk twice as long.
  void protokoll_lassen();

  // Parameters are texts, integers, booleans, optionals of them for NULL, lists, and records for as many of
  // them as they have FIELDS.
  template <class... P>
  Result<void> run(Sql sql, const P&... parameter) {
    return each(
        sql, [](Row&) {}, parameter...);
  }
  // Runs the statement and answers how many rows it changed itself, without those of triggers.
  template <class... P>
  Result<uint64_t> changed(Sql sql, const P&... parameter) {
    TRY(run(sql, parameter...));
    return changes();
  }
  // One that can't be read costs itself.
  template <class T, class... P>
  Result<std::vector<T>> all(Sql sql, const P&... parameter) {
    std::vector<T> zeilen;
    const auto jede = [&](Row& row) {
      row.read(zeilen.emplace_back());
      if (row.verwirf()) zeilen.pop_back();
    };
    TRY(each(sql, jede, parameter...));
    return zeilen;
  }
  // The first row, or none. Reads on to the end all the same: a changing statement with RETURNING is
  // committed there, and only there can it still fail.
  template <class T, class... P>
  Result<std::optional<T>> first(Sql sql, const P&... parameter) {
    std::optional<T> ergebnis;
    const auto erste = [&](Row& row) {
      if (!ergebnis) row.read(ergebnis.emplace());
    };
    TRY(each(sql, erste, parameter...));
    return ergebnis;
  }
  // For statements that always have a row, such as counts.
  template <class T, class... P>
  Result<T> one(Sql sql, const P&... parameter) {
    return TRY(first<T>(sql, parameter...)).value();
  }
  // Calls `zeile` with every row. It may answer false to stop, in statements that only read.
  template <class F, class... P>
  Result<void> each(Sql sql, F&& zeile, const P&... parameter) {
    Lauf lauf = TRY(start(sql));
    bind(lauf, parameter...);
    auto weiter = step(lauf);
    if (!weiter && ausgetauscht()) {  // while it waited for its turn
      lauf = nullptr;
      lauf = TRY(start(sql));
      bind(lauf, parameter...);
      weiter = step(lauf);
    }
    for (; TRY(weiter); weiter = step(lauf))
      if (!TRY(read(lauf, zeile))) break;
    return {};
  }

  // Does the work, which gives a Result, in one transaction; a failure undoes all of it. The lock for writing
  // is taken at the start: a transaction that reads first could not wait for another writer any more. Inside
  // another one it is a part of that.
  template <class F>
  auto transaction(F&& arbeit) -> decltype(arbeit()) {
    if (in_transaction()) return arbeit();
    TRY(run("BEGIN IMMEDIATE"));
    struct Ende {
      Datenbank& db;
      ~Ende() { db.rollback(); }
    } ende{*this};
    auto ergebnis = arbeit();
    if (ergebnis) TRY(run("COMMIT"));
    return ergebnis;
  }

  bool in_transaction() const;
  // How long the last change kept others from writing.
  std::chrono::steady_clock::duration zuletzt_gehalten() const { return gehalten_; }
  void ohne_ausloeser();  // no triggers on this connection

  // Puts another file in the place of one that is open elsewhere: no thread opens one meanwhile, and
  // with their next operation outside of a transaction all connections of this process go on with the new
  // one.
  static void austauschen(const std::function<void()>& tausch);
  static uint64_t austausche();  // how often that was done
  // What was read as a mark of progress means nothing in another file. A reader of one calls einpraegen(),
  // and before writing the next one asks inside that transaction whether the file is still dieselbe.
  void einpraegen() { eingepraegt_ = neuanfaenge_; }
  bool dieselbe() const { return eingepraegt_ == neuanfaenge_; }

  // Called after each change that is stored and can be read by others. Not inside a transaction.
  void on_change(std::function<void()> geaendert);

  // For other threads, at any time: ends the statement that runs just now; its operation fails.
  std::function<void()> abbrecher() const;

  // Runs a PRAGMA that sets something. A new connection to an exchanged file gets it as well.
  Result<void> einstellen(Sql pragma);

  // Runs several statements without parameters.
  Result<void> script(const std::string& sql);

private:
  Datenbank(sqlite3* db, std::string name, int flags, uint64_t austausch);
  static Result<std::unique_ptr<Datenbank>> open_file(const char* name, int flags);
  static int verbinden(const char* name, int flags, sqlite3*& db);
  static void trennen(sqlite3* db);
  int einrichten();
  bool veraltet() const;      // the file was exchanged since
  bool ausgetauscht() const;  // the same, and the next operation may go on with the new one
  void neu_verbinden();
  static int anstehen(void* selbst, int versuche);

  // A statement in use; its end resets it and lets go of the parameters, which are not copied.
  struct Reset {
    void operator()(sqlite3_stmt* stmt) const;
  };
  using Lauf = std::unique_ptr<sqlite3_stmt, Reset>;

  Result<Lauf> start(Sql sql);
  Result<bool> step(Lauf& lauf);  // false after the last row
  template <class F>
  Result<bool> read(Lauf& lauf, F&& zeile) {
    Row row(lauf.get());
    bool weiter = true;
    if constexpr (std::same_as<decltype(zeile(row)), bool>)
      weiter = zeile(row);
    else
      zeile(row);
    if (!row.fehler_.empty()) return std::unexpected(StoreError::datensatz(std::move(row.fehler_)));
    return weiter;
  }
  uint64_t changes() const;
  void rollback();  // nothing when no transaction is open
  StoreError fehler() const;

  template <class... P>
  static void bind(Lauf& lauf, const P&... parameter) {
    [[maybe_unused]] int nummer = 0;
    (bind_next(lauf.get(), nummer, parameter), ...);
  }
  template <class T>
  static void bind_next(sqlite3_stmt* stmt, int& nummer, const T& wert) {
    if constexpr (base::Record<const T>)
      T::each_field(wert, [&](std::string_view, const auto& feld) { bind_next(stmt, nummer, feld); });
    else
      bind_one(stmt, ++nummer, wert);
  }
  template <class T>
  static void bind_one(sqlite3_stmt* stmt, int nummer, const T& wert) {
    if constexpr (base::detail::is_optional<T>) {
      if (wert) bind_one(stmt, nummer, *wert);
    } else if constexpr (std::integral<T>) {
      bind_integer(stmt, nummer, static_cast<int64_t>(wert));
    } else if constexpr (base::NamedEnum<T>) {
      bind_text(stmt, nummer, base::text_of(wert));
    } else if constexpr (base::detail::is_vector<T>) {
      bind_copy(stmt, nummer, base::to_json(wert));
    } else if constexpr (std::same_as<T, Bytes>) {
      bind_bytes(stmt, nummer, wert.inhalt);
    } else {
      bind_text(stmt, nummer, wert);
    }
  }
  static void bind_bytes(sqlite3_stmt* stmt, int nummer, std::string_view wert);
  static void bind_integer(sqlite3_stmt* stmt, int nummer, int64_t wert);
  static void bind_text(sqlite3_stmt* stmt, int nummer, std::string_view wert);
  static void bind_copy(sqlite3_stmt* stmt, int nummer, const std::string& wert);

  struct Verbindung;
  sqlite3* db_;
  std::string name_;
  int flags_;
  std::vector<const char*> einstellungen_;
  bool mit_ausloesern_ = true;
  uint64_t austausch_;  // the last one of all that this connection knows of
  uint64_t neuanfaenge_ = 0, eingepraegt_ = 0;
  std::shared_ptr<Verbindung> verbindung_;  // what abbrecher() hands out
  std::unordered_map<const char*, sqlite3_stmt*> bereit_;
  int protokoll_bis_ = 1000;
  bool wartet_auf_platte_ = false;
  // Since when no other connection can write, while this one does; how long that was the last time.
  std::optional<std::chrono::steady_clock::time_point> schreibt_seit_;
  std::chrono::steady_clock::duration gehalten_{};
  std::chrono::steady_clock::time_point freigegeben_um_{};
  void freigegeben();
  std::shared_ptr<Protokoll> protokoll_;
  bool wartet_ = false;
  void anstellen() const;
  void nicht_mehr_warten();
  static int nach_dem_schreiben(void* selbst, sqlite3* db, const char* name, int seiten);
  void melden();
  std::function<void()> geaendert_;
  bool zu_melden_ = false;
};

}  // namespace tamrek_store
