#include <algorithm>

#include "base/try.h"
#include "base/unicode.h"
#include "core/regeln.h"
#include "core/zeit.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

// The words of Exchange for the values of an enumeration, in its order.
constexpr std::string_view staende[] = {"Disabled", "Enabled", "Scheduled"};
constexpr std::string_view kreise[] = {"None", "Known", "All"};

template <class E, size_t N>
E wort_lesen(const std::string_view (&worte)[N], std::string_view wort, E sonst) {
  const auto* stelle = std::ranges::find(worte, wort);
  return stelle == std::end(worte) ? sonst : static_cast<E>(stelle - worte);
}

Result<void> regeln_aendern(const Dienst& dienst, std::string_view kontext, const xml::Stueck& schritt) {
  // Outlook keeps switched-off and local rules in a store of its own, which "true" would delete unasked.
  const auto ergebnis = dienst.fragen(
      kontext,
      xml::stueck("<m:UpdateInboxRules><m:MailboxSmtpAddress>{}</m:MailboxSmtpAddress>"
                  "<m:RemoveOutlookRuleBlob>false</m:RemoveOutlookRuleBlob><m:Operations>{}</m:Operations>"
                  "</m:UpdateInboxRules>",
                  dienst.postfach(), schritt));
  std::optional<Fehlschlag> fehler =
      ergebnis ? ergebnis->meldungen.front().fehler : std::optional(ergebnis.error());
  if (!fehler) return {};
  if (fehler->code == "ErrorOutlookRuleBlobExists")
    return std::unexpected(Error::other(
        "Outlook verwaltet in diesem Postfach eigene Regeln, die dabei verloren gingen. Bitte die "
        "Regel in Outlook ändern."));
  if (ergebnis && fehler->code == "ErrorInboxRulesValidationError")
    if (const xml::Element& grund = ergebnis->baum.wurzel().nachkomme("ErrorMessage"))
      return std::unexpected(Error::server(
          400, std::string(kontext) + ": ErrorInboxRulesValidationError: " + std::string(grund.text())));
  return std::unexpected(std::move(*fehler));
}

xml::Stueck postfach(const Dienst& dienst) {
  return xml::stueck("<t:Mailbox><t:Address>{}</t:Address></t:Mailbox>", dienst.postfach());
}

Result<Ergebnis> regeln_lesen(const Dienst& dienst) {
  return dienst.verlangen(
      "Regeln lesen",
      xml::stueck("<m:GetInboxRules><m:MailboxSmtpAddress>{}</m:MailboxSmtpAddress></m:GetInboxRules>",
                  dienst.postfach()));
}

Regel regel_aus(const xml::Element& e) {
  Regel regel;
  regel.id = e.kind("RuleId").text();
  const xml::Element& name = e.kind("DisplayName");
  regel.name = name ? std::string(name.text()) : "(ohne Namen)";
  regel.aktiv = e.kind("IsEnabled").text() == "true";
  for (const xml::Element* von : e.kind("Conditions/FromAddresses").kinder("Address"))
    regel.von.emplace_back(von->kind("EmailAddress").text());
  if (const auto ziel = e.kind("Actions/MoveToFolder/FolderId").attribut("Id"); !ziel.empty())
    regel.ziel = std::string(ziel);
  return regel;
}

// What isn't supported here may have conditions that aren't told.
bool gilt_aller_post(const xml::Element& e, const Regel& regel, const NeueRegel& neu) {
  return regel.aktiv && e.kind("IsInError").text() != "true" && e.kind("IsNotSupported").text() != "true" &&
         vom_selben_absender(regel, neu) && e.kind("Conditions").kinder().size() == 1 &&
         e.kind("Exceptions").kinder().empty();
}

bool verschiebt_nur(const xml::Element& e) {
  return std::ranges::all_of(e.kind("Actions").kinder(), [](const xml::Element* tat) {
    return tat->name() == "MoveToFolder" || tat->name() == "StopProcessingRules";
  });
}

// A rule that only moves mail, for these of its senders alone.
xml::Stueck nur_noch_von(const xml::Element& e, const std::vector<std::string>& diese) {
  xml::Stueck absender, halt;
  for (const xml::Element* von : e.kind("Conditions/FromAddresses").kinder("Address"))
    if (std::ranges::count(diese, von->kind("EmailAddress").text()) > 0)
      absender += xml::stueck(
          "<t:Address><t:Name>{}</t:Name><t:EmailAddress>{}</t:EmailAddress>"
          "<t:RoutingType>{}</t:RoutingType></t:Address>",
          von->kind("Name").text(), von->kind("EmailAddress").text(), von->kind("RoutingType").text());
  if (e.kind("Actions/StopProcessingRules").text() == "true")
    halt = xml::stueck("<t:StopProcessingRules>true</t:StopProcessingRules>");
  return xml::stueck(
      "<t:SetRuleOperation><t:Rule><t:RuleId>{}</t:RuleId><t:DisplayName>{}</t:DisplayName>"
      "<t:Priority>{}</t:Priority><t:IsEnabled>true</t:IsEnabled><t:Conditions><t:FromAddresses>{}"
      R"(</t:FromAddresses></t:Conditions><t:Actions><t:MoveToFolder><t:FolderId Id="{}"/></t:MoveToFolder>{})"
      "</t:Actions></t:Rule></t:SetRuleOperation>",
      e.kind("RuleId").text(), e.kind("DisplayName").text(), e.kind("Priority").text(), absender,
      e.kind("Actions/MoveToFolder/FolderId").attribut("Id"), halt);
}

}  // namespace

Result<std::vector<Regel>> EwsBackend::rules() {
  const Ergebnis ergebnis = TRY(regeln_lesen(*dienst_));
  std::vector<Regel> regeln;
  for (const xml::Element* e : ergebnis.erste().nachkommen("Rule"))
    if (!e->kind("RuleId").text().empty()) regeln.push_back(regel_aus(*e));
  return regeln;
}

Result<void> EwsBackend::rule_create(const NeueRegel& regel, const Neuanlage& anlage) {
  const Ergebnis alle = TRY(regeln_lesen(*dienst_));
  Bisherige bisherige;
  for (const xml::Element* e : alle.erste().nachkommen("Rule"))
    if (const Regel jede = regel_aus(*e); gilt_aller_post(*e, jede, regel))
      bisherige.kennt(jede, regel, verschiebt_nur(*e));
  const xml::Stueck neue = xml::stueck(
      "<t:CreateRuleOperation><t:Rule><t:DisplayName>{}</t:DisplayName><t:Priority>1</t:Priority>"
      "<t:IsEnabled>true</t:IsEnabled><t:Conditions><t:FromAddresses><t:Address>"
      "<t:EmailAddress>{}</t:EmailAddress></t:Address></t:FromAddresses></t:Conditions>"
      R"(<t:Actions><t:MoveToFolder><t:FolderId Id="{}"/></t:MoveToFolder></t:Actions></t:Rule>)"
      "</t:CreateRuleOperation>",
      regel.name, regel.von, regel.ziel);
  if (!bisherige.da)
    TRY(zweifel_.einmal(
        anlage, [&] { return regel_wie(regel); },
        [&]() -> Result<std::optional<Regel>> {
          TRY(regeln_aendern(*dienst_, "Regel anlegen", neue));
          return std::nullopt;
        }));
  for (const Regel& andere : bisherige.andere) {
    if (andere.von.empty()) TRY(rule_delete(andere.id));
    for (const xml::Element* e : alle.erste().nachkommen("Rule"))
      if (!andere.von.empty() && e->kind("RuleId").text() == andere.id)
        TRY(regeln_aendern(*dienst_, "Regel ändern", nur_noch_von(*e, andere.von)));
  }
  return {};
}

Result<void> EwsBackend::rule_delete(const std::string& id) {
  auto geloescht = regeln_aendern(
      *dienst_, "Regel löschen",
      xml::stueck("<t:DeleteRuleOperation><t:RuleId>{}</t:RuleId></t:DeleteRuleOperation>", id));
  if (geloescht || geloescht.error().unbeantwortet()) return geloescht;
  const auto da = rules();  // one that is gone already is refused, too
  if (da && std::ranges::find(*da, id, &Regel::id) == da->end()) return {};
  return geloescht;
}

Result<Abwesenheit> EwsBackend::abwesenheit() {
  const Ergebnis ergebnis = TRY(dienst_->verlangen(
      "Abwesenheit lesen",
      xml::stueck("<m:GetUserOofSettingsRequest>{}</m:GetUserOofSettingsRequest>", postfach(*dienst_))));
  const xml::Element& e = ergebnis.baum.wurzel().nachkomme("OofSettings");
  // An empty reading would be saved back by the user.
  if (!e) return std::unexpected(Error::protocol("Abwesenheit lesen: Die Antwort ist unvollständig."));
  return Abwesenheit{
      .beginn = zeit_lesen(e.kind("Duration/StartTime").text()),
      .ende = zeit_lesen(e.kind("Duration/EndTime").text()),
      .innen = std::string(e.kind("InternalReply/Message").text()),
      .aussen = std::string(e.kind("ExternalReply/Message").text()),
      .stand = wort_lesen(staende, e.kind("OofState").text(), Abwesenheitsstand::aus),
      .aussenkreis = wort_lesen(kreise, e.kind("ExternalAudience").text(), Aussenkreis::bekannte)};
}

Result<void> EwsBackend::abwesenheit_setzen(const Abwesenheit& a) {
  if (a.stand == Abwesenheitsstand::geplant && !(a.beginn && a.ende && *a.beginn < *a.ende))
    return std::unexpected(
        Error::other("Eine geplante Abwesenheit braucht Beginn und Ende in richtiger Reihenfolge."));
  xml::Stueck dauer;
  if (a.beginn && a.ende)
    dauer = xml::stueck("<t:Duration><t:StartTime>{}</t:StartTime><t:EndTime>{}</t:EndTime></t:Duration>",
                        zeit::iso_aus_zeit(*a.beginn), zeit::iso_aus_zeit(*a.ende));
  TRY(dienst_->verlangen(
      "Abwesenheit einstellen",
      xml::stueck("<m:SetUserOofSettingsRequest>{}<t:UserOofSettings><t:OofState>{}</t:OofState>"
                  "<t:ExternalAudience>{}</t:ExternalAudience>{}<t:InternalReply><t:Message>{}</t:Message>"
                  "</t:InternalReply><t:ExternalReply><t:Message>{}</t:Message></t:ExternalReply>"
                  "</t:UserOofSettings></m:SetUserOofSettingsRequest>",
                  postfach(*dienst_), staende[static_cast<size_t>(a.stand)],
                  kreise[static_cast<size_t>(a.aussenkreis)], dauer, a.innen, a.aussen)));
  return {};
}

}  // namespace tamrek_ews
