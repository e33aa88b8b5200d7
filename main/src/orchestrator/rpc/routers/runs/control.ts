import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { NoOp, NoOpReason } from '../../../../../../shared/types/noOp';
import { PERMISSION_MODES, type PermissionMode } from '../../../../../../shared/types/permissionMode';
import type { AddressFindingsResult } from '../../../runControl/addressFindingsHandler';
import type { HandoverResult } from '../../../runControl/handoverRunHandler';
import type { LaneRewindResult } from '../../../runControl/laneRewindHandler';
import type { NudgeResult, NudgeRunOptions } from '../../../runControl/nudgeRunHandler';
import type { ReopenRunResult } from '../../../runControl/reopenRunHandler';
import type { ResumeRunResult } from '../../../runControl/resumeRunHandler';
import type { RetryResult } from '../../../runControl/retryRunHandler';
import type { RewindRunResult } from '../../../runControl/rewindRunHandler';
import { protectedProcedure } from '../../procedures';

type Done = { success: true } | NoOp;

/** What can be done to a run that is under way. */
export interface RunControl {
  cancel(runId: string): Promise<Done>;
  cancelAndRestart(runId: string): Promise<{ newRunId: string } | NoOp>;
  pause(runId: string): Promise<Done>;
  /** Lets a run go on that was paused. */
  resume(runId: string): Promise<ResumeRunResult>;
  /** Brings a failed run back with what a person says about it. */
  reopen(runId: string, text: string): Promise<ReopenRunResult>;
  /** Does a run again from an earlier step on. */
  rewind(runId: string, stepId: string): Promise<RewindRunResult>;
  /** Says something to a run that rests. */
  nudge(runId: string, text: string, options?: NudgeRunOptions): Promise<NudgeResult>;
  /** Says something to a run, whatever it does: during a turn the words wait for its end. */
  say(runId: string, text: string): Promise<{ queued: true } | NudgeResult>;
  /** What waits for the end of the turn, as it was said. */
  listQueued(runId: string): string[];
  /** False when nothing of that kind waits any more. */
  takeBack(runId: string, text: string): boolean;
  interruptAndSend(runId: string, text: string): Promise<{ delivered: true } | NoOp>;
  answerRecoveryGate(
    projectId: number,
    reviewItemId: string,
    answerText: string,
  ): Promise<{ delivered: true } | NoOp>;
  /** Sends a run back to work on what was found wrong with it. */
  addressFindings(runId: string): Promise<AddressFindingsResult>;
  canAddressFindings(runId: string): { canAddress: boolean; reason?: NoOpReason };
  /** For the whole session of the run, and whatever the run does. */
  setPermissionMode(runId: string, mode: PermissionMode): { updated: true } | NoOp<'not_found'>;

  /** Goes on at the step that has failed, or at another one. */
  retry(runId: string, stepId?: string): Promise<RetryResult>;
  /** Lets one agent take over from here, for good. */
  handOver(runId: string, reason: string, context?: { reviewItemId?: string }): Promise<HandoverResult>;
  /** Sends one task of a sprint back to an earlier step. */
  rewindLane(runId: string, taskRef: string, stepId: string): Promise<LaneRewindResult>;
}

let control: RunControl | undefined;

export function setRunControlDeps(given: RunControl | undefined): void {
  control = given;
}

export function requireRunControl(): RunControl {
  if (control) return control;
  const message = 'run control dependencies not wired yet. Call setRunControlDeps() at boot.';
  throw new TRPCError({ code: 'METHOD_NOT_SUPPORTED', message });
}

const words = z.string().trim().min(1);

const ofRun = protectedProcedure.input(z.strictObject({ runId: z.string().min(1) }));

const said = protectedProcedure.input(z.strictObject({ runId: z.string().min(1), text: words }));

export const controlProcedures = {
  queueInput: said.mutation(({ input }) => requireRunControl().say(input.runId, input.text)),
  listQueuedInput: ofRun.query(({ input }) => requireRunControl().listQueued(input.runId)),
  dequeueInput: said.mutation(({ input }) => ({
    removed: requireRunControl().takeBack(input.runId, input.text),
  })),
  cancel: ofRun.mutation(({ input }) => requireRunControl().cancel(input.runId)),
  cancelAndRestart: ofRun.mutation(({ input }) => requireRunControl().cancelAndRestart(input.runId)),
  pause: ofRun.mutation(({ input }) => requireRunControl().pause(input.runId)),
  resume: ofRun.mutation(({ input }) => requireRunControl().resume(input.runId)),
  reopen: said.mutation(({ input }) => requireRunControl().reopen(input.runId, input.text)),
  rewind: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), stepId: z.string().min(1) }))
    .mutation(({ input }) => requireRunControl().rewind(input.runId, input.stepId)),
  retryStep: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), stepId: z.string().min(1) }))
    .mutation(({ input }) => requireRunControl().retry(input.runId, input.stepId)),
  handOver: said.mutation(({ input }) => requireRunControl().handOver(input.runId, input.text)),
  rewindLane: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), taskId: z.string().min(1), stepId: z.string().min(1) }))
    .mutation(({ input: { runId, taskId, stepId } }) =>
      requireRunControl().rewindLane(runId, taskId, stepId),
    ),
  interruptAndSend: said.mutation(({ input }) =>
    requireRunControl().interruptAndSend(input.runId, input.text),
  ),
  addressReviewFindings: ofRun.mutation(({ input }) => requireRunControl().addressFindings(input.runId)),
  canAddressReviewFindings: ofRun.query(({ input }) => requireRunControl().canAddressFindings(input.runId)),
  setPermissionMode: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1), permissionMode: z.enum(PERMISSION_MODES) }))
    .mutation(({ input }) => requireRunControl().setPermissionMode(input.runId, input.permissionMode)),
  answerRecoveryGate: protectedProcedure
    .input(z.strictObject({ projectId: z.int(), reviewItemId: z.string().min(1), answerText: words }))
    .mutation(({ input }) =>
      requireRunControl().answerRecoveryGate(input.projectId, input.reviewItemId, input.answerText),
    ),
};
