-- A hundred messages go into the full-text table together at the end of their transaction. One by one, each of
-- them would cost several times as much: SQLite has the table write all it has gathered before every statement
-- with triggers.
CREATE TABLE volltext_neu (                  -- messages that are still to go in; empty between transactions
  nr INTEGER PRIMARY KEY
);

DROP TRIGGER messages_fts_neu;
CREATE TRIGGER messages_fts_neu AFTER INSERT ON messages
WHEN NEW.nr > COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)
BEGIN
  INSERT OR IGNORE INTO volltext_neu (nr) VALUES (NEW.nr);
END;

DROP TRIGGER messages_fts_weg;
CREATE TRIGGER messages_fts_weg AFTER DELETE ON messages
WHEN OLD.nr > COALESCE((SELECT CAST(value AS INTEGER) FROM meta WHERE key = 'volltext_aufbau'), 0)
BEGIN
  INSERT INTO mail_fts (mail_fts, rowid, subject, from_name, from_email, empfaenger, body_text)
  SELECT 'delete', OLD.nr, OLD.subject, OLD.from_name, OLD.from_email, OLD.empfaenger, OLD.body_text
  WHERE NOT EXISTS (SELECT 1 FROM volltext_neu WHERE nr = OLD.nr);
  DELETE FROM volltext_neu WHERE nr = OLD.nr;
END;

DROP TRIGGER messages_fts_neuer_text;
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

-- Merging less often takes a third of the work off every new message, and searches are as quick.
INSERT INTO mail_fts (mail_fts, rank) VALUES ('automerge', 16);
