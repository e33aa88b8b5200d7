import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { DatabaseLike } from '../../../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../../../shared/types/workflowRows';
import { isIdeaSizeGuard } from '../../../inbox/agentDecisions';
import { readReviewItemRow } from '../../../inbox/reviewItemTable';
import type { LaunchedRun } from '../../../runLauncher';
import { selectRun } from '../../../workflowStore';
import { requireField } from '../../context';
import { protectedProcedure } from '../../procedures';
import { settleReviewItem } from '../reviewItems';
import { passLaunchErrors, requireProjectPath, requireStartRunDeps } from './start';

const ofGuard = z.strictObject({ projectId: z.int(), reviewItemId: z.string().min(1) });
type GuardInput = z.infer<typeof ofGuard>;

/** A run that plans several ideas at once leaves out one that is too large for that, and asks what to do with it. */
export const sizeGuardProcedures = {
  /** It gets a run of its own, in a session of its own: that of the other run is taken. */
  separatePlannerForIdea: protectedProcedure
    .input(ofGuard)
    .mutation(async ({ ctx, input }): Promise<LaunchedRun> => {
      const { createHostSession, discardSession, runLauncher } = requireStartRunDeps();
      const db = requireField(ctx, 'db');
      const { ideaId, parent } = requireGuard(db, input);
      const projectPath = requireProjectPath(parent.project_id);
      const sessionId = await createHostSession(parent, ideaId);
      const launch = () =>
        runLauncher.launch(
          parent.workflow_id,
          projectPath,
          parent.substrate,
          undefined,
          ideaId,
          sessionId,
          parent.permission_mode_snapshot,
          undefined,
          undefined,
          parent.project_id,
          undefined,
          undefined,
          parent.model ?? undefined,
          undefined,
          undefined,
          undefined,
          parent.agent_provider,
          parent.agent_runtime,
        );
      try {
        const launched = await passLaunchErrors(launch);
        await settleReviewItem(db, { ...input, resolution: `planned on its own in run ${launched.runId}` });
        return launched;
      } catch (error) {
        await discardSession(sessionId);
        throw error;
      }
    }),
  /** It stays there as it is. */
  returnIdeaToBacklog: protectedProcedure.input(ofGuard).mutation(({ ctx, input }) => {
    const db = requireField(ctx, 'db');
    requireGuard(db, input);
    return settleReviewItem(db, { ...input, resolution: 'returned to the backlog' });
  }),
};

function requireGuard(
  db: DatabaseLike,
  { projectId, reviewItemId }: GuardInput,
): { ideaId: string; parent: WorkflowRunRow } {
  const item = readReviewItemRow(db, reviewItemId);
  if (item?.project_id !== projectId || !isIdeaSizeGuard(item)) {
    throw new TRPCError({ code: 'NOT_FOUND', message: `No idea waits at ${reviewItemId}.` });
  }
  const { entity_type, entity_id: ideaId, run_id: runId, status } = item;
  const parent = runId ? selectRun(db, runId) : null;
  if (entity_type !== 'idea' || !ideaId || !parent) {
    const message = 'This question names no idea that could be planned or put back.';
    throw new TRPCError({ code: 'PRECONDITION_FAILED', message });
  }
  if (status !== 'pending') throw new TRPCError({ code: 'CONFLICT', message: 'It was settled meanwhile.' });
  return { ideaId, parent };
}
