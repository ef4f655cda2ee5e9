#include "shell/mitarbeiter/scheitern.h"

#include "base/try.h"
#include "base/unicode.h"
#include "base/zeit.h"

namespace tamrek::mitarbeiter {

using base::Json;

namespace {

// Of a job that goes on: its news, and where it speaks.
struct Neues {
  int64_t gespraech = 0;
  std::string inhalt;
  FIELDS(gespraech, inhalt)
};
Result<std::optional<Neues>> neues_von(Speicher& speicher, int64_t arbeit) {
  return TRY(speicher.db().first<Neues>(
      "SELECT gespraech,inhalt FROM arbeit WHERE id=? AND art='ereignis' AND status!='abgebrochen'", arbeit));
}
Json ereignisse(const std::optional<Neues>& neues) {
  return neues ? base::from_json<Auftrag>(neues->inhalt).value_or(Auftrag()).ereignisse : Json();
}

struct Getan {
  std::string werkzeug, argumente, status;
  FIELDS(werkzeug, argumente, status)

  bool nennt(const Json& ereignis) const { return argumente.contains(ereignis["kennung"].write()); }
};

// What the model has to know of it, as a call and its result.
void erzaehlen(Json& dialog, const Getan& getan) {
  dialog.push_back(Json::object(
      {{"werkzeug", getan.werkzeug}, {"argumente", flaches_json(getan.argumente).value_or(Json::object())}}));
  dialog.push_back(Json::object(
      {{"ergebnis",
        Json::object({{"status", getan.status}, {"hinweis", "Bereits bearbeitet. Nicht wiederholen."}})}}));
}

// Strangers write titles, so this one stays inside its card.
std::string ausgelassen(const Json& ereignis, const std::string& grund) {
  const std::string titel = base::replace_all(ereignis["titel"].text_or(), "`", "'");
  if (ereignis["art"] != Json("mail")) return "„" + titel + "“ habe ich ausgelassen. " + grund;
  return "Diese Nachricht habe ich ausgelassen. " + grund + "\n\n```karten\n" +
         Json::list({Json::object({{"art", "mail"},
                                   {"konto", ereignis["konto"]},
                                   {"kennung", ereignis["kennung"]},
                                   {"betreff", titel}})})
             .write() +
         "\n```";
}

}  // namespace

Result<bool> einzeln_weiter(Speicher& speicher, int64_t arbeit) {
  return speicher.db().transaction([&]() -> Result<bool> {
    const auto neues = TRY(neues_von(speicher, arbeit));
    const Json alle = ereignisse(neues);
    if (!alle.is_list() || alle.size() < 2) return false;
    const auto getan = TRY(speicher.db().all<Getan>(
        "SELECT werkzeug,argumente,status FROM aktionen WHERE arbeit=? AND status!='nicht_ausgefuehrt' ORDER "
        "BY id",
        arbeit));
    for (size_t i = 0; i < alle.size(); ++i) {
      Json dialog = Json::list();
      for (const Getan& jedes : getan) {
        bool anderes = false;
        for (size_t j = 0; j < alle.size(); ++j) anderes |= j != i && jedes.nennt(alle.at(j));
        if (!anderes || jedes.nennt(alle.at(i))) erzaehlen(dialog, jedes);
      }
      TRY(speicher.auftrag(
          neues->gespraech, Auftragsart::ereignis,
          {.ereignisse = Json::list({alle.at(i)}), .teilVon = arbeit, .dialog = std::move(dialog)},
          now_ms()));
    }
    TRY(speicher.beenden(arbeit));
    return true;
  });
}

Result<bool> gescheitert(Speicher& speicher, int64_t arbeit, const std::string& grund) {
  if (TRY(einzeln_weiter(speicher, arbeit))) return false;
  const Json alle = ereignisse(TRY(neues_von(speicher, arbeit)));
  TRY(speicher.beenden(arbeit, /*gelungen=*/false));
  TRY(speicher.sagen(arbeit, "assistent",
                     alle.is_list() && alle.size() == 1 ? ausgelassen(alle.at(0), grund)
                                                        : "Auftrag " + std::to_string(arbeit) + ": " + grund,
                     now_ms()));
  TRY(speicher.setzen("status", grund));
  return true;
}

}  // namespace tamrek::mitarbeiter
