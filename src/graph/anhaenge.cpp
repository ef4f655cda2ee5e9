#include <unordered_map>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/bilder.h"
#include "core/zerlegen.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Attachments, and the pictures in the text of mail.
namespace tamrek_graph {

namespace {

constexpr uint64_t groesstes_bild = 10 << 20;
constexpr std::string_view datei = "#microsoft.graph.fileAttachment",
                           element = "#microsoft.graph.itemAttachment",
                           verweis = "#microsoft.graph.referenceAttachment";

Attachment anhang_aus_json(const Json& json) {
  Attachment anhang{.id = json["id"].text_or(),
                    .filename = kennung(json, "name").value_or("Anhang"),
                    .mime_type = kennung(json, "contentType").value_or("application/octet-stream"),
                    .size = json["size"].uint64().value_or(0)};
  const std::string art = json["@odata.type"].text_or();
  if (art == element) {
    anhang.mime_type = "message/rfc822";
    if (!base::lower_ascii(anhang.filename).ends_with(".eml")) anhang.filename += ".eml";
  }
  if (art == verweis) anhang.mime_type = verweis_art;
  return anhang;
}

Result<std::reference_wrapper<const std::string>> inhalt_in_base64(const Json& json) {
  if (const std::string* inhalt = json["contentBytes"].text()) return *inhalt;
  return std::unexpected(Error::protocol("Graph hat den Dateiinhalt des Anhangs nicht geliefert."));
}

}  // namespace

// Many programs call files "inline" that no text shows. Only what the text refers to is left out of the list
// of files. Which pictures those are, only their contents tell; they are fetched for an opened message, and
// where there are more than the text has room for.
Result<void> GraphBackend::anhaenge_lesen(const Json& liste, bool oeffnen, Message& mail) const {
  if (!liste.is_list()) return {};
  const auto verweise = mail.body_html ? bildverweise(*mail.body_html) : std::unordered_set<std::string>();
  std::vector<const Json*> bilder;
  for (size_t i = 0; i < liste.size(); ++i) {
    const Json& json = liste.at(i);
    if (!json["id"].text()) continue;
    if (!verweise.empty() && json["isInline"].boolean().value_or(false) &&
        json["size"].uint64().value_or(0) <= groesstes_bild &&
        ist_bildart(json["contentType"].text_or(), json["name"].text_or()))
      bilder.push_back(&json);
    else
      mail.attachments.push_back(anhang_aus_json(json));
  }

  if (!verweise.empty() && (oeffnen || bilder.size() > verweise.size())) {
    std::unordered_map<std::string, std::string> adressen;
    bool alle = true;  // else the text stays as it is, and the next opening of the message tries again
    for (const Json* json : bilder) {
      const auto bild = zugang_.hole(zugang_.wurzel() + "/messages/" + segment(mail.id) + "/attachments/" +
                                     segment((*json)["id"].text_or()));
      if (!bild) {
        alle = false;
        continue;
      }
      const std::string schluessel =
          bild_schluessel(kennung(*bild, "contentId").value_or((*bild)["name"].text_or()));
      auto adresse = bild_adresse(base::base64_decode((*bild)["contentBytes"].text_or()).value_or(""));
      if (adresse && verweise.contains(schluessel))
        adressen.try_emplace(schluessel, std::move(*adresse));
      else
        mail.attachments.push_back(anhang_aus_json(*json));
    }
    if (oeffnen && alle) mail.body_html = bilder_einsetzen(*mail.body_html, adressen);
  }
  mail.has_attachments = !mail.attachments.empty();
  return {};
}

Result<AnhangInhalt> GraphBackend::attachment(const ItemId& message, const std::string& attachment) {
  const std::string pfad =
      zugang_.wurzel() + "/messages/" + segment(message) + "/attachments/" + segment(attachment);
  const Json json = TRY(zugang_.hole(pfad));
  const std::string art = json["@odata.type"].text_or();
  if (art == element) return AnhangInhalt{"message/rfc822", TRY(zugang_.datei(pfad + "/$value"))};
  if (art == verweis)
    return std::unexpected(Error::unsupported("„" + json["name"].text_or("Anhang") +
                                              "“ ist ein Verweis auf eine Datei in der Cloud und liegt "
                                              "nicht in der Nachricht. Der Link dazu steht in ihrem Text."));
  if (art != datei)
    return std::unexpected(Error::unsupported("Dieser Anhang ist keine herunterladbare Datei."));
  auto bytes = base::base64_decode(TRY(inhalt_in_base64(json)).get());
  if (!bytes) return std::unexpected(Error::protocol("Graph hat einen beschädigten Dateiinhalt geliefert."));
  return AnhangInhalt{kennung(json, "contentType").value_or("application/octet-stream"), std::move(*bytes)};
}

// All that hangs on an appointment, pictures in its text included. What is only a link to a file lies
// elsewhere, and can't be copied.
Result<GraphBackend::Beilagen> GraphBackend::beilagen(const ItemId& termin) const {
  const std::string liste = zugang_.wurzel() + "/events/" + segment(termin) + "/attachments";
  Beilagen alle;
  for (const Json& json :
       TRY(zugang_.alle_seiten(liste + "?$select=id,name,contentType,isInline&$top=100"))) {
    const std::string art = json["@odata.type"].text_or(), pfad = liste + "/" + segment(json["id"].text_or());
    if (art != datei && art != element) continue;
    const Attachment anhang = anhang_aus_json(json);
    Datei neue{.name = anhang.filename, .art = anhang.mime_type, .kennung = {}, .base64 = {}};
    if (art == element) {
      alle.inhalte.push_back(base::base64_encode(TRY(zugang_.datei(pfad + "/$value"))));
    } else {
      const Json ganz = TRY(zugang_.hole(pfad));
      if (json["isInline"].boolean().value_or(false)) neue.kennung = ganz["contentId"].text_or();
      alle.inhalte.push_back(TRY(inhalt_in_base64(ganz)));
    }
    alle.dateien.push_back(std::move(neue));
  }
  for (size_t i = 0; i < alle.dateien.size(); ++i) alle.dateien[i].base64 = alle.inhalte[i];
  return alle;
}

Result<std::string> GraphBackend::quelltext(const ItemId& message) {
  return zugang_.datei(zugang_.wurzel() + "/messages/" + segment(message) + "/$value");
}

}  // namespace tamrek_graph
