/*
 * Gives a workflow definition the steps and agent settings of one tuning level. It clones the
 * definition first, and the helpers then write into that clone: steps are removed, those left are
 * patched, and agents get their pins and added instructions. Where the flow and level have no
 * preset, the clone comes back as it was.
 */
import type { FanOutInnerStep, WorkflowDefinition, WorkflowStep } from '../types/workflows';
import { withoutAbsent } from '../utils/withoutAbsent';
import { getTuningPreset, type TuningPreset } from './presets';
import { stepKey } from './stepKeys';
import type { TuningLevel } from './tuningLevels';

/** A changed copy; the definition itself is never touched. Doing it twice changes nothing more. */
export function applyTuningPreset(
  definition: WorkflowDefinition,
  flow: string,
  level: TuningLevel,
): WorkflowDefinition {
  const tuned = structuredClone(definition);
  const preset = getTuningPreset(flow, level);
  if (preset) {
    removeSteps(tuned, new Set(preset.removeSteps));
    patchSteps(tuned, preset);
    configureAgents(tuned, preset);
  }
  return tuned;
}

function removeSteps(definition: WorkflowDefinition, removed: ReadonlySet<string>): void {
  for (const phase of definition.phases) {
    phase.steps = remaining(phase.steps, (step) => removed.has(stepKey(phase.id, step.id)));
    for (const { id, fanOut } of phase.steps) {
      if (fanOut) {
        fanOut.inner = remaining(fanOut.inner, (inner) => removed.has(stepKey(phase.id, id, inner.id)));
      }
    }
  }
  definition.phases = definition.phases.filter((phase) => phase.steps.length > 0);
}

/** What is left, without the loopbacks that would now lead nowhere. */
function remaining<Step extends WorkflowStep | FanOutInnerStep>(
  steps: Step[],
  isRemoved: (step: Step) => boolean,
): Step[] {
  const left = steps.filter((step) => !isRemoved(step));
  for (const step of left) {
    // The target is sought in the step's own list, after removal. A step that loops back to itself
    // keeps its loopback, since it is in that list.
    if (!left.some(({ id }) => id === step.loopback)) delete step.loopback;
  }
  return left;
}

function patchSteps(definition: WorkflowDefinition, preset: TuningPreset): void {
  for (const phase of definition.phases) {
    for (const step of phase.steps) {
      // Cloned because outputArtifact is an object inside the shared preset; otherwise whoever
      // edits the result would edit the preset too. A step without a patch assigns undefined,
      // which does nothing.
      Object.assign(step, structuredClone(preset.outerStepPatches?.[stepKey(phase.id, step.id)]));
      for (const inner of step.fanOut?.inner ?? []) {
        Object.assign(inner, preset.innerStepPatches?.[stepKey(phase.id, step.id, inner.id)]);
      }
    }
  }
}

/** Keeps whatever else a definition says about an agent, such as the provider it is routed to. */
function configureAgents(definition: WorkflowDefinition, preset: TuningPreset): void {
  const changes = [
    ...Object.entries(preset.agentConfigs).map(([key, pin]) => [key, withoutAbsent(pin)] as const),
    ...Object.entries(preset.promptAddenda ?? {}).map(
      ([key, promptAddendum]) => [key, { promptAddendum }] as const,
    ),
  ];
  for (const [agentKey, change] of changes) {
    if (Object.keys(change).length === 0) continue;
    definition.agentConfigs ??= {};
    // A new addendum replaces the old one and is not appended to it, so a second pass leaves the
    // same text.
    definition.agentConfigs[agentKey] = { ...definition.agentConfigs[agentKey], ...change };
  }
}
