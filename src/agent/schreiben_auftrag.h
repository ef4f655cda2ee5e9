#pragma once

#include "agent/schreiben.h"

namespace tamrek_agent {

std::string schreibregeln_fuer(const Schreibhilfe& hilfe, Anredeform anrede);
std::string schreibauftrag(const Schreibeingabe& eingabe);

extern const std::string_view wunschregeln;
std::string wunschauftrag(const Wunscheingabe& eingabe);

}  // namespace tamrek_agent
