-- Whom the user has written to, from whatever program. To read all sent mail for it would hold up every letter.
ALTER TABLE adressen_bekannt ADD COLUMN angeschrieben INTEGER NOT NULL DEFAULT 0;
DELETE FROM meta WHERE key = 'adressen_nachgetragen';
