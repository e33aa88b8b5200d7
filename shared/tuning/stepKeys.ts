/** Where a step stands in a definition: "phase/step", or "phase/step/inner/step" in the chain of a fan-out. */
import type { WorkflowDefinition } from '../types/workflows';

export function stepKey(phaseId: string, stepId: string, innerId?: string): string {
  return innerId === undefined ? `${phaseId}/${stepId}` : `${phaseId}/${stepId}/inner/${innerId}`;
}

/** Null for a key that addresses nothing in any definition. */
export function parseStepKey(key: string): { phaseId: string; stepId: string; innerId?: string } | null {
  const [, phaseId, stepId, innerId] = /^([^/]+)\/([^/]+)(?:\/inner\/([^/]+))?$/.exec(key) ?? [];
  if (phaseId === undefined || stepId === undefined) return null;
  return innerId === undefined ? { phaseId, stepId } : { phaseId, stepId, innerId };
}

export function definitionHasStepKey(definition: WorkflowDefinition, key: string): boolean {
  const address = parseStepKey(key);
  const phase = definition.phases.find(({ id }) => id === address?.phaseId);
  const step = phase?.steps.find(({ id }) => id === address?.stepId);
  if (!step || address?.innerId === undefined) return step !== undefined;
  return step.fanOut?.inner.some(({ id }) => id === address.innerId) ?? false;
}
