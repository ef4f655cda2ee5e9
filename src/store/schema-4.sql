-- New appointments, contacts, tasks and notes of which nobody knows yet whether the provider has them.
CREATE TABLE neuanlagen (
  marke    TEXT PRIMARY KEY,   -- by which the provider finds the entry
  account  TEXT NOT NULL,
  abdruck  TEXT NOT NULL,      -- fingerprint of what the user entered
  UNIQUE (account, abdruck)
) WITHOUT ROWID;
CREATE TRIGGER accounts_weg_neuanlagen AFTER DELETE ON accounts
BEGIN
  DELETE FROM neuanlagen WHERE account = OLD.id;
END;
