-- Links runs to their session once more: the chat runs of quick sessions were still created without it.
UPDATE workflow_runs SET session_id = sessions.id
FROM sessions
WHERE sessions.run_id = workflow_runs.id AND workflow_runs.session_id IS NULL;
