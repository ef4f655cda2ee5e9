#include <algorithm>
#include <exception>
#include <map>
#include <set>
#include <variant>

#include "base/leistung.h"
#include "base/zeit.h"
#include "core/entwurf.h"
#include "core/mimekopf.h"
#include "core/texte.h"
#include "store/einbettung.h"
#include "store/entwuerfe.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "store/versuche.h"
#include "sync/aenderungen.h"
#include "sync/aufnahme.h"
#include "sync/engine.h"
#include "sync/geduld.h"
#include "sync/ordnerwechsel.h"
#include "sync/wiederkehr.h"

namespace tamrek_sync {

using namespace tamrek_core;
using tamrek_store::Auftrag;
using tamrek_store::Store;

namespace {

bool nimmt_weg(const Mutation& mutation) {
  return std::holds_alternative<Move>(mutation) || std::holds_alternative<Delete>(mutation) ||
         std::holds_alternative<DropDraft>(mutation);
}

// Leaves nothing of earlier edits of its kind.
bool ueberschreibt(const Mutation& mutation) {
  return !ist_post(art(mutation)) && !nimmt_weg(mutation) && !std::holds_alternative<SetCategories>(mutation);
}

// What became of a job in one attempt. Carried out, or there was nothing left to do:
struct Getan {
  std::optional<ItemId> new_id = {};
  std::string fassung = {};  // of a saved draft
  bool weg = false;          // its message is gone at the provider
};
struct Hinfaellig {
};                    // it would undo what somebody has done since: the message counts as the provider has it
struct Unbeurteilt {  // without an answer it is as it was
  Error grund;
};
struct Abgelehnt {
  std::string grund;
  bool nochmal = false;  // for good reason: it is the server's trouble
  bool voll = false;     // uses up no attempt: it goes once there is room
  base::Grund fehler = {};
};
struct Aussichtslos {  // another try would change nothing; the user is told
  std::string grund;
};
using Ausgang = std::variant<Getan, Hinfaellig, Unbeurteilt, Abgelehnt, Aussichtslos>;

Ausgang als_ausgang(const MutationResult& ergebnis) {
  if (ergebnis.ok) return Getan{ergebnis.new_id, ergebnis.fassung};
  if (!ergebnis.error) return Abgelehnt{ergebnis.text, ergebnis.retry};
  if (ergebnis.error->unbeantwortet()) return Unbeurteilt{*ergebnis.error};
  tamrek::leistung::fehler("Postausgang: " + ergebnis.error->text());
  const bool voll = ergebnis.error->ausgeschoepft();
  return Abgelehnt{ergebnis.error->klartext() + (voll ? " Es wird von selbst weiter versucht." : ""),
                   ergebnis.retry, voll, ergebnis.error->grund()};
}

// After a trouble of less than a minute a letter goes out within seconds. One that is refused is told of
// soon.
int64_t ruhe_ms(uint32_t versuche, bool nochmal) {
  constexpr int64_t ruhe[] = {0, 2000, 10'000, 45'000, tamrek_store::laengste_ruhe_ms};
  return ruhe[nochmal ? std::min<size_t>(versuche, std::size(ruhe) - 1) : 1];
}

// One run over the outbox of a mailbox.
class Versand {
public:
  Versand(SyncEngine& engine, int64_t now) : engine_(engine), store_(engine.store), now_(now) {}

  FlushReport laufen(uint32_t limit) {
    for (const auto& teil : {durchgehen(limit), ueberholtes_streichen(), nachlesen()})
      if (!teil && !report_.gestoert) report_.gestoert = teil.error();
    if (const auto ruhe = naechster_versuch(store_, engine_.account, now_); ruhe && *ruhe)
      report_.naechster_versuch = std::chrono::milliseconds(**ruhe);
    return std::move(report_);
  }

private:
  // What is carried out makes room for what has waited for it.
  Result<void> durchgehen(uint32_t limit) {
    // The mail that the last run ended at although the server answered others goes last, or it might hold
    // them up for ever.
    const std::string zuletzt = std::exchange(engine_.absprache->ohne_antwort, "");
    std::set<std::string> versucht;
    while (true) {
      auto auftraege =
          TRY(pending(store_, engine_.account, limit,
                      {.now = now_, .geschlossen = engine_.absprache->geschlossene(), .zuletzt = zuletzt}));
      std::erase_if(auftraege,
                    [&](const Auftrag& auftrag) { return versucht.contains(auftrag.client_token); });
      if (auftraege.empty()) break;
      for (const Auftrag& auftrag : auftraege) {
        if (versucht.size() == limit) return {};
        versucht.insert(auftrag.client_token);
        try {
          TRY(erledigen(auftrag));
        } catch (const std::exception& defekt) {
          TRY(abgebrochen(auftrag.client_token, defekt.what()));
        }
        if (report_.ohne_antwort) return {};
      }
    }
    return {};
  }

  Result<void> ueberholtes_streichen() {
    report_.anders |= TRY(ueberholte_fassungen_streichen(store_, engine_.account));
    return {};
  }

  // A job on its way. Its letter may be large, so it is only ever moved.
  struct Arbeit {
    std::string marke;
    uint32_t versuche;  // before this one
    tamrek_store::Auftragsinhalt inhalt;
    std::vector<Mutation> aenderung = {};  // this one
    Anlauf anlauf = {};

    Mutation& was() { return aenderung.front(); }
    const ItemId* id() const { return betrifft(aenderung.front()); }
    bool ist(Auftragsart art) const { return tamrek_core::art(aenderung.front()) == art; }
    // Out of the drafts, or for good.
    bool nimmt_entwurf_weg() const {
      return ist(Auftragsart::DropDraft) || (nimmt_weg(aenderung.front()) && !inhalt.fassung.empty());
    }
    bool zieht_um() const { return nimmt_weg(aenderung.front()) && !nimmt_entwurf_weg(); }
    // What somebody else may undo. Nobody takes an answer back.
    bool aendert() const { return id() && !nimmt_entwurf_weg() && !ist(Auftragsart::MarkAnswered); }
  };

  Result<void> erledigen(const Auftrag& auftrag) {
    const std::string& marke = auftrag.client_token;
    auto inhalt = outbox_inhalt(store_, marke);  // one at a time: there may be many large files in them
    if (!inhalt) return abgebrochen(marke, inhalt.error().text());  // the memory doesn't suffice, perhaps
    if (!*inhalt) return {};
    Arbeit arbeit{marke, auftrag.attempts, std::move(**inhalt)};
    auto gelesen = lesen(auftrag, arbeit.inhalt);
    if (!gelesen) {
      tamrek::leistung::fehler("Auftrag unlesbar: " + gelesen.error());
      return aufgeben(marke, "Dieser Auftrag ist beschädigt.");
    }
    arbeit.aenderung.push_back(std::move(*gelesen));  // a braced list would copy it
    if (!TRY(folgt_noch(arbeit))) return vermerken(arbeit, Hinfaellig());
    std::optional<Ausgang> ausgang;
    if (auto* brief = std::get_if<Send>(&arbeit.was())) ausgang = TRY(entwurf_machen(*brief, arbeit.inhalt));
    // That may have taken minutes, as the jobs before this one may have: the user can take it back until now.
    const auto unterwegs = TRY(outbox_beginnen(store_, marke, arbeit.ist(Auftragsart::TakeBack)));
    if (!unterwegs) return {};
    if (!ausgang) ausgang = TRY(versuchen(arbeit));
    TRY(std::visit([&](const auto& dieser) { return vermerken(arbeit, dieser); }, *ausgang));
    return anlauf_vermerken(arbeit, *ausgang);
  }

  // ---- edits, which must not be repeated against whoever has changed the message since

  // It stays known while the answer is open, also after a kill.
  Result<void> anlauf_vermerken(const Arbeit& arbeit, const Ausgang& ausgang) {
    if (!arbeit.aendert()) return {};
    const auto* unbeurteilt = std::get_if<Unbeurteilt>(&ausgang);
    const auto* abgelehnt = std::get_if<Abgelehnt>(&ausgang);
    if ((unbeurteilt && arbeit.anlauf.ist_offen(unbeurteilt->grund.grund())) ||
        (abgelehnt && arbeit.anlauf.ist_offen(abgelehnt->fehler)))
      return {};
    return anlauf_beenden(store_, arbeit.marke);
  }

  // An earlier attempt has carried it out, or others have changed the message since, or both. On some servers
  // it keeps its id wherever it goes.
  Result<Ausgang> verglichen(Arbeit& arbeit) {
    const auto gefunden = nachricht(*arbeit.id());
    if (!gefunden) return als_ausgang(MutationResult::from(gefunden.error()));
    if (!*gefunden) return nachgehen(arbeit);
    const Message& da = **gefunden;
    if (arbeit.zieht_um()) return umgezogen(arbeit, {da.id, da.folder});
    Message danach = da;
    eintragen(arbeit.was(), danach);
    if (danach == da || arbeit.ist(Auftragsart::MarkRead))
      return Getan{da.id};  // nobody wants to hear of that
    return Aussichtslos{std::string(vielleicht_getan)};
  }
  // Whoever has moved it on is right. Who has put it back may not have known of the user's order.
  static Ausgang umgezogen(Arbeit& arbeit, const Fundort& ort) {
    const FolderId& herkunft = arbeit.inhalt.herkunft;
    if (ort.folder == arbeit.inhalt.ziel || (!herkunft.empty() && ort.folder != herkunft))
      return bleibt(arbeit, ort);
    return Aussichtslos{std::string(vielleicht_getan)};
  }
  static Getan bleibt(Arbeit& arbeit, const Fundort& ort) {
    if (auto* move = std::get_if<Move>(&arbeit.was())) move->to = ort.folder;
    return Getan{ort.id};
  }

  static base::Result<Mutation> lesen(const Auftrag& auftrag, tamrek_store::Auftragsinhalt& inhalt) {
    if (!auftrag.art) return std::unexpected("unknown kind");
    return auftrag_lesen(*auftrag.art, auftrag.client_token, inhalt.nachricht, inhalt.ziel,
                         std::move(inhalt.payload));
  }

  // By an exception or an unreadable job: the memory may not suffice for a large letter. The others go on,
  // and next time they go first.
  Result<void> abgebrochen(const std::string& marke, const std::string& grund) {
    tamrek::leistung::fehler("Postausgang: " + grund);
    ++report_.retrying;
    engine_.absprache->ohne_antwort = marke;
    // There may be too little memory for these notes as well.
    (void)mark_wartend(store_, marke,
                       "Das ist unerwartet abgebrochen und wird von selbst noch einmal versucht.");
    const int64_t ruhe = ruhe_ms(3, true);
    (void)ruhen_lassen(store_, marke, now_ + ruhe);
    report_.naechster_versuch = std::chrono::milliseconds(ruhe);
    return {};
  }

  // It may have moved to another server, or the access to it was withdrawn. Then whatever is refused isn't to
  // blame.
  bool postfach_da() {
    if (!postfach_da_) postfach_da_ = engine_.backend->folders().has_value();
    return *postfach_da_;
  }

  // What this job was to follow on may have been taken back.
  Result<bool> folgt_noch(const Arbeit& arbeit) {
    return arbeit.inhalt.nach.empty() || TRY(outbox_stand_von(store_, arbeit.inhalt.nach));
  }

  // ---- one attempt

  MutationResult fragen(const std::vector<Mutation>& aenderung, const Anlauf& anlauf = {}) {
    auto antwort = engine_.backend->apply(aenderung, anlauf);
    if (!antwort) return MutationResult::from(antwort.error());
    if (antwort->empty()) return MutationResult::from(Error::protocol("Adapter lieferte kein Ergebnis"));
    return std::move(antwort->front());
  }

  Result<Ausgang> versuchen(Arbeit& arbeit) {
    auto& unvermerkt = engine_.absprache->unvermerkt;
    const bool ungewollt = arbeit.ist(Auftragsart::TakeBack) && tamrek_store::nur_hier(arbeit.marke);
    if (const auto da = unvermerkt.find(arbeit.marke); da != unvermerkt.end() && !ungewollt)
      return als_ausgang(da->second);
    // After a power cut nobody would know of a letter, or as which draft it was sent.
    if (!arbeit.id()) TRY(store_.sichern());
    if (auto anders = TRY(inzwischen_anders(arbeit))) return std::move(*anders);
    if (auto weg = TRY(ziel_weggeworfen(arbeit))) return std::move(*weg);
    if (arbeit.aendert() && !arbeit.anlauf.wird_vermerkt())
      arbeit.anlauf = anlauf(store_, engine_.account, arbeit.marke);
    MutationResult ergebnis = fragen(arbeit.aenderung, arbeit.anlauf);
    if (auto* brief = std::get_if<TakeBack>(&arbeit.was())) return verworfen(arbeit, *brief, ergebnis);
    if (!ergebnis.ok) return gescheitert(arbeit, ergebnis);
    if (!ergebnis.new_id && arbeit.ist(Auftragsart::Move)) ergebnis.new_id = am_ziel(arbeit.inhalt);
    if (const auto* entwurf = std::get_if<SaveDraft>(&arbeit.was());
        entwurf && ergebnis.new_id && ergebnis.fassung.empty()) {
      auto fassung = fassung_von(*ergebnis.new_id, entwurf->raw_mime);
      if (!fassung) return als_ausgang(MutationResult::from(fassung.error()));
      ergebnis.fassung = std::move(*fassung);
    }
    unvermerkt.emplace(arbeit.marke, ergebnis);
    return als_ausgang(ergebnis);
  }

  // Since the last listing, as in weggeworfenes_meiden. One look will do for all that is filed there now.
  Result<std::optional<Ausgang>> ziel_weggeworfen(const Arbeit& arbeit) {
    const FolderId& ziel = arbeit.inhalt.ziel;
    if (!arbeit.ist(Auftragsart::Move) || vorhandene_ziele_.contains(ziel)) return std::nullopt;
    const auto alle = TRY(mail_folders(store_, engine_.account));
    FolderId hier = im_papierkorb(alle, ziel) ? "" : ziel;  // what is put into the bin goes there
    for (size_t tiefe = 0; tiefe < alle.size(); ++tiefe) {
      const auto ordner = std::ranges::find(alle, hier, &Folder::id);
      if (ordner == alle.end() || ordner->role == FolderRole::inbox) break;
      if (ordner->role == FolderRole::trash) return Aussichtslos{std::string(zielordner_weg)};
      auto eltern = engine_.backend->folder_parent(hier);
      if (!eltern && eltern.error().unbeantwortet()) return als_ausgang(MutationResult::from(eltern.error()));
      if (!eltern) break;
      hier = std::move(*eltern);
    }
    vorhandene_ziele_.insert(ziel);
    return std::nullopt;
  }

  // The user threw the letter away when the provider may have had it already.
  Result<Ausgang> verworfen(const Arbeit& arbeit, TakeBack& brief, const MutationResult& ergebnis) {
    const bool nichts_da = ergebnis.error && ergebnis.error->kind() == ErrorKind::NotFound;
    if (!ergebnis.ok && !nichts_da) return als_ausgang(ergebnis);
    if (ergebnis.ok && !ergebnis.new_id) return Getan();
    std::string fassung = arbeit.inhalt.fassung;
    if (ergebnis.new_id && fassung.empty()) {
      auto heutige = fassung_von(*ergebnis.new_id, brief.raw_mime);
      if (!heutige) return als_ausgang(MutationResult::from(heutige.error()));
      fassung = std::move(*heutige);
    }
    TRY(zurueckgenommen(store_, arbeit.marke, engine_.account, ergebnis.new_id, fassung));
    return Getan();
  }

  Result<Ausgang> gescheitert(Arbeit& arbeit, const MutationResult& ergebnis) {
    const bool nicht_gefunden = ergebnis.error && ergebnis.error->kind() == ErrorKind::NotFound;
    if (ergebnis.error && ergebnis.error->ist_vielleicht_getan()) return verglichen(arbeit);
    if (arbeit.ist(Auftragsart::Send) && nicht_gefunden) {
      // It has left the drafts. The server may take a minute to show its copy among the sent ones.
      constexpr uint32_t eine_minute = 3;  // attempts, with their pauses
      if (arbeit.versuche < eine_minute)
        return Abgelehnt{"Ob diese Nachricht schon versandt ist, wird noch geprüft.", /*nochmal=*/true};
      TRY(mark_abgelegt(store_, arbeit.marke, tamrek_store::verschollen, ""));
      return Aussichtslos{
          "Diese Nachricht ist beim Anbieter nicht mehr zu finden. Vielleicht ist sie schon versandt: Bitte "
          "erst in den gesendeten Nachrichten nachsehen."};
    }
    if (!arbeit.id() || ergebnis.retry) return als_ausgang(ergebnis);
    const auto noch_da = nachricht(*arbeit.id());
    if (noch_da && !*noch_da) return nachgehen(arbeit);
    // Another device has sent it just now, and it is a letter.
    if (noch_da && nicht_gefunden && arbeit.ist(Auftragsart::DropDraft)) return Getan{*arbeit.id()};
    if (noch_da && nicht_gefunden && arbeit.ist(Auftragsart::Move))
      return Aussichtslos{std::string(zielordner_weg)};
    return als_ausgang(ergebnis);
  }

  // A letter is made as a draft first, and it is noted which one: whatever happens then, the next attempt
  // sends this very one, and that goes only once. Answers what became of the letter when there is nothing to
  // send.
  Result<std::optional<Ausgang>> entwurf_machen(Send& brief, const tamrek_store::Auftragsinhalt& inhalt) {
    brief.entwurf = inhalt.new_id.value_or("");
    brief.fassung = inhalt.fassung;
    if (inhalt.new_id) return std::nullopt;
    if (auto anderer = TRY(anderswo_verbraucht(brief.client_token))) return std::move(*anderer);
    std::vector<Mutation> ablage;
    ablage.push_back(SaveDraft{brief.client_token, std::move(brief.raw_mime)});
    const MutationResult entwurf = fragen(ablage);
    brief.raw_mime = std::move(std::get<SaveDraft>(ablage.front()).raw_mime);
    // An earlier run of the program has sent it, before its job was noted as done.
    if (!entwurf.ok || !entwurf.new_id) return als_ausgang(entwurf);
    brief.entwurf = *entwurf.new_id;
    brief.fassung = entwurf.fassung;
    TRY(mark_abgelegt(store_, brief.client_token, entwurf.new_id, entwurf.fassung));
    return std::nullopt;
  }

  // While the letter waited for a connection, another device has sent the draft that it goes on with: that is
  // a letter now, or gone where a new one was made of it. Whether its recipients get both versions is for the
  // user to say. He is asked once: the letter replaces nothing now.
  Result<std::optional<Ausgang>> anderswo_verbraucht(const std::string& marke) {
    const auto entwurf = TRY(outbox_betroffene(store_, marke));
    // Who sent the letter when its draft was gone from here has been asked by the window.
    if (!entwurf || entwurf->ordner.empty() || tamrek_store::nur_hier(entwurf->id)) return std::nullopt;
    std::variant<bool, Ausgang> verbraucht = false;
    if (entwurf->konto == engine_.account) {
      verbraucht = TRY(ist_verbraucht(entwurf->id));
    } else if (const auto dort =
                   engine_.anderes_postfach ? engine_.anderes_postfach(entwurf->konto) : nullptr) {
      // Who has chosen another sender doesn't wait for the server where the draft lies.
      const auto antwort = Versand(*dort, now_).ist_verbraucht(entwurf->id);
      if (antwort && std::holds_alternative<bool>(*antwort)) verbraucht = *antwort;
    }
    if (auto* ausgang = std::get_if<Ausgang>(&verbraucht)) return std::move(*ausgang);
    if (!std::get<bool>(verbraucht)) return std::nullopt;
    TRY(ersatz_aufheben(store_, marke));
    return Aussichtslos{
        "Den Entwurf, aus dem diese Nachricht entstand, hat inzwischen ein anderes Gerät gesendet oder "
        "gelöscht. Soll diese Fassung hinaus, versuche es noch einmal."};
  }

  // Whether the draft is one no more, or why nobody can tell.
  Result<std::variant<bool, Ausgang>> ist_verbraucht(const ItemId& entwurf) {
    const auto da = nachricht(entwurf);
    if (!da) return als_ausgang(MutationResult::from(da.error()));
    if (*da) return (*da)->fassung.empty();
    const auto gesucht = TRY(suchen(entwurf, [](FolderRole rolle) { return rolle != FolderRole::sent; }));
    if (const auto* ausgang = std::get_if<Ausgang>(&gesucht)) return *ausgang;
    const auto& dort = std::get<Verbleib>(gesucht);
    return !dort.ort && !dort.mehrdeutig;
  }

  // Of a letter. There may be a hundred megabytes behind it.
  static std::string betreff(const Mutation& post) {
    return std::visit(
        [](const auto& brief) -> std::string {
          if constexpr (requires { brief.raw_mime; })
            return mime_lesbar(mime_wert(brief.raw_mime, "Subject:").value_or(""));
          else
            return "";
        },
        post);
  }

  // As the provider has it now; null when it hasn't.
  tamrek_core::Result<std::optional<Message>> nachricht(const ItemId& id) {
    auto da = TRY(engine_.backend->fetch({id}));
    auto* nachricht = da.empty() ? nullptr : std::get_if<Message>(&da.front());
    return nachricht ? std::optional(std::move(*nachricht)) : std::nullopt;
  }

  // A draft that somebody has sent since stays where it is: it is a letter now. Where somebody has written on
  // in one that was to be replaced, both versions stay.
  Result<std::optional<Ausgang>> inzwischen_anders(const Arbeit& arbeit) {
    if (!arbeit.nimmt_entwurf_weg()) return std::nullopt;
    auto entwurf = nachricht(*arbeit.id());
    if (!entwurf) return als_ausgang(MutationResult::from(entwurf.error()));
    if (!*entwurf) return std::nullopt;
    // Another kind of server calls the same version something else.
    (*entwurf)->account = engine_.account;
    TRY(fassung_wiedererkennen(store_, **entwurf));
    const std::string& fassung = (*entwurf)->fassung;
    if (fassung.empty()) return Getan{*arbeit.id()};
    if (arbeit.ist(Auftragsart::DropDraft) &&
        fassung != TRY(heutige_kennung(store_, engine_.account, arbeit.inhalt.fassung)))
      return Hinfaellig();
    return std::nullopt;
  }

  // An earlier attempt has made the draft. "" when somebody has written in it since: then it stays for good,
  // so a question that failed mustn't say so.
  tamrek_core::Result<std::string> fassung_von(const ItemId& id, const std::string& raw_mime) {
    const auto da = TRY(nachricht(id));
    return da && unveraendert(*da, raw_mime) ? da->fassung : "";
  }

  // In which of these folders a message is that is gone under its id, or why nobody can tell.
  template <class D>
  Result<std::variant<Verbleib, Ausgang>> suchen(const ItemId& id, const D& dort) {
    const auto neuer = [&]() -> Result<Verbleib> {
      auto ordner = TRY(heutige_ordner(engine_));
      std::erase_if(ordner, [&](const Folder& jeder) { return !dort(jeder.role); });
      return verbleib(engine_, id, ordner);
    }();
    if (neuer) return *neuer;
    if (!neuer.error().backend()) return std::unexpected(neuer.error());
    return als_ausgang(MutationResult::from(*neuer.error().backend()));
  }

  // The message of an edit is gone under its id: an earlier try has moved it and its answer got lost, or
  // another device has moved it. If it is nowhere, there is nothing left to do, and nothing the user could do
  // about the job.
  Result<Ausgang> nachgehen(Arbeit& arbeit) {
    // A version that another device has filed was kept on purpose, though a newer one takes its place here.
    // What the user throws away is found wherever it is, unless it is the letter that was sent.
    const auto gesucht = TRY(suchen(*arbeit.id(), [&](FolderRole rolle) {
      if (arbeit.ist(Auftragsart::DropDraft)) return rolle == FolderRole::drafts;
      return !arbeit.nimmt_entwurf_weg() || rolle != FolderRole::sent;
    }));
    if (const auto* ausgang = std::get_if<Ausgang>(&gesucht)) return *ausgang;
    // A sync may have found the mailbox on another server meanwhile, and the job's folders are others now.
    const auto jetzt = TRY(outbox_inhalt(store_, arbeit.marke));
    if (jetzt && (jetzt->ziel != arbeit.inhalt.ziel || jetzt->herkunft != arbeit.inhalt.herkunft))
      return als_ausgang(MutationResult::from(andere_kennungen()));
    const auto& [ort, mehrdeutig] = std::get<Verbleib>(gesucht);
    if (mehrdeutig)
      return Aussichtslos{
          "Diese Nachricht wurde inzwischen woanders verschoben, und es gibt sie mehrfach. Bitte ändere die "
          "richtige noch einmal."};
    if (!ort) {
      // A sync may have found it while the provider was asked.
      ItemId gefunden = TRY(heutige_kennung(store_, engine_.account, *arbeit.id()));
      if (!arbeit.aendert() || gefunden == *arbeit.id()) return Getan{.weg = true};
      umadressieren(arbeit.was(), gefunden);
      arbeit.inhalt.nachricht = std::move(gefunden);
      return versuchen(arbeit);
    }
    const ItemId& heute = ort->id;
    if (arbeit.anlauf.nochmals() && arbeit.zieht_um()) return umgezogen(arbeit, *ort);
    if (arbeit.ist(Auftragsart::Move) && ort->folder == arbeit.inhalt.ziel) return bleibt(arbeit, *ort);
    TRY(umbenennen(store_, tamrek_store::Eintragsart::mail, engine_.account, *arbeit.id(), heute));
    umadressieren(arbeit.was(), heute);
    TRY(nachlesen_vormerken(store_, engine_.account, heute));
    if (auto anders = TRY(inzwischen_anders(arbeit))) return std::move(*anders);
    const MutationResult ergebnis = fragen(arbeit.aenderung, arbeit.anlauf);
    return ergebnis.error && ergebnis.error->ist_vielleicht_getan() ? verglichen(arbeit)
                                                                    : als_ausgang(ergebnis);
  }

  // The id of a message whose move was carried out, though the answer broke off before it told.
  std::optional<ItemId> am_ziel(const tamrek_store::Auftragsinhalt& auftrag) {
    const auto neuer = verbleib(engine_, auftrag.nachricht, {Folder{.id = auftrag.ziel}});
    return neuer && neuer->ort ? std::optional(neuer->ort->id) : std::nullopt;
  }

  // ---- and what is noted of it

  Result<void> vermerken(Arbeit& arbeit, const Getan& getan) {
    const Mutation& aenderung = arbeit.was();
    const ItemId* const id = arbeit.id();
    const auto& new_id = getan.new_id;
    engine_.absprache->ausgefuehrt(aenderung);
    TRY(store_.gebuendelt([&]() -> tamrek_store::Result<void> {
      // The user has thrown the draft away meanwhile: the next run removes it there, too.
      if (arbeit.ist(Auftragsart::SaveDraft)) {
        const auto stand = TRY(outbox_stand_von(store_, arbeit.marke));
        if (stand && stand->verworfen) return {};
      }
      // Whoever does something with the draft meanwhile finds the mark or the id, never neither of them.
      if (arbeit.ist(Auftragsart::SaveDraft))
        TRY(entwurf_angekommen(store_, engine_.account, arbeit.marke, new_id, getan.fassung));
      TRY(mark_done_mit_kennung(store_, arbeit.marke, now_, new_id));
      if (!id) TRY(doch_gesendet(store_, arbeit.marke, betreff(aenderung)));
      if (ueberschreibt(aenderung)) TRY(outbox_ueberholte_abschliessen(store_, arbeit.marke, now_));
      if (id && new_id && *new_id != *id) TRY(nachfuehren(aenderung, *new_id));
      if (id && (getan.weg || (nimmt_weg(aenderung) && !new_id)))
        TRY(austragen(store_, tamrek_store::Eintragsart::mail, engine_.account, *id));
      if (new_id && !arbeit.ist(Auftragsart::Send))
        TRY(nachlesen_vormerken(store_, engine_.account, *new_id));
      return {};
    }));
    engine_.absprache->unvermerkt.erase(arbeit.marke);
    ++report_.sent;
    report_.post |= !id;

    if (new_id && !arbeit.ist(Auftragsart::Send)) return {};
    if (const auto* move = std::get_if<Move>(&aenderung))
      report_.nachzulesen.insert(move->to);
    else if (!id)  // mail is a draft until it is sent, and a sync may have seen it there
      for (const Folder& folder : TRY(mail_folders(store_, engine_.account)))
        if (folder.role == FolderRole::drafts ||
            (folder.role == FolderRole::sent && !arbeit.ist(Auftragsart::SaveDraft)))
          report_.nachzulesen.insert(folder.id);
    return {};
  }

  Result<void> vermerken(const Arbeit& arbeit, const Hinfaellig&) {
    return outbox_verwerfen(store_, arbeit.marke);
  }

  Result<void> vermerken(const Arbeit& arbeit, const Unbeurteilt& ausgang) {
    Error grund = ausgang.grund;
    // Without a network all mail keeps its order: this one isn't to blame.
    if (!arbeit.id() && !grund.nie_angekommen() && liegt_an_der_frage(*engine_.backend, grund))
      engine_.absprache->ohne_antwort = arbeit.marke;
    if (grund.wartezeit() > laengste_pause)
      grund = Error::rate_limited(std::chrono::seconds(laengste_pause).count());
    engine_.absprache->ruhe_bis = tamrek::laufzeit_ms() + 1000 * grund.wartezeit().count();
    report_.ohne_antwort = std::move(grund);
    return {};
  }

  Result<void> vermerken(const Arbeit& arbeit, const Abgelehnt& ausgang) {
    if (ausgang.voll) {
      ++report_.retrying;
      return mark_wartend(store_, arbeit.marke, ausgang.grund);
    }
    if (!postfach_da()) {
      ++report_.retrying;
      return mark_wartend(store_, arbeit.marke,
                          "Das Postfach lässt sich gerade nicht öffnen. Sobald es wieder da ist, geht es von "
                          "selbst weiter.");
    }
    const uint32_t versuche = TRY(mark_failed(store_, arbeit.marke, ausgang.grund));
    TRY(ruhen_lassen(store_, arbeit.marke, now_ + ruhe_ms(versuche, ausgang.nochmal)));
    // A refused letter leaves no draft.
    if (arbeit.ist(Auftragsart::Send) && !ausgang.nochmal)
      TRY(mark_abgelegt(store_, arbeit.marke, std::nullopt, ""));
    ++(ausgang.nochmal && versuche < tamrek_store::haengt_ab ? report_.retrying : report_.given_up);
    if (versuche < tamrek_store::haengt_ab) return {};
    // Nobody can tell what became of the letter: the draft that it went on with is worth more than a guess.
    if (arbeit.ist(Auftragsart::TakeBack))
      return zurueckgenommen(store_, arbeit.marke, engine_.account, std::nullopt, "");
    if (nimmt_weg(arbeit.aenderung.front())) TRY(nachlesen_vormerken(store_, engine_.account, *arbeit.id()));
    return zurueckstellen(arbeit.marke);
  }

  Result<void> vermerken(const Arbeit& arbeit, const Aussichtslos& ausgang) {
    if (const ItemId* id = arbeit.id()) TRY(nachlesen_vormerken(store_, engine_.account, *id));
    return aufgeben(arbeit.marke, ausgang.grund);
  }
  Result<void> aufgeben(const std::string& marke, const std::string& grund) {
    TRY(mark_dead(store_, marke, grund, tamrek_store::haengt_ab));
    ++report_.given_up;
    return zurueckstellen(marke);
  }

  // The provider never carried out what the local copy shows: the message is where it was.
  Result<void> zurueckstellen(const std::string& marke) {
    report_.anders = true;
    return umzug_verbergen(store_, marke);
  }

  // The message keeps its row, and a page that shows it sees nothing of this.
  tamrek_store::Result<void> nachfuehren(const Mutation& aenderung, const ItemId& new_id) {
    const std::string& konto = engine_.account;
    const ItemId& id = *betrifft(aenderung);
    TRY(umbenennen(store_, tamrek_store::Eintragsart::mail, konto, id, new_id));
    TRY(embed_done(store_, doc_key(konto, id)));
    const auto* move = std::get_if<Move>(&aenderung);
    if (!move) return {};
    TRY(Merkliste::mitgebrachte(store_, konto, move->to).ergaenzen({new_id}));
    for (const Folder& folder : TRY(mail_folders(store_, konto)))
      if (folder.id == move->to && durchsuchbar(folder))
        return enqueue_embedding(store_, doc_key(konto, new_id), konto, now_);
    return {};
  }

  // What stands elsewhere now than before is fetched once more: its attachments have other ids, too.
  Result<void> nachlesen() {
    const auto vorgemerkt = TRY(nachzulesende(store_, engine_.account));
    std::set<ItemId> weg(vorgemerkt.begin(), vorgemerkt.end());
    report_.anders |= !weg.empty() || !report_.nachzulesen.empty();
    if (weg.empty()) return {};
    const Absprache::Abruf abruf(*engine_.absprache);
    auto items = engine_.backend->fetch({weg.begin(), weg.end()});
    const auto recht = engine_.absprache->eingriff({});
    if (!recht) return {};
    const auto alle = TRY(mail_folders(store_, engine_.account));
    if (!items) {  // the next sync asks again
      const auto eingang = std::ranges::find(alle, FolderRole::inbox, &Folder::role);
      if (eingang == alle.end()) return {};
      TRY(Merkliste::fehlende(store_, engine_.account, eingang->id).ergaenzen(weg));
      return nachgelesen(store_, engine_.account, vorgemerkt);
    }
    std::map<FolderId, std::set<ItemId>> mitgebracht;
    for (const Item& item : *items)
      if (const auto* message = std::get_if<Message>(&item)) {
        mitgebracht[message->folder].insert(message->id);
        weg.erase(message->id);
      }
    TRY(store_.gebuendelt([&]() -> tamrek_store::Result<void> {
      const auto offene = TRY(OffeneAenderungen::lesen(store_, engine_.account, abruf));
      for (const auto& [ordner, ids] : mitgebracht)
        TRY(Merkliste::mitgebrachte(store_, engine_.account, ordner).ergaenzen(ids));
      for (Item& item : *items)
        if (auto* message = std::get_if<Message>(&item)) {
          const auto ordner = std::ranges::find(alle, message->folder, &Folder::id);
          TRY(aufnehmen(engine_, ItemId(message->id), *message, offene,
                        ordner != alle.end() && durchsuchbar(*ordner), now_));
        }
      for (const ItemId& id : weg)
        if (!TRY(zieht_um(store_, engine_.account, id)))
          TRY(austragen(store_, tamrek_store::Eintragsart::mail, engine_.account, id));
      return nachgelesen(store_, engine_.account, vorgemerkt);
    }));
    return {};
  }

  SyncEngine& engine_;
  Store& store_;
  int64_t now_;
  FlushReport report_;
  std::optional<bool> postfach_da_;  // once it was asked
  std::set<FolderId> vorhandene_ziele_;
};

}  // namespace

FlushReport SyncEngine::flush_outbox(uint32_t limit, int64_t now) {
  const std::lock_guard allein(absprache->versand);
  if (const int64_t ruhe = absprache->ruhe_bis - tamrek::laufzeit_ms(); ruhe > 0)
    return FlushReport{.ohne_antwort = Error::rate_limited(static_cast<uint64_t>(ruhe + 999) / 1000)};
  return Versand(*this, now).laufen(limit);
}

}  // namespace tamrek_sync
