#include "ews/felder.h"

#include "base/number.h"
#include "core/zeit.h"

namespace tamrek_ews {

using namespace tamrek_core;

namespace {
// "0x1081" and "4225" name the same property.
std::optional<uint32_t> zahl(std::string_view text) {
  const bool hex = text.starts_with("0x") || text.starts_with("0X");
  if (hex) text.remove_prefix(2);
  return base::parse_number<uint32_t>(text, hex ? 16 : 10);
}
bool gleich(std::string_view a, std::string_view b) {
  return a == b || (zahl(a) && zahl(a) == zahl(b));
}

xml::Stueck form(std::string_view art, std::span<const Feld> felder, std::string_view textart) {
  xml::Stueck pfade;
  for (const Feld& feld : felder) pfade += feld.pfad();
  if (!pfade.leer()) pfade = xml::stueck("<t:AdditionalProperties>{}</t:AdditionalProperties>", pfade);
  const xml::Stueck text =
      textart.empty() ? xml::Stueck() : xml::stueck("<t:BodyType>{}</t:BodyType>", textart);
  return xml::stueck("<m:{}><t:BaseShape>IdOnly</t:BaseShape>{}{}</m:{}>", art, text, pfade, art);
}
}  // namespace

xml::Stueck Mapi::pfad() const {
  if (!tag.empty())
    return xml::stueck(R"(<t:ExtendedFieldURI PropertyTag="{}" PropertyType="{}"/>)", tag, typ);
  return xml::stueck(R"(<t:ExtendedFieldURI DistinguishedPropertySetId="{}" {}="{}" PropertyType="{}"/>)",
                     satz, id.empty() ? "PropertyName" : "PropertyId", id.empty() ? name : id, typ);
}

std::optional<std::string_view> Mapi::lesen(const xml::Element& item) const {
  for (const xml::Element* zusatz : item.kinder("ExtendedProperty")) {
    const xml::Element& pfad = zusatz->kind("ExtendedFieldURI");
    if (!tag.empty() ? gleich(pfad.attribut("PropertyTag"), tag)
                     : gleich(pfad.attribut("PropertyId"), id) && pfad.attribut("PropertyName") == name)
      return zusatz->kind("Value").text();
  }
  return std::nullopt;
}

xml::Stueck Mapi::wert(std::string_view wert) const {
  return xml::stueck("<t:ExtendedProperty>{}<t:Value>{}</t:Value></t:ExtendedProperty>", pfad(), wert);
}

xml::Stueck Feld::pfad() const {
  if (mapi_) return mapi_->pfad();
  if (platz_.empty()) return xml::stueck(R"(<t:FieldURI FieldURI="{}"/>)", uri_);
  return xml::stueck(R"(<t:IndexedFieldURI FieldURI="{}" FieldIndex="{}"/>)", uri_, platz_);
}

xml::Stueck item_form(std::span<const Feld> felder, std::string_view textart) {
  return form("ItemShape", felder, textart);
}
xml::Stueck ordner_form(std::initializer_list<Feld> felder) {
  return form("FolderShape", {felder.begin(), felder.size()}, "");
}

std::optional<int64_t> zeit_lesen(std::string_view text) {
  if (auto ms = zeit::zeit_aus_iso(text)) return ms;
  // Only a text without a zone: one with a damaged zone would be taken for another instant.
  if (text.find_first_of("Zz+", 19) == text.npos && text.find('-', 19) == text.npos)
    return zeit::wanduhr_aus_iso(text);
  return std::nullopt;
}

int64_t tag_lesen(int64_t ms) {
  using zeit::tag_ms;
  ms += tag_ms / 2;
  return (ms >= 0 ? ms / tag_ms : (ms - tag_ms + 1) / tag_ms) * tag_ms;
}

}  // namespace tamrek_ews
