-- People pause after four letters, too, and thousands of words may begin with them. The store takes some 4 %
-- longer for a message in exchange.
DROP TABLE mail_fts;
CREATE VIRTUAL TABLE mail_fts USING fts5(
  subject, from_name, from_email, empfaenger, body_text,
  content = 'messages', content_rowid = 'nr',
  tokenize = 'unicode61 remove_diacritics 2', prefix = '3 4'
);
INSERT OR REPLACE INTO meta (key, value)
SELECT 'volltext_aufbau', MAX(nr) FROM messages HAVING MAX(nr) IS NOT NULL;
