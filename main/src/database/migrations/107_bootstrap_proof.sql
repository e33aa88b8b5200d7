-- Marks a verification that only proves a new runbook and says nothing about the lane it ran in.
ALTER TABLE verification_requests ADD COLUMN bootstrap_proof INTEGER NOT NULL DEFAULT 0;

-- Who worked the runbook out: 'setup-flow' or 'learned'. Null means that nobody noted it.
ALTER TABLE verify_runbook_local ADD COLUMN origin TEXT;
