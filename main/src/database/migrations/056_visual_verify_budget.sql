-- Caps the paid calls to a vision judge per project, NULL being no cap, and counts them per request.
ALTER TABLE projects ADD COLUMN visual_verify_budget_calls INTEGER;
ALTER TABLE verification_requests ADD COLUMN judge_calls_used INTEGER NOT NULL DEFAULT 0;
