-- Work that grew with the mailbox is done once for each message instead.

-- A search for the first letters of a word would visit every word that begins with them.
DROP TABLE mail_fts;
CREATE VIRTUAL TABLE mail_fts USING fts5(
  subject, from_name, from_email, empfaenger, body_text,
  content = 'messages', content_rowid = 'nr',
  tokenize = 'unicode61 remove_diacritics 2', prefix = '3'
);
INSERT OR REPLACE INTO meta (key, value)
SELECT 'volltext_aufbau', MAX(nr) FROM messages HAVING MAX(nr) IS NOT NULL;

CREATE TABLE ordner_stand (                  -- how many messages there are
  account   TEXT NOT NULL,
  folder    TEXT NOT NULL,
  gesamt    INTEGER NOT NULL,
  ungelesen INTEGER NOT NULL,
  PRIMARY KEY (account, folder)
) WITHOUT ROWID;
INSERT INTO ordner_stand
SELECT account, folder, COUNT(*), SUM(is_read = 0) FROM messages GROUP BY account, folder;

CREATE TABLE textindex_offen (               -- what the text index has yet to look at again, in order
  lauf    INTEGER PRIMARY KEY,
  account TEXT NOT NULL,
  id      TEXT NOT NULL
);
INSERT INTO textindex_offen (account, id) SELECT account, id FROM messages ORDER BY nr;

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

CREATE TRIGGER accounts_stand_weg AFTER DELETE ON accounts
BEGIN
  DELETE FROM ordner_stand WHERE account = OLD.id;
END;
