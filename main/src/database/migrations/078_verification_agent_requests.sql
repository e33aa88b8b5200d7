-- Opens the verification queue to a verifying agent. It gets a composed task, answers with a report,
-- and works on a snapshot of one commit. delivery_state is written with the verdict and says whether
-- all of its receivers have it. A second request with the same enqueue_key is not queued, unless the
-- first was canceled.
ALTER TABLE verification_requests ADD COLUMN task_json TEXT;
ALTER TABLE verification_requests ADD COLUMN report_json TEXT;
ALTER TABLE verification_requests ADD COLUMN delivery_state TEXT;
ALTER TABLE verification_requests ADD COLUMN snapshot_sha TEXT;
ALTER TABLE verification_requests ADD COLUMN enqueue_key TEXT;
