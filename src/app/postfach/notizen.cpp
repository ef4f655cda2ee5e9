#include <tuple>

#include "app/dto/konto.h"
#include "app/postfach/eintrag.h"
#include "store/konten.h"
#include "store/postausgang.h"

namespace tamrek_app {

using tamrek_core::Note;

Result<std::string> Postfach::daneben_legen(Backend& backend, Note andere) {
  const auto anlage = TRY(vormerken(store(), konto(), wortlaut(andere))).anlage;
  andere.id = TRY(vom_anbieter(backend.note_create(andere, anlage)));
  andere.wiederkennung = anlage.marke;
  const auto recht = TRY(eingriff({andere.id}));
  nur_vermerken(notiz_merken(store(), andere));
  return anlage.marke;
}

// Where others have changed the text as well, theirs becomes a note of its own before ours takes its place.
// Its mark stays until both are done, so that a repetition doesn't make another one.
template <>
Result<Note> Postfach::aendern(Backend& backend, const Note& notiz, const Note& vorher,
                               const tamrek_core::Anlauf& anlauf) {
  const auto jetzt = TRY(vom_anbieter(backend.note_by_id(notiz.id)));
  if (!jetzt) return std::unexpected(ApiError::weg());
  Note neu = zusammengefuehrt(vorher, notiz, *jetzt);
  if (std::tie(neu.title, neu.body, neu.html) == std::tie(jetzt->title, jetzt->body, jetzt->html)) return neu;
  // Its window counts on it that what it has ordered is done, and a note can stand beside the others'.
  if (!anlauf.los(jetzt->fassung)) {
    TRY(daneben_legen(backend, als_andere_fassung(notiz)));
    return *jetzt;
  }
  std::string marke;
  if (auto andere = andere_fassung(vorher, notiz, *jetzt))
    marke = TRY(daneben_legen(backend, std::move(*andere)));
  neu.id = TRY(vom_anbieter(backend.note_save(neu, *jetzt)));
  nur_vermerken(versuch_beenden(store(), marke));
  return neu;
}

Result<std::string> Postfach::notiz_speichern(const NotizEingabe& eingabe, int64_t jetzt) {
  const std::string ordner(base::trim(eingabe.ordner.value_or("")));
  return speichern<Note>(eingabe, [&](const std::string& id, auto bisher) -> Result<std::string> {
    const bool nur_hier = id.empty() && eingabe.nurLokal;
    const auto backend = nur_hier ? nullptr : TRY(anbieter_fuer<Note>(*this, id));
    if (!bisher && !id.empty() && backend) bisher = TRY(vom_anbieter(backend->note_by_id(id)));
    Note notiz =
        bisher.value_or(Note{.id = id, .account = konto(), .collection = ordner, .created_at = jetzt});
    Note vorher = notiz;
    if (const auto& blick = eingabe.vorher) {
      vorher.title = base::trim(blick->titel);
      vorher.body = blick->text;
      vorher.html = blick->html;
    }
    notiz.title = base::trim(eingabe.titel);
    notiz.body = eingabe.text;
    notiz.html = eingabe.html;
    notiz.updated_at = jetzt;
    return sichern(backend, notiz, vorher, eingabe.formular);
  });
}

Result<NotizWegDto> Postfach::notiz_entfernen(const std::string& id) {
  const auto [weg, unbekannt] = TRY(entfernen<Note>(id));
  NotizWegDto antwort{.weg = weg};
  if (weg && unbekannt)
    antwort.hinweis = "Der Anbieter kennt diese Notiz nicht (" + *unbekannt +
                      "). Sie lag nur auf diesem Rechner und ist jetzt weg.";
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
