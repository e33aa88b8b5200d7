/**
 * Whether an id is that of a workflow run. A run is the panel and the session of its own agents, and has a row in
 * neither table.
 */
export function isHalvoranRunId(id: unknown): id is string {
  return typeof id === 'string' && /^[0-9a-f]{32}$/i.test(id);
}
