#include "sync/aenderungen.h"

#include "base/try.h"

namespace tamrek_sync {

using namespace tamrek_core;

void OffeneAenderungen::aufnehmen(Mutation mutation) {
  std::visit(
      [&](auto& m) {
        if constexpr (requires { m.id; }) {
          auto& seine = je_nachricht_[m.id];
          seine.emplace_back(std::move(m));
        }
      },
      mutation);
}

tamrek_store::Result<OffeneAenderungen> OffeneAenderungen::lesen(tamrek_store::Store& store,
                                                                 std::string_view account,
                                                                 const Absprache::Abruf& abruf) {
  // In this order: a job that is finished between the two shows up in both.
  const auto offene = TRY(store.outbox_aenderungen(account));
  OffeneAenderungen alle;
  for (Mutation& jede : abruf.ausgefuehrt()) alle.aufnehmen(std::move(jede));
  for (const std::string& payload : offene)
    if (auto mutation = mutation_from_json(payload)) alle.aufnehmen(std::move(*mutation));
  return alle;
}

bool OffeneAenderungen::anwenden(Message& message) const {
  const auto seine = je_nachricht_.find(message.id);
  if (seine == je_nachricht_.end()) return true;
  for (const Mutation& jede : seine->second) {
    if (std::holds_alternative<Move>(jede) || std::holds_alternative<Delete>(jede) ||
        std::holds_alternative<DropDraft>(jede))
      return false;
    if (const auto* m = std::get_if<MarkRead>(&jede)) message.is_read = m->read;
    if (const auto* m = std::get_if<Flag>(&jede)) message.is_flagged = m->flagged;
    if (const auto* m = std::get_if<MarkAnswered>(&jede)) message.antwort = m->antwort;
    if (const auto* m = std::get_if<SetCategories>(&jede)) message.kategorien = m->kategorien;
  }
  return true;
}

}  // namespace tamrek_sync
