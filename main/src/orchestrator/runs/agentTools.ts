/*
 * Gives the agent of a run a tool with which it reports its steps. A reported id is first checked
 * against the definition that was frozen for the run, and only then does the way the run is led
 * decide whether the report goes on to become a step transition or is passed over.
 */
import { z } from 'zod';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { flattenStepIds, resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import { registerAgentTool, ToolRefusal } from '../mcpServer/toolRegistry';
import { resolveRunFrozenSpec } from '../specHash';
import { selectRun } from '../workflowStore';
import { buildStepTransitionEvent } from './stepTransitionBridge';

export function registerStepTool({ db, logger }: { db: DatabaseLike; logger: LoggerLike }): void {
  registerAgentTool({
    name: 'halvoran_report_step',
    callers: ['flow'],
    access: 'report',
    upfront: true,
    description:
      'Tells where your run stands. People follow it by its steps, so report each one when it begins and ends.',
    input: z.object({
      step_id: z.string().describe('One of the ids of the steps of your workflow.'),
      status: z.enum(['running', 'done', 'skipped', 'failed']).default('running'),
    }),
    handler({ step_id: stepId, status }, { runId, workflowName }) {
      const spec = resolveRunFrozenSpec(db, runId);
      const stepIds = flattenStepIds(resolveWorkflowDefinition(workflowName, spec?.specJson));
      // A definition without steps refuses nothing, as there is no list to hold the id against.
      if (stepIds.length > 0 && !stepIds.includes(stepId)) {
        const known = `Its steps are: ${stepIds.join(', ')}.`;
        throw new ToolRefusal('unknown_step', `Your workflow has no step "${stepId}". ${known}`);
      }
      // Where we lead the run ourselves, the agent of one step knows less than we do.
      if (selectRun(db, runId)?.execution_model === 'programmatic') return { recorded: false };
      // Also false when no event came of the report, so the agent is not told that something was
      // kept.
      return { recorded: buildStepTransitionEvent(runId, stepId, status, db, logger) !== null };
    },
  });
}
