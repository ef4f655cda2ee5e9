#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/modell.h"

// What people are called wherever an address could stand.
namespace tamrek_core {

// Without the signs that turn the direction of writing: what is read on the screen is what stands there.
std::string ohne_umkehr(std::string_view text, std::string_view stattdessen = "");

// Without the signs that take no room on the screen: what is read there is all that a text says. Those that
// put a pictograph together, or change the letters beside them, stay.
std::string ohne_unsichtbares(std::string_view text);

// The name, unless there is none or it could pass for an address: mail would seem to come from
// or go to that one. The pages decide the same way (ui/src/grund/namen.ts).
std::optional<std::string> zeigbarer_name(const Address& person);
std::string name_oder_adresse(const Address& person);

// "Eva Lang <eva@firma.de>, jonas@firma.de"; `schreibe` gives the names another form.
std::string empfaengerzeile(std::span<const Address> personen,
                            std::string (*schreibe)(const std::string& name) = nullptr);

}  // namespace tamrek_core
