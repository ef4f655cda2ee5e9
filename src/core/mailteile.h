#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Mail comes from strangers, and the engine of the window needs minutes to lay out what some of them write.
// What would hold it for long is cut into parts before it gets there, each of which is drawn in a moment.
// Ordinary mail is one part and stays as it is, down to the byte.
namespace tamrek_core {

struct Htmlteil {
  std::string html;
  uint32_t teile = 1;
};
// One of the parts, the last one for numbers beyond it, inside all that surrounds it in the whole. Parts of
// the same mail hold all of its text once. They have no comments, and no attributes as long as a text.
Htmlteil html_teil(std::string html, uint32_t teil);

// Takes long pictures out of HTML that has megabytes of them: a page reads, cleans and writes all of its text
// several times. What is left names them "qd:0", "qd:1" and so on, by their places in the answer.
std::vector<std::string> bilder_herausnehmen(std::string& html);

struct Absatzteil {
  std::vector<std::string> absaetze;
  uint32_t teile = 1;
};
// The same for plain text in paragraphs. Those that are too long for a part go on in the next.
Absatzteil absatz_teil(std::vector<std::string> absaetze, uint32_t teil);

}  // namespace tamrek_core
