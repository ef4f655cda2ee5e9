-- With 16 parts of a size the full-text table merged them all within one small change, and others had to wait for up
-- to a second to write. Left alone until there are more, it does so in small steps.
INSERT INTO mail_fts (mail_fts, rank) VALUES ('crisismerge', 64);
