#include "dokument/warnung.h"

#include <algorithm>

namespace tamrek_dokument {
namespace {

struct Text {
  std::string_view eines, mehrere = "";  // {count}+mehrere; without it one text serves any count
  std::string_view anhang = "";          // follows either
};

Text text_fuer(Warnart art) {
  switch (art) {
    case Warnart::makros:
      return {
          "Das Dokument enthält Makros. QXV Vemra führt sie nicht aus und liest sie nicht — gezeigt wird nur "
          "der Text."};
    case Warnart::externe_verweise:
      return {"Ein Verweis nach draussen wurde", " Verweise nach draussen wurden",
              " nicht verfolgt. Ein Betrachter, der beim Öffnen etwas abruft, verrät dem Absender, dass "
              "gelesen wurde."};
    case Warnart::eingebettetes_objekt:
      return {"Ein eingebettetes Objekt wurde", " eingebettete Objekte wurden", " übergangen."};
    case Warnart::feldfunktion:
      return {
          "Das Dokument enthält Feldfunktionen. Gezeigt wird der zuletzt gespeicherte Stand, nicht ein neu "
          "berechneter."};
    case Warnart::formeln:
      return {
          "Die Mappe enthält Formeln. Gezeigt wird der zuletzt gespeicherte Wert — gerechnet wird hier "
          "nicht."};
    case Warnart::abgeschnitten:
      return {"Das Dokument ist länger als das, was hier steht — der Betrachter hat abgebrochen."};
    case Warnart::unlesbar:
      return {"Ein Teil des Dokuments war nicht lesbar und fehlt."};
    case Warnart::ohne_bilder:
      return {"Ein Bild wird", " Bilder werden", " nicht angezeigt."};
  }
  return {};
}

}  // namespace

Warnung Warnung::neu(Warnart art, uint64_t anzahl) {
  const Text text = text_fuer(art);
  const bool eines = anzahl == 1 || text.mehrere.empty();
  return {art, anzahl,
          (eines ? std::string(text.eines) : std::to_string(anzahl) + std::string(text.mehrere)) +
              std::string(text.anhang)};
}

void Warnkorb::zaehlen(Warnart art) {
  const auto schon = std::ranges::find(gezaehlt_, art, &std::pair<Warnart, uint64_t>::first);
  if (schon == gezaehlt_.end())
    gezaehlt_.emplace_back(art, 1);
  else
    ++schon->second;
}

std::vector<Warnung> Warnkorb::ernten() && {
  std::vector<Warnung> warnungen;
  for (const auto& [art, anzahl] : gezaehlt_) warnungen.push_back(Warnung::neu(art, anzahl));
  return warnungen;
}

}  // namespace tamrek_dokument
