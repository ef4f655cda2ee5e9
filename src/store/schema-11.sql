-- Messages that are gone under their id, without a word of what they said. Another device may only have moved them: what
-- names them by the old id, such as a task or a letter that was begun, leads to the new one after another start, too.
CREATE TABLE vermisste (
  nr          INTEGER PRIMARY KEY,
  account     TEXT NOT NULL,
  id          TEXT NOT NULL,
  internet_id TEXT NOT NULL,
  ordner      TEXT NOT NULL, -- where it stood
  eingang     INTEGER NOT NULL
);
CREATE INDEX vermisste_id ON vermisste (account, id);
CREATE INDEX vermisste_internet_id ON vermisste (account, internet_id);
CREATE TRIGGER accounts_vermisste AFTER DELETE ON accounts
BEGIN
  DELETE FROM vermisste WHERE account = OLD.id;
END;
