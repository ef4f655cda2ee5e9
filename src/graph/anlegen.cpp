#include "base/bytes.h"
#include "core/zeit.h"
#include "graph/backend.h"
#include "graph/modell.h"

// New entries. An answer can get lost after the service has acted, and whoever saves again must not get a
// second one: each carries its mark, and a repetition looks for it first. The copy that takes the place of a
// moved entry has that mark, too, and beside it the one of the move.
namespace tamrek_graph {

namespace {

// Exchange knows it under the same name.
constexpr const char* umzugsfeld = "String {00020329-0000-0000-c000-000000000046} Name TAMREK-Umzugsmarke";

// What makes `alt` say the same as `neu`. What consists of parts is written as a whole, and loses one by
// emptying it.
Json unterschied(const Json& neu, const Json& alt) {
  Json anders = Json::object();
  for (const auto& [key, wert] : neu.members()) {
    const Json& bisher = alt[key];
    if (wert == bisher) continue;
    Json ganz = wert;
    if (wert.is_object())
      for (const auto& [teil, _] : bisher.members())
        if (!wert.find(teil)) ganz.set(teil, "");
    anders.set(key, std::move(ganz));
  }
  for (const auto& [key, bisher] : alt.members())
    if (!bisher.is_null() && !neu.find(key)) anders.set(key, nullptr);
  return anders;
}

std::string mit(const char* feld) {
  return std::string("$expand=") + eigenschaften +
         "($filter=" + base::url_encode(std::string("id eq '") + feld + "'") + ")";
}

}  // namespace

const std::string mit_marke = mit(sendemarkenfeld), mit_puenktlichkeit = mit(puenktlichkeitsfeld);

Result<Fundort> GraphBackend::anlegen(const Neuanlage& anlage, const char* ohne_kennung,
                                      const Suche& frueheres, const Suche& machen) {
  if (auto da = TRY(zweifel_.einmal(anlage, frueheres, machen))) return std::move(*da);
  return std::unexpected(Error::protocol(ohne_kennung));
}

Result<std::optional<ItemId>> GraphBackend::markiertes(const std::string& pfad, const char* feld,
                                                       const std::string& marke) const {
  const std::string bedingung =
      std::string(eigenschaften) + "/Any(ep: ep/id eq '" + feld + "' and ep/value eq '" + marke + "')";
  const Json antwort = TRY(zugang_.hole(pfad + "?$select=id&$top=1&$filter=" + base::url_encode(bedingung)));
  const Json& werte = antwort["value"];
  return werte.is_list() && werte.size() > 0 ? kennung(werte.at(0)) : std::nullopt;
}

Result<Fundort> GraphBackend::mit_marke_anlegen(const Neuanlage& anlage, const char* ohne_kennung,
                                                const Stellen& wo, const CollectionId& ziel,
                                                const Nachfrage& inhalt, bool kopie) {
  const char* feld = kopie ? umzugsfeld : sendemarkenfeld;
  const auto frueheres = [&]() -> Result<std::optional<Fundort>> {
    for (const CollectionId& ordner : TRY(wo.alle()))
      if (auto id = TRY(markiertes(wo.pfad(ordner), feld, anlage.marke)))
        return Fundort{std::move(*id), ordner};
    return std::nullopt;
  };
  return anlegen(anlage, ohne_kennung, frueheres, [&]() -> Result<std::optional<Fundort>> {
    Json neues = TRY(inhalt());
    Json marken = Json::list({eigenschaft(feld, anlage.marke)});
    if (const Json& bisher = neues[eigenschaften]; bisher.is_list() && bisher.size() > 0)
      marken.push_back(eigenschaft(sendemarkenfeld, bisher.at(0)["value"].text_or()));
    neues.set(eigenschaften, std::move(marken));
    auto id = kennung(TRY(zugang_.schreiben("POST", wo.pfad(ziel), neues)));
    return id ? std::optional(Fundort{std::move(*id), ziel}) : std::nullopt;
  });
}

// The copy stands since an earlier attempt, and both were to be seen meanwhile. Whoever has changed the
// original wants that to stay.
Result<void> GraphBackend::kopie_nachziehen(const Nachfrage& original, const std::string& pfad_der_kopie,
                                            const std::function<Json(const Json&)>& rumpf) const {
  const auto hier = original();
  if (!hier && hier.error().kind() == ErrorKind::NotFound) return {};  // the copy is the only one
  if (!hier) return std::unexpected(hier.error());
  const Json dort = TRY(zugang_.hole(pfad_der_kopie));
  const auto wann = [](const Json& zeit) { return zeit::zeit_aus_iso(zeit.text_or()).value_or(0); };
  if (wann((*hier)["lastModifiedDateTime"]) < wann(dort["createdDateTime"])) return {};
  const Json anders = unterschied(rumpf(*hier), rumpf(dort));
  if (!anders.members().empty()) TRY(zugang_.schreiben("PATCH", pfad_der_kopie, anders));
  return {};
}

Result<void> GraphBackend::loeschen(const std::string& pfad, const Anlauf& anlauf) const {
  if (anlauf.wird_vermerkt()) TRY(anlauf.los(fassung_von(TRY(zugang_.hole(pfad)))));
  return zugang_.loeschen_was_da_ist(pfad);
}

// The service cannot move entries of every kind. Their copy stands already, and the original goes. `noch_da`
// asks for it.
Result<Fundort> GraphBackend::umzug_beenden(const std::string& original, const Nachfrage& noch_da,
                                            const Fundort& kopie, const std::string& pfad_der_kopie) const {
  const auto geloescht = zugang_.loeschen(original);
  if (geloescht) return kopie;
  // Whatever the answer says, the service may have acted, and then the copy is the only one.
  const auto dort = noch_da();
  if (!dort && dort.error().kind() == ErrorKind::NotFound) return kopie;
  if (dort && !geloescht.error().retry()) (void)zugang_.loeschen(pfad_der_kopie);  // plainly refused
  return std::unexpected(geloescht.error());
}

}  // namespace tamrek_graph
