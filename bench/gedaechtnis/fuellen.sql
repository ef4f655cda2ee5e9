-- 20,000 messages and 5,000 facts in one topic.
CREATE TEMP TABLE worte(nr INTEGER PRIMARY KEY, wort TEXT);
WITH RECURSIVE z(i) AS (SELECT 0 UNION ALL SELECT i+1 FROM z WHERE i<4999)
  INSERT INTO worte SELECT i, lower(hex(randomblob(3)))||'wort' FROM z;
WITH RECURSIVE z(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM z WHERE i<20000)
  INSERT INTO nachrichten(id,rolle,text,zeit,gespraech)
  SELECT i, CASE i%2 WHEN 1 THEN 'nutzer' ELSE 'assistent' END,
    (SELECT group_concat(wort,' ') FROM worte WHERE nr BETWEEN (i*37)%4900 AND (i*37)%4900+60)||' Angebot', i, 1
  FROM z;
INSERT INTO gedaechtnis_faeden(id,gespraech,titel) SELECT nr+1, 1, 'Faden '||nr FROM worte WHERE nr<100;
INSERT INTO gedaechtnis_zuordnung SELECT id, id%100+1, 0.9 FROM nachrichten WHERE rolle='nutzer';
INSERT INTO gedaechtnis_erinnerungen(id,gespraech,faden,schluessel,aktuell)
  SELECT nr+1, 1, nr%100+1, wort||'/wert'||nr, nr+1 FROM worte;
INSERT INTO gedaechtnis_versionen(id,erinnerung,nummer,text,beleg,zitat,quelle,zeit)
  SELECT nr+1, nr+1, 1, 'Der Wert von '||wort||' ist '||nr, nr*4+1, 'Angebot', 'KI-Ableitung: m', nr FROM worte;
INSERT INTO gedaechtnis_abschnitte(gespraech,von,bis,inhalt,quelle_hash,modell,zeit)
  SELECT 1, nr*40+1, nr*40+40, '{"zusammenfassung":"Es ging um '||wort||'","behandelteNachrichten":[],"notizen":[]}',
    '', 'm', nr FROM worte WHERE nr<495;
DROP TABLE worte;
