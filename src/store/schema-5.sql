-- Some services don't tell what a call has used. Then it is estimated, and the user sees that.
ALTER TABLE llm_verbrauch ADD COLUMN geschaetzt INTEGER NOT NULL DEFAULT 0;
