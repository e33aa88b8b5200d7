-- Whether the user trusts the permissions that the project's own agent settings grant. 'trusted' is
-- the only yes, and null means that nobody has asked yet.
ALTER TABLE projects ADD COLUMN permission_trust TEXT;
