#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tamrek_core {

// The key of a message in the embedding queue, the full-text index and the vector key map.
inline std::string doc_key(std::string_view account, std::string_view id) {
  return std::string(account) + "/" + std::string(id);
}

// Readable plain text of received HTML. Never fails; linear in time and flat in stack for hostile input.
std::string text_aus_html(std::string_view html);
// … and where links lead, behind their words: "Jetzt teilnehmen <https://…>".
std::string text_mit_verweisen(std::string_view html);
// The same with the places in the HTML that it comes from, in their order.
struct Textstelle {
  size_t von, bis;          // in the text
  std::string_view quelle;  // as it stands between two tags; the <br> that makes a new line; "" behind a link
  bool umbruch;
};
struct VerorteterText {
  std::string text;
  std::vector<Textstelle> stellen;
};
VerorteterText text_mit_stellen(std::string_view html);
// … with bars between the cells of tables, for whoever has only the text to see which of them are empty.
std::string text_mit_tabellen(std::string_view html);
// … and with all that a page hides, where links lead, and that there are pictures, for whoever has to answer
// for what somebody else may have written.
std::string ganzer_text(std::string_view html);
// The same for the plain half of a letter, where signs say what the page shows: "- ", "2. ", "> ", addresses.
std::string brieftext(std::string_view html);

// Whether both say the same, whatever the kind of their line ends and the space around them.
bool gleicher_text(const std::optional<std::string>& a, const std::optional<std::string>& b);

// From the first quoted earlier message on; "" when there is none.
std::string_view zitat_unten(std::string_view text);
// The part before it; the unchanged text when there is none or nothing would
// remain.
std::string ohne_zitat(std::string_view text);

// The text without the quotations that say again, whole, what one of the known messages says. Answers that
// were written into a quotation stay, with what they answer.
std::string ohne_bekanntes_zitat(std::string_view text, const std::vector<std::string>& bekannte);

bool weitergeleitet(std::string_view subject);  // what the message is about stands in its quotation

// Subject line and the user's own words, at most `limit` characters: what a message is found by in meaning.
std::string text_zum_einbetten(std::string_view subject, const std::optional<std::string>& body,
                               size_t limit);

// The marker in lower case that shows a subject to be automatic, or none.
std::optional<std::string> automatische_antwort(std::string_view subject);    // replies and delivery failures
std::optional<std::string> empfangsbestaetigung(std::string_view subject);    // read and delivery receipts
std::optional<std::string> automatische_nachricht(std::string_view subject);  // either

}  // namespace tamrek_core
