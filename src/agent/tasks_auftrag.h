#pragma once

#include "agent/tasks.h"

namespace tamrek_agent {

// The system prompt of a task.
std::string auftrag_fuer(const AssistTask& task, Anredeform anrede);

// How much to write, from 0 to 2: the same wish gives less between people who say "du", more with "Sie".
size_t laengenstufe(Anredeform anrede, ReplyLength laenge);

}  // namespace tamrek_agent
