-- Deletes events that are no longer stored and fill over half of an older log: second copies of
-- Codex notifications, and the pieces of streamed texts whose finished form is stored beside them.
DELETE FROM raw_events WHERE event_type IN ('agent_unknown', 'stream_event');

-- Reading a payload that is not JSON is an error, and one such row would stop every start.
DELETE FROM raw_events
WHERE event_type = 'codex_app_server_notification'
  AND CASE WHEN json_valid(payload_json) THEN json_extract(payload_json, '$.method') END
    IN ('item/commandExecution/outputDelta', 'item/agentMessage/delta');
