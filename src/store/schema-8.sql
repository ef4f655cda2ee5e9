-- What a form held when it was first saved, then what the provider took; NULL: the entry came from no form, and its fingerprint is that of its
-- content. Forms outlive the program, so their marks stay when they are settled, until many newer ones are there.
ALTER TABLE neuanlagen ADD COLUMN stand TEXT;
ALTER TABLE neuanlagen ADD COLUMN nr INTEGER;
