-- Names the arm that owns each backlog entity of a side-by-side experiment, so that one arm
-- can neither see nor change what the other one makes.
ALTER TABLE ideas ADD COLUMN experiment_arm TEXT CHECK (experiment_arm IN ('A', 'B'));
ALTER TABLE epics ADD COLUMN experiment_arm TEXT CHECK (experiment_arm IN ('A', 'B'));
ALTER TABLE tasks ADD COLUMN experiment_arm TEXT CHECK (experiment_arm IN ('A', 'B'));

-- Existing entities. Clones of a seed carry no run on their first event, so the experiment's own
-- records name their arm. Each step fills only what the steps before it left open.
UPDATE ideas SET experiment_arm = 'A'
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL
  AND id IN (SELECT seed_idea_clone_a_id FROM experiments);

UPDATE ideas SET experiment_arm = 'B'
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL
  AND id IN (SELECT seed_idea_clone_b_id FROM experiments);

UPDATE tasks SET experiment_arm =
  (SELECT arm FROM experiment_seed_tasks WHERE clone_task_id = tasks.id)
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL;

-- What an arm's own agent created: the arm of the first run of this experiment that touched it.
UPDATE ideas SET experiment_arm = (
  SELECT run.experiment_arm
  FROM entity_events event JOIN workflow_runs run ON run.id = event.run_id
  WHERE event.entity_type = 'idea' AND event.entity_id = ideas.id
    AND run.experiment_id = ideas.experiment_id AND run.experiment_arm IS NOT NULL
  ORDER BY event.seq LIMIT 1)
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL;

UPDATE epics SET experiment_arm = (
  SELECT run.experiment_arm
  FROM entity_events event JOIN workflow_runs run ON run.id = event.run_id
  WHERE event.entity_type = 'epic' AND event.entity_id = epics.id
    AND run.experiment_id = epics.experiment_id AND run.experiment_arm IS NOT NULL
  ORDER BY event.seq LIMIT 1)
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL;

UPDATE tasks SET experiment_arm = (
  SELECT run.experiment_arm
  FROM entity_events event JOIN workflow_runs run ON run.id = event.run_id
  WHERE event.entity_type = 'task' AND event.entity_id = tasks.id
    AND run.experiment_id = tasks.experiment_id AND run.experiment_arm IS NOT NULL
  ORDER BY event.seq LIMIT 1)
WHERE experiment_id IS NOT NULL AND experiment_arm IS NULL;
