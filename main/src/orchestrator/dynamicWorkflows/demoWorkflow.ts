/*
 * Supplies a made-up workflow as an opening state and a list of partial states to lay over it one
 * by one. Both take their agents from the same helper, so the list of agents grows consistently
 * from step to step. The last step alone sets a status, a summary and totals.
 */
import { randomBytes } from 'node:crypto';
import type {
  DynamicWorkflowAgentState,
  DynamicWorkflowRunState,
} from '../../../../shared/types/dynamicWorkflows';

/** A workflow for the demonstration, with no agent behind it. */
export function beginDemoWorkflow(): Pick<
  DynamicWorkflowRunState,
  'wfRunId' | 'name' | 'description' | 'phases' | 'agents'
> {
  // The random part gives repeated demonstrations different ids.
  return {
    wfRunId: `wf_demo-${randomBytes(6).toString('hex')}`,
    name: 'review-changes',
    description: 'Look at the changes from three sides, then check what was found',
    phases: [{ title: 'Review' }, { title: 'Check' }],
    agents: agentsAfter(0),
  };
}

export const DEMO_STEP_MS = 3000;

/** What changes every `DEMO_STEP_MS`. */
export function demoWorkflowSteps(): Partial<DynamicWorkflowRunState>[] {
  const totals = { agentCount: TASKS.length, totalTokens: 48_200, totalToolCalls: 31, durationMs: 12_000 };
  // Four tasks give three steps with 1, 2 and 3 done, and then the final one.
  return [
    ...TASKS.slice(1).map((_, index) => ({ agents: agentsAfter(index + 1) })),
    {
      status: 'completed',
      agents: agentsAfter(TASKS.length),
      summary: 'Two small faults, both confirmed. The tests cover neither.',
      totals,
    },
  ];
}

const TASKS = [
  'Read the changes for mistakes in their logic.',
  'Read the changes for what slows the page down.',
  'Read the changes for texts that nobody can translate.',
  'Check each finding against the code.',
];

/** One is done after the other; the next two are always at work. */
function agentsAfter(doneCount: number): DynamicWorkflowAgentState[] {
  // With none done, two agents run; with one done, three are listed. With three done, the slice
  // ends at the fourth task, so a single agent still runs.
  return TASKS.slice(0, doneCount + 2).map((promptExcerpt, index) => ({
    agentId: `demo-${index + 1}`,
    status: index < doneCount ? 'done' : 'running',
    promptExcerpt,
    inputTokens: 2100 * (index + 1),
    outputTokens: 640 * (index + 1),
  }));
}
