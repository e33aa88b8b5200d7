/** Which tool calls an agent may make without asking. Decided call by call, and changeable at any time. */
export const PERMISSION_MODES = ['default', 'acceptEdits', 'auto', 'dontAsk'] as const;
export type PermissionMode = (typeof PERMISSION_MODES)[number];

export function isPermissionMode(value: unknown): value is PermissionMode {
  return PERMISSION_MODES.some((mode) => mode === value);
}

/**
 * The older permission mode of a session: whether its tool calls ask for approval at all. "ignore" outranks
 * the mode above.
 */
export type LegacyPermissionMode = 'approve' | 'ignore';

export const DEFAULT_PERMISSION_MODE: LegacyPermissionMode = 'approve';
