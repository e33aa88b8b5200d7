-- replay: never
-- Writes out the runtime that Claude sessions and runs have had through their substrate, so that
-- readers need not derive it.
UPDATE sessions SET agent_runtime =
  CASE substrate WHEN 'interactive' THEN 'claude-interactive' ELSE 'claude-sdk' END
WHERE agent_provider = 'claude';

UPDATE workflow_runs SET agent_runtime =
  CASE substrate WHEN 'interactive' THEN 'claude-interactive' ELSE 'claude-sdk' END
WHERE agent_provider = 'claude';
