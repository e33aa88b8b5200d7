/**
 * A refusal names its operation. RPC routers look for "not found", "run history", "already exists", "reserved",
 * "not a built-in" and "invalid runtime mix" in it, so no other refusal may hold those words.
 */
export function refusal(operation: string, reason: string): Error {
  return new Error(`WorkflowRegistry.${operation}: ${reason}`);
}
