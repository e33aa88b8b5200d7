/**
 * The older permission mode of a session: whether its tool calls ask for approval at all. The four-valued
 * agent permission mode, which decides call by call, is another setting.
 */
export type LegacyPermissionMode = 'approve' | 'ignore';

export const DEFAULT_PERMISSION_MODE: LegacyPermissionMode = 'approve';
