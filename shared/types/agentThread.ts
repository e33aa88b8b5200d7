/** A turn of the assistant runs under this prefix and its thread's id, where a run would have its own id. */
export const AGENT_THREAD_SPAWN_PREFIX = 'agent:';

export function isAgentThreadSpawnId(
  value: unknown,
): value is `${typeof AGENT_THREAD_SPAWN_PREFIX}${string}` {
  return (
    typeof value === 'string' &&
    value.startsWith(AGENT_THREAD_SPAWN_PREFIX) &&
    value.length > AGENT_THREAD_SPAWN_PREFIX.length
  );
}
