/** Whether a panel's stored custom state names the folder it works in. */
export function hasCwdString(state: unknown): state is { cwd: string } {
  return (
    typeof state === 'object' &&
    state !== null &&
    'cwd' in state &&
    typeof state.cwd === 'string' &&
    state.cwd !== ''
  );
}
