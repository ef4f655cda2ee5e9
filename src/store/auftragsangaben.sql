-- Jobs of earlier versions told their kind by the beginning of their mark and all else in JSON.
UPDATE outbox SET art = CASE
    WHEN client_token GLOB 'qd-entwurf-*' THEN 'SaveDraft'
    WHEN client_token GLOB 'qd-*' THEN 'Send'
    WHEN client_token GLOB 'ersetzt-*' THEN 'DropDraft'
    WHEN client_token GLOB 'lese-*' THEN 'MarkRead'
    WHEN client_token GLOB 'stern-*' THEN 'Flag'
    WHEN client_token GLOB 'antwort-*' THEN 'MarkAnswered'
    WHEN client_token GLOB 'etikett-*' THEN 'SetCategories'
    WHEN payload GLOB '{"Delete":*' THEN 'Delete'
    ELSE 'Move' END
WHERE art = '';
UPDATE outbox SET payload = COALESCE(payload ->> '$.Send.raw_mime', payload ->> '$.SaveDraft.raw_mime', payload)
WHERE art IN ('Send', 'SaveDraft') AND payload GLOB '{"S*' AND json_valid(payload);
UPDATE outbox SET (nachricht, betreff, ziel) = (
    COALESCE(payload ->> ('$.' || art || '.id'), ''),
    COALESCE(payload ->> ('$.' || art || '.betreff'), (SELECT subject FROM messages
      WHERE account = outbox.account AND id = payload ->> ('$.' || art || '.id')), ''),
    COALESCE(payload ->> '$.Move.to', ''))
WHERE nachricht = '' AND art NOT IN ('Send', 'SaveDraft') AND done_at IS NULL AND json_valid(payload);
-- Of a finished job that gave the message another id, only the old one was left.
UPDATE outbox SET nachricht = payload, payload = ''
WHERE nachricht = '' AND art NOT IN ('Send', 'SaveDraft') AND done_at IS NOT NULL;
