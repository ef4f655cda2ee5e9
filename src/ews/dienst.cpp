#include "ews/dienst.h"

#include <algorithm>
#include <unordered_map>

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view kopf = R"(<?xml version="1.0" encoding="utf-8"?>)"
                                  R"(<soap:Envelope xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/")"
                                  R"( xmlns:m="http://schemas.microsoft.com/exchange/services/2006/messages")"
                                  R"( xmlns:t="http://schemas.microsoft.com/exchange/services/2006/types">)"
                                  R"(<soap:Header><t:RequestServerVersion Version=")";
constexpr std::string_view kopfende = R"("/></soap:Header><soap:Body>)";
constexpr std::string_view fuss = "</soap:Body></soap:Envelope>";

// `gescheitert` is an answer about what was asked for; `spaeter` means that the server looked at nothing.
enum class Art { weg, anmeldung, warten, spaeter, gescheitert, verweigert, kein_postfach };
constexpr std::pair<std::string_view, Art> codes[] = {
    {"ErrorItemNotFound", Art::weg},
    {"ErrorFolderNotFound", Art::weg},
    {"ErrorSyncFolderNotFound", Art::weg},
    {"ErrorToFolderNotFound", Art::weg},
    {"ErrorParentFolderNotFound", Art::weg},
    {"ErrorInvalidIdMalformed", Art::weg},
    {"ErrorInvalidIdEmpty", Art::weg},
    {"ErrorInvalidAttachmentId", Art::weg},
    {"ErrorAccessDenied", Art::verweigert},
    {"ErrorNonExistentMailbox", Art::kein_postfach},
    {"ErrorServerBusy", Art::warten},
    {"ErrorExceededConnectionCount", Art::warten},
    {"ErrorPasswordExpired", Art::anmeldung},
    {"ErrorPasswordChangeRequired", Art::anmeldung},
    {"ErrorAccountDisabled", Art::anmeldung},
    {"ErrorInternalServerError", Art::gescheitert},
    {"ErrorInternalServerTransientError", Art::spaeter},
    {"ErrorMailboxStoreUnavailable", Art::spaeter},
    {"ErrorMailboxMoveInProgress", Art::spaeter},
    {"ErrorMailboxFailover", Art::spaeter},
    {"ErrorConnectionFailed", Art::spaeter},
    {"ErrorTimeoutExpired", Art::gescheitert},
    {"ErrorInsufficientResources", Art::spaeter},
    {"ErrorNotEnoughMemory", Art::spaeter},
    {"ErrorTooManyObjectsOpened", Art::spaeter},
    {"ErrorADUnavailable", Art::spaeter},
    {"ErrorBatchProcessingStopped", Art::spaeter},
};

uint64_t wartezeit(const xml::Element& wurzel) {
  for (const xml::Element* wert : wurzel.nachkommen("Value")) {
    if (wert->attribut("Name") != "BackOffMilliseconds") continue;
    if (auto ms = base::parse_u32(base::trim(wert->text()))) return (uint64_t{*ms} + 999) / 1000;
  }
  return 30;
}

Fehlschlag fehlschlag(std::string_view kontext, std::string_view postfach, std::string_view code,
                      std::string_view meldung, const xml::Element& wurzel) {
  const std::string k(kontext), p(postfach);
  std::string text = k + ": " + std::string(code);
  if (!base::blank(meldung)) text += ": " + std::string(meldung);
  const auto* zeile = std::ranges::find(codes, code, [](const auto& zeile) { return zeile.first; });
  Error error = Error::server(400, text, code);
  if (zeile != std::end(codes)) {
    switch (zeile->second) {
      case Art::weg:
        error = Error::not_found(text);
        break;
      case Art::anmeldung:
        error = Error::auth(text);
        break;
      case Art::warten:
        error = Error::rate_limited(wartezeit(wurzel));
        break;
      case Art::spaeter:
        error = Error::server(503, text, code);
        break;
      case Art::gescheitert:
        error = Error::server(500, text, code);
        break;
      case Art::verweigert:
        error = Error::server(
            403, k + ": Der Server verweigert den Zugriff auf " + p + ". Fehlt der Vollzugriff?", code);
        break;
      case Art::kein_postfach:
        error = Error::server(404, k + ": Unter " + p + " kennt der Server kein Postfach.");
        break;
    }
  }
  return {std::move(error), std::string(code)};
}

// The restriction to items whose field has this value.
xml::Stueck gleich(const Feld& feld, std::string_view wert) {
  return xml::stueck(
      R"(<t:IsEqualTo>{}<t:FieldURIOrConstant><t:Constant Value="{}"/></t:FieldURIOrConstant></t:IsEqualTo>)",
      feld.pfad(), wert);
}

}  // namespace

Dienst::Dienst(std::shared_ptr<Uebergang> uebergang, std::string postfach)
    : uebergang_(std::move(uebergang)), postfach_(std::move(postfach)) {}

base::Result<Ergebnis, Fehlschlag> Dienst::beurteilen(std::string_view kontext, Antwort antwort,
                                                      size_t erwartet) const {
  const auto scheitern = [](Error error) { return std::unexpected(Fehlschlag{std::move(error)}); };
  const std::string k(kontext);
  const auto http = [&] {
    return scheitern(
        Error::server(static_cast<uint16_t>(antwort.status), k + ": HTTP " + std::to_string(antwort.status)));
  };
  if (antwort.status == 401)
    return scheitern(Error::auth("Der Server hat Benutzer oder Kennwort nicht angenommen."));
  if (antwort.status == 429 || (antwort.status == 503 && antwort.wartezeit))
    return scheitern(Error::rate_limited(antwort.wartezeit.value_or(30)));
  // A mail that is too long is refused with a page of the server's own.
  if (antwort.status != 413 &&
      (antwort.status / 100 == 3 || antwort.status == 407 || ist_webseite(antwort.koerper)))
    return scheitern(Error::fremd(k + ": Statt des Servers antwortet eine Webseite (HTTP " +
                                  std::to_string(antwort.status) + ")."));
  // A 404 of the web server says nothing about the mailbox: as NotFound it would cost its local copy.
  if (antwort.status != 200 && antwort.status != 500) return http();

  auto baum = xml::lesen(std::move(antwort.koerper));
  if (!baum || !baum->wurzel().kind("Body")) {
    if (antwort.status == 500) return http();
    return scheitern(Error::fremd(k + ": Der Server hat nicht mit EWS geantwortet."));
  }
  const xml::Element& wurzel = baum->wurzel();
  if (const xml::Element& fault = wurzel.kind("Body/Fault")) {
    std::string_view code = fault.nachkomme("ResponseCode").text();
    if (code.empty()) code = fault.kind("faultcode").text();
    if (const size_t praefix = code.find(':'); praefix != code.npos) code.remove_prefix(praefix + 1);
    const xml::Element& meldung = fault.kind("detail").nachkomme("Message");
    return std::unexpected(fehlschlag(kontext, postfach_, code,
                                      meldung ? meldung.text() : fault.kind("faultstring").text(), wurzel));
  }

  Ergebnis ergebnis{std::move(*baum), {}};
  for (const xml::Element* e = wurzel.danach(&wurzel); e; e = e->danach(&wurzel)) {
    if (!e->hat_attribut("ResponseClass")) continue;
    const std::string_view code = e->kind("ResponseCode").text();
    Meldung& meldung = ergebnis.meldungen.emplace_back(e);
    // What was not worked on any more comes as a warning.
    if (e->attribut("ResponseClass") == "Error" || code == "ErrorBatchProcessingStopped")
      meldung.fehler = fehlschlag(kontext, postfach_, code, e->kind("MessageText").text(), *e);
  }
  // A busy server refuses all with one message.
  if (ergebnis.meldungen.size() < erwartet)
    for (Meldung& meldung : ergebnis.meldungen)
      if (meldung.fehler) return std::unexpected(std::move(*meldung.fehler));
  if (ergebnis.meldungen.size() < erwartet)
    return scheitern(Error::protocol(k + ": Die Antwort ist unvollständig."));
  return ergebnis;
}

std::string Dienst::umschlag(xml::Stueck anfrage, std::string_view fassung) {
  std::string xml = std::move(anfrage).text();
  xml.insert(0, std::string(kopf).append(fassung).append(kopfende)).append(fuss);
  return xml;
}

base::Result<Ergebnis, Fehlschlag> Dienst::fragen(std::string_view kontext, xml::Stueck anfrage,
                                                  size_t erwartet, std::stop_token stop,
                                                  std::string_view fassung) const {
  auto antwort = uebergang_->rufen(umschlag(std::move(anfrage), fassung), std::move(stop));
  if (!antwort) return std::unexpected(Fehlschlag{als_error(std::move(antwort).error())});
  return beurteilen(kontext, std::move(*antwort), erwartet);
}

base::Result<Ergebnis, Fehlschlag> Dienst::verlangen(std::string_view kontext, xml::Stueck anfrage,
                                                     std::stop_token stop, std::string_view fassung) const {
  auto ergebnis = TRY(fragen(kontext, std::move(anfrage), 1, stop, fassung));
  for (Meldung& meldung : ergebnis.meldungen)
    if (meldung.fehler) return std::unexpected(std::move(*meldung.fehler));
  return ergebnis;
}

xml::Stueck Dienst::bekannt(std::string_view name) const {
  return xml::stueck(
      R"(<t:DistinguishedFolderId Id="{}"><t:Mailbox><t:EmailAddress>{}</t:EmailAddress></t:Mailbox></t:DistinguishedFolderId>)",
      name, postfach_);
}

xml::Stueck Dienst::ordner(const FolderId& id, std::string_view sonst) const {
  return id.empty() ? bekannt(sonst) : xml::stueck(R"(<t:FolderId Id="{}"/>)", id);
}

Result<std::reference_wrapper<const xml::Element>> Posten::gebraucht(std::string_view kontext) const {
  if (element) return std::cref(*element);
  return std::unexpected(fehler ? *fehler : Error::not_found(std::string(kontext) + ": ErrorItemNotFound"));
}

Result<Stapel> Dienst::lesen(std::string_view kontext, std::span<const ItemId> ids,
                             const xml::Stueck& form) const {
  xml::Stueck kennungen;
  for (const ItemId& id : ids) kennungen += kennung(id);
  Ergebnis ergebnis =
      TRY(fragen(kontext, xml::stueck("<m:GetItem>{}<m:ItemIds>{}</m:ItemIds></m:GetItem>", form, kennungen),
                 ids.size()));

  Stapel stapel{std::move(ergebnis.baum), {}};
  for (size_t i = 0; i < ids.size(); ++i) {
    Meldung& meldung = ergebnis.meldungen[i];
    Posten& posten = stapel.posten.emplace_back(ids[i]);
    if (!meldung.fehler) {
      const auto inhalt = meldung.element->kind("Items").kinder();
      if (!inhalt.empty()) {
        posten.element = inhalt.front();
        continue;
      }
      meldung.fehler =
          Fehlschlag{Error::server(400, std::string(kontext) + ": Die Antwort ist unvollständig.")};
    }
    Error error = std::move(*meldung.fehler);
    if (error.kind() == ErrorKind::NotFound) continue;
    if (error.unbeantwortet()) return std::unexpected(std::move(error));
    posten.fehler = std::move(error);
  }
  return stapel;
}

Result<Stapel> Dienst::posten(std::string_view kontext, std::span<const ItemId> ids,
                              const xml::Stueck& form) const {
  Stapel stapel = TRY(lesen(kontext, ids, form));
  size_t unlesbar = 0;
  for (const Posten& posten : stapel.posten) {
    if (!posten.fehler) continue;
    if (posten.fehler->status() != 400) return std::unexpected(*posten.fehler);
    ++unlesbar;
  }
  if (unlesbar >= 2 && unlesbar == ids.size()) return std::unexpected(*stapel.posten.front().fehler);
  return stapel;
}

Result<void> Dienst::jeden(std::string_view kontext, std::span<const ItemId> ids, size_t groesse,
                           const xml::Stueck& form,
                           const std::function<Result<void>(const Posten&)>& tun) const {
  return in_stapeln(ids, groesse, [&](std::span<const ItemId> teil) -> Result<void> {
    const Stapel gelesen = TRY(lesen(kontext, teil, form));
    for (const Posten& einer : gelesen.posten)
      if (!einer.weg()) TRY(tun(einer));
    return {};
  });
}

Result<std::vector<Kennung>> Dienst::kennungen(std::string_view kontext, const xml::Stueck& ordner) const {
  constexpr int max_seiten = 500;
  std::vector<Kennung> alle;
  std::unordered_map<std::string, size_t> stellen;
  std::string sync_state;
  for (int seite = 0; seite < max_seiten; ++seite) {
    const Ergebnis ergebnis = TRY(verlangen(
        kontext,
        xml::stueck(
            "<m:SyncFolderItems>{}<m:SyncFolderId>{}</m:SyncFolderId>{}"
            "<m:MaxChangesReturned>512</m:MaxChangesReturned><m:SyncScope>NormalItems</m:SyncScope>"
            "</m:SyncFolderItems>",
            item_form({}), ordner,
            sync_state.empty() ? xml::Stueck() : xml::stueck("<m:SyncState>{}</m:SyncState>", sync_state))));
    const xml::Element& antwort = ergebnis.erste();
    for (const xml::Element* aenderung : antwort.kind("Changes").kinder()) {
      if (aenderung->name() == "Delete") {
        if (auto stelle = stellen.extract(std::string(aenderung->kind("ItemId").attribut("Id"))))
          alle[stelle.mapped()].id.clear();
      } else if (aenderung->name() == "Create" || aenderung->name() == "Update") {
        for (const xml::Element* item : aenderung->kinder()) {
          ItemId id(item->kind("ItemId").attribut("Id"));
          if (!id.empty() && stellen.try_emplace(id, alle.size()).second)
            alle.push_back({std::move(id), std::string(item->name())});
        }
      }
    }
    sync_state = antwort.kind("SyncState").text();
    if (antwort.kind("IncludesLastItemInRange").text() == "true") {
      std::erase_if(alle, [](const Kennung& kennung) { return kennung.id.empty(); });
      return alle;
    }
    if (sync_state.empty())
      return std::unexpected(Error::protocol(std::string(kontext) + ": Antwort ohne Stand."));
  }
  return std::unexpected(Error::protocol(std::string(kontext) + ": mehr als " + std::to_string(max_seiten) +
                                         " Seiten — der Anbieter verweist im Kreis"));
}

Result<void> Dienst::jedes(std::string_view kontext, const xml::Stueck& ordner, std::string_view art,
                           size_t groesse, const xml::Stueck& form,
                           const std::function<Result<void>(const Posten&)>& tun) const {
  std::vector<ItemId> ids;
  for (Kennung& kennung : TRY(kennungen(kontext, ordner)))
    if (kennung.art == art) ids.push_back(std::move(kennung.id));
  return jeden(kontext, ids, groesse, form, tun);
}

Result<std::vector<Fundort>> Dienst::suchen(std::string_view kontext, const Feld& feld, std::string_view wert,
                                            std::span<const FolderId> ordner, std::string_view sonst) const {
  constexpr size_t zugleich = 50;  // folders
  std::vector<Fundort> funde;
  TRY(in_stapeln(ordner, zugleich, [&](std::span<const FolderId> teil) -> Result<void> {
    xml::Stueck diese;
    for (const FolderId& jeder : teil) diese += this->ordner(jeder, sonst);
    const Ergebnis ergebnis =
        TRY(fragen(kontext,
                   xml::stueck(R"(<m:FindItem Traversal="Shallow">{}<m:Restriction>{}</m:Restriction>)"
                               "<m:ParentFolderIds>{}</m:ParentFolderIds></m:FindItem>",
                               item_form({}), gleich(feld, wert), diese),
                   teil.size()));
    for (size_t i = 0; i < teil.size(); ++i) {
      const Meldung& meldung = ergebnis.meldungen[i];
      if (meldung.fehler) {  // the folder is gone, or closed to the user
        if (meldung.fehler->error.kind() == ErrorKind::NotFound ||
            meldung.fehler->code == "ErrorAccessDenied")
          continue;
        return std::unexpected(meldung.fehler->error);
      }
      for (const xml::Element* id : meldung.element->nachkommen("ItemId"))
        funde.push_back({ItemId(id->attribut("Id")), teil[i]});
    }
    return {};
  }));
  return funde;
}

Result<std::optional<Markiertes>> Dienst::markiertes(std::string_view kontext, std::string_view marke,
                                                     const std::vector<xml::Stueck>& ordner,
                                                     std::string_view internet_id,
                                                     bool auch_verschlossene) const {
  xml::Stueck alle;
  for (const xml::Stueck& jeder : ordner) alle += jeder;
  xml::Stueck gesucht = gleich(sendemarke, marke);
  if (!internet_id.empty())
    gesucht = xml::stueck("<t:Or>{}{}</t:Or>", gesucht, gleich("message:InternetMessageId", internet_id));
  const Ergebnis ergebnis = TRY(fragen(
      kontext,
      xml::stueck(
          R"(<m:FindItem Traversal="Shallow">{}<m:IndexedPageItemView MaxEntriesReturned="1" Offset="0")"
          R"( BasePoint="Beginning"/><m:Restriction>{}</m:Restriction>)"
          "<m:ParentFolderIds>{}</m:ParentFolderIds></m:FindItem>",
          item_form({"item:IsDraft"}), gesucht, alle),
      ordner.size()));
  std::optional<Markiertes> fund;
  for (size_t i = 0; i < ordner.size(); ++i) {
    const Meldung& meldung = ergebnis.meldungen[i];
    if (meldung.fehler) {  // creating blindly is not allowed, but a folder may not exist
      if (meldung.fehler->error.kind() == ErrorKind::NotFound) continue;
      if (auch_verschlossene && meldung.fehler->code == "ErrorAccessDenied") continue;
      return std::unexpected(meldung.fehler->error);
    }
    const xml::Element& id = meldung.element->nachkomme("ItemId");
    if (id && (!fund || fund->entwurf))
      fund = Markiertes{i, ItemId(id.attribut("Id")), std::string(id.attribut("ChangeKey")),
                        meldung.element->nachkomme("IsDraft").text() == "true"};
  }
  return fund;
}

Result<std::optional<ItemId>> Dienst::erstellen(std::string_view kontext, const xml::Stueck& attribute,
                                                const xml::Stueck& ordner, const xml::Stueck& item) const {
  return neue_kennung(TRY(verlangen(
      kontext,
      xml::stueck("<m:CreateItem{}><m:SavedItemFolderId>{}</m:SavedItemFolderId><m:Items>{}</m:Items>"
                  "</m:CreateItem>",
                  attribute, ordner, item))));
}

Result<std::optional<ItemId>> Dienst::aendern(std::string_view kontext, const ItemId& id,
                                              std::string_view art, const std::vector<Feldwert>& werte,
                                              const xml::Stueck& attribute, std::string_view fassung,
                                              std::string_view stand) const {
  if (werte.empty()) return std::nullopt;
  xml::Stueck aenderungen;
  for (const auto& [feld, element] : werte) {
    if (element.leer())
      aenderungen += xml::stueck("<t:DeleteItemField>{}</t:DeleteItemField>", feld.pfad());
    else
      aenderungen +=
          xml::stueck("<t:SetItemField>{}<t:{}>{}</t:{}></t:SetItemField>", feld.pfad(), art, element, art);
  }
  return neue_kennung(TRY(verlangen(
      kontext,
      xml::stueck(
          R"(<m:UpdateItem MessageDisposition="SaveOnly" ConflictResolution="{}"{}>)"
          "<m:ItemChanges><t:ItemChange>{}<t:Updates>{}</t:Updates></t:ItemChange></m:ItemChanges>"
          "</m:UpdateItem>",
          stand.empty() ? "AlwaysOverwrite" : "NeverOverwrite", attribute,
          stand.empty() ? kennung(id) : xml::stueck(R"(<t:ItemId Id="{}" ChangeKey="{}"/>)", id, stand),
          aenderungen),
      {}, fassung)));
}

Result<std::optional<ItemId>> Dienst::verschieben(std::string_view kontext, const ItemId& id,
                                                  const xml::Stueck& ziel) const {
  return neue_kennung(TRY(verlangen(
      kontext,
      xml::stueck("<m:MoveItem><m:ToFolderId>{}</m:ToFolderId><m:ItemIds>{}</m:ItemIds></m:MoveItem>", ziel,
                  kennung(id)))));
}

Result<void> Dienst::loeschen(std::string_view kontext, const ItemId& id, std::string_view art,
                              const xml::Stueck& attribute) const {
  const auto geloescht = verlangen(
      kontext, xml::stueck(R"(<m:DeleteItem DeleteType="{}"{}><m:ItemIds>{}</m:ItemIds></m:DeleteItem>)", art,
                           attribute, kennung(id)));
  if (!geloescht) return std::unexpected(geloescht.error().error);
  return {};
}

xml::Stueck kennung(std::string_view id) {
  return xml::stueck(R"(<t:ItemId Id="{}"/>)", id);
}

std::string fassung_von(const xml::Element& item) {
  return std::string(item.kind("ItemId").attribut("ChangeKey"));
}

std::optional<ItemId> neue_kennung(const Ergebnis& ergebnis) {
  const std::string_view id = ergebnis.erste().nachkomme("ItemId").attribut("Id");
  if (id.empty()) return std::nullopt;
  return ItemId(id);
}

Error als_error(TransportFehler fehler) {
  return fehler.art == TransportFehler::Art::Anmeldung
             ? Error::auth(std::move(fehler.ursache), fehler.grund)
             : Error::network(std::move(fehler.ursache), fehler.grund);
}

}  // namespace tamrek_ews
