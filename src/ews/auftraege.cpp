#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/mimekopf.h"
#include "ews/bcc.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

using NeueKennung = Result<std::optional<ItemId>>;

// Changes one message; the id stays.
NeueKennung setzen(const Dienst& dienst, std::string_view kontext, const ItemId& id,
                   const std::vector<Feldwert>& werte) {
  TRY(dienst.aendern(kontext, id, "Message", werte));
  return std::nullopt;
}

// The server would send a receipt to whoever asked for one, a stranger included.
NeueKennung ausfuehren(const Dienst& dienst, const MarkRead& job) {
  constexpr std::string_view kontext = "Gelesen-Markierung";
  const std::vector<Feldwert> gelesen = {
      {"message:IsRead", xml::stueck("<t:IsRead>{}</t:IsRead>", job.read)}};
  const auto still = dienst.aendern(kontext, job.id, "Message", gelesen,
                                    xml::stueck(R"( SuppressReadReceipts="{}")", "true"), exchange_2013);
  if (still) return std::nullopt;
  if (still.error().status() != 400) return std::unexpected(still.error());
  return setzen(dienst, kontext, job.id, gelesen);  // an older server can't be asked for that
}

NeueKennung ausfuehren(const Dienst& dienst, const Flag& job) {
  return setzen(dienst, "Merker setzen", job.id,
                {{flagge, flagge.wert(job.flagged ? "2" : "0")},
                 {flaggenfarbe, flaggenfarbe.wert(job.flagged ? "6" : "0")}});
}

NeueKennung ausfuehren(const Dienst& dienst, const MarkAnswered& job) {
  constexpr std::string_view verben[] = {"0", "102", "103", "104"};
  return setzen(dienst, "Antwortvermerk", job.id,
                {{letztes_verb, letztes_verb.wert(verben[static_cast<size_t>(job.antwort)])}});
}

NeueKennung ausfuehren(const Dienst& dienst, const SetCategories& job) {
  xml::Stueck liste;
  for (const std::string& kategorie : job.kategorien)
    liste += xml::stueck("<t:String>{}</t:String>", kategorie);
  if (!liste.leer()) liste = xml::stueck("<t:Categories>{}</t:Categories>", liste);
  return setzen(dienst, "Kategorien setzen", job.id, {{"item:Categories", liste}});
}

NeueKennung ausfuehren(const Dienst& dienst, const Move& job) {
  return dienst.verschieben("Nachricht verschieben", job.id, dienst.ordner(job.to, "inbox"));
}

// The program moves what the user deletes. Only while it doesn't know the folders does it leave that to the
// server.
NeueKennung ausfuehren(const Dienst& dienst, const Delete& job) {
  TRY(dienst.loeschen("Nachricht löschen", job.id, "MoveToDeletedItems"));
  return std::nullopt;
}

NeueKennung ausfuehren(const Dienst& dienst, const DropDraft& job) {
  TRY(dienst.loeschen("Früheren Entwurf entfernen", job.id, "SoftDelete"));
  return std::nullopt;
}

// ---- Drafts and sending. An answer can get lost after the server has acted, and the outbox then repeats the
// job, perhaps after a restart. So every message carries its token, and the server is asked for it before
// anything is created.

struct Frueheres {
  Markiertes mail;
  bool gesendet;
};

Result<std::optional<Frueheres>> suchen(const Dienst& dienst, const Sendezweifel& zweifel,
                                        std::string_view kontext, const std::string& marke,
                                        const std::string& mime) {
  const std::vector<xml::Stueck> ueblich = {dienst.bekannt("drafts"), dienst.bekannt("outbox"),
                                            dienst.bekannt("sentitems")};
  const std::string_view internet_id = message_id(mime);
  if (auto fund = TRY(
          zweifel.suchen(marke, [&] { return dienst.markiertes(kontext, marke, ueblich, internet_id); }))) {
    const bool gesendet = fund->ordner > 0;  // the drafts come first
    return Frueheres{std::move(*fund), gesendet};
  }
  if (zweifel.erster_versuch(marke)) return std::nullopt;

  // A rule, another device or another program may have filed it since.
  constexpr size_t zugleich = 10;  // folders, which may be large: it must not take longer than an answer may
  const std::vector<FolderId> alle = TRY(mailordner(dienst));
  for (const auto& teil : base::portionen(alle, zugleich)) {
    std::vector<xml::Stueck> ordner;
    for (const FolderId& jeder : teil) ordner.push_back(dienst.ordner(jeder, "inbox"));
    if (auto fund = TRY(dienst.markiertes(kontext, marke, ordner, internet_id, true))) {
      const bool gesendet = !fund->entwurf;
      return Frueheres{std::move(*fund), gesendet};
    }
  }
  return std::nullopt;
}

// A mail may be a hundred megabytes long, so none of its forms is kept for longer than it is needed.
xml::Stueck entwurf_anfrage(const Dienst& dienst, const std::string& marke, const std::string& mime) {
  OhneBcc nachricht = ohne_bcc(mime);
  xml::Stueck blinde;
  for (const auto& [email, name] : nachricht.bcc)
    blinde += xml::stueck("<t:Mailbox>{}<t:EmailAddress>{}</t:EmailAddress></t:Mailbox>",
                          name ? xml::stueck("<t:Name>{}</t:Name>", *name) : xml::Stueck(), email);
  if (!blinde.leer()) blinde = xml::stueck("<t:BccRecipients>{}</t:BccRecipients>", blinde);
  const auto inhalt = xml::Stueck::roh(base::base64_encode(std::exchange(nachricht.mime, {})));
  return xml::stueck(
      R"(<m:CreateItem MessageDisposition="SaveOnly"><m:SavedItemFolderId>{}</m:SavedItemFolderId>)"
      R"(<m:Items><t:Message><t:MimeContent CharacterSet="UTF-8">{}</t:MimeContent>{}{})"
      "<t:IsRead>true</t:IsRead></t:Message></m:Items></m:CreateItem>",
      dienst.bekannt("drafts"), inhalt, sendemarke.wert(marke), blinde);
}

Result<Markiertes> entwurf_anlegen(const Dienst& dienst, std::string_view kontext, const std::string& marke,
                                   const std::string& mime) {
  const Ergebnis ergebnis = TRY(dienst.verlangen(kontext, entwurf_anfrage(dienst, marke, mime)));
  const xml::Element& id = ergebnis.erste().nachkomme("ItemId");
  if (id.attribut("Id").empty())
    return std::unexpected(Error::protocol("Exchange hat die Nachricht ohne Kennung bestaetigt."));
  return Markiertes{0, ItemId(id.attribut("Id")), std::string(id.attribut("ChangeKey"))};
}

Result<std::optional<Markiertes>> ausfuehren(const Dienst& dienst, Sendezweifel& zweifel,
                                             const SaveDraft& job) {
  constexpr std::string_view kontext = "Entwurf ablegen";
  const auto fund = TRY(suchen(dienst, zweifel, kontext, job.client_token, job.raw_mime));
  // A draft that another program has sent is none any more, and nothing may take its place. Whether one from
  // an earlier attempt is still as it was made, nobody knows.
  if (fund) return fund->gesendet ? std::nullopt : std::optional(Markiertes{0, fund->mail.id, ""});
  return TRY(
      zweifel.merken(job.client_token, entwurf_anlegen(dienst, kontext, job.client_token, job.raw_mime)));
}

NeueKennung ausfuehren(const Dienst& dienst, Sendezweifel& zweifel, const Send& job) {
  constexpr std::string_view kontext = "Nachricht senden";
  const auto finden = [&] { return suchen(dienst, zweifel, kontext, job.client_token, job.raw_mime); };
  Markiertes entwurf{0, job.entwurf, job.fassung};
  if (job.fassung.empty()) {  // without one the server sends nothing
    const auto fund = TRY(finden());
    if (fund && fund->gesendet) return std::nullopt;
    entwurf = fund ? fund->mail
                   : TRY(zweifel.merken(job.client_token,
                                        entwurf_anlegen(dienst, kontext, job.client_token, job.raw_mime)));
  }

  const auto abschicken = [&]() -> Result<Ergebnis> {
    TRY(zweifel.weitermachen());
    return dienst.verlangen(
        kontext,
        xml::stueck(
            R"(<m:SendItem SaveItemToFolder="true"><m:ItemIds><t:ItemId Id="{}" ChangeKey="{}"/></m:ItemIds>)"
            "<m:SavedItemFolderId>{}</m:SavedItemFolderId></m:SendItem>",
            entwurf.id, entwurf.fassung, dienst.bekannt("sentitems")));
  };
  auto gesendet = abschicken();
  const bool weg = !gesendet && gesendet.error().kind() == ErrorKind::NotFound;
  if (weg || (!gesendet && gesendet.error().message().contains("ErrorStaleObject"))) {
    // An earlier attempt may have been on its way while the search still saw the draft.
    if (weg) zweifel.offen(job.client_token);
    if (const auto heute = TRY(finden())) {
      if (heute->gesendet) return std::nullopt;
      if (weg && heute->mail.id == entwurf.id)
        return std::unexpected(Error::network("Der Entwurf wird vielleicht gerade versandt."));
      // Another device has moved it or written on in it, or it went with its mailbox: it goes out as it is
      // now.
      entwurf = heute->mail;
      gesendet = abschicken();
    }
  }
  if (gesendet) return std::nullopt;
  Error error = std::move(gesendet).error();
  if (error.kind() == ErrorKind::Server && !error.retry()) {
    // Plainly refused: leave no stray draft. After any other failure the next attempt finds it.
    (void)dienst.loeschen(kontext, entwurf.id, "SoftDelete");
  }
  return zweifel.merken<std::optional<ItemId>>(job.client_token, std::unexpected(std::move(error)));
}

MutationResult als_ergebnis(const NeueKennung& neue) {
  if (!neue) return MutationResult::from(neue.error());
  return {.ok = true, .new_id = *neue, .text = {}};
}
MutationResult als_ergebnis(const Result<std::optional<Markiertes>>& entwurf) {
  if (!entwurf) return MutationResult::from(entwurf.error());
  if (!*entwurf) return {.ok = true, .new_id = {}, .text = {}};
  return {.ok = true, .new_id = (*entwurf)->id, .fassung = (*entwurf)->fassung, .text = {}};
}

}  // namespace

Result<std::vector<MutationResult>> EwsBackend::apply(const std::vector<Mutation>& mutations) {
  std::vector<MutationResult> ergebnisse;
  for (const Mutation& mutation : mutations) {
    std::unique_lock<std::mutex> allein;
    if (std::holds_alternative<SaveDraft>(mutation) || std::holds_alternative<Send>(mutation))
      allein = std::unique_lock(senden_);
    ergebnisse.push_back(std::visit(
        [&](const auto& job) {
          if constexpr (requires { ausfuehren(*dienst_, zweifel_, job); }) {
            try {
              return als_ergebnis(ausfuehren(*dienst_, zweifel_, job));
            } catch (...) {  // it may have been sent all the same
              zweifel_.offen(job.client_token);
              throw;
            }
          } else
            return als_ergebnis(ausfuehren(*dienst_, job));
        },
        mutation));
  }
  return ergebnisse;
}

}  // namespace tamrek_ews
