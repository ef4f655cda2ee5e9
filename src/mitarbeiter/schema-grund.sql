CREATE TABLE IF NOT EXISTS meta(id TEXT PRIMARY KEY, wert TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS nachrichten(
  id INTEGER PRIMARY KEY, rolle TEXT NOT NULL, text TEXT NOT NULL, zeit INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS wissen(
  id INTEGER PRIMARY KEY,
  art TEXT NOT NULL,  -- "regel" or "erinnerung"
  text TEXT NOT NULL,
  quelle TEXT NOT NULL,
  zeit INTEGER NOT NULL);
-- What the assistant has seen or made itself, so that it is no event again.
CREATE TABLE IF NOT EXISTS gesehen(
  art TEXT NOT NULL, konto TEXT NOT NULL, id TEXT NOT NULL, PRIMARY KEY(art, konto, id));
CREATE TABLE IF NOT EXISTS arbeit(
  id INTEGER PRIMARY KEY,
  art TEXT NOT NULL,
  inhalt TEXT NOT NULL,  -- JSON
  status TEXT NOT NULL DEFAULT 'wartet',
  zeit INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS aktionen(
  id INTEGER PRIMARY KEY,
  arbeit INTEGER NOT NULL,
  werkzeug TEXT NOT NULL,
  argumente TEXT NOT NULL,  -- JSON
  status TEXT NOT NULL,
  ergebnis TEXT,  -- JSON
  zeit INTEGER NOT NULL);
CREATE INDEX IF NOT EXISTS arbeit_status ON arbeit(status, id);
-- Model calls by day (UTC).
CREATE TABLE IF NOT EXISTS verbrauch(tag INTEGER PRIMARY KEY, aufrufe INTEGER NOT NULL DEFAULT 0);
CREATE TABLE IF NOT EXISTS gespraeche(
  id INTEGER PRIMARY KEY, titel TEXT NOT NULL, zeit INTEGER NOT NULL, archiviert INTEGER NOT NULL DEFAULT 0);
INSERT OR IGNORE INTO gespraeche(id, titel, zeit) VALUES (1, 'Allgemein', 0);
