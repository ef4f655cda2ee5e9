#include <algorithm>
#include <set>

#include "app/dto/ablage.h"
#include "app/kontaktgrenzen.h"
#include "app/leser/ablage.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "core/modell.h"
#include "core/textabgleich.h"
#include "core/zeit.h"
#include "shell/werkzeuge/gang.h"
#include "shell/werkzeuge/katalog.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "shell/werkzeuge/zeiten.h"
#include "store/aufgaben.h"
#include "store/kontakte.h"
#include "store/nachrichten_lesen.h"
#include "store/notizen.h"
#include "store/termine.h"

namespace tamrek::werkzeuge {

using std::string;

namespace {

// As it is stored here; an empty one when there is none.
template <class T>
Result<T> gespeichert(base::Result<std::optional<T>, tamrek_store::StoreError> gelesen) {
  if (!gelesen) return std::unexpected(gelesen.error().text());
  return std::move(*gelesen).value_or(T{});
}

// Enough to count what there is. More than `grenze` of it no caller is shown.
constexpr uint32_t alle = 10'000;

// The first ones, each as the function shows it, and how many there are when those aren't all: whoever is
// asked for a number would count them.
template <class T, class F>
Json liste(std::string_view name, const std::vector<T>& eintraege, size_t grenze, F zeigen) {
  Json werte = Json::list();
  for (size_t i = 0; i < std::min(eintraege.size(), grenze); ++i) werte.push_back(zeigen(eintraege[i]));
  Json ergebnis = Json::object({{std::string(name), std::move(werte)}});
  if (eintraege.size() > grenze) ergebnis.set("gesamt", uint64_t{eintraege.size()});
  return ergebnis;
}

// The members that aren't named stay, too.
Result<std::optional<tamrek_core::Anschrift>> anschrift_aus(
    const Json& genannte, const std::optional<tamrek_core::Anschrift>& bisherige) {
  if (genannte.is_null()) return std::nullopt;
  Json ganze = as_json(bisherige.value_or(tamrek_core::Anschrift{}));
  for (const auto& [feld, wert] : genannte.members()) ganze.set(feld, wert.is_null() ? Json("") : wert);
  auto anschrift = base::read_json<tamrek_core::Anschrift>(ganze);
  if (!genannte.is_object() || !anschrift) return std::unexpected("Die Anschrift ist ungültig.");
  return anschrift->gefuellt();
}

// What a task or a note comes from: a message, or an appointment.
struct Quelle {
  string titel;
  bool mail = false;
};
Result<Quelle> quelle_lesen(Postfach& postfach, const Argumente& argumente) {
  const string kennung = argumente.text("quelle"), konto = konto_der_quelle(argumente.alle());
  const auto mail = message_row(postfach.store(), konto, kennung);
  if (!mail) return std::unexpected(mail.error().text());
  if (*mail) return Quelle{(*mail)->subject + " (" + (*mail)->from_email + ")", true};
  const auto termin = TRY(gespeichert(termin_lesen(postfach.store(), konto, kennung)));
  if (!termin.id.empty()) return Quelle{termin.titel};
  return std::unexpected("Die genannte Quelle gibt es im Postfach " + konto + " nicht: " + kennung);
}

// ---- what is the same for contacts, tasks and notes

// All that is stored of one entry; null when there is no such entry.
Ausgang eintrag(Leser& leser, const Argumente& argumente, std::string_view art) {
  const string kennung = TRY(argumente.pflicht("kennung"));
  return Json::object({{"eintrag", TRY(buero_objekt(leser, argumente.konto(), art, kennung))}});
}

template <auto operation>
Ausgang entfernen(Postfach& postfach, const Argumente& argumente) {
  TRY((postfach.*operation)(TRY(argumente.pflicht("kennung"))));
  return Json::object({{"entfernt", true}});
}

template <auto operation>
Ausgang verschieben(Postfach& postfach, const Argumente& argumente) {
  const std::string kennung = TRY(argumente.pflicht("kennung")), ordner = TRY(argumente.pflicht("ordner"));
  return Json::object({{"kennung", TRY((postfach.*operation)(kennung, ordner))}});
}

template <auto operation>
Ausgang ordnerliste(Leser& leser, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY(operation(leser, argumente.konto())))}});
}

template <auto operation>
Ausgang ordner_anlegen(Postfach& postfach, const Argumente& argumente) {
  return Json::object({{"ordner", as_json(TRY((postfach.*operation)(TRY(argumente.pflicht("name")))))}});
}

// ---- contacts

Ausgang kontakte_lesen(Leser& leser, const Argumente& argumente) {
  return eintrag(leser, argumente, "kontakte.lesen");
}

Ausgang kontakte_liste(Leser& leser, const Argumente& argumente) {
  const auto gefunden = TRY(kontakte(leser, argumente.konto(), argumente.wortlaut("ordner")));
  return liste("kontakte", gefunden, argumente.grenze(50), as_json<tamrek_app::KontaktDto>);
}

// By name and company as the address book does, and by address.
Ausgang kontakte_suchen(Leser& leser, const Argumente& argumente) {
  const string frage = TRY(argumente.pflicht("frage")), adresse = base::lower(frage);
  auto gefunden = TRY(tamrek_app::kontakte_suchen(leser, argumente.konto(), frage, std::nullopt, alle));
  std::set<string> kennungen;
  for (const auto& jeder : gefunden) kennungen.insert(jeder.id);
  const auto passt = [&](const string& eine) { return base::lower(eine).contains(adresse); };
  for (auto& jeder : TRY(kontakte(leser, argumente.konto(), std::nullopt)))
    if (std::ranges::any_of(jeder.adressen, passt) && !kennungen.contains(jeder.id))
      gefunden.push_back(std::move(jeder));
  return liste("kontakte", gefunden, argumente.grenze(20), [](const tamrek_app::KontaktDto& jeder) {
    return Json::object({{"kennung", jeder.id},
                         {"name", jeder.name},
                         {"firma", jeder.firma},
                         {"adressen", jeder.adressen},
                         {"telefone", jeder.telefone}});
  });
}

// What isn't named stays as it is stored; what is named empty goes.
Result<tamrek_app::KontaktEingabe> kontakt_danach(tamrek_store::Store& store, const string& konto,
                                                  const Argumente& argumente) {
  const auto bisher = TRY(gespeichert(kontakt_lesen(store, konto, argumente.text("kennung"))));
  tamrek_app::KontaktEingabe neu{.id = argumente.gefuellt("kennung"),
                                 .name = argumente.gefuellt("name").value_or(bisher.display_name),
                                 .adressen = argumente.danach("adressen", bisher.emails),
                                 .telefone = argumente.danach("telefone", bisher.phones),
                                 .telefonarten = {},
                                 .firma = bisher.organization,
                                 .anschrift = bisher.address,
                                 .ordner = argumente.wortlaut("ordner")};
  if (argumente.hat("firma")) neu.firma = argumente.gefuellt("firma");
  if (argumente.hat("anschrift")) {
    const bool weitere = steht_daneben(argumente["anschrift"], as_json(bisher.address));
    neu.anschrift = TRY(anschrift_aus(argumente["anschrift"], weitere ? std::nullopt : bisher.address));
    if (weitere)
      neu.vorher = tamrek_app::Kontaktblick{.name = bisher.display_name,
                                            .adressen = bisher.emails,
                                            .telefone = bisher.phones,
                                            .telefonarten = bisher.nummernarten(),
                                            .firma = bisher.organization,
                                            .anschrift = std::nullopt};
  }
  const auto arten = bisher.nummernarten();  // a mobile number stays one
  for (const string& nummer : neu.telefone) {
    const auto stelle = std::ranges::find(bisher.phones, nummer) - bisher.phones.begin();
    neu.telefonarten.push_back(std::cmp_less(stelle, arten.size()) ? arten[static_cast<size_t>(stelle)] : "");
  }
  // Of what is there already some may be no address that anybody can write to.
  for (string& adresse : neu.adressen)
    if (std::ranges::count(bisher.emails, adresse) == 0) adresse = TRY(mailadressen({adresse})).front();
  return neu;
}

Result<void> kontakt_vorbereiten(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const auto neu = TRY(kontakt_danach(leser.store(), genannt.text("konto"), genannt));
  const auto bisher =
      TRY(gespeichert(kontakt_lesen(leser.store(), genannt.text("konto"), genannt.text("kennung"))));
  TRY(tamrek_app::kontakt_fasst(neu.adressen, neu.telefone, bisher));
  return {};
}

Ausgang kontakte_speichern(Postfach& postfach, const Argumente& argumente) {
  const auto neu = TRY(kontakt_danach(postfach.store(), postfach.konto(), argumente));
  return Json::object({{"kennung", TRY(postfach.kontakt_speichern(neu))}});
}

// ---- tasks

Ausgang aufgaben_lesen(Leser& leser, const Argumente& argumente) {
  return eintrag(leser, argumente, "aufgaben.lesen");
}

Ausgang aufgaben_liste(Leser& leser, const Argumente& argumente) {
  const bool auch_erledigte = argumente.ja_nein("offen") == false;
  const auto aufgaben = TRY(auch_erledigte ? tamrek_app::aufgaben(leser, argumente.konto(), alle)
                                           : aufgaben_offen(leser, argumente.konto(), alle));
  return liste("aufgaben", aufgaben, 50, [](const tamrek_app::AufgabeDto& jede) {
    return Json::object({{"kennung", jede.id},
                         {"titel", jede.titel},
                         {"faelligMs", jede.faelligMs},
                         {"erledigt", jede.erledigt}});
  });
}

// A task is due on a day, which lies at midnight in UTC.
Result<void> aufgabe_vorbereiten(const Ruf& ruf, Json& argumente) {
  // The assistant's new tasks begin open: nobody has done them yet.
  if (ruf.gang && argumente["erledigt"] == Json(true) && base::blank(argumente["kennung"].text_or()))
    argumente.set("erledigt", false);
  if (argumente["faelligMs"].is_null()) return {};
  const Zeitangabe zeit = TRY(zeit_lesen("faelligMs", argumente["faelligMs"]));
  if (ruf.gang && zeit.mit_uhrzeit())
    return std::unexpected(
        "„faelligMs\" ist ein Tag, JJJJ-MM-TT. An Aufgaben wird nicht erinnert: Will der Nutzer zu dieser "
        "Uhrzeit erinnert werden, nimm stattdessen kalender.erinnern.");
  const int64_t tag = zeit.tag;
  argumente.set("faelligMs", tag);
  auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
  const Argumente genannt(argumente);
  const auto bisher =
      TRY(gespeichert(aufgabe_lesen(leser.store(), genannt.text("konto"), genannt.text("kennung"))));
  if (bisher.due_at == tag) return {};
  if (ist_vorbei({tag, tag + tamrek_core::zeit::tag_ms, true})) argumente.set(vorbei, true);
  return nicht_laengst_vorbei(tag);
}

// The task that the assistant is asked for, when it is there already: by hand, from another order, from a
// night's work. One order may make several of a message, or for several days.
Result<std::optional<tamrek_core::Task>> schon_da(const Ruf& ruf, Postfach& postfach,
                                                  const tamrek_app::AufgabeEingabe& neu) {
  if (!ruf.gang || neu.id) return std::nullopt;
  const auto bisher = ruf.gang->speicher.bisher(ruf.gang->id, ruf.name);
  if (!bisher) return std::unexpected(bisher.error().text());
  const auto form = [](const string& titel) { return base::lower(base::collapse_space(titel)); };
  auto aufgaben = neu.quelle ? TRY(aufgaben_der_nachricht(postfach.store(), *neu.quelleKonto, *neu.quelle))
                             : std::vector<tamrek_core::Task>();
  // Two that come from a message each may have the same title.
  for (auto& jede : TRY(offene_aufgaben(postfach.store(), postfach.konto(), alle)))
    if (form(jede.title) == form(neu.titel) && !(neu.quelle && jede.source_message))
      aufgaben.push_back(std::move(jede));
  for (auto& jede : aufgaben)
    if (std::ranges::none_of(*bisher, [&](const mitarbeiter::Frueheres& seines) {
          return seines.selbst && seines.aktion.ergebnis["kennung"] == Json(jede.id);
        }))
      return std::move(jede);
  return std::nullopt;
}

Ausgang aufgaben_speichern(const Ruf& ruf, const Argumente& argumente) {
  auto postfach = TRY(ruf.postfach(argumente.konto()));
  TRY(ruf.weiter());
  const auto bisher =
      TRY(gespeichert(aufgabe_lesen(postfach.store(), postfach.konto(), argumente.text("kennung"))));
  string titel = argumente.gefuellt("titel").value_or(bisher.title);
  auto quelle = argumente.gefuellt("quelle");
  if (quelle) {
    const auto [woher, mail] = TRY(quelle_lesen(postfach, argumente));
    if (!mail && !titel.contains(woher)) titel += " (" + woher + ")";
    if (!mail) quelle.reset();  // a task opens the message that it comes from
  }
  const tamrek_app::AufgabeEingabe neu{
      .id = argumente.gefuellt("kennung"),
      .titel = titel,
      .faelligMs = argumente.hat("faelligMs") ? argumente.ganzzahl("faelligMs") : bisher.due_at,
      .erledigt = argumente.ja_nein("erledigt").value_or(bisher.completed),
      .quelle = std::move(quelle),
      .ordner = argumente.wortlaut("ordner"),
      .quelleKonto = konto_der_quelle(argumente.alle())};
  if (const auto da = ruf.sieht_nach ? std::nullopt : TRY(schon_da(ruf, postfach, neu)))
    return Json::object(
        {{"kennung", da->id},
         {"titel", da->title},
         {"faelligMs", da->due_at},
         {"erledigt", da->completed},
         {"bereitsVorhanden", true},
         {"hinweis",
          std::string("Keine doppelte Aufgabe angelegt. Soll diese anders sein, ändere sie mit "
                      "ihrer Kennung.") +
              (neu.quelle && da->source_message ? " Will der Nutzer eine weitere, lass „quelle\" weg."
                                                : "")}});
  Json ergebnis = Json::object({{"kennung", TRY(postfach.aufgabe_speichern(neu))}});
  ++*ruf.state.sync_stand;
  return ergebnis;
}

// ---- notes

Ausgang notizen_lesen(Leser& leser, const Argumente& argumente) {
  return eintrag(leser, argumente, "notizen.lesen");
}

Ausgang notizen_suchen(Leser& leser, const Argumente& argumente) {
  const string frage = argumente.text("frage");
  const auto notizen = TRY(frage.empty() ? tamrek_app::notizen(leser, argumente.konto(), alle)
                                         : tamrek_app::notizen_suchen(leser, argumente.konto(), frage, alle));
  return liste("notizen", notizen, argumente.grenze(20), [](const tamrek_app::NotizDto& jede) {
    return Json::object({{"kennung", jede.id},
                         {"titel", jede.titel},
                         {"text", jede.text},
                         {"ordner", jede.ordner},
                         {"geaendertMs", jede.geaendertMs}});
  });
}

// Not every provider keeps the notes of a shared mailbox. Nobody else would ever read it there.
Result<void> notiz_vorbereiten(const Ruf& ruf, Json& argumente) {
  const Argumente genannt(argumente);
  if (!genannt.text("kennung").empty()) return {};
  Postfach postfach = TRY(ruf.state.postfaecher->oeffnen(genannt.text("konto")));
  if (!TRY(postfach.kann()).notes) argumente.set("nurLokal", true);
  return {};
}

Ausgang notizen_speichern(Postfach& postfach, const Argumente& argumente) {
  const string kennung = argumente.text("kennung");
  const bool dazu = !kennung.empty() && argumente.kommt_dazu("text");
  if (dazu) TRY(postfach.eintrag_auffrischen(Ziel::notiz, kennung));  // others may have written on meanwhile
  const auto bisher = TRY(gespeichert(notiz_lesen(postfach.store(), postfach.konto(), kennung)));
  if (!kennung.empty() && bisher.id.empty()) return std::unexpected("Diese Notiz gibt es nicht mehr.");
  tamrek_app::NotizEingabe neu{.id = argumente.gefuellt("kennung"),
                               .titel = argumente.gefuellt("titel").value_or(bisher.title),
                               .text = bisher.body,
                               .html = bisher.html,
                               .nurLokal = argumente.ja_nein("nurLokal").value_or(false),
                               .vorher = tamrek_app::Notizblick{bisher.title, bisher.body, bisher.html}};
  if (auto text = argumente.gefuellt("text")) {
    if (argumente.gefuellt("quelle"))
      *text += "\n\nQuelle: „" + TRY(quelle_lesen(postfach, argumente)).titel + "“";
    neu.text = dazu ? angefuegt(bisher.body, *text) : *text;
    if (dazu) {
      if (neu.html.empty()) neu.html = text_als_html(bisher.body);
      neu.html.insert(std::min(neu.html.rfind("</body"), neu.html.size()), text_als_html(*text));
    } else {
      neu.html = bisher.html.empty() ? text_als_html(*text) : tamrek_core::html_mit_text(bisher.html, *text);
    }
  }
  return Json::object({{"kennung", TRY(postfach.notiz_speichern(neu, now_ms()))}});
}

// Mail will go to the addresses that are put there.
// Mail goes to whatever address stands behind a name.
Wirkung immer_folgenreich(const Json&) {
  return Wirkung::folgenreich;
}

}  // namespace

std::vector<Werkzeug> ablagewerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  using namespace haeufig;
  constexpr std::string_view nur_wenn_anders = "Beim Ändern nur, wenn der Eintrag künftig anders heißen soll";
  constexpr Argument neu_ohne = text("kennung", "Leer heisst: eine neue"),
                     anschrift = {"anschrift",
                                  R"("type":["object","null"],"additionalProperties":false,"properties":{)"
                                  R"("art":{"enum":["geschaeftlich","privat","sonstige",null]},)"
                                  R"("strasse":{"type":["string","null"]},"plz":{"type":["string","null"]},)"
                                  R"("ort":{"type":["string","null"]},"region":{"type":["string","null"]},)"
                                  R"("land":{"type":["string","null"]}})"};
  return {
      {.name = "kontakte.lesen",
       .recht = R::kontakte_lesen,
       .wirkung = W::liest,
       .rumpf = kontakte_lesen,
       .argumente = {konto, kennung},
       .beschreibung = "Liest alle gespeicherten Felder eines Kontakts anhand seiner Kennung.",
       .ziel = Ziel::kontakt},
      {.name = "kontakte.liste",
       .recht = R::kontakte_lesen,
       .wirkung = W::liest,
       .rumpf = kontakte_liste,
       .argumente = {konto, text("ordner"), grenze},
       .beschreibung = "Listet Kontakte im ausgewählten Postfach, optional in einem Kontaktordner.",
       .ziel = Ziel::kontakt},
      {.name = "kontakte.entfernen",
       .recht = R::kontakte_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = entfernen<&Postfach::kontakt_entfernen>,
       .argumente = {konto, kennung},
       .beschreibung = "Löscht einen Kontakt. Freigabe erforderlich.",
       .frage = "Den Kontakt „{kennung}“ löschen.",
       .ziel = Ziel::kontakt},
      {.name = "kontakte.ordner",
       .recht = R::kontakte_lesen,
       .wirkung = W::liest,
       .rumpf = ordnerliste<tamrek_app::kontaktordner>,
       .argumente = {konto},
       .beschreibung = "Listet die Kontaktordner des Postfachs."},
      {.name = "kontakte.verschieben",
       .recht = R::kontakte_schreiben,
       .wirkung = W::aendert,
       .rumpf = verschieben<&Postfach::kontakt_verschieben>,
       .argumente = {konto, kennung, ordner},
       .beschreibung = "Verschiebt einen Kontakt in einen bestehenden Kontaktordner; die neue Kennung wird "
                       "zurückgegeben.",
       .frage = "Den Kontakt „{kennung}“ in den Ordner „{ordner}“ verschieben.",
       .ziel = Ziel::kontakt},
      {.name = "kontakte.suchen",
       .recht = R::kontakte_lesen,
       .wirkung = W::liest,
       .rumpf = kontakte_suchen,
       .argumente = {hauptkonto, muss(text("frage")), sonst(grenze, "20")},
       .beschreibung = "Sucht im Adressbuch nach Name, Firma oder Adresse.",
       .aus_allen = true},
      {.name = "kontakte.speichern",
       .recht = R::kontakte_schreiben,
       .wirkung = W::aendert,
       .rumpf = kontakte_speichern,
       .argumente = {hauptkonto, text("kennung", "Leer heisst: ein neuer"),
                     neues_braucht(text("name", nur_wenn_anders)), auch_leer(texte("adressen")),
                     auch_leer(texte("telefone")), auch_leer(text("firma")), text("ordner"),
                     auch_leer(anschrift), ergaenzen},
       .beschreibung = "Legt einen Kontakt an oder ändert einen bestehenden. Was nicht genannt ist, bleibt.",
       .vorbereiten = kontakt_vorbereiten,
       .frage = "Den Kontakt „{name}“ speichern.",
       .ziel = Ziel::kontakt,
       .legt_an = true,
       .je_nach = immer_folgenreich,
       .ohne_frage = "Kontakte speichern"},
      {.name = "aufgaben.lesen",
       .recht = R::aufgaben_lesen,
       .wirkung = W::liest,
       .rumpf = aufgaben_lesen,
       .argumente = {konto, kennung},
       .beschreibung = "Liest eine Aufgabe einschließlich Quellenbezug und Ordner.",
       .ziel = Ziel::aufgabe},
      {.name = "aufgaben.entfernen",
       .recht = R::aufgaben_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = entfernen<&Postfach::aufgabe_entfernen>,
       .argumente = {konto, kennung},
       .beschreibung = "Löscht eine Aufgabe. Freigabe erforderlich.",
       .frage = "Die Aufgabe „{kennung}“ löschen.",
       .ziel = Ziel::aufgabe},
      {.name = "aufgaben.ordner",
       .recht = R::aufgaben_lesen,
       .wirkung = W::liest,
       .rumpf = ordnerliste<tamrek_app::aufgabenordner>,
       .argumente = {konto},
       .beschreibung = "Listet Aufgabenordner des Postfachs."},
      {.name = "aufgaben.ordner_anlegen",
       .recht = R::aufgaben_schreiben,
       .wirkung = W::aendert,
       .rumpf = ordner_anlegen<&Postfach::aufgabenordner_anlegen>,
       .argumente = {konto, name},
       .beschreibung = "Legt einen Aufgabenordner an, sofern der Anbieter dies unterstützt.",
       .frage = "Den Aufgabenordner „{name}“ anlegen."},
      {.name = "aufgaben.verschieben",
       .recht = R::aufgaben_schreiben,
       .wirkung = W::aendert,
       .rumpf = verschieben<&Postfach::aufgabe_ablegen>,
       .argumente = {konto, kennung, ordner},
       .beschreibung = "Verschiebt eine Aufgabe in einen vorhandenen Aufgabenordner.",
       .frage = "Die Aufgabe „{kennung}“ in den Ordner „{ordner}“ verschieben.",
       .ziel = Ziel::aufgabe},
      {.name = "aufgaben.ordner_entfernen",
       .recht = R::aufgaben_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = entfernen<&Postfach::aufgabenordner_entfernen>,
       .argumente = {konto, kennung},
       .beschreibung = "Entfernt einen leeren Aufgabenordner. Freigabe erforderlich.",
       .frage = "Den Aufgabenordner „{kennung}“ entfernen.",
       .ziel = Ziel::aufgabenordner},
      {.name = "aufgaben.liste",
       .recht = R::aufgaben_lesen,
       .wirkung = W::liest,
       .rumpf = aufgaben_liste,
       .argumente = {hauptkonto, sonst(ja_nein("offen", "Nur die unerledigten"), "true")},
       .beschreibung = "Zählt die Aufgaben auf, mit Fälligkeit und Stand.",
       .aus_allen = true},
      {.name = "aufgaben.speichern",
       .recht = R::aufgaben_schreiben,
       .wirkung = W::aendert,
       .rumpf = aufgaben_speichern,
       .argumente = {hauptkonto, neu_ohne, neues_braucht(text("titel", nur_wenn_anders)),
                     auch_leer(zeit("faelligMs", "Tag, JJJJ-MM-TT oder Millisekunden seit 1970")),
                     schalter("erledigt"), text("quelle", "Optionale Kennung der Quellnachricht"),
                     text("ordner")},
       .beschreibung =
           "Legt eine Aufgabe an, ändert sie oder hakt sie ab. Was nicht genannt ist, bleibt. Neue "
           "beginnen offen. Erinnert wird an keine; das tun nur Termine.",
       .vorbereiten = aufgabe_vorbereiten,
       .frage = "Die Aufgabe „{titel}“ speichern.",
       .ziel = Ziel::aufgabe,
       .legt_an = true,
       .ohne_frage = "Aufgaben speichern",
       .mit_quelle = true},
      {.name = "notizen.lesen",
       .recht = R::notizen_lesen,
       .wirkung = W::liest,
       .rumpf = notizen_lesen,
       .argumente = {konto, kennung},
       .beschreibung = "Liest eine vollständige Notiz anhand ihrer Kennung.",
       .ziel = Ziel::notiz},
      {.name = "notizen.entfernen",
       .recht = R::notizen_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = entfernen<&Postfach::notiz_entfernen>,
       .argumente = {konto, kennung},
       .beschreibung = "Löscht eine Notiz. Freigabe erforderlich.",
       .frage = "Die Notiz „{kennung}“ löschen.",
       .ziel = Ziel::notiz},
      {.name = "notizen.ordner",
       .recht = R::notizen_lesen,
       .wirkung = W::liest,
       .rumpf = ordnerliste<tamrek_app::notizordner>,
       .argumente = {konto},
       .beschreibung = "Listet Notizordner des Postfachs."},
      {.name = "notizen.ordner_anlegen",
       .recht = R::notizen_schreiben,
       .wirkung = W::aendert,
       .rumpf = ordner_anlegen<&Postfach::notizordner_anlegen>,
       .argumente = {konto, name},
       .beschreibung = "Legt einen Notizordner an, sofern der Anbieter dies unterstützt.",
       .frage = "Den Notizordner „{name}“ anlegen."},
      {.name = "notizen.verschieben",
       .recht = R::notizen_schreiben,
       .wirkung = W::aendert,
       .rumpf = verschieben<&Postfach::notiz_ablegen>,
       .argumente = {konto, kennung, ordner},
       .beschreibung = "Verschiebt eine Notiz in einen vorhandenen Notizordner.",
       .frage = "Die Notiz „{kennung}“ in den Ordner „{ordner}“ verschieben.",
       .ziel = Ziel::notiz},
      {.name = "notizen.ordner_entfernen",
       .recht = R::notizen_schreiben,
       .wirkung = W::folgenreich,
       .rumpf = entfernen<&Postfach::notizordner_entfernen>,
       .argumente = {konto, kennung},
       .beschreibung = "Entfernt einen leeren Notizordner. Freigabe erforderlich.",
       .frage = "Den Notizordner „{kennung}“ entfernen.",
       .ziel = Ziel::notizordner},
      {.name = "notizen.suchen",
       .recht = R::notizen_lesen,
       .wirkung = W::liest,
       .rumpf = notizen_suchen,
       .argumente = {hauptkonto, text("frage"), sonst(grenze, "20")},
       .beschreibung = "Sucht in Titel und Text der Notizen.",
       .aus_allen = true},
      {.name = "notizen.speichern",
       .recht = R::notizen_schreiben,
       .wirkung = W::aendert,
       .rumpf = notizen_speichern,
       .argumente = {hauptkonto, neu_ohne, neues_braucht(text("titel", nur_wenn_anders)),
                     neues_braucht(text("text")), ergaenzen, ja_nein("nurLokal"),
                     text("quelle", "Optionale Kennung der Quellnachricht; sie wird im Text genannt")},
       .beschreibung = "Legt eine Notiz an oder ändert eine bestehende. Was nicht genannt ist, bleibt.",
       .vorbereiten = notiz_vorbereiten,
       .frage = "Die Notiz „{titel}“ speichern.",
       .ziel = Ziel::notiz,
       .legt_an = true,
       .ohne_frage = "Notizen speichern",
       .mit_quelle = true},
  };
}

}  // namespace tamrek::werkzeuge
