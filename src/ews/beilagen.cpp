#include "ews/beilagen.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "ews/dienst.h"
#include "ews/ews.h"

// The files of appointments, which a series that takes the place of another one gets from it.
namespace tamrek_ews {

namespace {

constexpr std::string_view kontext = "Dateien des Termins übernehmen";

// An attached entry becomes a file, as it does wherever it is opened.
std::string dateiname(const xml::Element& anhang) {
  std::string name(anhang.kind("Name").text());
  if (base::blank(name)) name = "Anhang";
  if (anhang.name() == "ItemAttachment" && !base::lower_ascii(name).ends_with(".eml")) name += ".eml";
  return name;
}

}  // namespace

Result<std::vector<Beilage>> EwsBackend::beilagen(const ItemId& termin) {
  const Stapel gelesen = TRY(dienst_->posten(kontext, {&termin, 1}, item_form({"item:Attachments"})));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(kontext));
  std::vector<Beilage> alle;
  for (const xml::Element* anhang : dort.kind("Attachments").kinder()) {
    const std::string id(anhang->kind("AttachmentId").attribut("Id"));
    if (id.empty() || (anhang->name() != "FileAttachment" && anhang->name() != "ItemAttachment")) continue;
    const AnhangInhalt inhalt = TRY(attachment(termin, id));
    const std::string_view kennung = anhang->kind("ContentId").text();
    std::string name = dateiname(*anhang);
    xml::Stueck datei = xml::stueck(
        "<t:FileAttachment><t:Name>{}</t:Name><t:ContentType>{}</t:ContentType>{}<t:IsInline>{}</t:IsInline>"
        "<t:Content>{}</t:Content></t:FileAttachment>",
        name, inhalt.content_type,
        kennung.empty() ? xml::Stueck() : xml::stueck("<t:ContentId>{}</t:ContentId>", kennung),
        anhang->kind("IsInline").text() == "true", xml::Stueck::roh(base::base64_encode(inhalt.bytes)));
    alle.push_back({std::move(name), std::move(datei)});
  }
  return alle;
}

// Those that an earlier attempt has brought up are there already.
Result<void> EwsBackend::beilegen(const ItemId& termin, const std::vector<Beilage>& dateien) const {
  const Stapel gelesen = TRY(dienst_->posten(kontext, {&termin, 1}, item_form({"item:Attachments"})));
  const xml::Element& dort = TRY(gelesen.posten.front().gebraucht(kontext));
  std::vector<std::string> schon_da;
  for (const xml::Element* anhang : dort.kind("Attachments").kinder()) schon_da.push_back(dateiname(*anhang));
  for (const auto& [name, datei] : dateien) {
    if (const auto da = std::ranges::find(schon_da, name); da != schon_da.end())
      schon_da.erase(da);
    else
      TRY(dienst_->verlangen(kontext, xml::stueck(R"(<m:CreateAttachment><m:ParentItemId Id="{}"/>)"
                                                  "<m:Attachments>{}</m:Attachments></m:CreateAttachment>",
                                                  termin, datei)));
  }
  return {};
}

}  // namespace tamrek_ews
