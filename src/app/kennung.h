#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace tamrek_app {

// An id for a task ("a") or note ("n") that exists only here: "n18c2f…-9b04…", another one on every call.
std::string neue_kennung(std::string_view prefix, int64_t jetzt);

// The mark of a job in the outbox: no two are the same, over all starts of the program.
std::string auftragsmarke(std::string_view art, int64_t jetzt, std::atomic<uint64_t>& zaehler);

// Whether the id has that form: prefix, hexadecimal number, "-", hexadecimal number.
bool ist_eigene_kennung(std::string_view prefix, std::string_view id);

}  // namespace tamrek_app
