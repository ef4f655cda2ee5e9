#include "ews/horchen.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "base/shutdown.h"
#include "base/try.h"
#include "base/unicode.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

using Uhr = std::chrono::steady_clock;
using Meldungen = std::vector<Notification>;

constexpr std::string_view anmelden_kontext = "Benachrichtigung anmelden",
                           lesen_kontext = "Benachrichtigung lesen";
constexpr std::string_view ereignisse[] = {"NewMailEvent", "CreatedEvent", "DeletedEvent", "ModifiedEvent",
                                           "MovedEvent"};

bool abo_verloren(std::string_view code) {
  return code == "ErrorSubscriptionNotFound" || code == "ErrorInvalidSubscription" ||
         code == "ErrorExpiredSubscription" || code == "ErrorReadEventsFailed";
}
bool strom_verweigert(const Error& error) {
  return error.kind() == ErrorKind::Server && error.status() == 400;
}
Error abgerissen() {
  return Error::network("Die Benachrichtigungen sind abgerissen.");
}

bool hat_ereignis(const xml::Element& wurzel) {
  for (const xml::Element* notiz : wurzel.nachkommen("Notification"))
    for (const xml::Element* e = notiz->danach(notiz); e; e = e->danach(notiz))
      if (std::ranges::find(ereignisse, e->name()) != std::end(ereignisse)) return true;
  return false;
}

// One listening period for one folder.
class Horcher {
public:
  Horcher(const Dienst& dienst, const Einstellungen& zeiten, Abo& abo, const CollectionId& ordner,
          std::stop_token stop)
      : dienst_(dienst), zeiten_(zeiten), abo_(abo), ordner_(ordner), stop_(std::move(stop)) {}

  Result<Meldungen> horchen() {
    if (abo_.kennung.empty() || abo_.ordner != ordner_) return neu_anmelden();
    return abo_.strom ? mitlesen() : abfragen();
  }

private:
  // The folder by exactly the id that was passed: the caller looks it up.
  Meldungen meldung() const { return {Notification{ordner_}}; }
  bool jung() const { return Uhr::now() - abo_.gemacht < zeiten_.mindestens; }

  Result<void> anmelden() {
    abo_.kennung.clear();
    xml::Stueck was = xml::stueck("<t:FolderIds>{}</t:FolderIds>", dienst_.ordner(ordner_, "inbox"));
    xml::Stueck arten;
    for (std::string_view art : ereignisse) arten += xml::stueck("<t:EventType>{}</t:EventType>", art);
    was += xml::stueck("<t:EventTypes>{}</t:EventTypes>", arten);

    const bool strom = !abo_.nur_abfragen && dienst_.uebergang().kann_strom();
    auto ergebnis = dienst_.verlangen(
        anmelden_kontext,
        strom ? xml::stueck("<m:Subscribe><m:StreamingSubscriptionRequest>{}</m:StreamingSubscriptionRequest>"
                            "</m:Subscribe>",
                            was)
              : xml::stueck("<m:Subscribe><m:PullSubscriptionRequest>{}<t:Timeout>30</t:Timeout>"
                            "</m:PullSubscriptionRequest></m:Subscribe>",
                            was),
        stop_);
    if (!ergebnis) {
      if (!strom || !strom_verweigert(ergebnis.error().error))
        return std::unexpected(std::move(ergebnis).error());
      abo_.nur_abfragen = true;
      return anmelden();
    }
    abo_.kennung = ergebnis->erste().kind("SubscriptionId").text();
    if (abo_.kennung.empty())
      return std::unexpected(Error::protocol("Benachrichtigung anmelden: Die Antwort ist unvollständig."));
    abo_.wasserstand = ergebnis->erste().kind("Watermark").text();
    abo_.ordner = ordner_;
    abo_.nachsehen = false;
    abo_.strom = strom;
    abo_.gemacht = Uhr::now();
    return {};
  }

  // Nobody has told of what came before the subscription.
  Result<Meldungen> neu_anmelden() {
    TRY(anmelden());
    return meldung();
  }

  Result<Meldungen> mitlesen() {
    const auto beginn = Uhr::now();
    const bool nachsehen = std::exchange(abo_.nachsehen, false);
    bool ereignis = false, bytes = false, wieder_dran = false, zu_ende = false;
    std::optional<Fehlschlag> fehler;
    Umschlaege umschlaege;
    std::stop_source ende;
    const std::stop_callback weitergeben(stop_, [&] { ende.request_stop(); });
    std::jthread wecker;

    const auto umschlag = [&](std::string text) {  // false ends the reading
      auto ergebnis = dienst_.beurteilen(lesen_kontext, {200, std::move(text)}, 0);
      if (!ergebnis) {
        fehler = std::move(ergebnis).error();
        return false;
      }
      if (!ereignis && hat_ereignis(ergebnis->baum.wurzel())) {
        ereignis = true;
        try {
          wecker = std::jthread([&](const std::stop_token& fertig) {  // others mostly follow the first one
            base::rest(zeiten_.sammeln, fertig);
            ende.request_stop();
          });
        } catch (const std::system_error&) {  // no thread to be had
          return false;
        }
      }
      for (Meldung& meldung : ergebnis->meldungen) {
        if (!meldung.fehler) continue;
        fehler = std::move(meldung.fehler);
        return false;
      }
      wieder_dran = nachsehen && !ereignis;
      zu_ende = ergebnis->baum.wurzel().nachkomme("ConnectionStatus").text() == "Closed";
      return !wieder_dran && !zu_ende;
    };
    const auto status = dienst_.uebergang().strom(
        dienst_.umschlag(xml::stueck("<m:GetStreamingEvents><m:SubscriptionIds><t:SubscriptionId>{}</"
                                     "t:SubscriptionId></m:SubscriptionIds>"
                                     "<m:ConnectionTimeout>30</m:ConnectionTimeout></m:GetStreamingEvents>",
                                     abo_.kennung)),
        [&](std::string_view stueck) {
          bytes = bytes || !stueck.empty();
          umschlaege.anfuegen(stueck);
          while (auto text = umschlaege.naechster())
            if (!umschlag(std::move(*text))) return false;
          return !umschlaege.zu_gross();
        },
        ende.get_token());

    if (stop_.stop_requested()) return Meldungen{};
    abo_.nachsehen = ereignis || !(zu_ende || wieder_dran);
    if (ereignis || wieder_dran) return meldung();
    if (fehler) {
      if (abo_verloren(fehler->code)) {
        // Gone as soon as it is made: the answers come from another server than the subscription.
        abo_.nur_abfragen = abo_.nur_abfragen || jung();
        return neu_anmelden();
      }
      if (!strom_verweigert(fehler->error)) return std::unexpected(std::move(*fehler));
      return stattdessen_abfragen();
    }
    if (status == 500) return stattdessen_abfragen();
    if (status && *status != 200) {
      if (auto urteil = dienst_.beurteilen(lesen_kontext, {*status, {}}, 0); !urteil)
        return std::unexpected(std::move(urteil).error());
    }

    const bool lange = Uhr::now() - beginn >= zeiten_.mindestens;
    if (bytes) {
      abo_.stumm = 0;
    } else if ((status || lange) && ++abo_.stumm >= 2) {  // something on the way holds the answer back
      abo_.nur_abfragen = true;
      abo_.kennung.clear();
    }
    if (lange) return Meldungen{};
    if (!status && !bytes) return std::unexpected(als_error(status.error()));
    return std::unexpected(abgerissen());
  }

  Result<Meldungen> stattdessen_abfragen() {
    abo_.nur_abfragen = true;
    TRY(anmelden());
    return abfragen();
  }

  Result<Meldungen> abfragen() {
    const auto schluss = Uhr::now() + zeiten_.abfragedauer;
    while (true) {
      auto ergebnis = dienst_.verlangen(
          lesen_kontext,
          xml::stueck("<m:GetEvents><m:SubscriptionId>{}</m:SubscriptionId><m:Watermark>{}</m:Watermark>"
                      "</m:GetEvents>",
                      abo_.kennung, abo_.wasserstand),
          stop_);
      if (stop_.stop_requested()) return Meldungen{};
      if (!ergebnis) {
        if (!abo_verloren(ergebnis.error().code)) return std::unexpected(std::move(ergebnis).error());
        if (!jung()) return neu_anmelden();
        abo_.kennung.clear();
        return std::unexpected(abgerissen());
      }
      if (const auto staende = ergebnis->erste().nachkommen("Watermark"); !staende.empty())
        abo_.wasserstand = staende.back()->text();
      if (hat_ereignis(ergebnis->erste())) return meldung();
      if (Uhr::now() >= schluss) return Meldungen{};
      base::rest(zeiten_.abfrage, stop_);
      if (stop_.stop_requested()) return Meldungen{};
    }
  }

  const Dienst& dienst_;
  const Einstellungen& zeiten_;
  Abo& abo_;
  const CollectionId& ordner_;
  std::stop_token stop_;
};

}  // namespace

std::optional<std::string> Umschlaege::naechster() {
  constexpr size_t laengste_marke = 200;
  while (true) {
    const size_t marke = text_.find("</", gesucht_);
    if (marke == text_.npos) {
      gesucht_ = text_.empty() ? 0 : text_.size() - 1;
      return std::nullopt;
    }
    const std::string_view rest = std::string_view(text_).substr(marke + 2, laengste_marke);
    const size_t zu = rest.find('>');
    gesucht_ = marke;
    if (zu == rest.npos && rest.size() < laengste_marke) return std::nullopt;
    std::string_view name = base::trim(rest.substr(0, zu));
    if (const size_t praefix = name.find(':'); praefix != name.npos) name.remove_prefix(praefix + 1);
    if (zu == rest.npos || name != "Envelope") {
      gesucht_ = marke + 2;
      continue;
    }
    const size_t ende = marke + 2 + zu + 1;
    std::string umschlag = text_.substr(0, ende);
    text_.erase(0, ende);
    gesucht_ = 0;
    return umschlag;
  }
}

Result<std::vector<Notification>> EwsBackend::watch(const CollectionId& collection, std::stop_token stop) {
  Abo abo = *abo_->lock_trotzdem();
  auto ergebnis = Horcher(*dienst_, einstellungen_, abo, collection, stop).horchen();
  *abo_->lock_trotzdem() = std::move(abo);
  if (stop.stop_requested()) return std::vector<Notification>{};
  return ergebnis;
}

}  // namespace tamrek_ews
