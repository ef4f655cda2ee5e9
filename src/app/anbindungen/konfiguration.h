#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/http.h"
#include "base/record.h"
#include "base/result.h"

// The company systems that the user has connected, as they stand in anbindungen.json. Their keys are in the
// keychain (schluessel.h).
namespace tamrek_app::anbindungen {

enum class Art { rag, crm, sonstige };
ENUM_TEXTS(Art, rag, crm, sonstige)
enum class Protokoll { rest, mcp };
ENUM_TEXTS(Protokoll, rest, mcp)
enum class Wirkung { lesen, schreiben };
ENUM_TEXTS(Wirkung, lesen, schreiben)

// Where an answer names its sources: JSON Pointers, all but the first into one entry of the list.
struct Quellen {
  std::string liste;  // "" is the result itself
  std::string text, titel, url, kennung, stelle, aktualisiert;
  FIELDS(liste, text, titel, url, kennung, stelle, aktualisiert)
  static constexpr bool may_be_missing(std::string_view) { return true; }
  static constexpr bool only_known_keys = true;
};

base::Json objekt_schema();  // takes no arguments

struct Werkzeug {
  std::string kennung, beschreibung;
  bool aktiv = false;
  Wirkung wirkung = Wirkung::schreiben;
  base::Json schema = objekt_schema();  // of the arguments
  // REST: "{name}" as a segment of the path stands for an argument, "{{name}}" as a text of the body
  // likewise.
  std::string methode = "GET", pfad;
  std::map<std::string, std::string> parameter;  // of the query, with the argument that each gets
  base::Json rumpf;
  std::string ergebnisPfad;  // JSON Pointer into the answer
  std::optional<Quellen> quellen;
  // MCP: the tool's name there, and the fingerprint of what the user has seen of it
  std::string remoteName, remoteStand;
  FIELDS(kennung, beschreibung, aktiv, wirkung, schema, methode, pfad, parameter, rumpf, ergebnisPfad,
         quellen, remoteName, remoteStand)
  static constexpr bool may_be_missing(std::string_view key) {
    return key != "kennung" && key != "beschreibung";
  }
  static constexpr bool only_known_keys = true;
};

struct Verbindung {
  std::string kennung, name;
  Art art = Art::sonstige;
  Protokoll protokoll = Protokoll::rest;
  std::string basisUrl;
  bool aktiv = false, httpErlaubt = false;
  std::string schluesselHeader;  // "" when the system needs no key
  bool bearer = false;
  std::vector<Werkzeug> werkzeuge;
  uint64_t revision = 0;  // grows with each save
  FIELDS(kennung, name, art, protokoll, basisUrl, aktiv, httpErlaubt, schluesselHeader, bearer, werkzeuge,
         revision)
  static constexpr bool may_be_missing(std::string_view key) { return key != "kennung" && key != "name"; }
  static constexpr bool only_known_keys = true;

  base::Result<void> pruefen() const;
  base::Result<base::http::Url> url() const;
  std::string werkzeugname(const Werkzeug& werkzeug) const;  // "anbindung.crm.kunde"
  std::string abdruck() const;                               // changes with any setting of the connection
};

struct Konfiguration {
  uint32_t version = 1;
  std::vector<Verbindung> verbindungen;
  FIELDS(version, verbindungen)
  DEFAULTED(version, verbindungen)
  static constexpr bool only_known_keys = true;

  // Only a file that doesn't exist is an empty configuration: the next save would overwrite one that merely
  // could not be read.
  static base::Result<Konfiguration> laden(const std::filesystem::path& datenverzeichnis);
  base::Result<void> speichern(const std::filesystem::path& datenverzeichnis) const;
  // Puts an unreadable file aside and writes a new one with the connections that can still be read. Answers
  // where the old one lies, none when nothing was wrong.
  static std::optional<std::filesystem::path> retten(const std::filesystem::path& datenverzeichnis,
                                                     int64_t jetzt);
  base::Result<void> pruefen() const;

  Verbindung* verbindung(std::string_view kennung);  // null pointer when there is none
};

bool ist_kennung(std::string_view text);                      // of a connection or a tool
base::Result<void> schema_pruefen(const base::Json& schema);  // for the arguments of a tool

}  // namespace tamrek_app::anbindungen
