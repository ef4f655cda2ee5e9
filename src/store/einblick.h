#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/record.h"
#include "store/fehler.h"

namespace tamrek_store {

class Datenbank;

// What an id can stand for.
enum class Eintragsart { ordner, mail, termin, kontakt, aufgabe, aufgabenordner, notiz, notizordner };
ENUM_TEXTS(Eintragsart, ordner, mail, termin, kontakt, aufgabe, aufgabenordner, notiz, notizordner)

struct Ort {
  std::string konto, kennung;
  auto operator<=>(const Ort&) const = default;
  FIELDS(konto, kennung)
};

// Appointments are here from so many days ago until so many days ahead.
inline constexpr int64_t termine_zurueck = 31, termine_voraus = 366;

// An entry in a few words, for a model.
struct Kurzfassung {
  std::string titel, inhalt;
  std::optional<int64_t> zeit, ende;  // when it came, begins or is due
  bool ganztaegig = false;
  std::string internet_id;  // of mail
  std::string serie;        // the id of the series that it is a date of
  std::string von;          // whose mail it is: his name, and the address behind it
  FIELDS(titel, inhalt, zeit, ende, ganztaegig, internet_id, serie, von)
};

// A look at single entries of tamrek.db for those who work beside the mailboxes, as the assistant does. It
// neither changes nor creates the file. One thread uses an object.
class Einblick {
public:
  static Result<Einblick> oeffnen(const std::filesystem::path& datenverzeichnis);
  Einblick(Einblick&&) noexcept;
  ~Einblick();

  // What a user knows the entry by; none when there is no such entry.
  Result<std::optional<std::string>> titel(Eintragsart art, std::string_view konto, std::string_view kennung);
  // The name of the folder that it lies in; none when that isn't known.
  Result<std::optional<std::string>> ordner(Eintragsart art, const Ort& ort);
  // Whether the entry is still there, and a task still open.
  Result<bool> steht_noch(Eintragsart art, const Ort& ort);

  Result<std::vector<std::string>> konten();
  Result<std::optional<int64_t>> neueste_mail();  // when it was received
  // Up to when an account's entries of this kind are here, as set_geladen_bis() has noted it. None while they
  // come for the first time.
  Result<std::optional<int64_t>> geladen_bis(Eintragsart art, std::string_view konto);
  Result<std::string> postfachart(std::string_view konto);  // as it is stored; "" when it isn't
  // Received mail since that time, or all entries of another kind.
  Result<std::vector<Ort>> orte(Eintragsart art, int64_t seit);
  Result<std::optional<Kurzfassung>> kurzfassung(Eintragsart art, const Ort& ort);
  // Whether the entry was here before, under another id that its provider had given it.
  Result<bool> wurde_verschoben(const Ort& ort);
  // The id that such an entry has by now; none when it is gone or was thrown away.
  Result<std::optional<std::string>> heutige_kennung(Eintragsart art, const Ort& ort);

private:
  explicit Einblick(std::unique_ptr<Datenbank> db);
  std::unique_ptr<Datenbank> db_;
};

}  // namespace tamrek_store
