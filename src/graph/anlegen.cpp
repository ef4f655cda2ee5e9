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

Result<ItemId> GraphBackend::anlegen(const Neuanlage& anlage, const std::string& pfad, const Json& json,
                                     std::string_view name, const Suche& frueheres) {
  const std::lock_guard allein(anlegen_);
  if (anlage.wiederholt)
    if (auto id = TRY(zweifel_.suchen(anlage.marke, frueheres))) return std::move(*id);
  if (auto id = kennung(TRY(zweifel_.merken(anlage.marke, zugang_.schreiben("POST", pfad, json)))))
    return std::move(*id);
  zweifel_.offen(anlage.marke);
  return std::unexpected(Error::protocol("Graph hat " + std::string(name) + " ohne Kennung bestaetigt."));
}

Result<ItemId> GraphBackend::mit_marke_anlegen(const Neuanlage& anlage, const std::string& pfad, Json json,
                                               std::string_view name) {
  json.set("singleValueExtendedProperties",
           Json::list({Json::object({{"id", markenfeld}, {"value", anlage.marke}})}));
  return anlegen(anlage, pfad, json, name, [&]() -> Result<std::optional<ItemId>> {
    const std::string bedingung = "singleValueExtendedProperties/Any(ep: ep/id eq '" +
                                  std::string(markenfeld) + "' and ep/value eq '" + anlage.marke + "')";
    const Json antwort =
        TRY(zugang_.hole(pfad + "?$select=id&$top=1&$filter=" + base::url_encode(bedingung)));
    const Json& werte = antwort["value"];
    return werte.is_list() && werte.size() > 0 ? kennung(werte.at(0)) : std::nullopt;
  });
}

}  // namespace tamrek_graph
