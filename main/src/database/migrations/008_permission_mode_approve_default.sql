-- Sessions and projects that never chose a permission mode ask for approval.
UPDATE sessions SET permission_mode = 'approve' WHERE permission_mode IS NULL;
UPDATE projects SET default_permission_mode = 'approve' WHERE default_permission_mode IS NULL;
