/*
 * Serves a project's inbox: it lists the items and lets a person resolve, dismiss, approve, rank
 * or select them. Changes are written through the shared `ReviewItemRouter`, and `coded` turns
 * their refusals into tRPC codes. Resolving does more than write: it takes its turn per item, may
 * first tell a waiting agent the verdicts, and only then settles the item and possibly resumes the
 * run. What is needed to reach runs is handed in later through `setReviewItemsDeps`, so the code
 * has to work before that as well.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { NoOp } from '../../../../../shared/types/noOp';
import {
  DECISION_SURFACES,
  FINDING_PRIORITIES,
  GATE_VERDICTS,
  REVIEW_ITEM_KINDS,
  REVIEW_ITEM_STATUSES,
  type ReviewItemChangedEvent,
} from '../../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { SerialQueues } from '../../../utils/serialQueues';
import { refuseAnsweredElsewhere } from '../../inbox/answeredElsewhere';
import { BATCH_GATES, type GivenVerdicts } from '../../inbox/batchVerdicts';
import { maybeResumeRun } from '../../inbox/gateRunStatus';
import { selectInbox } from '../../inbox/inboxList';
import { parsePayload, type ReviewItemRow, readReviewItemRow } from '../../inbox/reviewItemTable';
import {
  type ResolveReviewItemDeps,
  type ReviewItemDecision,
  resolveReviewItem,
  resumeRunOf,
} from '../../resolveReviewItemHandler';
import { selectPendingBlockingReviewItems } from '../../reviewItemListing';
import {
  ReviewItemError,
  ReviewItemRouter,
  reviewItemChangeEvents,
  reviewItemProjectChannel,
} from '../../reviewItemRouter';
import { type RpcContext, requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';
import { taskChangeCodes } from '../taskChangeCodes';

/**
 * All of it may be missing, and each user of these functions decides what that means: without
 * `nudgeRun` verdicts for a waiting agent are refused, while without `hasActiveExecution` no walk
 * is taken to be stranded.
 */
export interface ReviewItemsDeps extends Pick<ResolveReviewItemDeps, 'applyGateSideEffects'> {
  /** Whether somebody still works on the run. */
  hasActiveExecution?: (runId: string) => boolean;
  /** Tells the agent of a run that stands still, which reads no inbox. */
  nudgeRun?: (
    runId: string,
    text: string,
    options: { ignoreBlockingReviewItemId: string[]; deliveredAt: 'turn-start' },
  ) => Promise<{ delivered: true } | NoOp>;
}

/**
 * State of the module, shared by all requests. It is read when a decision is made, so functions
 * set later count from the next decision on.
 */
let deps: ReviewItemsDeps = {};

/** Called once runs can be executed. Until then nothing stands still that somebody would have to tell. */
export function setReviewItemsDeps(given: ReviewItemsDeps): void {
  // Replaces the whole object and merges nothing, so a function left out here is gone.
  deps = given;
}

/**
 * Exported with `buildResolveDeps`, so that others who settle items can give the same codes.
 */
export const reviewItemCodes = codeTable(ReviewItemError, {
  not_found: 'NOT_FOUND',
  invalid_entity: 'BAD_REQUEST',
  invalid_payload: 'BAD_REQUEST',
  invalid_status: 'CONFLICT',
});

const ofItem = z.strictObject({ projectId: z.int(), reviewItemId: z.string() });

/** A project's inbox, as a person triages it. */
export const reviewItemsRouter = router({
  list: protectedProcedure
    .input(
      z.strictObject({
        projectId: z.int(),
        status: z.enum(REVIEW_ITEM_STATUSES).optional(),
        kind: z.enum(REVIEW_ITEM_KINDS).optional(),
        blocking: z.boolean().optional(),
        requireDeliveredSession: z.boolean().optional(),
      }),
    )
    .query(({ ctx, input }) => selectInbox(databaseOf(ctx, 'list'), input)),
  resolve: protectedProcedure
    .input(
      ofItem.extend({
        outcome: z.enum(GATE_VERDICTS).optional(),
        resolution: z.string().optional(),
        verdicts: z.record(z.string(), z.string()).optional(),
        surface: z.enum(DECISION_SURFACES).optional(),
      }),
    )
    .mutation(({ ctx, input }) => settleReviewItem(databaseOf(ctx, 'resolve'), input)),
  dismiss: protectedProcedure
    .input(ofItem.extend({ resolution: z.string().optional() }))
    .mutation(({ ctx, input }) => coded(() => dismiss(databaseOf(ctx, 'dismiss'), input))),
  approve: protectedProcedure.input(ofItem).mutation(({ ctx, input: { projectId, reviewItemId } }) =>
    coded(async () => {
      // Only checks that there is a database. It runs inside `coded`, as the write below does.
      databaseOf(ctx, 'approve');
      await inbox().applyReviewItem(projectId, { op: 'approve', actor: 'user', reviewItemId });
      return { reviewItemId };
    }),
  ),
  setPriority: protectedProcedure
    .input(ofItem.extend({ priority: z.enum(FINDING_PRIORITIES).nullable() }))
    .mutation(({ ctx, input: { projectId, reviewItemId, priority } }) =>
      coded(async () => {
        databaseOf(ctx, 'setPriority');
        // A priority of null is a value here and is passed on as such; the input must name the
        // field either way.
        await inbox().applyReviewItem(projectId, { op: 'mutate', actor: 'user', reviewItemId, priority });
        return { reviewItemId };
      }),
    ),
  setSelected: protectedProcedure
    .input(z.strictObject({ projectId: z.int(), reviewItemIds: z.array(z.string()), selected: z.boolean() }))
    .mutation(({ ctx, input: { projectId, reviewItemIds, selected } }) =>
      coded(async () => {
        databaseOf(ctx, 'setSelected');
        // One change carries all the ids, so they go to the router in a single call and not one by
        // one.
        const change = { op: 'set-selected', actor: 'user', reviewItemIds, selected } as const;
        await inbox().applyReviewItem(projectId, change);
        return { reviewItemIds };
      }),
    ),
  onChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<ReviewItemChangedEvent>(
        reviewItemChangeEvents,
        reviewItemProjectChannel(input.projectId),
        signal,
      ),
    ),
});

/**
 * A function, so the instance is looked up at each use and not while the modules load.
 */
const inbox = () => ReviewItemRouter.getInstance();

function databaseOf(ctx: RpcContext, procedure: string): DatabaseLike {
  // The name of the procedure goes along as a label, such as `[reviewItems.list]`.
  return requireField(ctx, 'db', `[reviewItems.${procedure}]`);
}

/** A decision may also change the backlog, so its refusals come from there too. */
async function coded<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    // The `await` keeps a rejected promise inside the `try`; a bare return would let it pass
    // untranslated.
    return await work();
  } catch (error) {
    return rethrowAsRpcError(error, reviewItemCodes, taskChangeCodes);
  }
}

/** An agent may be told before its item closes. Of two answers from two windows it must hear only one. */
const answers = new SerialQueues<string>();

/** As a person decides, with all that follows. */
export function settleReviewItem(db: DatabaseLike, decision: ReviewItemDecision) {
  // The turn is kept per item, so answers to different items do not wait for each other. `coded`
  // stands outside the queue and so also translates what is thrown while the agent is being told.
  return coded(() => answers.runInTurn(decision.reviewItemId, () => resolve(db, decision)));
}

async function resolve(db: DatabaseLike, decision: ReviewItemDecision) {
  const { projectId, reviewItemId, verdicts } = decision;
  // Read inside the turn and not before it. If two windows answer the same gate, the second reads
  // the row only after the first is through; an item that is no longer pending then tells the
  // agent nothing.
  const item = readReviewItemRow(db, reviewItemId);
  // Has to be finished before the item is settled. An item that is missing or belongs to another
  // project skips this step, and the decision is left to `resolveReviewItem`.
  if (verdicts && item?.project_id === projectId) await deliverVerdicts(db, item, verdicts);
  const outcome = await resolveReviewItem(decision, buildResolveDeps(db));
  // A refusal comes back as a value and is thrown here, so that it gets its code from the table
  // like the others.
  if (!outcome.ok) throw new ReviewItemError(outcome.reason, outcome.message);
  return { reviewItemId, resumed: outcome.resumed };
}

/**
 * An agent that opened the gate by itself is told the verdicts first: settling the gate lets its run go on. A
 * walked run reads them in the inbox.
 */
async function deliverVerdicts(
  db: DatabaseLike,
  item: ReviewItemRow,
  verdicts: GivenVerdicts,
): Promise<void> {
  const batch = BATCH_GATES.find(({ gate }) => gate === parsePayload(item.payload_json)?.gate);
  // Also makes sure that `run_id` is set, on which the two `run_id!` below rely.
  const isWaiting = item.status === 'pending' && item.kind === 'decision' && item.run_id !== null;
  // Nothing is told if the gate takes no batch of verdicts, if the item no longer waits for a
  // decision, or if a step of a walked run opened it. An item without a source is not taken for a
  // walked one and goes on.
  if (!batch || !isWaiting || item.source?.startsWith('gate:human-step:')) return;
  const refs = batch.refsOf(item.payload_json);
  // The result is not used; the call is here for what it throws.
  batch.fold(refs, verdicts); // refuses them before the agent hears of them

  // The size guards still pending on the same run are to be ignored along with this item. For an
  // item `a` and a guard `b` the list becomes `a, b`.
  const sizeGuards = selectPendingBlockingReviewItems(db, item.run_id!)
    .filter(({ kind, payload }) => kind === 'decision' && payload?.gate === 'idea-size-guard')
    .map(({ id }) => id);
  // Thrown before the item is settled, so the gate stays open and can be answered again later.
  if (!deps.nudgeRun)
    throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message: 'Runs cannot be told anything yet.' });
  const nudge = await deps.nudgeRun(item.run_id!, batch.render(refs, verdicts), {
    ignoreBlockingReviewItemId: [item.id, ...sizeGuards],
    deliveredAt: 'turn-start',
  });
  // A nudge that did nothing does not throw, so it has to be looked for. If it went unnoticed, the
  // gate would close although the agent never heard the verdicts.
  if ('noOp' in nudge) {
    const reason = `the run could not be told the decision (${nudge.reason}), so the gate stays open`;
    // The status `invalid_status` reaches the caller as `CONFLICT`. The error leaves `resolve`
    // before anything is settled.
    throw new ReviewItemError('invalid_status', reason);
  }
}

async function dismiss(
  db: DatabaseLike,
  { projectId, reviewItemId, resolution }: { projectId: number; reviewItemId: string; resolution?: string },
) {
  // Read before the change, because both the check below and the resuming at the end need the row.
  const item = readReviewItemRow(db, reviewItemId);
  // Runs before the dismissal, so a refusal leaves the item as it was. The row of another project
  // is not checked here.
  if (item?.project_id === projectId) refuseAnsweredElsewhere(db, item);
  const change = withoutAbsent({ op: 'dismiss', actor: 'user', reviewItemId, resolution } as const);
  await inbox().applyReviewItem(projectId, change);
  // Reached only when the dismissal went through. Without a row there is no run to resume, and the
  // answer is `false`.
  return { reviewItemId, resumed: item ? await resumeRunOf(buildResolveDeps(db), item) : false };
}

/** What settles an item as the inbox does, for others who settle one. */
export function buildResolveDeps(db: DatabaseLike): ResolveReviewItemDeps {
  // Taken from the module when the object is built, so build a new one for each decision and do
  // not keep it.
  const { hasActiveExecution, applyGateSideEffects } = deps;
  return {
    db,
    // `alongside` is handed through to the router as its third argument; a dismissal has none.
    applyReviewItemResolve: (projectId, change, alongside) =>
      inbox().applyReviewItem(projectId, { op: 'resolve', ...change }, alongside),
    applyReviewItemDismiss: (projectId, change) =>
      inbox().applyReviewItem(projectId, { op: 'dismiss', ...change }),
    maybeResumeRun: (runId) => maybeResumeRun(db, runId),
    // Compares with `false` on purpose. If nobody can say whether the run is active, the call
    // gives undefined and the walk does not count as stranded; a plain negation would turn that
    // into true.
    wouldStrandEndedWalk: (runId) => hasActiveExecution?.(runId) === false,
    applyGateSideEffects,
  };
}
