-- Forgets that phone apps could not be verified here. The rules for it have changed, and the next
-- request looks again.
DELETE FROM verify_capability_state WHERE modality = 'mobile';
