/** Why a definition cannot be saved, said where the person can mend it. */
import type { z } from 'zod';
import { workflowDefinitionSchema } from '../../../../shared/types/workflowDefinitionSchema';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import { findStep, type StepAddress } from './edits';

export interface Refusal {
  /** Undefined where no single step is at fault. */
  address?: StepAddress;
  /** The member of the step, or "label" for its part's name. */
  field: string;
  sentence: string;
}

/** What the main process would refuse, before it is asked. */
export function refusalsOf(definition: WorkflowDefinition): Refusal[] {
  const { error } = workflowDefinitionSchema.safeParse(definition);
  return (error?.issues ?? []).map(({ path, message }) => toRefusal(definition, path, message));
}

/** As it can be sent. Throws the first refusal. */
export function checked(definition: WorkflowDefinition): z.output<typeof workflowDefinitionSchema> {
  const [refusal] = refusalsOf(definition);
  if (refusal) throw new Error(refusal.sentence);
  return workflowDefinitionSchema.parse(definition);
}

function toRefusal(definition: WorkflowDefinition, path: readonly PropertyKey[], message: string): Refusal {
  const [, phaseIndex, , stepIndex = 0, ...rest] = path;
  const phase = path[0] === 'phases' ? definition.phases[Number(phaseIndex)] : undefined;
  const step = phase?.steps[Number(stepIndex)];
  if (!phase || !step) return { field: '', sentence: message };
  const isInner = rest[0] === 'fanOut' && rest[1] === 'inner';
  const inner = isInner ? step.fanOut?.inner[Number(rest[2])] : undefined;
  const field = String((inner ? rest[3] : rest[0]) ?? path.at(-1));
  const address = { stepId: step.id, ...(inner && { innerId: inner.id }) };
  const loopback = (inner ?? step).loopback ?? '';
  const sentence =
    field === 'loopback'
      ? aboutLoopback(definition, { stepId: loopback }, inner ? `the line of “${step.name}”` : phase.label)
      : (SENTENCES[field] ?? message);
  return { address, field, sentence };
}

const SENTENCES: Partial<Record<string, string>> = {
  name: 'A step needs a name.',
  agent: 'Choose who does it.',
  label: 'A part needs a name.',
};

function aboutLoopback(definition: WorkflowDefinition, target: StepAddress, here: string): string {
  const found = findStep(definition, target);
  const what = found
    ? `“${found.step.name}” belongs to ${found.phase.label}.`
    : 'The step it went back to is gone.';
  return `${what} Choose a step in ${here}, or none.`;
}
