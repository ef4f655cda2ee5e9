#include "base/try.h"
#include "core/texte.h"
#include "ews/dienst.h"
#include "ews/ews.h"

namespace tamrek_ews {

namespace {

constexpr std::string_view lesen_kontext = "Notizen lesen", speichern_kontext = "Notiz speichern";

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
};

}  // namespace

Result<std::vector<Note>> EwsBackend::notes() {
  std::vector<Note> alle;
  const xml::Stueck form = item_form(felder, "Best", {"item:ItemClass"});
  for (const Sammelordner& ordner : TRY(note_folders())) {
    TRY(dienst_->jedes(lesen_kontext, dienst_->ordner(ordner.id, "notes"), "Message", 50, form,
                       [&](const Posten& posten) -> Result<void> {
                         if (posten.stand != Posten::Stand::da ||
                             !posten.element->kind("ItemClass").text().starts_with("IPM.StickyNote"))
                           return {};
                         Note& notiz = alle.emplace_back();
                         notiz.id = posten.id;
                         notiz.account = dienst_->postfach();
                         notiz.collection = ordner.id;
                         lesen(felder, *posten.element, notiz);
                         return {};
                       }));
  }
  return alle;
}

Result<ItemId> EwsBackend::note_save(const Note& note) {
  const bool html = !note.html.empty();
  const std::vector<Feldwert> werte = {
      {"item:Subject", xml::stueck("<t:Subject>{}</t:Subject>", note.title)},
      {"item:Body", xml::stueck(R"(<t:Body BodyType="{}">{}</t:Body>)", html ? "HTML" : "Text",
                                html ? note.html : note.body)}};
  if (!note.id.empty())
    return TRY(dienst_->aendern(speichern_kontext, note.id, "Message", werte)).value_or(note.id);

  xml::Stueck inhalt = xml::stueck("<t:ItemClass>IPM.StickyNote</t:ItemClass>");
  for (const Feldwert& wert : werte) inhalt += wert.element;
  const auto id = TRY(dienst_->erstellen(speichern_kontext, xml::stueck(R"( MessageDisposition="SaveOnly")"),
                                         dienst_->ordner(note.collection, "notes"),
                                         xml::stueck("<t:Message>{}</t:Message>", inhalt)));
  if (!id)
    return std::unexpected(Error::protocol("Exchange hat die gespeicherte Notiz ohne Kennung bestätigt."));
  return *id;
}

Result<void> EwsBackend::note_delete(const ItemId& note) {
  return dienst_->loeschen("Notiz löschen", note, "MoveToDeletedItems");
}

Result<ItemId> EwsBackend::note_move(const Note& note, const CollectionId& target) {
  if (note.collection == target) return note.id;
  return TRY(dienst_->verschieben("Notiz verschieben", note.id, dienst_->ordner(target, "notes")))
      .value_or(note.id);
}

}  // namespace tamrek_ews
