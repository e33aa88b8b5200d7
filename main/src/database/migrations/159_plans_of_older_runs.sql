-- The plans of runs that are older than their approval count as approved, as their tasks do.
UPDATE workflow_runs SET plan_approved_at = (
  SELECT MIN(task.approved_at) FROM entity_events event JOIN tasks task ON task.id = event.entity_id
  WHERE event.run_id = workflow_runs.id AND event.entity_type = 'task' AND event.kind = 'created'
)
WHERE plan_approved_at IS NULL AND status = 'completed'
  AND workflow_id IN (SELECT id FROM workflows WHERE name = 'planner');
