#include "base/bytes.h"
#include "graph/backend.h"

// New entries. An answer can get lost after the service has acted, and whoever saves again must not get a
// second one: each carries its mark, and a repetition looks for it first.
namespace tamrek_graph {

using base::Json;

namespace {

// The property that Exchange knows under the same name.
constexpr std::string_view markenfeld =
    "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Sendemarke";

}  // namespace

Result<ItemId> GraphBackend::anlegen(const Neuanlage& anlage, std::string_view name, const Suche& frueheres,
                                     const Suche& machen) {
  if (auto id = TRY(zweifel_.einmal(anlage, frueheres, machen))) return std::move(*id);
  return std::unexpected(Error::protocol("Graph hat " + std::string(name) + " ohne Kennung bestaetigt."));
}

Result<ItemId> GraphBackend::mit_marke_anlegen(const Neuanlage& anlage, const std::string& pfad,
                                               std::string_view name,
                                               const std::function<Result<Json>()>& inhalt) {
  const auto frueheres = [&]() -> Result<std::optional<ItemId>> {
    const std::string bedingung = "singleValueExtendedProperties/Any(ep: ep/id eq '" +
                                  std::string(markenfeld) + "' and ep/value eq '" + anlage.marke + "')";
    const Json antwort =
        TRY(zugang_.hole(pfad + "?$select=id&$top=1&$filter=" + base::url_encode(bedingung)));
    const Json& werte = antwort["value"];
    return werte.is_list() && werte.size() > 0 ? kennung(werte.at(0)) : std::nullopt;
  };
  return anlegen(anlage, name, frueheres, [&]() -> Result<std::optional<ItemId>> {
    Json json = TRY(inhalt());
    json.set("singleValueExtendedProperties",
             Json::list({Json::object({{"id", markenfeld}, {"value", anlage.marke}})}));
    return kennung(TRY(zugang_.schreiben("POST", pfad, json)));
  });
}

// The service cannot move entries of every kind. Their copy stands already, and the original goes.
Result<ItemId> GraphBackend::umzug_beenden(const std::string& original, const ItemId& kopie,
                                           const std::string& pfad_der_kopie) const {
  const auto geloescht = zugang_.loeschen(original);
  if (geloescht) return kopie;
  // Whatever the answer says, the service may have acted, and then the copy is the only one.
  const auto noch_da = zugang_.hole(original);
  if (!noch_da && noch_da.error().kind() == ErrorKind::NotFound) return kopie;
  if (noch_da && !geloescht.error().retry()) (void)zugang_.loeschen(pfad_der_kopie);  // plainly refused
  return std::unexpected(geloescht.error());
}

}  // namespace tamrek_graph
