import type { WorkflowStep } from '../../../../shared/types/workflows';

export interface Handover {
  /** What an agent is told that leads the workflow from its beginning. */
  workflowPrompt: string;
  /** Of the whole run, in their order. */
  steps: readonly WorkflowStep[];
  completedStepIds: readonly string[];
  /** What a person wants of the agent. */
  reason: string;
}

/** The first words to an agent that takes over a run in its middle. */
export function composeHandoverBrief({ workflowPrompt, steps, completedStepIds, reason }: Handover): string {
  const isDone = ({ id }: WorkflowStep) => completedStepIds.includes(id);
  const list = (some: WorkflowStep[]) =>
    some.map(({ id, name }) => `- ${id} — ${name}`).join('\n') || '(none)';
  return `You take over a workflow that has been led step by step so far. From now on you lead it, in this one conversation. Its worktree holds all that was done.

# What the person wants now

${reason.trim()}

Do this first. Then go on with the steps that remain, unless it says otherwise.

# Steps already completed

${list(steps.filter(isDone))}

Do not repeat them.

# Steps that remain

${list(steps.filter((step) => !isDone(step)))}

# The workflow

${workflowPrompt}`;
}
