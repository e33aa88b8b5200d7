-- Codex reports a turn's whole diff again with every change. Only the last report of a turn is kept,
-- as it is when new ones are stored. An event that is not valid JSON is left alone.
DELETE FROM raw_events WHERE id IN (
  SELECT id FROM (
    SELECT id, row_number() OVER (
      PARTITION BY
        run_id,
        json_extract(payload_json, '$.params.threadId'),
        json_extract(payload_json, '$.params.turnId')
      ORDER BY id DESC
    ) AS age
    FROM raw_events
    WHERE event_type = 'codex_app_server_notification'
      AND CASE WHEN json_valid(payload_json)
        THEN json_extract(payload_json, '$.method') = 'turn/diff/updated' END
  )
  WHERE age > 1
);
