/**
 * How thorough a built-in workflow is. Three levels derive its steps from the shipped definition; at "custom" it
 * runs the one in its slot, which the other levels ignore.
 */

import {
  isHalvoranWorkflowName,
  resolveWorkflowDefinition,
  type WorkflowDefinition,
} from '../types/workflows';
import { WORKFLOW_DEFINITIONS } from '../workflows/builtInDefinitions';
import { applyTuningPreset } from './applyPreset';
import { serializeDefinition } from './serializeDefinition';

export const TUNING_LEVELS = ['efficient', 'standard', 'thorough', 'custom'] as const;
export type TuningLevel = (typeof TUNING_LEVELS)[number];

export function isTuningLevel(value: unknown): value is TuningLevel {
  return TUNING_LEVELS.some((level) => level === value);
}

/** What the workflow runs at a level; null for one of the user's own that holds no definition. */
export function resolveEffectiveDefinition(
  flow: string,
  specJson: string | null | undefined,
  level: TuningLevel,
): WorkflowDefinition | null {
  return isHalvoranWorkflowName(flow) && level !== 'custom'
    ? applyTuningPreset(WORKFLOW_DEFINITIONS[flow], flow, level)
    : resolveWorkflowDefinition(flow, specJson);
}

/** The text that a run at this level keeps. A workflow of the user's own keeps its text as it was written. */
export function materializeForLevel(
  flow: string,
  specJson: string | null | undefined,
  level: TuningLevel,
): string {
  const definition = isHalvoranWorkflowName(flow) && resolveEffectiveDefinition(flow, specJson, level);
  return definition ? serializeDefinition(definition) : (specJson ?? '{}');
}

/** Each agent that a step needs, fan-outs included, and "human" where there is a gate. */
export function definitionAgentKeys(definition: WorkflowDefinition): string[] {
  const steps = definition.phases.flatMap((phase) => phase.steps);
  const all = steps.flatMap((step) => [step, ...(step.fanOut?.inner ?? [])]);
  return [...new Set(all.map((step) => step.agent))];
}
