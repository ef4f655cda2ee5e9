#include "sync/aenderungen.h"

#include "base/try.h"
#include "store/entwuerfe.h"
#include "store/postausgang.h"

namespace tamrek_sync {

using namespace tamrek_core;

void eintragen(const Mutation& was, Message& message) {
  if (const auto* m = std::get_if<MarkRead>(&was)) message.is_read = m->read;
  if (const auto* m = std::get_if<Flag>(&was)) message.is_flagged = m->flagged;
  if (const auto* m = std::get_if<MarkAnswered>(&was)) message.antwort = m->antwort;
  if (const auto* m = std::get_if<SetCategories>(&was)) message.kategorien = m->auf(message.kategorien);
}

void OffeneAenderungen::aufnehmen(Mutation mutation, bool ausgefuehrt) {
  if (const ItemId* id = betrifft(mutation)) {
    auto& seine = je_nachricht_[*id];
    seine.emplace_back(std::move(mutation), ausgefuehrt);
  }
}

tamrek_store::Result<OffeneAenderungen> OffeneAenderungen::lesen(tamrek_store::Store& store,
                                                                 std::string_view account,
                                                                 const Absprache::Abruf& abruf) {
  // In this order: a job that is finished between the two shows up in both.
  auto offene = TRY(outbox_aenderungen(store, account));
  OffeneAenderungen alle;
  for (Mutation& jede : abruf.ausgefuehrt()) alle.aufnehmen(std::move(jede), true);
  for (Mutation& jede : offene) alle.aufnehmen(std::move(jede), false);
  for (const auto& [marke, ordner] : TRY(entstehende(store, account)))
    alle.erwartete_.emplace(ordner, internet_id_der_post(marke));
  return alle;
}

bool OffeneAenderungen::anwenden(Message& message) const {
  const auto seine = je_nachricht_.find(message.id);
  if (seine == je_nachricht_.end()) return true;
  for (const auto& [was, ausgefuehrt] : seine->second) {
    if (std::holds_alternative<Delete>(was) || std::holds_alternative<DropDraft>(was)) return false;
    if (const auto* m = std::get_if<Move>(&was)) {
      if (ausgefuehrt) return false;
      message.folder = m->to;
    }
    eintragen(was, message);
  }
  return true;
}

bool OffeneAenderungen::wird_erwartet(const Message& message) const {
  return erwartete_.contains({message.folder, message.internet_id});
}

}  // namespace tamrek_sync
