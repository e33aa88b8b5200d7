-- Whether an agent is waiting for the answer right now. It may have hung up, and the approval stays.
ALTER TABLE approvals ADD COLUMN awaited INTEGER NOT NULL DEFAULT 1;
