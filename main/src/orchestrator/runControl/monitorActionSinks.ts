/**
 * What the supervisor of a run does without asking anybody. Each of it leaves a trace in the inbox that says who did
 * it: "monitor" for its own judgement, "orchestrator" for what the walk notes about a lane. Refusals of the inbox reach
 * the caller, who has to know that nothing was written.
 */

import { SUPERVISOR_RECOMMENDATION_HEADING } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { composeAcceptedRiskFinding } from '../gateSideEffects';
import type { SetAsideFinding } from '../programmatic';
import { ESCALATION_RESOLVE_CATEGORY } from '../programmatic/hostAdvice';
import type { EscalationReviewItem } from '../programmatic/monitorTypes';
import type { CreateReviewItem, ReviewItemRouter } from '../reviewItemRouter';
import {
  adjustRunTaskForLaneTriage,
  describeTaskFailure,
  type TaskMutationDeps,
} from '../taskMutationHandler';

export interface MonitorActionSinkDeps {
  db: DatabaseLike;
  /** Undefined for a run that is gone. Nothing is written about it. */
  runProjectId: (runId: string) => number | undefined;
  applyReviewItem: ReviewItemRouter['applyReviewItem'];
  taskMutations: TaskMutationDeps;
  awaitProjectWritesSettled?: (projectId: number) => Promise<void>;
}

interface Finding {
  title: string;
  body: string;
}

export function buildMonitorFindingSink(deps: MonitorActionSinkDeps) {
  return (runId: string, { category, ...finding }: Finding & { category?: string }): Promise<void> =>
    file(deps, {
      ...noteOf(runId, finding),
      actor: 'monitor',
      ...(category && { payload: { kind: 'finding', category } }),
    });
}

export function buildLaneTriageActions(deps: MonitorActionSinkDeps) {
  return {
    fileFinding: (runId: string, finding: Finding): Promise<void> => file(deps, noteOf(runId, finding)),
    /** What a lane is to do on its next attempt. */
    async adjustTask(
      runId: string,
      change: { taskRef: string; body: string },
    ): Promise<{ ok: true } | { ok: false; reason: string }> {
      const answer = await adjustRunTaskForLaneTriage(runId, change, deps.taskMutations);
      return answer.ok ? { ok: true } : { ok: false, reason: describeTaskFailure(answer) };
    },
  };
}

/** Keeps what a reviewer raised when the supervisor goes on without it. */
export function buildSetAsideFindingSink(deps: MonitorActionSinkDeps) {
  return async (runId: string, { entry, reason, round }: SetAsideFinding): Promise<void> => {
    const source = `set-aside:${runId}:${round}:${entry.id}`;
    if (wasFiled(deps.db).get(runId, source)) return;
    await file(deps, composeAcceptedRiskFinding(entry, { runId, source, reason, round }));
  };
}

export function buildGateEscalationSinks(deps: MonitorActionSinkDeps) {
  const { db, runProjectId, applyReviewItem, awaitProjectWritesSettled } = deps;
  return {
    /** All that the run has filed, settled or not. */
    listRunReviewItems(runId: string): EscalationReviewItem[] {
      try {
        return itemsOfRun(db)
          .all(runId)
          .map(({ source, severity, ...item }) => ({
            ...item,
            ...(source && { source }),
            ...(severity && { severity }),
          }));
      } catch {
        return []; // the supervisor then judges with less before it
      }
    },
    async annotate(runId: string, annotation: { reviewItemId: string; markdown: string }): Promise<void> {
      const projectId = runProjectId(runId);
      if (projectId === undefined) return;
      const heading = SUPERVISOR_RECOMMENDATION_HEADING;
      await applyReviewItem(projectId, { op: 'annotate', actor: 'monitor', runId, heading, ...annotation });
    },
    async resolveAsMonitor(
      runId: string,
      settlement: { reviewItemId: string; resolution: string },
    ): Promise<void> {
      const projectId = runProjectId(runId);
      if (projectId === undefined) return;
      await applyReviewItem(projectId, { op: 'resolve', actor: 'monitor', runId, ...settlement });
    },
    /** Throws when nobody can tell: zero would give the supervisor all its resolves anew. */
    countMonitorResolves: (runId: string): number =>
      resolvesOfRun(db).get(runId, ESCALATION_RESOLVE_CATEGORY)?.count ?? 0,
    awaitWritesSettled: async (projectId: number): Promise<void> => awaitProjectWritesSettled?.(projectId),
  };
}

function noteOf(runId: string, finding: Finding): CreateReviewItem {
  const note = { op: 'create', kind: 'finding', severity: 'info', blocking: false } as const;
  return { ...note, ...finding, actor: 'orchestrator', source: 'monitor', runId };
}

async function file(
  { runProjectId, applyReviewItem }: MonitorActionSinkDeps,
  finding: CreateReviewItem & { runId?: string | null },
): Promise<void> {
  const projectId = finding.runId ? runProjectId(finding.runId) : undefined;
  if (projectId !== undefined) await applyReviewItem(projectId, finding);
}

const wasFiled = statement<[runId: string, source: string]>(
  'SELECT 1 FROM review_items WHERE run_id = ? AND source = ?',
);

const itemsOfRun = statement<
  [runId: string],
  Required<EscalationReviewItem> & { source: string | null; severity: string | null }
>(`
  SELECT id, kind, source, severity, status, title FROM review_items WHERE run_id = ? ORDER BY created_at, id`);

const resolvesOfRun = statement<[runId: string, category: string], { count: number }>(`
  SELECT COUNT(*) AS count FROM review_items
  WHERE run_id = ? AND source = 'monitor' AND kind = 'finding'
    AND CASE WHEN json_valid(payload_json) THEN payload_json ->> '$.category' END = ?`);
