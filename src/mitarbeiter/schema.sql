-- The tables of mitarbeiter.db. Runs whenever the program first opens the file, for one that was rescued may lack rows.
-- Whoever changes something here counts `fassung` up in schema.cpp: so files of earlier builds get it, too. A new column
-- comes last in its table and has a default.

CREATE TABLE IF NOT EXISTS meta(id TEXT PRIMARY KEY, wert TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS nachrichten(
  id INTEGER PRIMARY KEY,
  rolle TEXT NOT NULL,
  text TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  gespraech INTEGER NOT NULL DEFAULT 1,
  arbeit INTEGER NOT NULL DEFAULT 0,
  frage INTEGER NOT NULL DEFAULT 0,
  vom_modell INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS wissen(
  id INTEGER PRIMARY KEY,
  art TEXT NOT NULL,  -- "regel" or "erinnerung"
  text TEXT NOT NULL,
  quelle TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  gespraech INTEGER NOT NULL DEFAULT 0);
-- What the assistant has seen or made itself, so that it is no event again.
CREATE TABLE IF NOT EXISTS gesehen(
  art TEXT NOT NULL, konto TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY(art, konto, id));
CREATE TABLE IF NOT EXISTS arbeit(
  id INTEGER PRIMARY KEY,
  art TEXT NOT NULL,
  inhalt TEXT NOT NULL,  -- JSON
  status TEXT NOT NULL DEFAULT 'wartet',
  zeit INTEGER NOT NULL,
  gespraech INTEGER NOT NULL DEFAULT 1,
  frage INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS aktionen(
  id INTEGER PRIMARY KEY,
  arbeit INTEGER NOT NULL,
  werkzeug TEXT NOT NULL,
  argumente TEXT NOT NULL,  -- JSON
  status TEXT NOT NULL,
  ergebnis TEXT,  -- JSON
  zeit INTEGER NOT NULL,
  gespraech INTEGER NOT NULL DEFAULT 1,
  gefragt INTEGER NOT NULL DEFAULT 0);
CREATE INDEX IF NOT EXISTS arbeit_status ON arbeit(status, id);
-- Finished jobs that still hold calls of tools or news.
CREATE INDEX IF NOT EXISTS arbeit_voll ON arbeit(id) WHERE status IN
  ('erledigt','fehler','abgebrochen','unterbrochen','abgelaufen') AND
  (instr(inhalt,'"argumente":') OR instr(inhalt,'"inhalt":'));
-- Some builds called it so, and their files may come here by a rescue.
UPDATE arbeit SET status='fehler' WHERE status='gescheitert';
-- Model calls by day (UTC).
CREATE TABLE IF NOT EXISTS verbrauch(tag INTEGER PRIMARY KEY, aufrufe INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS gespraeche(
  id INTEGER PRIMARY KEY, titel TEXT NOT NULL, zeit INTEGER NOT NULL, archiviert INTEGER NOT NULL DEFAULT 0);
INSERT OR IGNORE INTO gespraeche(id, titel, zeit) VALUES (1, 'Allgemein', 0);

-- A topic groups conversations that share one memory.
CREATE TABLE IF NOT EXISTS gedaechtnis_themen(id INTEGER PRIMARY KEY, titel TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS gespraech_themen(gespraech INTEGER PRIMARY KEY, thema INTEGER NOT NULL);
INSERT OR IGNORE INTO gedaechtnis_themen(id, titel) SELECT id, titel FROM gespraeche;
INSERT OR IGNORE INTO gespraech_themen SELECT id, id FROM gespraeche;

-- Compacted sections of conversations, and objects taken out of long dialogues.
CREATE TABLE IF NOT EXISTS gedaechtnis_abschnitte(
  id INTEGER PRIMARY KEY,
  gespraech INTEGER NOT NULL,
  von INTEGER NOT NULL,
  bis INTEGER NOT NULL,
  inhalt TEXT NOT NULL,
  quelle_hash TEXT NOT NULL,
  modell TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  gesperrt INTEGER NOT NULL DEFAULT 0,
  UNIQUE(gespraech, von, bis));
CREATE INDEX IF NOT EXISTS gedaechtnis_abschnitt_ort ON gedaechtnis_abschnitte(gespraech,bis);
-- Every fact is compared with the locked sections, of which there are hardly any.
CREATE INDEX IF NOT EXISTS gedaechtnis_abschnitt_gesperrt ON gedaechtnis_abschnitte(gespraech,von,bis)
  WHERE gesperrt=1;
CREATE TABLE IF NOT EXISTS gedaechtnis_objekte(
  id INTEGER PRIMARY KEY,
  gespraech INTEGER NOT NULL,
  arbeit INTEGER NOT NULL,
  position INTEGER NOT NULL,
  inhalt TEXT NOT NULL,
  hash TEXT NOT NULL,
  UNIQUE(arbeit, position, hash));

CREATE VIRTUAL TABLE IF NOT EXISTS gedaechtnis_suche USING fts5(
  text,content='nachrichten',content_rowid='id',tokenize='unicode61');

-- What the memory asks about messages without reading their texts.
CREATE INDEX IF NOT EXISTS nachricht_ort ON nachrichten(gespraech,id,rolle,zeit,arbeit);

-- Cards without a decision, looked for with every state that a page asks for.
CREATE INDEX IF NOT EXISTS aktion_unentschieden ON aktionen(arbeit) WHERE status IN ('freigabe','abgelaufen');

-- Threads of a topic and the facts in them.
CREATE TABLE IF NOT EXISTS gedaechtnis_faeden(
  id INTEGER PRIMARY KEY, gespraech INTEGER NOT NULL, titel TEXT NOT NULL, UNIQUE(gespraech, titel));
CREATE TABLE IF NOT EXISTS gedaechtnis_zuordnung(
  nachricht INTEGER NOT NULL, faden INTEGER NOT NULL, sicherheit REAL NOT NULL, PRIMARY KEY(nachricht, faden));
CREATE INDEX IF NOT EXISTS gedaechtnis_zuordnung_faden ON gedaechtnis_zuordnung(faden,nachricht);
CREATE TABLE IF NOT EXISTS gedaechtnis_erinnerungen(
  id INTEGER PRIMARY KEY,
  gespraech INTEGER NOT NULL,
  faden INTEGER NOT NULL,
  schluessel TEXT NOT NULL,
  aktuell INTEGER NOT NULL DEFAULT 0,  -- the version in force, 0 = none
  gesperrt INTEGER NOT NULL DEFAULT 0,
  UNIQUE(gespraech, schluessel));
CREATE TABLE IF NOT EXISTS gedaechtnis_versionen(
  id INTEGER PRIMARY KEY,
  erinnerung INTEGER NOT NULL,
  nummer INTEGER NOT NULL,
  text TEXT NOT NULL,
  beleg INTEGER NOT NULL,  -- the message that the quotation is from
  zitat TEXT NOT NULL,
  quelle TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  UNIQUE(erinnerung, nummer));
CREATE TABLE IF NOT EXISTS gedaechtnis_konflikte(
  id INTEGER PRIMARY KEY,
  erinnerung INTEGER NOT NULL,
  alt INTEGER NOT NULL,
  neu INTEGER NOT NULL,
  grund TEXT NOT NULL,
  status TEXT NOT NULL DEFAULT 'offen',  -- or "geklärt"
  zeit INTEGER NOT NULL,
  UNIQUE(erinnerung, neu));
CREATE TABLE IF NOT EXISTS gedaechtnis_analysen(nachricht INTEGER PRIMARY KEY, zeit INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS gedaechtnis_vektoren(
  raum TEXT NOT NULL,
  version INTEGER NOT NULL,
  hash TEXT NOT NULL,
  breite INTEGER NOT NULL,
  vektor TEXT NOT NULL,
  PRIMARY KEY(raum, version));

-- Every state of a rule or memory; gone with it.
CREATE TABLE IF NOT EXISTS wissen_versionen(
  version INTEGER PRIMARY KEY,
  id INTEGER NOT NULL,
  art TEXT NOT NULL,
  text TEXT NOT NULL,
  quelle TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  gespraech INTEGER NOT NULL,
  vorgang TEXT NOT NULL);
INSERT INTO wissen_versionen(id, art, text, quelle, zeit, gespraech, vorgang)
  SELECT id, art, text, quelle, zeit, gespraech, 'übernommen' FROM wissen w
  WHERE NOT EXISTS(SELECT 1 FROM wissen_versionen v WHERE v.id = w.id);
CREATE TRIGGER IF NOT EXISTS wissen_version_neu AFTER INSERT ON wissen BEGIN
  INSERT INTO wissen_versionen(id, art, text, quelle, zeit, gespraech, vorgang)
    VALUES (new.id, new.art, new.text, new.quelle, new.zeit, new.gespraech, 'angelegt'); END;
CREATE TRIGGER IF NOT EXISTS wissen_version_aendern AFTER UPDATE ON wissen BEGIN
  INSERT INTO wissen_versionen(id, art, text, quelle, zeit, gespraech, vorgang)
    VALUES (new.id, new.art, new.text, new.quelle, new.zeit, new.gespraech, 'geändert'); END;
CREATE TRIGGER IF NOT EXISTS wissen_version_weg AFTER DELETE ON wissen BEGIN
  DELETE FROM wissen_versionen WHERE id=old.id; END;
CREATE INDEX IF NOT EXISTS gedaechtnis_version_ort ON gedaechtnis_versionen(erinnerung,id);
CREATE INDEX IF NOT EXISTS wissen_version_ort ON wissen_versionen(id,version);
CREATE INDEX IF NOT EXISTS gedaechtnis_konflikt_ort ON gedaechtnis_konflikte(erinnerung,status);

-- Care of facts, and the journal from which a change can be undone.
CREATE TABLE IF NOT EXISTS gedaechtnis_pflege(
  erinnerung INTEGER PRIMARY KEY,
  wichtig INTEGER NOT NULL DEFAULT 0,
  gueltig_bis INTEGER,
  intervall INTEGER NOT NULL DEFAULT 30,  -- days
  referenz TEXT,
  stand TEXT NOT NULL DEFAULT '',  -- of the connection when the reference was stored
  geprueft INTEGER,
  version INTEGER NOT NULL DEFAULT 0,
  zugeordnet INTEGER NOT NULL DEFAULT 0,
  status TEXT NOT NULL DEFAULT 'ungeprueft',
  hinweis TEXT NOT NULL DEFAULT '');
CREATE TABLE IF NOT EXISTS gedaechtnis_faden_alias(quelle INTEGER PRIMARY KEY, ziel INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS gedaechtnis_pflege_protokoll(
  id INTEGER PRIMARY KEY,
  gespraech INTEGER NOT NULL,
  revision INTEGER NOT NULL,
  art TEXT NOT NULL,
  vorher TEXT NOT NULL,
  zeit INTEGER NOT NULL,
  rueckgaengig INTEGER NOT NULL DEFAULT 0);

-- Retention and deletion.
CREATE TABLE IF NOT EXISTS gedaechtnis_aufbewahrung(
  thema INTEGER PRIMARY KEY, aktiv INTEGER NOT NULL, tage INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS gedaechtnis_aktivitaet(gespraech INTEGER PRIMARY KEY, zeit INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS gedaechtnis_bereinigt(
  gespraech INTEGER PRIMARY KEY, bis INTEGER NOT NULL, zeit INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS gedaechtnis_entfernt(art TEXT NOT NULL, id INTEGER NOT NULL, PRIMARY KEY(art, id));
CREATE TABLE IF NOT EXISTS gedaechtnis_loeschvorschau(
  marke TEXT PRIMARY KEY,
  gespraech INTEGER NOT NULL,
  thema INTEGER NOT NULL,
  abdruck TEXT NOT NULL,
  ablauf INTEGER NOT NULL,
  ergebnis TEXT);

-- The word index leaves out what was cleaned up.
CREATE TRIGGER IF NOT EXISTS gedaechtnis_suche_neu AFTER INSERT ON nachrichten BEGIN
INSERT INTO gedaechtnis_suche(rowid,text) SELECT new.id,new.text WHERE new.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE gespraech=new.gespraech),0); END;
CREATE TRIGGER IF NOT EXISTS gedaechtnis_suche_weg AFTER DELETE ON nachrichten BEGIN
INSERT INTO gedaechtnis_suche(gedaechtnis_suche,rowid,text) SELECT 'delete',old.id,old.text WHERE old.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE gespraech=old.gespraech),0); END;
CREATE TRIGGER IF NOT EXISTS gedaechtnis_suche_aendern AFTER UPDATE OF text ON nachrichten BEGIN
INSERT INTO gedaechtnis_suche(gedaechtnis_suche,rowid,text) SELECT 'delete',old.id,old.text WHERE old.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE gespraech=old.gespraech),0);
INSERT INTO gedaechtnis_suche(rowid,text) SELECT new.id,new.text WHERE new.id>coalesce((SELECT bis FROM gedaechtnis_bereinigt WHERE gespraech=new.gespraech),0); END;
