import type { EventEmitter } from 'node:events';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { emitGuarded } from '../rpc/events';
import { emitSeamError } from '../telemetrySink';
import { isLatestRunTurnCompleted } from './runListings';
import { announceRun, moveRun } from './transitions';

/** Nobody works for so long without a sign of life, and people have looked at what waits for them by then. */
export const STALE_THRESHOLD_MS = 45 * 60_000;

/** "cross_run_deadlock" belongs to the stored words, but runs share nothing over which they could block each other. */
export type StuckKind = 'orphan_pty' | 'self_deadlock' | 'cross_run_deadlock' | 'parked_no_gate';

export interface StuckDetectedEvent {
  runId: string;
  /** The one that nobody will carry out. */
  approvalId?: string;
  reason: { kind: StuckKind };
  /** Milliseconds since 1970. */
  detectedAt: number;
}

export interface StuckDetectorDeps {
  db: DatabaseLike;
  claudeManager: { hasActiveRunForId(runId: string): boolean };
  /** Hears "runs:stuck" once for each run. */
  emitter: EventEmitter;
  logger: LoggerLike;
}

export interface StaleApproval {
  id: string;
  run_id: string;
  status: string;
  created_at: string;
}

// Times are stored in two forms, which only julianday reads alike.
const staleApprovals = statement<[cutoff: string], StaleApproval>(`
  SELECT id, run_id, status, created_at FROM approvals
  WHERE status = 'pending' AND awaited = 1 AND julianday(created_at) < julianday(?) ORDER BY created_at, id`);

const otherApprovals = statement<[runId: string, approvalId: string]>(
  `SELECT 1 FROM approvals WHERE run_id = ? AND id <> ? AND status = 'pending' LIMIT 1`,
);

/** At work by their status, but silent and without anything to wait for. A chat always looks like that. */
const silentRuns = statement<[cutoff: string], { id: string }>(`
  SELECT run.id FROM workflow_runs run JOIN workflows ON workflows.id = run.workflow_id
  WHERE run.status = 'running' AND workflows.name <> '${QUICK_WORKFLOW_NAME}'
    AND NOT EXISTS (SELECT 1 FROM approvals WHERE run_id = run.id AND status = 'pending')
    AND NOT EXISTS (SELECT 1 FROM questions WHERE run_id = run.id AND status = 'pending')
    AND julianday(COALESCE(
      (SELECT created_at FROM raw_events WHERE run_id = run.id ORDER BY id DESC LIMIT 1),
      run.created_at
    )) < julianday(?)`);

/** Finds runs that wait for something that will not come, so that a person hears of them. */
export class StuckDetector {
  constructor(private readonly deps: StuckDetectorDeps) {}

  /** Never fails; the next scan begins anew. */
  async scan(): Promise<void> {
    const { db, logger } = this.deps;
    const cutoff = new Date(Date.now() - STALE_THRESHOLD_MS).toISOString();
    try {
      for (const approval of staleApprovals(db).all(cutoff)) {
        const reason = this.classifyStaleApproval(approval);
        if (reason) this.transitionToStuck(approval, reason);
      }
      for (const { id } of silentRuns(db).all(cutoff)) {
        if (this.isParked(id)) this.transitionRunningToStuck(id, { kind: 'parked_no_gate' });
      }
    } catch (error) {
      logger.warn('[StuckDetector] a scan was cut short', { error: errorMessage(error) });
    }
  }

  /** Null for an approval that only waits for its person, however long. */
  classifyStaleApproval({ id, run_id: runId }: StaleApproval): { kind: StuckKind } | null {
    if (!this.deps.claudeManager.hasActiveRunForId(runId)) return { kind: 'orphan_pty' };
    return otherApprovals(this.deps.db).get(runId, id) ? { kind: 'self_deadlock' } : null;
  }

  transitionToStuck(approval: Pick<StaleApproval, 'id' | 'run_id'>, reason: { kind: StuckKind }): void {
    this.move(approval.run_id, 'awaiting_review', reason, approval.id);
  }

  transitionRunningToStuck(runId: string, reason: { kind: StuckKind }): void {
    this.move(runId, 'running', reason);
  }

  /** A process may live on after the turn, and a long tool call says nothing while it runs. */
  private isParked(runId: string): boolean {
    const { db, claudeManager } = this.deps;
    return isLatestRunTurnCompleted(db, runId) || !claudeManager.hasActiveRunForId(runId);
  }

  /** Somebody else may have moved the run meanwhile; then there is nothing to tell. */
  private move(runId: string, from: RunStatus, reason: { kind: StuckKind }, approvalId?: string): void {
    const { db, emitter } = this.deps;
    const { kind } = reason;
    const detectedAt = Date.now();
    const columns = { stuck_reason: kind, stuck_detected_at: detectedAt };
    const move = moveRun(db, runId, { from, to: 'stuck', columns });
    if (!move) return;
    announceRun(db, move);
    const event: StuckDetectedEvent = { runId, ...(approvalId && { approvalId }), reason, detectedAt };
    emitGuarded(emitter, 'runs:stuck', event);
    const tags = { stuckReason: kind, errorClass: kind };
    emitSeamError('run-stuck-detected', new Error(`Run wedged (stuck): ${kind}`), tags);
  }
}
