/** What a person has changed about a definition and not saved yet. */
import { serializeDefinition } from '../../../../shared/tuning';
import type { WorkflowDefinition, WorkflowPhase, WorkflowStep } from '../../../../shared/types/workflows';
import { type FoundStep, findStep } from './edits';

type StepState = 'new' | 'changed' | 'gone';

export interface StepRow {
  step: WorkflowStep;
  /** Absent while it is as it was. */
  state?: StepState;
}

export interface Part {
  phase: WorkflowPhase;
  rows: StepRow[];
}

export const isSameDefinition = (one: WorkflowDefinition, other: WorkflowDefinition): boolean =>
  serializeDefinition(one) === serializeDefinition(other);

/** The definition as it is drawn: what was taken out still stands where it was. */
export function partsOf(now: WorkflowDefinition, saved: WorkflowDefinition): Part[] {
  const parts = now.phases.map(
    (phase): Part => ({
      phase,
      rows: phase.steps.map((step) => ({ step, state: stateOf(step.id, now, saved) })),
    }),
  );
  for (const [index, phase] of saved.phases.entries()) {
    const gone = phase.steps.filter(({ id }) => !findStep(now, { stepId: id }));
    if (gone.length === 0) continue;
    const part = parts.find((one) => one.phase.id === phase.id) ?? { phase, rows: [] };
    if (!parts.includes(part)) parts.splice(placeAfter(parts, saved.phases.slice(0, index)), 0, part);
    for (const step of gone) {
      const before = phase.steps.slice(0, phase.steps.indexOf(step));
      const place = 1 + part.rows.findLastIndex((row) => before.some(({ id }) => id === row.step.id));
      part.rows.splice(place, 0, { step, state: 'gone' });
    }
  }
  return parts;
}

/** The step returns to where it stands struck through. */
export const putBack = (
  parts: readonly Part[],
  now: WorkflowDefinition,
  stepId: string,
): WorkflowDefinition => ({
  ...now,
  phases: parts
    .map(({ phase, rows }) => ({
      ...phase,
      steps: rows.filter(({ step, state }) => state !== 'gone' || step.id === stepId).map(({ step }) => step),
    }))
    .filter(({ steps }) => steps.length > 0),
});

/** "1 step added, 2 changed"; without a count when only their order or the name of a part is new. */
export function changeInWords(parts: readonly Part[]): string {
  const states = parts.flatMap(({ rows }) => rows.map(({ state }) => state));
  const counts = (['new', 'changed', 'gone'] as const)
    .map((state) => ({ state, count: states.filter((one) => one === state).length }))
    .filter(({ count }) => count > 0);
  if (counts.length === 0) return 'Not saved yet';
  const words = { new: 'added', changed: 'changed', gone: 'removed' };
  return counts
    .map(({ state, count }, index) => {
      const steps = index > 0 ? '' : count === 1 ? ' step' : ' steps';
      return `${count}${steps} ${words[state]}`;
    })
    .join(', ');
}

const placeAfter = (parts: readonly Part[], phases: readonly WorkflowPhase[]): number =>
  1 + parts.findLastIndex(({ phase }) => phases.some(({ id }) => id === phase.id));

function stateOf(stepId: string, now: WorkflowDefinition, saved: WorkflowDefinition): StepState | undefined {
  const before = findStep(saved, { stepId });
  const after = findStep(now, { stepId });
  if (!before || !after) return 'new';
  return describe(after, now) === describe(before, saved) ? undefined : 'changed';
}

/** With its part, and with what its agents run on, since a person sets that at the step. */
function describe({ step, phase }: FoundStep, { agentConfigs = {} }: WorkflowDefinition): string {
  const agents = [step, ...(step.fanOut?.inner ?? [])].map(({ agent }) => agent);
  const theirs = Object.entries(agentConfigs).filter(([agent]) => agents.includes(agent));
  const alone: WorkflowPhase = { id: phase.id, label: '', color: '', steps: [step] };
  return serializeDefinition({ id: '', phases: [alone], agentConfigs: Object.fromEntries(theirs) });
}
