/*
 * Registers a read-only tool that tells an agent about its own run. The handler takes run id,
 * workflow name and worktree from the resolved caller, since the tool has no arguments, and looks
 * up the run row, the frozen spec and the ideas anew on each call.
 */
import { join } from 'node:path';
import { z } from 'zod';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { flattenStepIds, resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import { findEntityById } from '../backlog/entityTable';
import { listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';
import { resolveRunFrozenSpec } from '../specHash';
import { selectRun } from '../workflowStore';
import { registerAgentTool } from './toolRegistry';

/** Where agents write prototypes, in their worktree: nobody has to allow them to write there. */
export const PROTOTYPE_FOLDER = '.halvoran/prototype';

export function registerRunTool({ db }: { db: DatabaseLike }): void {
  registerAgentTool({
    name: 'halvoran_get_run',
    callers: ['flow', 'chat'],
    access: 'read',
    upfront: true,
    description:
      'Tells which run you work for: its workflow with the ids of its steps, the current step, its worktree, the ' +
      'folder for its prototype, its sprint and its ideas.',
    input: z.object({}),
    handler(_args, { runId, workflowName, worktreePath }) {
      const run = selectRun(db, runId);
      const spec = resolveRunFrozenSpec(db, runId);
      // An id that leads to no idea yields an empty array, which `flatMap` drops.
      const ideas = listRunOwnedOrBatchIdeaIds(db, runId).flatMap(
        (id) => findEntityById(db, id, 'idea')?.row ?? [],
      );
      // Without a run row its fields are undefined. Without a worktree the folder takes over that
      // same empty value, because `join` throws on anything but a string.
      return {
        run_id: runId,
        workflow: workflowName,
        status: run?.status,
        step_ids: spec ? flattenStepIds(resolveWorkflowDefinition(workflowName, spec.specJson)) : [],
        current_step_id: run?.current_step_id,
        worktree: worktreePath,
        prototype_folder: worktreePath && join(worktreePath, PROTOTYPE_FOLDER),
        batch_id: run?.batch_id,
        ideas: ideas.map(({ id, ref, title }) => ({ idea_id: id, ref, title })),
      };
    },
  });
}
