-- Brings back the stage "In development". The orchestrator moves a task there while a run works
-- on it. A board that has a stage at position 7 keeps it.
INSERT OR IGNORE INTO board_stages (
  id, board_id, label, color_oklch, hint, position, write_policy, is_terminal, hidden_by_default
)
SELECT
  'stage-' || id || '-7', id, 'In development', 'oklch(0.63 0.16 45)',
  'Pulled into a live session', 7, 'derived', 0, 0
FROM boards;
