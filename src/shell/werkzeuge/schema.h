#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

// How tools say what arguments they take, those of company systems as well.
//
//   schema_aus({muss(text("frage", "Suchwörter")), konto, sonst(grenze, "20")})
namespace tamrek::werkzeuge {

struct Argument {
  std::string_view name;
  std::string_view schema;  // what is said about the value: members of a JSON object
  std::string_view beschreibung = "";
  std::string_view standard = "";  // as JSON
  bool noetig = false;
  bool fuer_neues = false;      // needed only where "kennung" names nothing that is there already
  bool darf_leer_sein = false;  // of one that is needed; any other can be emptied by "leeren"
  bool schaltet = false;        // false takes something back that is set

  bool leerbar() const { return darf_leer_sein && !noetig; }
  base::Json leer() const;  // its value when it is emptied
};

constexpr Argument text(std::string_view name, std::string_view beschreibung = "") {
  return {name, R"("type":"string")", beschreibung};
}
constexpr Argument zahl(std::string_view name, std::string_view beschreibung = "") {
  return {name, R"("type":"integer")", beschreibung};
}
// A time or a day, as zeiten.h reads it.
constexpr Argument zeit(std::string_view name, std::string_view beschreibung) {
  return {name, R"("type":["integer","string"])", beschreibung};
}
constexpr Argument ja_nein(std::string_view name, std::string_view beschreibung = "") {
  return {name, R"("type":"boolean")", beschreibung};
}
// Something of an entry, or of the assistant, that is either so or not.
constexpr Argument schalter(std::string_view name) {
  Argument argument = ja_nein(name);
  argument.schaltet = true;
  return argument;
}
constexpr Argument texte(std::string_view name, std::string_view beschreibung = "") {
  return {name, R"("type":"array","items":{"type":"string"})", beschreibung};
}
constexpr Argument muss(Argument argument) {
  argument.noetig = true;
  return argument;
}
// Who changes an entry names only what changes.
constexpr Argument neues_braucht(Argument argument) {
  argument.fuer_neues = true;
  return argument;
}
constexpr Argument sonst(Argument argument, std::string_view standard) {
  argument.standard = standard;
  return argument;
}

constexpr Argument auch_leer(Argument argument) {
  argument.darf_leer_sein = true;
  return argument;
}

// Takes the names of those fields of an entry that are to be empty from now on. Every tool has it that has
// such fields.
inline constexpr std::string_view leeren = "leeren";

std::string schema_aus(const std::vector<Argument>& argumente);  // JSON Schema, in the order given

// The German error names the first argument that is missing or no use. As forgiving as the tools themselves:
// null counts as absent, and a text can stand for a list.
base::Result<void> passend(const std::vector<Argument>& argumente, const base::Json& werte);

}  // namespace tamrek::werkzeuge
