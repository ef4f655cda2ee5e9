#include "base/bytes.h"
#include "graph/backend.h"

// New entries. An answer can get lost after the service has acted, and whoever saves again must not get a
// second one: each carries its mark, and a repetition looks for it first. The copy that takes the place of a
// moved entry has that mark, too, and beside it the one of the move.
namespace tamrek_graph {

using base::Json;

namespace {

// Properties that Exchange knows under the same names.
constexpr const char *markenfeld = "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Sendemarke",
                     *umzugsfeld = "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Umzugsmarke";
constexpr const char* eigenschaften = "singleValueExtendedProperties";

Json eigenschaft(const char* feld, const std::string& wert) {
  return Json::object({{"id", feld}, {"value", wert}});
}

}  // namespace

const std::string mit_marke = std::string("$expand=") + eigenschaften +
                              "($filter=" + base::url_encode(std::string("id eq '") + markenfeld + "'") + ")";

Result<ItemId> GraphBackend::anlegen(const Neuanlage& anlage, std::string_view name, const Suche& frueheres,
                                     const Suche& machen) {
  if (auto id = TRY(zweifel_.einmal(anlage, frueheres, machen))) return std::move(*id);
  return std::unexpected(Error::protocol("Graph hat " + std::string(name) + " ohne Kennung bestaetigt."));
}

Result<std::optional<ItemId>> GraphBackend::markiertes(const std::string& liste, const char* feld,
                                                       const std::string& marke) const {
  const std::string bedingung =
      std::string(eigenschaften) + "/Any(ep: ep/id eq '" + feld + "' and ep/value eq '" + marke + "')";
  const Json antwort = TRY(zugang_.hole(liste + "?$select=id&$top=1&$filter=" + base::url_encode(bedingung)));
  const Json& werte = antwort["value"];
  return werte.is_list() && werte.size() > 0 ? kennung(werte.at(0)) : std::nullopt;
}

Result<ItemId> GraphBackend::mit_marke_anlegen(const Neuanlage& anlage, const std::string& liste,
                                               std::string_view name, Json inhalt, const Listen& alle) {
  const auto frueheres = [&]() -> Result<std::optional<ItemId>> {
    for (const std::string& jede : TRY(alle()))
      if (auto fund = TRY(markiertes(jede, markenfeld, anlage.marke))) return fund;
    return std::nullopt;
  };
  inhalt.set(eigenschaften, Json::list({eigenschaft(markenfeld, anlage.marke)}));
  return anlegen(anlage, name, frueheres, [&]() -> Result<std::optional<ItemId>> {
    return kennung(TRY(zugang_.schreiben("POST", liste, inhalt)));
  });
}

Result<ItemId> GraphBackend::kopieren(const Neuanlage& umzug, const std::string& liste, std::string_view name,
                                      const std::function<Result<Json>()>& original) {
  return anlegen(
      umzug, name, [&] { return markiertes(liste, umzugsfeld, umzug.marke); },
      [&]() -> Result<std::optional<ItemId>> {
        Json kopie = TRY(original());
        Json marken = Json::list({eigenschaft(umzugsfeld, umzug.marke)});
        if (const Json& bisher = kopie[eigenschaften]; bisher.is_list() && bisher.size() > 0)
          marken.push_back(eigenschaft(markenfeld, bisher.at(0)["value"].text_or()));
        kopie.set(eigenschaften, std::move(marken));
        return kennung(TRY(zugang_.schreiben("POST", liste, kopie)));
      });
}

// The service cannot move entries of every kind. Their copy stands already, and the original goes. `noch_da`
// asks for it.
Result<ItemId> GraphBackend::umzug_beenden(const std::string& original, const Nachfrage& noch_da,
                                           const ItemId& kopie, const std::string& pfad_der_kopie) const {
  const auto geloescht = zugang_.loeschen(original);
  if (geloescht) return kopie;
  // Whatever the answer says, the service may have acted, and then the copy is the only one.
  const auto dort = noch_da();
  if (!dort && dort.error().kind() == ErrorKind::NotFound) return kopie;
  if (dort && !geloescht.error().retry()) (void)zugang_.loeschen(pfad_der_kopie);  // plainly refused
  return std::unexpected(geloescht.error());
}

}  // namespace tamrek_graph
