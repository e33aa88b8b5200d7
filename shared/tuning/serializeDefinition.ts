import type { WorkflowDefinition } from '../types/workflows';
import { isRecord } from '../utils/isRecord';

/** One text for one definition, whatever the order of its members, so that equal ones have equal hashes. */
export function serializeDefinition(definition: WorkflowDefinition): string {
  return JSON.stringify(withSortedKeys(definition));
}

function withSortedKeys(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withSortedKeys);
  if (!isRecord(value)) return value;
  const names = Object.keys(value).toSorted();
  return Object.fromEntries(names.map((name) => [name, withSortedKeys(value[name])]));
}
