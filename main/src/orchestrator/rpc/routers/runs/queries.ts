import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { DatabaseLike } from '../../../../../../shared/types/seams';
import type { SprintLane } from '../../../../../../shared/types/sprintBatch';
import { resolveRunEffectiveAgents } from '../../../agents/runAgents';
import { selectTaskById } from '../../../backlogReadModel';
import { selectRunPhaseState } from '../../../runs/phaseState';
import { getStuckInspectionHandler, listRunsHandler, selectRunContextUsage } from '../../../runs/runListings';
import { selectRunRawStreamEvents, selectRunUnifiedMessages } from '../../../runs/runRawEventsListing';
import {
  RunDefinitionNotFoundError,
  RunNotFoundError,
  requireRunDefinition,
  resolveRunStepModels,
} from '../../../runs/runStepModels';
import { findInRunTranscript, readRunTranscript } from '../../../runs/runTranscript';
import { SprintLaneStore } from '../../../sprintLaneStore';
import { selectRun } from '../../../workflowStore';
import { type RpcContext, requireField } from '../../context';
import { protectedProcedure } from '../../procedures';

const ofRun = z.strictObject({ runId: z.string().min(1) });
const part = ofRun.extend({
  limit: z.int().positive().optional(),
  stepId: z.string().optional(),
  taskId: z.string().optional(),
});

/** That of some speakers, or of all. */
const conversation = ofRun.extend({
  stepId: z.string().optional(),
  taskId: z.string().optional(),
  isAboveSteps: z.boolean().optional(),
});

export const queryProcedures = {
  list: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .query(({ ctx, input }) => listRunsHandler(requireField(ctx, 'db'), input.projectId)),
  get: protectedProcedure.input(ofRun).query(({ ctx, input }) => requireRun(ctx, input.runId)),
  /** What the run, or its lane for one task, has changed in its worktree. Null as long as it has none. */
  diff: protectedProcedure
    .input(ofRun.extend({ comparisonRef: z.string().optional(), taskId: z.string().optional() }))
    .query(({ ctx, input: { runId, comparisonRef, taskId } }) => {
      const db = requireField(ctx, 'db');
      const gitDiff = requireField(ctx, 'gitDiff');
      const { worktree_path: path, base_sha: baseSha } = requireRun(ctx, runId);
      const task = taskId ? selectTaskById(db, taskId) : null;
      if (path && baseSha && task?.ref) return requireField(ctx, 'gitDiffOfTask')(path, baseSha, task.ref);
      return path ? gitDiff(path, baseSha ?? undefined, comparisonRef) : null;
    }),
  getPhaseState: protectedProcedure
    .input(ofRun)
    .query(({ ctx, input }) => found(() => selectRunPhaseState(requireField(ctx, 'db'), input.runId))),
  /** The steps that the run executes, whatever has become of its workflow since. */
  getDefinition: protectedProcedure
    .input(ofRun)
    .query(({ ctx, input }) => found(() => requireRunDefinition(requireField(ctx, 'db'), input.runId))),
  getStepModels: protectedProcedure.input(ofRun).query(({ ctx, input }) => {
    const db = requireField(ctx, 'db');
    return found(() =>
      resolveRunStepModels(db, input.runId, (runId) => resolveRunEffectiveAgents(db, runId)),
    );
  }),
  getStuckInspection: protectedProcedure
    .input(ofRun)
    .query(
      ({ ctx, input: { runId } }) =>
        getStuckInspectionHandler(requireField(ctx, 'db'), runId) ?? refuseUnknown(runId),
    ),
  getContextUsage: protectedProcedure
    .input(ofRun)
    .query(({ ctx, input }) => selectRunContextUsage(requireField(ctx, 'db'), input.runId)),
  /** The newest, oldest first. */
  getMessages: protectedProcedure
    .input(part)
    .query(({ ctx, input: { runId, ...filter } }) =>
      selectRunUnifiedMessages(requireField(ctx, 'db'), runId, undefined, filter),
    ),
  getStreamEvents: protectedProcedure
    .input(part)
    .query(({ ctx, input: { runId, ...filter } }) =>
      selectRunRawStreamEvents(requireField(ctx, 'db'), runId, undefined, filter),
    ),
  /** The conversation page by page, as a chat's: the newest, or the one that ends at `before`. */
  getTranscript: protectedProcedure
    .input(conversation.extend({ before: z.int().optional() }))
    .query(({ ctx, input: { runId, before, ...speakers } }) =>
      readRunTranscript(requireField(ctx, 'db'), runId, speakers, before),
    ),
  findInTranscript: protectedProcedure
    .input(conversation.extend({ words: z.string().min(1) }))
    .query(({ ctx, input: { runId, words, ...speakers } }) =>
      findInRunTranscript(requireField(ctx, 'db'), runId, speakers, words),
    ),
  /** Empty for a run without a sprint. */
  listSprintLanes: protectedProcedure.input(ofRun).query(({ ctx, input }): SprintLane[] => {
    const { batch_id: batchId } = requireRun(ctx, input.runId);
    return batchId ? SprintLaneStore.getInstance().listLanes(batchId) : [];
  }),
};

export function requireRun(ctx: RpcContext, runId: string) {
  const db: DatabaseLike = requireField(ctx, 'db');
  return selectRun(db, runId) ?? refuseUnknown(runId);
}

function refuseUnknown(runId: string): never {
  throw new TRPCError({ code: 'NOT_FOUND', message: `Run ${runId} not found` });
}

function found<Answer>(read: () => Answer): Answer {
  try {
    return read();
  } catch (error) {
    if (!(error instanceof RunNotFoundError || error instanceof RunDefinitionNotFoundError)) throw error;
    throw new TRPCError({ code: 'NOT_FOUND', message: error.message, cause: error });
  }
}
