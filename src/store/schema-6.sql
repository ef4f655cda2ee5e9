-- Last, behind the large columns: only who opens a draft reads it. Drafts are read once more for it.
ALTER TABLE messages ADD COLUMN bcc_liste TEXT NOT NULL DEFAULT '[]';
DELETE FROM sync_state WHERE (account, collection) IN (SELECT account, id FROM folders WHERE role = 'drafts');

-- The run of the program in which the entry was made; NULL: its outcome is open.
ALTER TABLE neuanlagen ADD COLUMN erledigt TEXT;

-- Of HTML mail from Microsoft 365 only the preview was kept as text. The rest is made from the HTML, see kurztexte.cpp.
INSERT OR REPLACE INTO meta (key, value)
SELECT 'kurztexte', MAX(nr) FROM messages HAVING MAX(nr) IS NOT NULL;
