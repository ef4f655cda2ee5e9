-- The tables of tamrek.db. Runs inside one transaction on an empty database.
--
-- Every text column compares by bytes. Times are epoch milliseconds.
-- Only kontakt_adressen has a foreign key: rows may be written under the empty or an unknown account id.

-- Settings -----------------------------------------------------------------------------------------

CREATE TABLE meta (
  key   TEXT PRIMARY KEY,
  value TEXT NOT NULL
) WITHOUT ROWID;

CREATE TABLE accounts (
  id           TEXT NOT NULL PRIMARY KEY,
  display_name TEXT NOT NULL DEFAULT '',
  email        TEXT NOT NULL DEFAULT '',
  backend      TEXT NOT NULL DEFAULT ''      -- always graph; the kind that counts is the setting "protokoll"
);

CREATE TABLE account_settings (
  account TEXT NOT NULL,
  key     TEXT NOT NULL,
  value   TEXT NOT NULL,
  PRIMARY KEY (account, key)
) WITHOUT ROWID;

-- Mail folders and sync state ----------------------------------------------------------------------

CREATE TABLE folders (                       -- rewritten whole; read in rowid order
  id      TEXT NOT NULL,
  account TEXT NOT NULL,
  parent  TEXT,
  name    TEXT NOT NULL DEFAULT '',
  role    TEXT NOT NULL DEFAULT 'other',     -- inbox, drafts, sent, trash, junk, archive, other
  total   INTEGER NOT NULL DEFAULT 0,
  unread  INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (account, id)
);

CREATE TABLE folder_settings (               -- the user's; outlives the folder list
  account TEXT NOT NULL,
  folder  TEXT NOT NULL,
  favorit INTEGER NOT NULL DEFAULT 0,
  rang    INTEGER,
  PRIMARY KEY (account, folder)
) WITHOUT ROWID;

CREATE TABLE sync_state (
  account    TEXT NOT NULL,
  collection TEXT NOT NULL,
  state      TEXT NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (account, collection)
);

CREATE TABLE baseline (                      -- id '' is the sentinel of an open baseline
  account    TEXT NOT NULL,
  collection TEXT NOT NULL,
  id         TEXT NOT NULL,
  PRIMARY KEY (account, collection, id)
) WITHOUT ROWID;

-- Messages -----------------------------------------------------------------------------------------

-- SQLite reads a row from its start, and long rows continue on pages of their own. So everything that lists show
-- stands before the large columns, with the beginning of the text kept once more in a form ready to show.
CREATE TABLE messages (
  nr               INTEGER PRIMARY KEY,      -- the stable row number; rowid of mail_fts
  account          TEXT NOT NULL,
  id               TEXT NOT NULL,
  folder           TEXT NOT NULL DEFAULT '',
  thread           TEXT NOT NULL DEFAULT '',
  received_at      INTEGER NOT NULL DEFAULT 0,
  is_read          INTEGER NOT NULL DEFAULT 0,
  is_flagged       INTEGER NOT NULL DEFAULT 0,
  has_attachments  INTEGER NOT NULL DEFAULT 0,
  antwort          TEXT NOT NULL DEFAULT '', -- '', geantwortet, allen, weitergeleitet
  from_email       TEXT NOT NULL DEFAULT '',
  from_name        TEXT,
  subject          TEXT NOT NULL DEFAULT '',
  kategorien       TEXT NOT NULL DEFAULT '[]',
  anlass_art       TEXT,                     -- NULL, termin, aufgabe
  anlass_start     INTEGER,
  anlass_ende      INTEGER,
  anlass_ort       TEXT,
  einladung_art    TEXT,                     -- NULL, anfrage, aktualisierung, absage, antwort
  einladung_zusage INTEGER NOT NULL DEFAULT 0, -- 0 open, 1 accepted, 2 tentative, 3 declined, 4 organiser
  vorschau         TEXT,                     -- the beginning of body_text, white space joined
  empfaenger       TEXT NOT NULL DEFAULT '', -- recipient line
  anhaenge         TEXT NOT NULL DEFAULT '[]',
  an_liste         TEXT NOT NULL DEFAULT '[]',
  cc_liste         TEXT NOT NULL DEFAULT '[]',
  bcc_liste        TEXT NOT NULL DEFAULT '[]',
  internet_id      TEXT NOT NULL DEFAULT '', -- the Message-ID, '' when not known
  wiederkennung    TEXT NOT NULL DEFAULT '', -- the key that the provider keeps when it is moved
  fassung          TEXT NOT NULL DEFAULT '', -- the provider's mark of this version
  extensions       TEXT NOT NULL DEFAULT '{}',
  body_text        TEXT,
  body_html        TEXT,                     -- packed, see packen.h
  UNIQUE (account, id)
);

-- With nr, messages of the same moment keep their order when they are read; with is_read, unread ones are counted
-- without the table.
CREATE INDEX messages_ordner ON messages (account, folder, received_at, nr, is_read);
CREATE INDEX messages_zeit   ON messages (account, received_at);
CREATE INDEX messages_faden  ON messages (account, thread, received_at);
CREATE INDEX messages_wiederkennung ON messages (account, wiederkennung) WHERE wiederkennung <> '';

-- How many messages a folder has. To count them would take longer with every one that comes.
CREATE TABLE ordner_stand (
  account   TEXT NOT NULL,
  folder    TEXT NOT NULL,
  gesamt    INTEGER NOT NULL,
  ungelesen INTEGER NOT NULL,
  PRIMARY KEY (account, folder)
) WITHOUT ROWID;

CREATE TABLE textindex_offen (               -- what the text index has yet to look at again, in order
  lauf    INTEGER PRIMARY KEY,
  account TEXT NOT NULL,
  id      TEXT NOT NULL
);

CREATE TRIGGER messages_stand_neu AFTER INSERT ON messages
BEGIN
  INSERT INTO ordner_stand VALUES (NEW.account, NEW.folder, 1, NEW.is_read = 0)
  ON CONFLICT (account, folder) DO UPDATE SET gesamt = gesamt + 1, ungelesen = ungelesen + excluded.ungelesen;
  INSERT INTO textindex_offen (account, id) VALUES (NEW.account, NEW.id);
END;

CREATE TRIGGER messages_stand_weg AFTER DELETE ON messages
BEGIN
  UPDATE ordner_stand SET gesamt = gesamt - 1, ungelesen = ungelesen - (OLD.is_read = 0)
  WHERE account = OLD.account AND folder = OLD.folder;
  INSERT INTO textindex_offen (account, id) VALUES (OLD.account, OLD.id);
END;

CREATE TRIGGER messages_stand_anders AFTER UPDATE OF folder, is_read ON messages
WHEN OLD.folder IS NOT NEW.folder OR OLD.is_read IS NOT NEW.is_read
BEGIN
  UPDATE ordner_stand SET gesamt = gesamt - 1, ungelesen = ungelesen - (OLD.is_read = 0)
  WHERE account = OLD.account AND folder = OLD.folder;
  INSERT INTO ordner_stand VALUES (NEW.account, NEW.folder, 1, NEW.is_read = 0)
  ON CONFLICT (account, folder) DO UPDATE SET gesamt = gesamt + 1, ungelesen = ungelesen + excluded.ungelesen;
END;

CREATE TRIGGER messages_textindex AFTER UPDATE OF folder, subject, from_name, from_email, body_text ON messages
WHEN OLD.folder IS NOT NEW.folder OR OLD.subject IS NOT NEW.subject OR OLD.from_name IS NOT NEW.from_name
  OR OLD.from_email IS NOT NEW.from_email OR OLD.body_text IS NOT NEW.body_text
BEGIN
  INSERT INTO textindex_offen (account, id) VALUES (NEW.account, NEW.id);
END;

-- A message that is filed elsewhere keeps its row and only gets another id.
CREATE TRIGGER messages_textindex_kennung AFTER UPDATE OF id ON messages WHEN OLD.id IS NOT NEW.id
BEGIN
  INSERT INTO textindex_offen (account, id) VALUES (OLD.account, OLD.id), (NEW.account, NEW.id);
END;

-- The full-text table ------------------------------------------------------------------------------

-- Without `prefix`, a search for the first letters of a word would visit every word that begins with them. People
-- pause after three letters and after four, and the store takes some 4 % longer for a message in exchange.
CREATE VIRTUAL TABLE mail_fts USING fts5(
  subject, from_name, from_email, empfaenger, body_text,
  content = 'messages', content_rowid = 'nr',
  tokenize = 'unicode61 remove_diacritics 2', prefix = '3 4'
);

-- Merging less often takes a third of the work off every new message, and searches are as quick. With 16 parts of a
-- size the table would merge them all within one small change, and others had to wait for up to a second to write.
-- Left alone until there are more, it does so in small steps.
INSERT INTO mail_fts (mail_fts, rank) VALUES ('automerge', 16), ('crisismerge', 64);

-- A hundred messages go into the full-text table together at the end of their transaction. One by one, each of
-- them would cost several times as much: SQLite has the table write all it has gathered before every statement
-- with triggers.
CREATE TABLE volltext_neu (                  -- messages that are still to go in; empty between transactions
  nr INTEGER PRIMARY KEY
);

-- Rows numbered up to the back-fill mark (meta volltext_aufbau) are not in mail_fts yet.
CREATE TRIGGER messages_fts_neu AFTER INSERT ON messages
WHEN NEW.nr > COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)
BEGIN
  INSERT OR IGNORE INTO volltext_neu (nr) VALUES (NEW.nr);
END;

CREATE TRIGGER messages_fts_weg AFTER DELETE ON messages
WHEN OLD.nr > COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)
BEGIN
  INSERT INTO mail_fts (mail_fts, rowid, subject, from_name, from_email, empfaenger, body_text)
  SELECT 'delete', OLD.nr, OLD.subject, OLD.from_name, OLD.from_email, OLD.empfaenger, OLD.body_text
  WHERE NOT EXISTS (SELECT 1 FROM volltext_neu WHERE nr = OLD.nr);
  DELETE FROM volltext_neu WHERE nr = OLD.nr;
END;

CREATE TRIGGER messages_fts_neuer_text
AFTER UPDATE OF subject, from_name, from_email, empfaenger, body_text ON messages
WHEN OLD.nr > COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)
 AND (OLD.subject IS NOT NEW.subject OR OLD.from_name IS NOT NEW.from_name
   OR OLD.from_email IS NOT NEW.from_email OR OLD.empfaenger IS NOT NEW.empfaenger
   OR OLD.body_text IS NOT NEW.body_text)
 AND NOT EXISTS (SELECT 1 FROM volltext_neu WHERE nr = OLD.nr)
BEGIN
  INSERT INTO mail_fts (mail_fts, rowid, subject, from_name, from_email, empfaenger, body_text)
  VALUES ('delete', OLD.nr, OLD.subject, OLD.from_name, OLD.from_email, OLD.empfaenger, OLD.body_text);
  INSERT INTO volltext_neu (nr) VALUES (NEW.nr);
END;

-- Former ids -----------------------------------------------------------------------------------------

-- What entries were called before they were moved or deleted, without a word of what they said. See kennungen.h.
CREATE TABLE kennungen (
  nr            INTEGER PRIMARY KEY,         -- the oldest are forgotten
  account       TEXT NOT NULL,
  art           TEXT NOT NULL,               -- a name of Eintragsart; 'fassung' of a draft's version
  frueher       TEXT NOT NULL,
  heute         TEXT NOT NULL DEFAULT '',    -- '' = it is gone, or hasn't been seen again yet
  wiederkennung TEXT NOT NULL DEFAULT '',
  anhaenge      TEXT NOT NULL DEFAULT '[]',  -- the ids of its attachments then, in order
  UNIQUE (account, frueher)
);

CREATE INDEX kennungen_heute ON kennungen (account, heute);
CREATE INDEX kennungen_wiederkennung ON kennungen (account, wiederkennung) WHERE wiederkennung <> '';

-- Outbox and embedding queue -----------------------------------------------------------------------

-- What the user did to mail, and its provider has yet to hear. Each row is one of these, and the database refuses any
-- other (schema.cpp):
--
--   art                    nachricht  ziel    nach     new_id while it is open
--   Send                   ''         ''      ''       the draft that the provider has of it; NULL = none yet,
--                                                      '' = one that is nowhere to be found
--   TakeBack               ''         ''      ''       … of a letter that was thrown away after all
--   SaveDraft              ''         ''      ''       NULL
--   Move                   an id      folder  ''       NULL
--   Delete, MarkRead,
--   Flag, SetCategories    an id      ''      ''       NULL
--   MarkAnswered           an id      ''      a mark   NULL      waits for the answer with this mark, '' = for nothing
--   DropDraft              an id      ''      a mark   NULL      … for the letter or draft that takes its place
--
-- A draft that only this computer has goes by the mark of its SaveDraft. What a job is about stands before its payload,
-- which may hold a hundred megabytes of attachments.
CREATE TABLE outbox (                        -- rowid = order of queueing
  client_token TEXT NOT NULL PRIMARY KEY,    -- the mark of the job
  account      TEXT NOT NULL,
  art          TEXT NOT NULL DEFAULT '',     -- a name of core's Auftragsart; any other can't be read, and fails alone
  nachricht    TEXT NOT NULL DEFAULT '',     -- the message that an edit changes, by its present id
  betreff      TEXT NOT NULL DEFAULT '',     -- … its subject
  herkunft     TEXT NOT NULL DEFAULT '',     -- … and the folder where it stood, '' = lists don't show what the job does to
                                             -- it; of MarkAnswered how it was marked before
  ziel         TEXT NOT NULL DEFAULT '',
  created_at   INTEGER NOT NULL,
  attempts     INTEGER NOT NULL DEFAULT 0,   -- 5 = given up, until the user tries it again
  last_error   TEXT,                         -- NULL: none since it was queued or tried again
  done_at      INTEGER,                      -- NULL: open
  new_id       TEXT,                         -- once it is done, what the message is called since; NULL = as before, or gone
  brief        TEXT NOT NULL DEFAULT '',     -- of mail: the letter, the same each time that its window sends it
  nach         TEXT NOT NULL DEFAULT '',     -- the job that this one waits for, and comes to nothing with
  fassung      TEXT NOT NULL DEFAULT '',     -- of mail: the version of the draft made of it; of an edit that of its draft, as
                                             -- the user saw it. '' = none, or somebody else has written in it
  ab           INTEGER NOT NULL DEFAULT 0,   -- when it may be tried again, 0 = at once
  payload      TEXT NOT NULL                 -- of mail its MIME text, of an edit the rest of it as JSON; '' once it is done
);

CREATE INDEX outbox_offen ON outbox (account, created_at) WHERE done_at IS NULL;
CREATE INDEX outbox_nachricht ON outbox (account, nachricht);
CREATE INDEX outbox_brief ON outbox (brief) WHERE brief <> '';
CREATE INDEX outbox_nach ON outbox (nach) WHERE nach <> '';
-- What is forgotten one day: letters never are, or one could be sent twice, nor which drafts they took the place of.
CREATE INDEX outbox_erledigt ON outbox (done_at)
  WHERE done_at IS NOT NULL AND art NOT IN ('Send', 'SaveDraft', 'DropDraft');

CREATE TABLE embed_queue (
  doc_key     TEXT NOT NULL PRIMARY KEY,
  account     TEXT NOT NULL,
  text        TEXT NOT NULL,                 -- '': that of the message
  enqueued_at INTEGER NOT NULL,
  attempts    INTEGER NOT NULL DEFAULT 0,
  last_error  TEXT
);

CREATE INDEX embed_queue_reihe ON embed_queue (enqueued_at);

-- Addresses and categories (store-wide), salutations -----------------------------------------------

CREATE TABLE adressen_bekannt (              -- correspondents seen on stored messages
  schluessel    TEXT PRIMARY KEY,
  name          TEXT,
  anzahl        INTEGER NOT NULL DEFAULT 1,
  angeschrieben INTEGER NOT NULL DEFAULT 0   -- whether the user has written to them, from whatever program
) WITHOUT ROWID;

CREATE TABLE gesendet_an (
  schluessel TEXT PRIMARY KEY,
  adresse    TEXT NOT NULL,
  name       TEXT,
  anzahl     INTEGER NOT NULL DEFAULT 1,
  zuletzt_ms INTEGER NOT NULL
) WITHOUT ROWID;

CREATE TABLE eigene_adressen (
  adresse TEXT PRIMARY KEY,
  seit_ms INTEGER NOT NULL DEFAULT 0
) WITHOUT ROWID;

CREATE TABLE kategorien_bekannt (
  name    TEXT PRIMARY KEY,
  zuletzt INTEGER NOT NULL DEFAULT 0
) WITHOUT ROWID;

CREATE TABLE anreden (
  account  TEXT NOT NULL,
  adresse  TEXT NOT NULL,                    -- normalised key
  anrede   TEXT NOT NULL,                    -- du, sie
  herkunft TEXT NOT NULL,                    -- gesetzt, erschlossen
  wann_ms  INTEGER NOT NULL,
  PRIMARY KEY (account, adresse)
) WITHOUT ROWID;

-- Contacts, appointments, tasks, notes -------------------------------------------------------------

CREATE TABLE kontakte (
  account      TEXT NOT NULL,
  id           TEXT NOT NULL,
  ordner       TEXT NOT NULL DEFAULT '',     -- '' = the account's default folder
  name         TEXT NOT NULL DEFAULT '',
  sortier_name TEXT NOT NULL DEFAULT '',
  firma        TEXT,
  telefone     TEXT NOT NULL DEFAULT '[]',
  anschrift    TEXT,
  extensions   TEXT NOT NULL DEFAULT '{}',
  wiederkennung TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (account, id)
);

CREATE INDEX kontakte_reihe ON kontakte (account, sortier_name, id);
CREATE INDEX kontakte_wiederkennung ON kontakte (account, wiederkennung) WHERE wiederkennung <> '';

CREATE TABLE kontakt_adressen (
  account TEXT NOT NULL,
  kontakt TEXT NOT NULL,
  adresse TEXT NOT NULL,                     -- normalised key
  anzeige TEXT NOT NULL,                     -- the address as given
  rang    INTEGER NOT NULL,
  PRIMARY KEY (account, kontakt, adresse),
  FOREIGN KEY (account, kontakt) REFERENCES kontakte (account, id) ON DELETE CASCADE ON UPDATE CASCADE
) WITHOUT ROWID;

CREATE INDEX kontakt_adressen_suche ON kontakt_adressen (account, adresse, kontakt);

CREATE TABLE kontaktordner (
  id       TEXT NOT NULL,
  account  TEXT NOT NULL,
  name     TEXT NOT NULL DEFAULT '',
  standard INTEGER NOT NULL DEFAULT 0,
  rang     INTEGER,
  PRIMARY KEY (account, id)
);

CREATE TABLE aufgabenordner (
  id       TEXT NOT NULL,
  account  TEXT NOT NULL,
  name     TEXT NOT NULL DEFAULT '',
  standard INTEGER NOT NULL DEFAULT 0,
  rang     INTEGER,
  PRIMARY KEY (account, id)
);

CREATE TABLE notizordner (
  id       TEXT NOT NULL,
  account  TEXT NOT NULL,
  name     TEXT NOT NULL DEFAULT '',
  standard INTEGER NOT NULL DEFAULT 0,
  rang     INTEGER,
  PRIMARY KEY (account, id)
);

CREATE TABLE termine (
  account      TEXT NOT NULL,
  id           TEXT NOT NULL,
  kalender     TEXT NOT NULL DEFAULT '',
  titel        TEXT NOT NULL DEFAULT '',
  beginn_ms    INTEGER NOT NULL,
  ende_ms      INTEGER NOT NULL,
  ende_wirksam INTEGER GENERATED ALWAYS AS (max(ende_ms, beginn_ms + 1)) STORED,
  ganztaegig   INTEGER NOT NULL DEFAULT 0,
  ort          TEXT,
  organisator  TEXT,
  teilnehmer   TEXT NOT NULL DEFAULT '[]',
  wiederholung TEXT,
  extensions   TEXT NOT NULL DEFAULT '{}',
  nachricht    TEXT,                         -- body text
  wiederkennung TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (account, id)
);

CREATE INDEX termine_fenster ON termine (account, ende_wirksam, beginn_ms);
CREATE INDEX termine_wiederkennung ON termine (account, wiederkennung) WHERE wiederkennung <> '';

CREATE TABLE aufgaben (
  account          TEXT NOT NULL,
  id               TEXT NOT NULL,
  ordner           TEXT NOT NULL DEFAULT '',
  titel            TEXT NOT NULL DEFAULT '',
  faellig_ms       INTEGER,
  erledigt         INTEGER NOT NULL DEFAULT 0,
  quelle_nachricht TEXT NOT NULL DEFAULT '', -- '' = none
  extensions       TEXT NOT NULL DEFAULT '{}',
  wiederkennung TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (account, id)
);

CREATE INDEX aufgaben_quelle ON aufgaben (account, quelle_nachricht);
CREATE INDEX aufgaben_wiederkennung ON aufgaben (account, wiederkennung) WHERE wiederkennung <> '';

CREATE TABLE notizen (
  account      TEXT NOT NULL,
  id           TEXT NOT NULL,
  ordner       TEXT NOT NULL DEFAULT '',
  titel        TEXT NOT NULL DEFAULT '',
  text         TEXT NOT NULL DEFAULT '',
  html         TEXT NOT NULL DEFAULT '',
  erstellt_ms  INTEGER NOT NULL,
  geaendert_ms INTEGER NOT NULL,
  wiederkennung TEXT NOT NULL DEFAULT '',
  PRIMARY KEY (account, id)
);

CREATE INDEX notizen_reihe ON notizen (account, geaendert_ms);
CREATE INDEX notizen_wiederkennung ON notizen (account, wiederkennung) WHERE wiederkennung <> '';

-- What providers were asked to make, move or answer, as long as nobody here knows whether they have. See versuche.h.
CREATE TABLE versuche (
  marke   TEXT PRIMARY KEY,                  -- by which the provider finds it: the number of its form, if it has one
  account TEXT NOT NULL,
  inhalte TEXT NOT NULL,                     -- JSON list of what all attempts said
  seit_ms INTEGER NOT NULL
) WITHOUT ROWID;

-- Assistant results and language-model usage -------------------------------------------------------

CREATE TABLE assist_ergebnis (               -- may outlive its message until cleaned out
  account TEXT NOT NULL,
  id      TEXT NOT NULL,
  art     TEXT NOT NULL,
  abdruck TEXT NOT NULL,                     -- "stand" since the step that renames it
  inhalt  TEXT NOT NULL,
  modell  TEXT NOT NULL,
  wann_ms INTEGER NOT NULL,
  PRIMARY KEY (account, id, art)
);

CREATE TABLE llm_verbrauch (
  konto         TEXT NOT NULL,
  anlass        TEXT NOT NULL,
  modell        TEXT NOT NULL,
  eingabe_token INTEGER NOT NULL,
  ausgabe_token INTEGER NOT NULL,
  wann_ms       INTEGER NOT NULL,
  geschaetzt    INTEGER NOT NULL DEFAULT 0   -- the service didn't tell, and the user sees that
);

CREATE INDEX llm_verbrauch_zeit ON llm_verbrauch (wann_ms);

-- Deleting an account removes every row that carries its id (usage rows stay) ------------------------

CREATE TRIGGER accounts_weg AFTER DELETE ON accounts
BEGIN
  DELETE FROM account_settings WHERE account = OLD.id;
  DELETE FROM folders          WHERE account = OLD.id;
  DELETE FROM folder_settings  WHERE account = OLD.id;
  DELETE FROM sync_state       WHERE account = OLD.id;
  DELETE FROM baseline         WHERE account = OLD.id;
  DELETE FROM messages         WHERE account = OLD.id;
  DELETE FROM ordner_stand     WHERE account = OLD.id;
  DELETE FROM kennungen        WHERE account = OLD.id;
  DELETE FROM outbox           WHERE account = OLD.id;
  DELETE FROM embed_queue      WHERE account = OLD.id;
  DELETE FROM anreden          WHERE account = OLD.id;
  DELETE FROM kontakte         WHERE account = OLD.id;
  DELETE FROM kontaktordner    WHERE account = OLD.id;
  DELETE FROM aufgabenordner   WHERE account = OLD.id;
  DELETE FROM notizordner      WHERE account = OLD.id;
  DELETE FROM termine          WHERE account = OLD.id;
  DELETE FROM aufgaben         WHERE account = OLD.id;
  DELETE FROM notizen          WHERE account = OLD.id;
  DELETE FROM versuche         WHERE account = OLD.id;
  DELETE FROM assist_ergebnis  WHERE account = OLD.id;
END;
