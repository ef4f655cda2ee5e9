#include "store/versuche.h"

#include "base/bytes.h"
#include "store/datenbank.h"

namespace tamrek_store {

namespace {

constexpr std::string_view ohne_nummer = "ohne-";  // begins the marks that are given here
constexpr std::string_view edit = "zug-";          // … and those of changes

struct Zeile {
  std::string marke, account, inhalte;
  FIELDS(marke, account, inhalte)
};

std::vector<std::string> gelesen(const std::string& inhalte) {
  return base::from_json<std::vector<std::string>>(inhalte).value_or(std::vector<std::string>());
}

// The newest one without a number that says the same.
Result<std::optional<Zeile>> gleicher(Store& store, std::string_view account, const std::string& inhalt,
                                      int64_t seit) {
  return TRY(store.db().first<Zeile>(
      "SELECT marke, account, inhalte FROM versuche WHERE account = ?1 AND inhalte = ?2 AND substr(marke, 1, "
      "length(?3)) = ?3 AND seit_ms >= ?4 ORDER BY seit_ms DESC LIMIT 1",
      account, base::to_json(std::vector{inhalt}), ohne_nummer, seit));
}

}  // namespace

Result<Versuch> versuch_beginnen(Store& store, std::string_view account, const std::string& inhalt,
                                 const std::optional<std::string>& nummer) {
  constexpr int64_t stunde = 3'600'000, monat = 31 * 24 * stunde;  // a form may be found again late
  Versuch versuch{.anlage = {nummer.value_or(std::string(ohne_nummer) + base::random_uuid())}, .inhalte = {}};
  std::string& marke = versuch.anlage.marke;
  TRY(store.dauerhaft([&]() -> Result<void> {
    TRY(store.db().run("DELETE FROM versuche WHERE seit_ms < ?1", store.jetzt() - monat));
    std::vector<std::string> inhalte{inhalt};
    const auto frueher = nummer ? TRY(store.db().first<Zeile>(
                                      "SELECT marke, account, inhalte FROM versuche WHERE marke = ?1", marke))
                                : TRY(gleicher(store, account, inhalt, store.jetzt() - stunde));
    if (frueher && frueher->account == account) {
      marke = frueher->marke;
      versuch.anlage.wiederholt = true;
      versuch.inhalte = gelesen(frueher->inhalte);
      inhalte = versuch.inhalte;
      if (inhalte.empty() || inhalte.back() != inhalt) inhalte.push_back(inhalt);
    } else if (frueher && !gelesen(frueher->inhalte).empty()) {
      versuch.woanders = frueher->account;
      return versuch_beenden(store, marke);  // whoever tries again knows of it
    }
    return store.db().run(
        "INSERT OR REPLACE INTO versuche (marke, account, inhalte, seit_ms) VALUES (?1, ?2, ?3, ?4)", marke,
        account, base::to_json(inhalte), store.jetzt());
  }));
  return versuch;
}

Result<std::optional<Versuch>> offener_versuch(Store& store, std::string_view account,
                                               const std::string& inhalt) {
  auto zeile = TRY(gleicher(store, account, inhalt, 0));
  if (!zeile) return std::nullopt;
  return Versuch{.anlage = {std::move(zeile->marke), /*wiederholt=*/true, /*nur_beenden=*/true},
                 .inhalte = gelesen(zeile->inhalte)};
}

Result<void> versuch_abgelehnt(Store& store, std::string_view marke) {
  if (marke.starts_with(ohne_nummer)) return {};  // its words alone tell that it is the same one
  return store.db().run("UPDATE versuche SET inhalte = '[]' WHERE marke = ?1", marke);
}

Result<void> versuch_beenden(Store& store, std::string_view marke) {
  return store.db().run("DELETE FROM versuche WHERE marke = ?1", marke);
}

Result<std::vector<Versuch>> versuche(Store& store, std::string_view account, std::string_view anfang) {
  std::vector<Versuch> alle;
  for (auto& [marke, _, inhalte] :
       TRY(store.db().all<Zeile>("SELECT marke, account, inhalte FROM versuche WHERE account = ?1 AND "
                                 "substr(marke, 1, length(?2)) = ?2 "
                                 "ORDER BY seit_ms",
                                 account, anfang)))
    alle.push_back({.anlage = {std::move(marke), true}, .inhalte = gelesen(inhalte)});
  return alle;
}

tamrek_core::Anlauf anlauf(Store& store, std::string_view account, std::string_view was) {
  std::string marke = std::string(edit) + std::string(was);
  // Earlier builds noted no version. With a full disk there is no note either, and the change goes out.
  std::optional<std::string> frueher;
  if (const auto inhalte =
          store.db().first<std::string>("SELECT inhalte FROM versuche WHERE marke = ?1", marke);
      inhalte && *inhalte) {
    const auto gelesene = gelesen(**inhalte);
    frueher = gelesene.empty() ? "" : gelesene.back();
  }
  return {std::move(frueher),
          [&store, marke = std::move(marke), konto = std::string(account)](const std::string& fassung) {
            (void)store.db().run(
                "INSERT OR REPLACE INTO versuche (marke, account, inhalte, seit_ms) VALUES (?1, ?2, ?3, ?4)",
                marke, konto, base::to_json(std::vector{fassung}), store.jetzt());
          }};
}

Result<void> anlauf_beenden(Store& store, std::string_view was) {
  return versuch_beenden(store, std::string(edit) + std::string(was));
}

Result<void> anlaeufe_vergessen(Store& store, std::string_view account) {
  return store.db().run("DELETE FROM versuche WHERE account = ?1 AND substr(marke, 1, length(?2)) = ?2",
                        account, edit);
}

}  // namespace tamrek_store
