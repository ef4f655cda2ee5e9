#include <algorithm>

#include "core/regeln.h"
#include "graph/backend.h"
#include "graph/modell.h"

// Inbox rules and automatic replies.
namespace tamrek_graph {

namespace {

constexpr const char* regelpfad = "/mailFolders/inbox/messageRules";

// In the order of the enumerations.
constexpr std::string_view staende[] = {"disabled", "alwaysEnabled", "scheduled"};
constexpr std::string_view kreise[] = {"none", "contactsOnly", "all"};

template <class E>
E gelesen(const auto& worte, const Json& wort, E sonst) {
  for (size_t i = 0; i < std::size(worte); ++i)
    if (wort.text_or() == worte[i]) return static_cast<E>(i);
  return sonst;
}

Result<std::optional<int64_t>> zeitpunkt(const Json* json) {
  if (!json) return std::nullopt;
  const auto ms = zeit_aus_graph(*json);
  if (!ms) return std::unexpected(Error::protocol(ms.error()));
  return *ms;
}

Regel regel_aus_json(const Json& json) {
  Regel regel{.id = json["id"].text_or(),
              .name = json["displayName"].text_or("(ohne Namen)"),
              .aktiv = json["isEnabled"].boolean().value_or(false),
              .von = {},
              .ziel = {}};
  if (const Json& von = json["conditions"]["fromAddresses"]; von.is_list())
    for (size_t i = 0; i < von.size(); ++i)
      if (const std::string* adresse = von.at(i)["emailAddress"]["address"].text())
        regel.von.push_back(*adresse);
  if (const std::string* ziel = json["actions"]["moveToFolder"].text()) regel.ziel = *ziel;
  return regel;
}

// Whether more is set than this. What isn't may be listed, too.
bool hat_mehr_als(const Json& teil, std::initializer_list<std::string_view> diese) {
  return std::ranges::any_of(teil.members(), [&](const auto& jede) {
    const auto& [name, wert] = jede;
    return std::ranges::find(diese, name) == diese.end() && !name.starts_with("@") && !wert.is_null() &&
           wert != Json(false) && wert != Json::list();
  });
}

bool gilt_aller_post(const Json& json, const Regel& regel, const NeueRegel& neu) {
  return regel.aktiv && json["hasError"] != Json(true) && vom_selben_absender(regel, neu) &&
         !hat_mehr_als(json["conditions"], {"fromAddresses"}) && !hat_mehr_als(json["exceptions"], {});
}

bool verschiebt_nur(const Json& json) {
  return json["isReadOnly"] != Json(true) &&
         !hat_mehr_als(json["actions"], {"moveToFolder", "stopProcessingRules"});
}

Json nur_von(const std::vector<std::string>& absender) {
  Json alle = Json::list();
  for (const std::string& einer : absender)
    alle.push_back(Json::object({{"emailAddress", Json::object({{"address", einer}})}}));
  return Json::object({{"fromAddresses", std::move(alle)}});
}

}  // namespace

Result<std::vector<Regel>> GraphBackend::rules() {
  std::vector<Regel> regeln;
  for (const Json& json : TRY(zugang_.alle_seiten(zugang_.wurzel() + regelpfad + "?$top=100")))
    if (json["id"].text()) regeln.push_back(regel_aus_json(json));
  return regeln;
}

Result<void> GraphBackend::rule_create(const NeueRegel& regel, const Neuanlage& anlage) {
  Bisherige bisherige;
  for (const Json& json : TRY(zugang_.alle_seiten(zugang_.wurzel() + regelpfad + "?$top=100")))
    if (const Regel jede = regel_aus_json(json); gilt_aller_post(json, jede, regel))
      bisherige.kennt(jede, regel, verschiebt_nur(json));
  if (!bisherige.da)
    TRY(zweifel_.einmal(
        anlage, [&] { return regel_wie(regel); },
        [&]() -> Result<std::optional<Regel>> {
          TRY(zugang_.schreiben("POST", zugang_.wurzel() + regelpfad,
                                Json::object({
                                    {"displayName", regel.name},
                                    {"sequence", 1},
                                    {"isEnabled", true},
                                    {"conditions", nur_von({regel.von})},
                                    {"actions", Json::object({{"moveToFolder", regel.ziel}})},
                                })));
          return std::nullopt;
        }));
  for (const Regel& andere : bisherige.andere)
    if (andere.von.empty())
      TRY(rule_delete(andere.id));
    else
      TRY(zugang_.schreiben("PATCH", zugang_.wurzel() + regelpfad + "/" + segment(andere.id),
                            Json::object({{"conditions", nur_von(andere.von)}})));
  return {};
}

Result<void> GraphBackend::rule_delete(const std::string& id) {
  return zugang_.loeschen(zugang_.wurzel() + regelpfad + "/" + segment(id));
}

Result<Abwesenheit> GraphBackend::abwesenheit() {
  const Json json = TRY(zugang_.hole(zugang_.wurzel() + "/mailboxSettings/automaticRepliesSetting"));
  Abwesenheit abwesenheit;
  abwesenheit.stand = gelesen(staende, json["status"], Abwesenheitsstand::aus);
  abwesenheit.aussenkreis = gelesen(kreise, json["externalAudience"], Aussenkreis::bekannte);
  abwesenheit.beginn = TRY(zeitpunkt(json.find("scheduledStartDateTime")));
  abwesenheit.ende = TRY(zeitpunkt(json.find("scheduledEndDateTime")));
  abwesenheit.innen = json["internalReplyMessage"].text_or();
  abwesenheit.aussen = json["externalReplyMessage"].text_or();
  return abwesenheit;
}

Result<void> GraphBackend::abwesenheit_setzen(const Abwesenheit& abwesenheit) {
  const auto& [beginn, ende, innen, aussen, stand, aussenkreis] = abwesenheit;
  if (stand == Abwesenheitsstand::geplant && !(beginn && ende && *ende > *beginn))
    return std::unexpected(
        Error::other("Eine geplante Abwesenheit braucht Beginn und Ende in richtiger Reihenfolge."));
  Json einstellung = Json::object({{"status", staende[static_cast<size_t>(stand)]},
                                   {"externalAudience", kreise[static_cast<size_t>(aussenkreis)]},
                                   {"internalReplyMessage", innen},
                                   {"externalReplyMessage", aussen}});
  if (beginn && ende) {
    const Zeitzone utc("Etc/UTC");
    einstellung.set("scheduledStartDateTime", zeit_nach_graph(*beginn, utc));
    einstellung.set("scheduledEndDateTime", zeit_nach_graph(*ende, utc));
  }
  TRY(zugang_.schreiben("PATCH", zugang_.wurzel() + "/mailboxSettings",
                        Json::object({{"automaticRepliesSetting", std::move(einstellung)}})));
  return {};
}

}  // namespace tamrek_graph
