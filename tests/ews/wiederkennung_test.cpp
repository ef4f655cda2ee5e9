#include <gmock/gmock.h>

#include <algorithm>

#include "exchange.h"

namespace tamrek_ews {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

constexpr int64_t mai = 1'904'630'400'000;

template <class T>
Wiederkennung von(const std::vector<T>& alle, const ItemId& id) {
  const auto fund = std::ranges::find(alle, id, &T::id);
  return fund == alle.end() ? "not listed" : fund->wiederkennung;
}

struct Art {
  const char *name, *ordner, *klasse;
  ItemId (*anlegen)(Exchange&, EwsBackend&);
  Wiederkennung (*lesen)(EwsBackend&, const FolderId&, const ItemId&);
};
const Art arten[] = {
    {"mail", "inbox", "IPF.Note",
     [](Exchange& ex, EwsBackend&) { return ex.anna.deliver("b@x.example", "Eins", "Text"); },
     [](EwsBackend& postfach, const FolderId&, const ItemId& id) {
       return std::get<Message>(OK(postfach.fetch({id})).at(0)).wiederkennung;
     }},
    {"contact", "contacts", "IPF.Contact",
     [](Exchange&, EwsBackend& postfach) {
       return OK(postfach.contact_create({.display_name = "Eins"}, {}));
     },
     [](EwsBackend& postfach, const FolderId& ordner, const ItemId& id) {
       return von(OK(postfach.contacts(ordner)), id);
     }},
    {"task", "tasks", "IPF.Task",
     [](Exchange&, EwsBackend& postfach) { return OK(postfach.task_create({.title = "Eins"}, {})); },
     [](EwsBackend& postfach, const FolderId&, const ItemId& id) { return von(OK(postfach.tasks()), id); }},
    {"note", "notes", "IPF.StickyNote",
     [](Exchange&, EwsBackend& postfach) { return OK(postfach.note_create({.title = "Eins"}, {})); },
     [](EwsBackend& postfach, const FolderId&, const ItemId& id) { return von(OK(postfach.notes()), id); }},
    {"appointment", "calendar", "IPF.Appointment",
     [](Exchange&, EwsBackend& postfach) {
       return OK(postfach.event_create({.titel = "Eins", .beginn_ms = mai, .ende_ms = mai + 60'000}, {}));
     },
     [](EwsBackend& postfach, const FolderId&, const ItemId& id) {
       return OK(postfach.event_by_id(id)).value().wiederkennung;
     }},
};

// Another device moves each of them, which changes its id, and then copies it, which doesn't change the key.
TEST(Wiederkennung, AnEntryIsFoundByItsKeyWhereverItLies) {
  for (const Art& art : arten) {
    SCOPED_TRACE(art.name);
    Exchange ex;
    const auto postfach = ex.postfach();
    // The test's own ids are written another way.
    const auto wie_hier = [](ItemId id) {
      std::ranges::replace(id, '_', '+');
      std::ranges::replace(id, '-', '/');
      return id;
    };
    const ItemId id = wie_hier(art.anlegen(ex, *postfach));
    const FolderId eins = ex.ordner(art.ordner),
                   zwei = ex.anna.text('F', ex.anna.create_folder("Zwei", "msgfolderroot", art.klasse));
    const Wiederkennung schluessel = art.lesen(*postfach, eins, id);
    EXPECT_NE(schluessel, "");

    const ItemId verschoben = wie_hier(ex.anna.move(id, zwei));
    EXPECT_THAT(OK(postfach->vorhandene({id, verschoben})), ElementsAre(verschoben));
    EXPECT_EQ(art.lesen(*postfach, zwei, verschoben), schluessel);
    EXPECT_THAT(OK(postfach->wiederfinden(schluessel, {eins, zwei})), ElementsAre(Fundort{verschoben, zwei}));

    const ItemId kopie = wie_hier(ex.anna.copy(verschoben, eins));
    EXPECT_THAT(OK(postfach->wiederfinden(schluessel, {eins, zwei})),
                UnorderedElementsAre(Fundort{verschoben, zwei}, Fundort{kopie, eins}));
  }
}

// All dates of a series have its key, so none of them can be told by it.
TEST(Wiederkennung, DatesOfASeriesHaveNone) {
  Exchange ex;
  const auto postfach = ex.postfach();
  const ItemId serie = OK(postfach->event_create(
      {.titel = "Runde", .beginn_ms = mai, .ende_ms = mai + 60'000, .wiederholung = "FREQ=DAILY;COUNT=2"},
      {}));
  EXPECT_NE(OK(postfach->event_by_id(serie)).value().wiederkennung, "");
  const auto termine = OK(postfach->events(mai, mai + 2 * 86'400'000)).termine;
  ASSERT_EQ(termine.size(), 2u);
  for (const CalendarEvent& termin : termine) {
    EXPECT_EQ(termin.wiederkennung, "");
    EXPECT_EQ(OK(postfach->event_by_id(termin.id)).value().wiederkennung, "");
  }
}

// The answer to saving a draft tells its version, and whoever changes it there makes another one of it.
TEST(Wiederkennung, ADraftHasItsVersionFromTheMomentItIsSaved) {
  Exchange ex;
  const auto postfach = ex.postfach();
  const SaveDraft entwurf{"qd-1-a",
                          "Message-ID: <a@x.example>\r\nTo: b@x.example\r\nSubject: Eins\r\n\r\nText"};
  const auto fassung = [&](const ItemId& id) {
    return std::get<Message>(OK(postfach->fetch({id})).at(0)).fassung;
  };
  const MutationResult abgelegt = OK(postfach->apply({entwurf})).at(0);
  EXPECT_NE(abgelegt.fassung, "");
  EXPECT_EQ(fassung(*abgelegt.new_id), abgelegt.fassung);
  ex.anna.change(*abgelegt.new_id, [](server::Item& item) { item.subject = "Vom Telefon"; });
  EXPECT_NE(fassung(*abgelegt.new_id), abgelegt.fassung);
  // Who got no answer saves again, and must not take the phone's version for his own.
  const MutationResult wiederholt = OK(postfach->apply({entwurf})).at(0);
  EXPECT_EQ(wiederholt.new_id, abgelegt.new_id);
  EXPECT_EQ(wiederholt.fassung, "");
}

}  // namespace
}  // namespace tamrek_ews
