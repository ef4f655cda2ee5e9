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

// The weekdays in a text that its source doesn't name. A date has its weekday anyway, so the one beside it
// may count only where the source has another one there.
std::vector<std::string> fremde_tage(std::string_view quelle, std::string_view text,
                                     bool auch_neben_daten = true);
// … and the people with "Herr" or "Frau".
std::vector<std::string> fremde_worte(std::string_view quelle, std::string_view text,
                                      bool auch_neben_daten = true);

// The "nicht" of a sentence that says the opposite by now; "" when there is none.
std::string verlorene_verneinung(std::string_view quelle, std::string_view text);

// What a text says in the end: "nicht am Montag, sondern am Dienstag" is "am Dienstag".
std::string ohne_berichtigtes(std::string_view text);

// One of the recipients' names that the text had right: models take "Deniz" for a mistake in "Denis".
std::string verlorener_name(std::string_view namen, std::string_view quelle, std::string_view text);

// What was done to a text that should only have its mistakes corrected; "" when it was left as it is.
struct Eingriff {
  std::string fehlt, dazu;
};
Eingriff eingriff(std::string_view alt, std::string_view neu);

}  // namespace tamrek_agent
