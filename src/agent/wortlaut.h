#pragma once

#include <string>
#include <string_view>
#include <vector>

// What models do to a text beside its numbers.
namespace tamrek_agent {

// The text itself, without what models put around it: "Hier ist der Text:", quotation marks, markup. What
// `quelle` has, too, belongs to it.
std::string nur_der_text(std::string_view antwort, std::string_view quelle);

// … and without a closing formula that `quelle` hasn't.
std::string ohne_neuen_gruss(std::string text, std::string_view quelle);

// The weekdays in a text and the people with "Herr" or "Frau" that its source doesn't name. A date has its
// weekday anyway, so the one beside it may count only where the source has another one there.
std::vector<std::string> fremde_worte(std::string_view quelle, std::string_view text,
                                      bool auch_neben_daten = true);

}  // namespace tamrek_agent
