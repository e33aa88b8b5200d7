/*
 * Keeps and lists the comments on what a run shows, sends them off for changes, and streams
 * updates for a project. Changes to a comment find the project through the run and go to the
 * shared FeedbackRouter, inside a wrapper that translates its error codes. Sending has two paths:
 * document feedback goes to a handler together with a launcher kept in this module, and prototype
 * feedback becomes a batch that a notifier is told about. The launcher has to be set through
 * setRevisionLauncher before a document revision can start.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import {
  DESIGN_FEEDBACK_ATYPES,
  DOCUMENT_FEEDBACK_ATYPES,
  FEEDBACK_ATYPES,
  type FeedbackChangedEvent,
} from '../../../../../shared/types/feedback';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { getDesignBatchNotifier } from '../../feedback/designBatchNotifier';
import { type SendFeedbackDeps, sendFeedbackHandler } from '../../feedback/sendFeedbackHandler';
import { FeedbackError, FeedbackRouter } from '../../feedbackRouter';
import { selectRun } from '../../workflowStore';
import { type RpcContext, requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { feedbackEvents, feedbackProjectChannel } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * One launcher for the whole module. Until it is replaced, an attempt to launch throws, while
 * listing and writing comments work without it.
 */
let launchRevision: SendFeedbackDeps['launchRevision'] = () => {
  throw new Error('Documents cannot be revised in this run of the program.');
};

/** Called once there is somebody who revises documents. */
export function setRevisionLauncher(launch: SendFeedbackDeps['launchRevision']): void {
  launchRevision = launch;
}

/**
 * Codes for unusable input become BAD_REQUEST; those that clash with the present state, such as
 * busy or not_draft, become CONFLICT.
 */
const feedbackCodes = codeTable(FeedbackError, {
  not_found: 'NOT_FOUND',
  invalid_atype: 'BAD_REQUEST',
  invalid_body: 'BAD_REQUEST',
  invalid_anchor: 'BAD_REQUEST',
  not_draft: 'CONFLICT',
  busy: 'CONFLICT',
  no_comments: 'BAD_REQUEST',
  invalid_transition: 'CONFLICT',
  invalid_op: 'BAD_REQUEST',
});

/**
 * designId and label may be null but not left out, since nullable does not make a key optional.
 */
const rung = z.strictObject({
  tag: z.string().min(1),
  designId: z.string().nullable(),
  label: z.string().nullable(),
});
/**
 * Strict objects keep the two forms apart. { quote: 'Export', occurrence: 0, bodyHash: 'h' } fails
 * the first for want of a kind and passes the second; with a kind added it would fail both.
 */
const anchor = z.union([
  z.strictObject({
    kind: z.literal('element'),
    designId: z.string().nullable(),
    ancestorStack: z.array(rung).min(1),
    pickedIndex: z.int(),
  }),
  z.strictObject({ quote: z.string(), occurrence: z.int(), bodyHash: z.string() }),
]);

const ofRun = z.strictObject({ runId: z.string() });
const ofComment = ofRun.extend({ commentId: z.string() });

/** What people write beside the documents and prototypes of a run. The project is always that of the run. */
export const feedbackRouter = router({
  list: protectedProcedure
    .input(ofRun.extend({ atype: z.enum(FEEDBACK_ATYPES).optional(), sourceRef: z.string().optional() }))
    .query(({ ctx, input: { runId, atype, sourceRef } }) => {
      // Refuses a context without a database; the lists themselves come from the shared router.
      databaseOf(ctx, 'list');
      return {
        comments: feedback().listComments(runId, atype, sourceRef),
        batches: feedback().listBatches(runId, atype, sourceRef),
      };
    }),
  createComment: protectedProcedure
    .input(ofRun.extend({ atype: z.enum(FEEDBACK_ATYPES), sourceRef: z.string(), anchor, body: z.string() }))
    .mutation(({ ctx, input }) =>
      coded(() =>
        feedback().apply(projectOf(ctx, 'createComment', input.runId), { op: 'create-comment', ...input }),
      ),
    ),
  updateComment: protectedProcedure
    .input(ofComment.extend({ body: z.string().optional(), anchor: anchor.optional() }))
    .mutation(({ ctx, input: { runId, ...draft } }) =>
      coded(() =>
        feedback().apply(
          projectOf(ctx, 'updateComment', runId),
          withoutAbsent({ op: 'update-comment', ...draft }),
        ),
      ),
    ),
  deleteComment: protectedProcedure
    .input(ofComment)
    .mutation(({ ctx, input: { runId, commentId } }) =>
      coded(() =>
        feedback().apply(projectOf(ctx, 'deleteComment', runId), { op: 'delete-comment', commentId }),
      ),
    ),
  /** Asks for changes to a document at the gate where its run waits. */
  send: protectedProcedure
    .input(ofRun.extend({ atype: z.enum(DOCUMENT_FEEDBACK_ATYPES), sourceRef: z.string() }))
    .mutation(({ ctx, input }) =>
      sendFeedbackHandler(input, {
        db: databaseOf(ctx, 'send'),
        feedbackRouter: feedback(),
        // Wrapped in a function so that the variable is read at the moment of launch. Passing
        // launchRevision itself would fix whichever launcher was set when this object was built.
        launchRevision: (revision) => launchRevision(revision),
      }),
    ),
  /** Sends comments on a prototype to the session that designs it. */
  sendDesign: protectedProcedure
    .input(
      ofRun.extend({
        atype: z.enum(DESIGN_FEEDBACK_ATYPES),
        sourceRef: z.string(),
        commentIds: z.array(z.string()),
      }),
    )
    .mutation(({ ctx, input }) =>
      coded(async () => {
        const projectId = projectOf(ctx, 'sendDesign', input.runId);
        // The line above has already thrown if the run is unknown, so the fallback is for a run
        // that belongs to no session.
        const sessionId = selectRun(databaseOf(ctx, 'sendDesign'), input.runId)?.session_id ?? '';
        const { batchId } = await feedback().createDesignBatch({ projectId, sessionId, ...input });
        // Told only after the batch exists, because it receives nothing but the id. Without a
        // notifier the batch is still created and its id returned.
        getDesignBatchNotifier()?.(batchId);
        return { batchId };
      }),
    ),
  onFeedbackChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<FeedbackChangedEvent>(
        feedbackEvents,
        feedbackProjectChannel(input.projectId),
        signal,
      ),
    ),
});

/**
 * A function and not a constant, because FeedbackRouter is initialized after this module can be
 * loaded, and again for each test.
 */
const feedback = () => FeedbackRouter.getInstance();

function databaseOf(ctx: RpcContext, procedure: string): DatabaseLike {
  return requireField(ctx, 'db', `[feedback.${procedure}]`);
}

function projectOf(ctx: RpcContext, procedure: string, runId: string): number {
  const run = selectRun(databaseOf(ctx, procedure), runId);
  if (run) return run.project_id;
  // Already an RPC error and not a FeedbackError, so it needs no entry in feedbackCodes and passes
  // through coded with its code and message intact.
  throw new TRPCError({ code: 'NOT_FOUND', message: `[feedback.${procedure}] run ${runId} not found` });
}

async function coded<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    // Without the await, a rejected promise would leave the try unseen and reach the caller
    // untranslated.
    return await work();
  } catch (error) {
    return rethrowAsRpcError(error, feedbackCodes);
  }
}
