#include <algorithm>

#include "app/dto/konto.h"
#include "app/postfach/anlegen.h"
#include "app/postfach/aufgaben_notizen.h"
#include "app/postfach/eintrag.h"
#include "core/zusammenfuehren.h"
#include "store/aufgaben.h"
#include "store/konten.h"
#include "store/neuanlagen.h"
#include "store/notizen.h"
#include "store/postausgang.h"

namespace tamrek_app {

namespace {

// Whether an error of Exchange says that there is no such item.
bool kennung_unbekannt(std::string_view text) {
  return text.contains("ErrorInvalidIdMalformed") || text.contains("ErrorItemNotFound");
}

}  // namespace

using tamrek_core::Error;
using tamrek_core::Note;
using tamrek_store::Eintragsart;

// Where others have changed the text as well, theirs becomes a note of its own before ours takes its place.
// Its mark stays until both are done, so that a repetition doesn't make another one.
Result<Note> Postfach::notiz_aendern(Backend& backend, const std::optional<Note>& bisher, const Note& notiz) {
  const auto jetzt = TRY(vom_anbieter(backend.note_by_id(notiz.id)));
  if (!jetzt)
    return std::unexpected(ApiError::anbieter(Error::not_found("Notiz speichern: ErrorItemNotFound")));
  const Note& vorher = bisher ? *bisher : *jetzt;
  std::optional<std::string> marke;
  if (widersprechen_sich(vorher, notiz, *jetzt)) {
    Note andere = *jetzt;
    andere.id.clear();
    andere.title += " (andere Fassung)";
    const auto anlage = TRY(vormerken(store(), konto(), base::to_json(andere)));
    marke = anlage.marke;
    andere.id = TRY(vom_anbieter(backend.note_create(andere, anlage)));
    const auto recht = TRY(eingriff({andere.id}));
    nur_vermerken(notiz_merken(store(), andere));
  }
  Note neu = zusammengefuehrt(vorher, notiz, *jetzt);
  neu.id = TRY(vom_anbieter(backend.note_save(neu, *jetzt)));
  neu.updated_at = notiz.updated_at;
  if (marke) nur_vermerken(neuanlage_geklaert(store(), *marke));
  return neu;
}

Result<std::string> Postfach::notiz_speichern(const NotizEingabe& eingabe, int64_t jetzt) {
  return am_eintrag(Eintragsart::notiz, eingabe.id.value_or(""),
                    [&](const std::string& id) { return notiz_schreiben(eingabe, id, jetzt); });
}

Result<std::string> Postfach::notiz_schreiben(const NotizEingabe& eingabe, const std::string& id,
                                              int64_t jetzt) {
  const auto bisher = id.empty() ? std::nullopt : TRY(notiz_lesen(store(), konto(), id));

  Note notiz = bisher.value_or(Note{.id = id, .account = konto(), .created_at = jetzt});
  notiz.title = base::trim(eingabe.titel);
  notiz.body = eingabe.text;
  notiz.html = eingabe.html;
  notiz.updated_at = jetzt;

  const bool hier = id.empty() && eingabe.nurLokal;
  const auto backend = hier ? nullptr : TRY(anbieter_fuer<Note>(*this, id));
  if (backend && id.empty()) {
    Note eingegeben = notiz;
    eingegeben.created_at = eingegeben.updated_at = 0;
    if (auto fertig = TRY(schon_gespeichert(store(), konto(), eingabe.formular, eingegeben))) return *fertig;
    notiz.id =
        TRY(anlegen(
                store(), *backend, eingegeben, &Backend::note_create,
                {eingabe.formular,
                 [&](const Note& neu, const Note& vorher) { return notiz_aendern(*backend, vorher, neu); }}))
            .id;
  } else if (backend) {
    notiz = TRY(notiz_aendern(*backend, bisher, notiz));
  } else if (id.empty())
    notiz.id = eingabe.formular ? kennung_des_formulars(Ablage<Note>::prefix, *eingabe.formular)
                                : neue_kennung(Ablage<Note>::prefix, jetzt);
  const auto recht = TRY(eingriff({notiz.id}));
  const auto gemerkt = eintrag_merken(store(), notiz, !backend);
  // Saving an existing one again does no harm, and its window compares with what is stored here.
  if (backend && id.empty())
    nur_vermerken(gemerkt);
  else
    TRY(gemerkt);
  return notiz.id;
}

Result<NotizWegDto> Postfach::notiz_entfernen(const std::string& rohe_id) {
  NotizWegDto antwort;
  antwort.weg = TRY(entfernen(Eintragsart::notiz, rohe_id, [&](const std::string& id) -> Result<void> {
    const auto backend = TRY(anbieter_fuer<Note>(*this, id));
    if (!backend) return {};
    const auto geloescht = backend->note_delete(id);
    antwort.hinweis.reset();
    if (geloescht) return {};
    if (const std::string text = geloescht.error().text(); kennung_unbekannt(text))
      antwort.hinweis = "Der Anbieter kennt diese Notiz nicht (" + text +
                        "). Sie lag nur auf diesem Rechner und ist jetzt weg.";
    return std::unexpected(ApiError::anbieter(geloescht.error()));
  }));
  return antwort;
}

Result<VerlustDto> Postfach::verlust() {
  const auto [notizen, aufgaben] = TRY(notizen_und_aufgaben(store(), konto()));
  const auto kann = TRY(this->kann());
  // Where the provider keeps them, only those that never went there are lost.
  const auto nur_hier = [&]<class T>(const std::vector<T>& eintraege) {
    return static_cast<uint32_t>(std::ranges::count_if(eintraege, [&](const T& eintrag) {
      return !(kann.*Ablage<T>::beim_anbieter) || ist_eigene_kennung(Ablage<T>::prefix, eintrag.id);
    }));
  };
  return VerlustDto{.konto = konto(),
                    .notizen = notizen,
                    .aufgaben = aufgaben,
                    .notizenBeimAnbieter = kann.notes,
                    .aufgabenBeimAnbieter = kann.tasks,
                    .notizenNurHier = nur_hier(TRY(notizen_lesen(store(), konto(), UINT32_MAX))),
                    .aufgabenNurHier = nur_hier(TRY(aufgaben_lesen(store(), konto(), UINT32_MAX))),
                    .ungesendet = TRY(ungesendet(store(), konto())),
                    .haupt = TRY(konto_wert(store(), konto(), "eas_haupt"))};
}

}  // namespace tamrek_app
