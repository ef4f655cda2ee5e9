// A window with an empty page and nothing else: what the program's own window is compared with. A click
// changes its colour. Ctrl+R opens another one with an empty text to write in, Escape closes it.
//
//   bench_fenster FOLDER    keeps the page's storage in this folder and runs until it is ended
#include <cstdio>

#include "fenster/webkit/plattform.h"

namespace {

constexpr const char* seite = R"(<!doctype html><title></title><style>[an] { background: lavender }</style>
<script>
const zeige = (art) => {
  // The engine takes its time with a page that holds nothing to read yet.
  if (art !== "brief") return void (document.body.textContent = "Leer ".repeat(100));
  document.body.style.background = "ivory";  // who watches can tell the windows apart
  document.body.innerHTML = "<div contenteditable style='font: 11pt Carlito'><br></div>";
  document.body.firstChild.focus();
};
addEventListener("click", () => document.documentElement.toggleAttribute("an"));
addEventListener("keydown", (e) => {
  if (e.key === "r" && e.ctrlKey) fetch("/auf");
  if (e.key === "Escape") fetch("/zu");
});
document.addEventListener("qd-fenster", (e) => {
  e.preventDefault();
  e.detail.steht = zeige("brief");
}, {once: true});
onload = () => zeige(location.search.slice(1));
</script>)";

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) return 2;
  const auto plattform = fenster::webkit_plattform(argv[1]);
  int briefe = 0;
  plattform->schema("tamrek", [&](const fenster::Anfrage& anfrage, const fenster::Antworter& antworten) {
    antworten({200, {{"Content-Type", "text/html"}}, seite});
    if (anfrage.pfad == "/auf")
      (void)plattform->oeffnen(
          {.label = std::to_string(++briefe), .seite = "index.html?brief", .breite = 1080, .hoehe = 780});
    if (anfrage.pfad == "/zu" && anfrage.fenster != "main") (void)plattform->schliessen(anfrage.fenster);
  });
  auto offen = plattform->oeffnen({.label = "main", .breite = 1440, .hoehe = 900});
  if (offen) offen = plattform->laufen();
  if (!offen) std::fprintf(stderr, "%s\n", offen.error().c_str());
  return offen ? 0 : 1;
}
