-- What a job is about stands beside its payload, which may hold a hundred megabytes of attachments. That of mail to be
-- sent or saved is its MIME text, that of an edit the edit as JSON.
ALTER TABLE outbox ADD COLUMN art         TEXT NOT NULL DEFAULT ''; -- a name of core's Auftragsart
ALTER TABLE outbox ADD COLUMN nachricht   TEXT NOT NULL DEFAULT ''; -- the id of the message that an edit changes
ALTER TABLE outbox ADD COLUMN internet_id TEXT NOT NULL DEFAULT ''; -- … and its Message-ID, which no move changes
ALTER TABLE outbox ADD COLUMN betreff     TEXT NOT NULL DEFAULT ''; -- … and its subject
ALTER TABLE outbox ADD COLUMN herkunft    TEXT NOT NULL DEFAULT ''; -- the folder where a moved message stood
ALTER TABLE outbox ADD COLUMN ziel        TEXT NOT NULL DEFAULT ''; -- … and where it goes
CREATE INDEX outbox_nachricht ON outbox (account, nachricht);

ALTER TABLE messages ADD COLUMN internet_id TEXT NOT NULL DEFAULT '';  -- the Message-ID, '' when not known
-- It keeps its row, too, and only gets another id.
CREATE TRIGGER messages_textindex_kennung AFTER UPDATE OF id ON messages WHEN OLD.id IS NOT NEW.id
BEGIN
  INSERT INTO textindex_offen (account, id) VALUES (OLD.account, OLD.id), (NEW.account, NEW.id);
END;
