-- Lets an idea carry images: a JSON list that names the files. The files stay on disk.
ALTER TABLE ideas ADD COLUMN attachments TEXT;
