-- The branch that receives the work. By the next start the project may have another one checked out.
ALTER TABLE landings_under_way ADD COLUMN target TEXT NOT NULL DEFAULT 'main';
