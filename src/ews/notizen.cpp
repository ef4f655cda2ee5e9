#include "base/try.h"
#include "core/texte.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Notizen lesen", speichern_kontext = "Notiz speichern";

// A note is a message with another class. Whoever names the id of a mail must not get hold of it as a note.
bool ist_notiz(const xml::Element& posten) {
  return posten.kind("ItemClass").text().starts_with("IPM.StickyNote");
}

constexpr Lesefeld<Note> felder[] = {
    {"item:Subject", [](auto& e, auto& n) { n.title = e.kind("Subject").text(); }},
    {"item:Body",
     [](auto& e, auto& n) {
       const xml::Element& text = e.kind("Body");
       if (text.attribut("BodyType") == "HTML") {
         n.html = text.text();
         n.body = text_aus_html(text.text());
       } else {
         n.body = text.text();
       }
     }},
    {"item:DateTimeCreated",
     [](auto& e, auto& n) { n.created_at = zeit_lesen(e.kind("DateTimeCreated").text()).value_or(0); }},
    {"item:LastModifiedTime",
     [](auto& e, auto& n) { n.updated_at = zeit_lesen(e.kind("LastModifiedTime").text()).value_or(0); }},
    wiederkennung<Note>,
    eigene_marke<Note>,
};

std::vector<Feldwert> werte(const Note& note, const Note* alt) {
  std::vector<Feldwert> werte;
  if (!alt || note.title != alt->title)
    werte.push_back({"item:Subject", xml::stueck("<t:Subject>{}</t:Subject>", note.title)});
  const bool html = !note.html.empty();
  if (!alt || note.body != alt->body || note.html != alt->html)
    werte.push_back({"item:Body", xml::stueck(R"(<t:Body BodyType="{}">{}</t:Body>)", html ? "HTML" : "Text",
                                              html ? note.html : note.body)});
  return werte;
}

}  // namespace

Result<Liste<Note>> EwsBackend::notes() {
  Liste<Note> alle;
  const xml::Stueck form = item_form(felder, "Best", {"item:ItemClass"});
  for (const Sammelordner& ordner : TRY(collections(Sammlung::notizen))) {
    const auto gelesen = dienst_->jedes(lesen_kontext, dienst_->ordner(ordner.id, "notes"), "Message", 50,
                                        form, [&](const Posten& posten) -> Result<void> {
                                          if (posten.fehler) return alle.auslassen(posten.id, *posten.fehler);
                                          if (!ist_notiz(*posten.element)) return {};
                                          Note& notiz = alle.emplace_back();
                                          notiz.id = posten.id;
                                          notiz.account = dienst_->postfach();
                                          notiz.collection = ordner.id;
                                          lesen(felder, *posten.element, notiz);
                                          return {};
                                        });
    if (!gelesen) TRY(alle.auslassen(ordner.id, gelesen.error()));
  }
  return alle;
}

Result<std::optional<Note>> EwsBackend::note_by_id(const ItemId& note) {
  const Stapel gelesen = TRY(eintrag(speichern_kontext, note, "Message",
                                     item_form(felder, "Best", {"item:ParentFolderId", "item:ItemClass"})));
  const Posten& posten = gelesen.posten.front();
  if (posten.fehler) return std::unexpected(*posten.fehler);
  if (posten.weg() || !ist_notiz(*posten.element)) return std::nullopt;
  Note notiz;
  notiz.id = note;
  notiz.account = dienst_->postfach();
  notiz.collection = posten.element->kind("ParentFolderId").attribut("Id");
  notiz.fassung = fassung_von(*posten.element);
  lesen(felder, *posten.element, notiz);
  return notiz;
}

Result<ItemId> EwsBackend::note_create(const Note& note, const Neuanlage& anlage) {
  xml::Stueck inhalt = xml::stueck("<t:ItemClass>IPM.StickyNote</t:ItemClass>");
  for (const Feldwert& wert : werte(note, nullptr)) inhalt += wert.element;
  inhalt += sendemarke.wert(anlage.marke);
  return anlegen(
      anlage,
      {speichern_kontext, "die neue Notiz", dienst_->ordner(note.collection, "notes"),
       xml::stueck(R"( MessageDisposition="SaveOnly")"), xml::stueck("<t:Message>{}</t:Message>", inhalt)},
      Sammlung::notizen);
}

Result<ItemId> EwsBackend::note_save(const Note& note, const Note& jetzt) {
  return TRY(dienst_->aendern(speichern_kontext, note.id, "Message", werte(note, &jetzt))).value_or(note.id);
}

Result<void> EwsBackend::note_delete(const ItemId& note, const Anlauf& anlauf) {
  constexpr std::string_view kontext = "Notiz löschen";
  const Stapel gelesen =
      TRY(eintrag(kontext, note, "Message", item_form({"item:ParentFolderId", "item:ItemClass"})));
  const Posten& posten = gelesen.posten.front();
  if (posten.weg() || (posten.element && !ist_notiz(*posten.element)))
    return std::unexpected(Error::not_found("Notiz löschen: ErrorItemNotFound"));
  if (posten.element) TRY(anlauf.los(fassung_von(*posten.element)));
  return dienst_->loeschen(kontext, note, "MoveToDeletedItems");
}

Result<Fundort> EwsBackend::note_move(const Note& note, const CollectionId& target, const Neuanlage& umzug) {
  return umziehen("Notiz verschieben", {note.id, note.collection}, target, "notes", umzug);
}

}  // namespace tamrek_ews
