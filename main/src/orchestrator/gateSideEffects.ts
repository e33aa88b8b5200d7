/**
 * What a person brings about beyond the run when they approve one of its gates: ideas get their designs, the project
 * learns how finished its solutions have to be, and the risks they accept are written down.
 */
import type { GateVerdict } from '../../../shared/types/reviews';
import {
  GATE_RESOLUTION_MODIFIER_NO_FINDINGS,
  parseDesignVerdictMap,
  parseGateResolution,
  parseIdeaVerdictMap,
} from '../../../shared/types/reviews';
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { parseThoroughnessDeclaration } from '../../../shared/utils/thoroughness';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';
import { errorMessage } from '../utils/errorMessage';
import { type AdversarialReviewEntry, parseAdversarialReviewDoc } from './adversarialReviewDoc';
import type { FlowDesignBinding } from './design/flowDesignBinding';
import { gateDecisionFromResolution } from './gateDecision';
import { readAdversarialReview, readAdversarialReviewReportedAtMs } from './gates/adversarialReviewGateBody';
import { findLatestSettledGate } from './gates/gateItems';
import { stampSolutionThoroughness } from './gates/projectSettings';
import type { CreateReviewItem, ReviewItemRouter } from './reviewItemRouter';
import { listRunOwnedIdeaIds } from './runEntityOwnership';

export { gateDecisionFromResolution };

export interface GateSideEffectsRequest {
  runId: string;
  /** The gate's step, or the name in the payload of a gate that an agent has opened. */
  stepId: string;
  decision: GateVerdict;
  resolution?: string | null;
  reviewItemId?: string;
}

export interface GateSideEffectsDeps {
  db: DatabaseLike;
  /** Keeps the run's prototype as the approved design of these ideas. */
  bindDesigns?: (run: { runId: string; projectId: number; ideaIds: string[] }) => Promise<FlowDesignBinding>;
  reviewItemRouter?: Pick<ReviewItemRouter, 'applyReviewItem'>;
  emitProjectUpdated?: (projectId: number) => unknown;
  logger?: LoggerLike;
}

type Arm = 'designs' | 'risks' | 'thoroughness';

const ARMS: Record<string, Record<string, readonly Arm[]>> = {
  launch: { 'approve-ideas': ['designs'], 'approve-brief': ['thoroughness'] },
  planner: { 'approve-design': ['designs', 'risks'] },
  ship: { 'approve-designs': ['designs'] },
};

const runMeta = statement<[runId: string], { workflowName: string | null; projectId: number | null }>(`
  SELECT workflows.name AS workflowName, runs.project_id AS projectId
  FROM workflow_runs runs JOIN workflows ON workflows.id = runs.workflow_id WHERE runs.id = ?`);

/** Applying an answer twice changes nothing the second time, and no failure here undoes what a person has decided. */
export class GateSideEffects {
  private static instance: GateSideEffects | undefined;

  private constructor(private readonly deps: GateSideEffectsDeps) {}

  static initialize(deps: GateSideEffectsDeps): GateSideEffects {
    GateSideEffects.instance = new GateSideEffects(deps);
    return GateSideEffects.instance;
  }

  static getInstance(): GateSideEffects {
    if (GateSideEffects.instance) return GateSideEffects.instance;
    throw new Error('GateSideEffects has not been initialized.');
  }

  static tryGetInstance(): GateSideEffects | null {
    return GateSideEffects.instance ?? null;
  }

  async apply(request: GateSideEffectsRequest): Promise<void> {
    const { runId, stepId, decision, resolution = null, reviewItemId } = request;
    const meta = this.resolveRunMeta(runId);
    if (!meta || decision !== 'approve') return;
    const { projectId, workflowName } = meta;
    const apply: Record<Arm, () => unknown> = {
      designs: () => this.bind(runId, projectId, this.approvedIdeaIds(runId, resolution)),
      risks: () => this.fileAcceptedRisks(runId, projectId, resolution, reviewItemId),
      thoroughness: () => this.stampThoroughness(runId, projectId),
    };
    for (const arm of ARMS[workflowName]?.[stepId] ?? []) {
      try {
        await apply[arm]();
      } catch (error) {
        const context = { runId, stepId, error: errorMessage(error) };
        this.deps.logger?.warn(`[gateSideEffects] the approval left its ${arm} undone`, context);
      }
    }
  }

  /** Once the run rests: does what a crash, or an answer by another way, has left undone. */
  async reconcileAtSettle(runId: string): Promise<void> {
    const workflowName = this.resolveRunMeta(runId)?.workflowName;
    for (const stepId of Object.keys(ARMS[workflowName ?? ''] ?? {})) {
      const resolution = this.latestGateResolution(runId, stepId);
      if (resolution === null) continue;
      await this.apply({ runId, stepId, decision: gateDecisionFromResolution(resolution), resolution });
    }
  }

  async bind(runId: string, projectId: number, ideaIds: string[]): Promise<void> {
    if (ideaIds.length === 0) return;
    const designs = await this.deps.bindDesigns?.({ runId, projectId, ideaIds });
    if (!designs?.bound.length) return;
    const counts = { bound: designs.bound.length, skipped: designs.skipped.length };
    this.deps.logger?.info('[gateSideEffects] approved designs bound', { runId, ...counts });
  }

  /** A level is never guessed. */
  stampThoroughness(runId: string, projectId: number): void {
    const { logger } = this.deps;
    const level = parseThoroughnessDeclaration(this.readArtifactMarkdown(runId, 'project-brief'));
    if (!level) {
      const message = '[gateSideEffects] brief declares no solution thoroughness; project not stamped';
      logger?.warn(message, { runId, projectId });
      return;
    }
    logger?.info('[gateSideEffects] solution thoroughness stamped', { runId, projectId, level });
    stampSolutionThoroughness(this.deps, { projectId, level });
  }

  /** Without a verdict for each idea, the gate was approved as a whole. */
  approvedIdeaIds(runId: string, resolution: string | null): string[] {
    const owned = listRunOwnedIdeaIds(this.deps.db, runId);
    const verdicts = parseIdeaVerdictMap(resolution) ?? parseDesignVerdictMap(resolution);
    if (!verdicts) return owned;
    return owned.filter((id) => {
      const ref = refOfIdea(this.deps.db).get(id)?.ref;
      return ref && verdicts[ref] === 'approve';
    });
  }

  /** Null when the gate was never answered, or was dismissed, which approves nothing. */
  latestGateResolution(runId: string, stepId: string): string | null {
    const gate = readIfThere(() => findLatestSettledGate(this.deps.db, runId, stepId));
    if (!gate || gate.status === 'dismissed') return null;
    return typeof gate.resolution === 'string' ? gate.resolution : '';
  }

  resolveRunMeta(runId: string): { workflowName: string; projectId: number } | null {
    const { workflowName, projectId } = runMeta(this.deps.db).get(runId) ?? {};
    return workflowName && typeof projectId === 'number' ? { workflowName, projectId } : null;
  }

  readArtifactMarkdown(runId: string, atype: string): string | undefined {
    const artifact = readIfThere(() => artifactPayload(this.deps.db).get(runId, atype));
    const payload = parsedJson(artifact?.payload_json);
    const markdown = isRecord(payload) ? payload['markdown'] : undefined;
    return typeof markdown === 'string' && markdown.trim() ? markdown : undefined;
  }

  private async fileAcceptedRisks(
    runId: string,
    projectId: number,
    resolution: string | null,
    reviewItemId: string | undefined,
  ): Promise<void> {
    const { db, reviewItemRouter } = this.deps;
    if (!reviewItemRouter) return;
    if (parseGateResolution(resolution)?.modifier === GATE_RESOLUTION_MODIFIER_NO_FINDINGS) return;
    const reportedSinceMs = reviewItemId ? readGateReviewBoundMs(db, reviewItemId) : null;
    const review = readAdversarialReview(db, runId, { reportedSinceMs });
    if (!review) return;
    const { blocking, findings } = parseAdversarialReviewDoc(review.markdown);
    const reportedAtMs = readAdversarialReviewReportedAtMs(db, runId) ?? 0;
    for (const entry of [...blocking, ...findings]) {
      const source = `accepted-risk:${runId}:${reportedAtMs}:${entry.id}`;
      if (wasEverFiled(db).get(projectId, source)) continue;
      const finding = composeAcceptedRiskFinding(entry, { runId, source, artifactId: review.artifactId });
      await reviewItemRouter.applyReviewItem(projectId, finding);
    }
  }
}

const refOfIdea = statement<[id: string], { ref: string | null }>('SELECT ref FROM ideas WHERE id = ?');

const artifactPayload = statement<[runId: string, atype: string], { payload_json: string | null }>(
  'SELECT payload_json FROM artifacts WHERE run_id = ? AND atype = ?',
);

// Also one that somebody has settled since: they have seen it.
const wasEverFiled = statement<[projectId: number, source: string]>(
  'SELECT 1 FROM review_items WHERE project_id = ? AND source = ?',
);

export interface AcceptedRisk {
  runId: string;
  /**
   * Says that this entry of this critique is filed: entries are numbered anew each time. Never begins with "agent:",
   * or the finding would count as one that nobody has looked at.
   */
  source: string;
  artifactId?: string;
  /** Why, and in which round, the supervisor has set it aside. */
  reason?: string;
  round?: number;
}

/** What a reviewer raised and somebody accepts all the same, as a finding that holds nobody up. */
export function composeAcceptedRiskFinding(
  entry: AdversarialReviewEntry,
  { runId, source, artifactId, reason, round }: AcceptedRisk,
): CreateReviewItem {
  const { id, title, severity, area, what, why, fix } = entry;
  const fields = {
    Severity: severity,
    Area: area,
    What: what,
    Why: why,
    Fix: fix,
    'Set aside': reason,
    Round: round,
  };
  return {
    op: 'create',
    actor: 'orchestrator',
    kind: 'finding',
    severity: 'info',
    blocking: false,
    runId,
    title: `${id}: ${title}`,
    body: Object.entries(fields)
      .filter(([, value]) => value !== undefined)
      .map(([name, value]) => `**${name}:** ${value}`)
      .join('\n\n'),
    source,
    payload: { kind: 'finding', ...(artifactId && { artifactId }) },
  };
}

const gatePayload = statement<[id: string], { payload_json: string | null }>(
  'SELECT payload_json FROM review_items WHERE id = ?',
);

/** From when on a review counts at this gate. Null for no limit, as for a gate that names none. */
export function readGateReviewBoundMs(db: DatabaseLike, reviewItemId: string): number | null {
  const payload = parsedJson(readIfThere(() => gatePayload(db).get(reviewItemId))?.payload_json);
  const since = isRecord(payload) ? payload['reviewReportedSince'] : undefined;
  const sinceMs = typeof since === 'string' ? Date.parse(since) : Number.NaN;
  return Number.isNaN(sinceMs) ? null : sinceMs;
}
