#include <algorithm>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/briefweg.h"
#include "core/mimekopf.h"
#include "ews/bcc.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

using NeueKennung = Result<std::optional<ItemId>>;

// To be called before a change that leaves the message its id.
Result<void> losgehen(const Dienst& dienst, std::string_view kontext, const ItemId& id,
                      const Anlauf& anlauf) {
  if (!anlauf.wird_vermerkt()) return {};
  const Stapel gelesen = TRY(dienst.posten(kontext, {&id, 1}, item_form({})));
  return anlauf.los(fassung_von(TRY(gelesen.posten.front().gebraucht(kontext))));
}

NeueKennung setzen(const Dienst& dienst, std::string_view kontext, const ItemId& id,
                   const std::vector<Feldwert>& werte) {
  TRY(dienst.aendern(kontext, id, "Message", werte));
  return std::nullopt;
}

// The server would send a receipt to whoever asked for one, a stranger included.
NeueKennung ausfuehren(const Dienst& dienst, const MarkRead& job, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Gelesen-Markierung";
  const std::vector<Feldwert> gelesen = {
      {"message:IsRead", xml::stueck("<t:IsRead>{}</t:IsRead>", job.read)}};
  TRY(losgehen(dienst, kontext, job.id, anlauf));
  const auto still = dienst.aendern(kontext, job.id, "Message", gelesen,
                                    xml::stueck(R"( SuppressReadReceipts="{}")", "true"), exchange_2013);
  if (still) return std::nullopt;
  if (still.error().status() != 400) return std::unexpected(still.error());
  return setzen(dienst, kontext, job.id, gelesen);  // an older server can't be asked for that
}

NeueKennung ausfuehren(const Dienst& dienst, const Flag& job, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Merker setzen";
  TRY(losgehen(dienst, kontext, job.id, anlauf));
  return setzen(dienst, kontext, job.id,
                {{flagge, flagge.wert(job.flagged ? "2" : "0")},
                 {flaggenfarbe, flaggenfarbe.wert(job.flagged ? "6" : "0")}});
}

NeueKennung ausfuehren(const Dienst& dienst, const MarkAnswered& job, const Anlauf&) {
  constexpr std::string_view verben[] = {"0", "102", "103", "104"};
  return setzen(dienst, "Antwortvermerk", job.id,
                {{letztes_verb, letztes_verb.wert(verben[static_cast<size_t>(job.antwort)])}});
}

NeueKennung ausfuehren(const Dienst& dienst, const SetCategories& job, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Kategorien setzen";
  const Stapel gelesen = TRY(dienst.posten(kontext, {&job.id, 1}, item_form({"item:Categories"})));
  std::vector<std::string> dort;
  const xml::Element& mail = TRY(gelesen.posten.front().gebraucht(kontext));
  for (const xml::Element* name : mail.kind("Categories").kinder("String")) dort.emplace_back(name->text());
  const auto danach = job.auf(dort);
  if (danach == dort) return std::nullopt;
  TRY(anlauf.los(fassung_von(mail)));
  xml::Stueck liste;
  for (const std::string& kategorie : danach) liste += xml::stueck("<t:String>{}</t:String>", kategorie);
  if (!liste.leer()) liste = xml::stueck("<t:Categories>{}</t:Categories>", liste);
  return setzen(dienst, kontext, job.id, {{"item:Categories", liste}});
}

// Whoever moves a message gives it another id, which tells as much as its version.
NeueKennung ausfuehren(const Dienst& dienst, const Move& job, const Anlauf& anlauf) {
  TRY(anlauf.los(job.id));
  return dienst.verschieben("Nachricht verschieben", job.id, dienst.ordner(job.to, "inbox"));
}

// The program moves what the user deletes. Only while it doesn't know the folders does it leave that to the
// server.
NeueKennung ausfuehren(const Dienst& dienst, const Delete& job, const Anlauf& anlauf) {
  TRY(anlauf.los(job.id));
  TRY(dienst.loeschen("Nachricht löschen", job.id, "MoveToDeletedItems"));
  return std::nullopt;
}

NeueKennung ausfuehren(const Dienst& dienst, const DropDraft& job, const Anlauf&) {
  TRY(dienst.loeschen("Früheren Entwurf entfernen", job.id, "SoftDelete"));
  return std::nullopt;
}

// ---- Drafts and sending. Every message carries the mark of its job, and is known again by it.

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

class Post final : public Briefweg {
public:
  Post(const Dienst& dienst, Sendezweifel& zweifel, std::string_view kontext, const std::string& marke,
       const std::string& mime)
      : Briefweg(zweifel, marke), dienst_(dienst), kontext_(kontext), marke_(marke), mime_(mime) {}

private:
  Result<std::optional<Brief>> suchen(bool ueberall) override {
    const std::string_view internet_id = message_id(mime_);
    std::optional<Brief> entwurf;
    // What lies in the outbox is being sent.
    if (const auto fund = TRY(dienst_.markiertes(
            kontext_, marke_,
            {dienst_.bekannt("drafts"), dienst_.bekannt("outbox"), dienst_.bekannt("sentitems")},
            internet_id)))
      entwurf = Brief{fund->id, fund->fassung, fund->ordner > 0};
    if (!ueberall || (entwurf && entwurf->gesendet)) return entwurf;

    // A rule, another device or another program may have filed it since.
    // Folders may be large: it must not take longer than an answer may.
    constexpr size_t zugleich = 10;
    const std::vector<FolderId> alle = TRY(mailordner(dienst_));
    for (const auto& teil : base::portionen(alle, zugleich)) {
      std::vector<xml::Stueck> ordner;
      for (const FolderId& jeder : teil) ordner.push_back(dienst_.ordner(jeder, "inbox"));
      const auto fund = TRY(dienst_.markiertes(kontext_, marke_, ordner, internet_id, true));
      if (fund && !fund->entwurf) return Brief{fund->id, fund->fassung, true};
      if (fund && !entwurf) entwurf = Brief{fund->id, fund->fassung};
    }
    return entwurf;
  }

  Result<Brief> anlegen() override {
    const Ergebnis ergebnis = TRY(dienst_.verlangen(kontext_, entwurf_anfrage(dienst_, marke_, mime_)));
    const xml::Element& id = ergebnis.erste().nachkomme("ItemId");
    return Brief{ItemId(id.attribut("Id")), std::string(id.attribut("ChangeKey"))};
  }

  Result<ItemId> abschicken(const Brief& entwurf) override {
    const auto senden = [&](std::string_view fassung) {
      return dienst_.verlangen(
          kontext_,
          xml::stueck(
              R"(<m:SendItem SaveItemToFolder="true"><m:ItemIds><t:ItemId Id="{}" ChangeKey="{}"/></m:ItemIds>)"
              "<m:SavedItemFolderId>{}</m:SavedItemFolderId></m:SendItem>",
              entwurf.id, fassung, dienst_.bekannt("sentitems")));
    };
    if (!entwurf.fassung.empty()) {
      auto gesendet = senden(entwurf.fassung);
      if (gesendet) return ItemId();
      if (gesendet.error().code != "ErrorStaleObject") return std::unexpected(std::move(gesendet).error());
    }
    // Another device has written on in it, perhaps: it goes out as it is now.
    const Stapel heute = TRY(dienst_.posten(kontext_, {&entwurf.id, 1}, item_form({})));
    const xml::Element& nachricht = TRY(heute.posten.front().gebraucht(kontext_));
    TRY(senden(fassung_von(nachricht)));
    return ItemId();
  }

  Result<void> entfernen(const Brief& entwurf) override {
    return dienst_.loeschen(kontext_, entwurf.id, "SoftDelete");
  }

  const Dienst& dienst_;
  std::string_view kontext_;
  const std::string &marke_, &mime_;
};

Result<Brief> ausfuehren(const Dienst& dienst, Sendezweifel& zweifel, const SaveDraft& job) {
  return Post(dienst, zweifel, "Entwurf ablegen", job.client_token, job.raw_mime).ablegen();
}

Result<Brief> ausfuehren(const Dienst& dienst, Sendezweifel& zweifel, const Send& job) {
  Post post(dienst, zweifel, "Nachricht senden", job.client_token, job.raw_mime);
  const Brief entwurf = job.entwurf.empty() ? TRY(post.ablegen()) : Brief{job.entwurf, job.fassung};
  return entwurf.gesendet ? entwurf : post.senden(entwurf);
}

Result<Brief> ausfuehren(const Dienst& dienst, Sendezweifel& zweifel, const TakeBack& job) {
  return Post(dienst, zweifel, "Nachricht suchen", job.client_token, job.raw_mime).verbleib();
}

MutationResult als_ergebnis(const NeueKennung& neue) {
  if (!neue) return MutationResult::from(neue.error());
  return {.ok = true, .new_id = *neue, .text = {}};
}
MutationResult als_ergebnis(const Result<Brief>& brief) {
  if (!brief) return MutationResult::from(brief.error());
  // Nothing may take the place of a draft that another program has sent.
  if (brief->gesendet) return {.ok = true, .new_id = {}, .text = {}};
  return {.ok = true, .new_id = brief->id, .fassung = brief->fassung, .text = {}};
}

}  // namespace

Result<std::vector<MutationResult>> EwsBackend::apply(const std::vector<Mutation>& mutations,
                                                      const Anlauf& anlauf) {
  std::vector<MutationResult> ergebnisse;
  for (const Mutation& mutation : mutations)
    ergebnisse.push_back(std::visit(
        [&](const auto& job) {
          if constexpr (requires { ausfuehren(*dienst_, zweifel_, job); })
            return als_ergebnis(ausfuehren(*dienst_, zweifel_, job));
          else
            return als_ergebnis(ausfuehren(*dienst_, job, anlauf));
        },
        mutation));
  return ergebnisse;
}

}  // namespace tamrek_ews
