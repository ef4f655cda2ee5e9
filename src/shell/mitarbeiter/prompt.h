#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "agent/provider.h"
#include "mitarbeiter/einstellungen.h"
#include "shell/mitarbeiter/gruppen.h"
#include "shell/werkzeuge/gang.h"

// What the model is told with each step, and what it may answer.
namespace tamrek::mitarbeiter {

// One decision of the model: a final answer, or one call of a tool with a word on what it is for.
struct Entscheidung {
  std::string antwort;
  std::string werkzeug;                    // "" for a final answer
  Json argumente;                          // an object
  std::vector<Entscheidung> uebrige = {};  // further calls, which aren't made
};

Json antwortschema();
std::optional<Entscheidung> arbeitsantwort(const tamrek_agent::LlmAntwort& antwort);  // none: not usable

// `gruppen`: those of the tools that the conversation has come to need.
std::string system(const Einstellungen& einstellungen, const Json& werkzeuge, bool im_chat,
                   const Gruppen& gruppen);
inline constexpr std::string_view nach_unbrauchbarer_antwort =
    "\nDie letzte Antwort war unvollständig. Liefere einen vollständigen JSON-Schritt; protokollierte "
    "Aktionen "
    "niemals wiederholen.";
inline constexpr std::string_view waehrend_er_entscheidet =
    "Das liegt dem Nutzer vor und wartet auf ihn. Erledige inzwischen, was von seinem Auftrag noch fehlt und "
    "nicht "
    "davon abhängt. Fehlt nichts, antworte mit leerem Text.";
inline constexpr std::string_view nach_wiederholungen =
    "\nDeine letzten Aufrufe brachten nichts Neues. Geh anders vor oder schließe mit einer Antwort ab, die "
    "sagt, was offen ist.";

}  // namespace tamrek::mitarbeiter
