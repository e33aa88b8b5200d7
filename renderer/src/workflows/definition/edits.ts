/** What a person changes about a definition. Each edit answers a changed copy. */
import type {
  FanOutInnerStep,
  WorkflowAgentConfig,
  WorkflowDefinition,
  WorkflowPhase,
  WorkflowStep,
} from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';

/** A step, or one of the line that its items walk. */
export interface StepAddress {
  stepId: string;
  innerId?: string;
}

export interface FoundStep {
  phase: WorkflowPhase;
  step: WorkflowStep;
  inner?: FanOutInnerStep;
  /** Those it stands among: of its phase, or of its line. */
  siblings: readonly (WorkflowStep | FanOutInnerStep)[];
  index: number;
}

export function findStep(definition: WorkflowDefinition, { stepId, innerId }: StepAddress): FoundStep | null {
  const phase = definition.phases.find(({ steps }) => steps.some(({ id }) => id === stepId));
  const step = phase?.steps.find(({ id }) => id === stepId);
  if (!phase || !step) return null;
  if (innerId === undefined) return { phase, step, siblings: phase.steps, index: phase.steps.indexOf(step) };
  const siblings = step.fanOut?.inner ?? [];
  const index = siblings.findIndex(({ id }) => id === innerId);
  const inner = siblings[index];
  return inner ? { phase, step, inner, siblings, index } : null;
}

/** In the order in which they stand on the screen. */
export const addressesOf = (definition: WorkflowDefinition): StepAddress[] =>
  definition.phases.flatMap(({ steps }) =>
    steps.flatMap(({ id: stepId, fanOut }) => [
      { stepId },
      ...(fanOut?.inner ?? []).map(({ id: innerId }) => ({ stepId, innerId })),
    ]),
  );

export const isSameStep = (one: StepAddress | undefined, other: StepAddress | undefined): boolean =>
  one?.stepId === other?.stepId && one?.innerId === other?.innerId;

/** An undefined field is taken away. */
export const changeStep = (
  definition: WorkflowDefinition,
  stepId: string,
  change: Partial<WorkflowStep>,
): WorkflowDefinition => withStep(definition, stepId, (step) => withoutAbsent({ ...step, ...change }));

export const changeInnerStep = (
  definition: WorkflowDefinition,
  { stepId, innerId }: StepAddress,
  change: Partial<FanOutInnerStep>,
): WorkflowDefinition =>
  withLine(definition, stepId, (line) =>
    line.map((inner) => (inner.id === innerId ? withoutAbsent({ ...inner, ...change }) : inner)),
  );

/** For every step that the agent does, since what it runs on belongs to the agent. */
export function configureAgent(
  definition: WorkflowDefinition,
  agentKey: string,
  change: WorkflowAgentConfig,
): WorkflowDefinition {
  const config = withoutAbsent({ ...definition.agentConfigs?.[agentKey], ...change });
  const { [agentKey]: _before, ...others } = definition.agentConfigs ?? {};
  const agentConfigs = Object.keys(config).length > 0 ? { ...others, [agentKey]: config } : others;
  return withoutAbsent({
    ...definition,
    agentConfigs: Object.keys(agentConfigs).length > 0 ? agentConfigs : undefined,
  });
}

/** Of a step's line, or from part to part. Null where it stands at the end already. */
export function moveStep(
  definition: WorkflowDefinition,
  address: StepAddress,
  by: -1 | 1,
): WorkflowDefinition | null {
  const found = findStep(definition, address);
  if (!found) return null;
  const { phase, step, inner, siblings, index } = found;
  const isAtEnd = siblings[index + by] === undefined;
  if (inner) {
    return isAtEnd ? null : withLine(definition, step.id, (line) => swapped(line, index, index + by));
  }
  if (!isAtEnd) return withSteps(definition, phase.id, (steps) => swapped(steps, index, index + by));
  const neighbour = definition.phases[definition.phases.indexOf(phase) + by];
  if (!neighbour) return null;
  const without = withSteps(definition, phase.id, (steps) => steps.filter(({ id }) => id !== step.id));
  return withSteps(without, neighbour.id, (steps) => (by > 0 ? [step, ...steps] : [...steps, step]));
}

/** Right behind the step, in the same part or line. */
export function addStep(
  definition: WorkflowDefinition,
  { stepId, innerId }: StepAddress,
  name: string,
): { definition: WorkflowDefinition; address: StepAddress } {
  const found = findStep(definition, { stepId, innerId });
  if (!found) throw new Error('The step before it is gone.');
  const { phase, siblings, index } = found;
  if (innerId !== undefined) {
    const id = idFor(name, siblings);
    const inner: FanOutInnerStep = { id, name, agent: 'implement', loopback: siblings[0]?.id };
    const changed = withLine(definition, stepId, (line) => line.toSpliced(index + 1, 0, inner));
    return { definition: changed, address: { stepId, innerId: id } };
  }
  const id = idFor(
    name,
    definition.phases.flatMap(({ steps }) => steps),
  );
  const step: WorkflowStep = { id, name, agent: 'implement', mcps: [], retries: 1 };
  const changed = withSteps(definition, phase.id, (steps) => steps.toSpliced(index + 1, 0, step));
  return { definition: changed, address: { stepId: id } };
}

/** A workflow and a line need at least one. */
export function removeStep(definition: WorkflowDefinition, address: StepAddress): WorkflowDefinition | null {
  const found = findStep(definition, address);
  if (!found) return null;
  const { phase, step, inner, siblings } = found;
  if (inner) {
    if (siblings.length === 1) return null;
    return withLine(definition, step.id, (line) => line.filter(({ id }) => id !== inner.id));
  }
  const changed = withSteps(definition, phase.id, (steps) => steps.filter(({ id }) => id !== step.id));
  return changed.phases.length > 0 ? changed : null;
}

export const renamePart = (
  definition: WorkflowDefinition,
  phaseId: string,
  label: string,
): WorkflowDefinition => ({
  ...definition,
  phases: definition.phases.map((phase) => (phase.id === phaseId ? { ...phase, label } : phase)),
});

/** The step and all behind it in its part become a part of their own. */
export function beginPart(definition: WorkflowDefinition, stepId: string, label: string): WorkflowDefinition {
  const found = findStep(definition, { stepId });
  if (!found || found.index === 0) return definition;
  const { phase, index } = found;
  const first = { ...phase, steps: phase.steps.slice(0, index) };
  const second = { ...phase, id: idFor(label, definition.phases), label, steps: phase.steps.slice(index) };
  return {
    ...definition,
    phases: definition.phases.flatMap((one) => (one === phase ? [first, second] : [one])),
  };
}

/** The part goes on where the one before it ends. */
export function joinPart(definition: WorkflowDefinition, phaseId: string): WorkflowDefinition {
  const index = definition.phases.findIndex(({ id }) => id === phaseId);
  const [before, joined] = [definition.phases[index - 1], definition.phases[index]];
  if (!before || !joined) return definition;
  const both = { ...before, steps: [...before.steps, ...joined.steps] };
  return { ...definition, phases: definition.phases.toSpliced(index - 1, 2, both) };
}

/**
 * Ends in a word of its own: runs treat some ids in a special way, and no name that a person thinks of may become one
 * of those.
 */
function idFor(name: string, taken: readonly { id: string }[]): string {
  const words = name.toLowerCase().match(/[a-z0-9]+/g) ?? [];
  const id = [...words, 'step'].join('-');
  const isTaken = (candidate: string) => taken.some((one) => one.id === candidate);
  let number = 1;
  while (isTaken(number === 1 ? id : `${id}-${number}`)) number += 1;
  return number === 1 ? id : `${id}-${number}`;
}

const withStep = (
  definition: WorkflowDefinition,
  stepId: string,
  change: (step: WorkflowStep) => WorkflowStep,
): WorkflowDefinition => ({
  ...definition,
  phases: definition.phases.map((phase) => ({
    ...phase,
    steps: phase.steps.map((step) => (step.id === stepId ? change(step) : step)),
  })),
});

const withLine = (
  definition: WorkflowDefinition,
  stepId: string,
  change: (line: FanOutInnerStep[]) => FanOutInnerStep[],
): WorkflowDefinition =>
  withStep(definition, stepId, (step) =>
    step.fanOut ? { ...step, fanOut: { ...step.fanOut, inner: change(step.fanOut.inner) } } : step,
  );

/** A part without steps is none. */
const withSteps = (
  definition: WorkflowDefinition,
  phaseId: string,
  change: (steps: WorkflowStep[]) => WorkflowStep[],
): WorkflowDefinition => ({
  ...definition,
  phases: definition.phases
    .map((phase) => (phase.id === phaseId ? { ...phase, steps: change(phase.steps) } : phase))
    .filter(({ steps }) => steps.length > 0),
});

function swapped<Item>(items: readonly Item[], one: number, other: number): Item[] {
  const result = [...items];
  const [first, second] = [items[one], items[other]];
  if (first !== undefined && second !== undefined) [result[one], result[other]] = [second, first];
  return result;
}
