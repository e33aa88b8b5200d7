/** Which variant a launch runs: the one it asks for, or one drawn among those of its tuning level. */
import type { TuningLevel } from '../../../shared/tuning';
import type { DatabaseLike } from '../../../shared/types/seams';
import type { WorkflowVariantRow } from '../../../shared/types/workflowRows';
import { QUICK_WORKFLOW_NAME } from '../../../shared/types/workflows';
import {
  NO_ROTATIONS,
  type RotationStore,
  selectBaselineRotation,
  selectVariant,
  selectVariants,
  selectWorkflow,
} from './workflowStore';

/**
 * The types are taken from the row's columns, so a change to a column's type carries over to the
 * launch.
 */
export interface ResolvedVariant {
  variantId: string;
  variantLabel: string;
  specJson: string;
  model: WorkflowVariantRow['model'];
  executionModel: WorkflowVariantRow['execution_model'];
  agentOverridesJson: WorkflowVariantRow['agent_overrides_json'];
  agentProvider: WorkflowVariantRow['agent_provider'];
  agentRuntime: WorkflowVariantRow['agent_runtime'];
}

export interface VariantAssignment {
  /** Null runs the workflow itself. */
  variant: ResolvedVariant | null;
  /** "none" where there was nothing to choose from. */
  source: 'pin' | 'baseline' | 'rotation' | 'none';
  /** Only a draw counts for an experiment. */
  rotationExperimentId: string | null;
}

interface Candidate {
  weight: number;
  /** Null for the workflow itself. */
  variant: WorkflowVariantRow | null;
}

export class VariantResolver {
  constructor(
    private readonly db: DatabaseLike,
    /** From 0 up to, but not including, 1. */
    private readonly random: () => number = Math.random,
    private readonly rotations: RotationStore = NO_ROTATIONS,
  ) {}

  /**
   * A requested variant comes first, even when baseline is set too, then the baseline, and only
   * then a draw. The level matters to the draw alone: a requested variant may belong to any level.
   */
  resolveForLaunch(
    workflowId: string,
    level: TuningLevel | null,
    requestedVariantId?: string | null,
    { baseline = false } = {},
  ): VariantAssignment {
    // Undefined, null and an empty string all count as no request.
    if (requestedVariantId) {
      const variant = toResolved(this.pinnedVariant(workflowId, requestedVariantId));
      return { variant, source: 'pin', rotationExperimentId: null };
    }
    if (baseline) return { variant: null, source: 'baseline', rotationExperimentId: null };
    const drawn = this.weightedPick(this.candidates(workflowId, level));
    if (!drawn) return { variant: null, source: 'none', rotationExperimentId: null };
    // A null variant here means that the workflow itself was drawn. That is still a rotation and
    // carries the experiment's id, unlike the baseline that a launch asks for.
    return {
      variant: drawn.variant && toResolved(drawn.variant),
      source: 'rotation',
      rotationExperimentId:
        this.rotations.getRunningRotationExperiment(this.db, workflowId, level)?.id ?? null,
    };
  }

  /** Of any status, archived ones too. */
  loadVariant(variantId: string): WorkflowVariantRow | null {
    return selectVariant(this.db, variantId);
  }

  /** Null when no weight is above 0. */
  weightedPick<Weighted extends { weight: number }>(candidates: readonly Weighted[]): Weighted | null {
    // A negative weight counts as 0, here and in the loop below; the two must agree, or the
    // running sum would not end at this total.
    const total = candidates.reduce((sum, { weight }) => sum + Math.max(0, weight), 0);
    if (total <= 0) return null;
    const drawn = this.random() * total;
    let reached = 0;
    for (const candidate of candidates) {
      reached += Math.max(0, candidate.weight);
      // With weights 1, 2 and 1 and a random 0.25, drawn is 1: the first candidate reaches 1,
      // which is not above it, and the second reaches 3 and wins. The strict comparison also keeps
      // a candidate of weight 0 from winning a draw of 0.
      if (reached > drawn) return candidate;
    }
    return candidates.at(-1) ?? null; // sums of fractions may end just below their total
  }

  /** Running something else instead would report a result for the wrong variant. */
  private pinnedVariant(workflowId: string, variantId: string): WorkflowVariantRow {
    const variant = this.loadVariant(variantId);
    if (!variant) throw new Error(`VariantResolver.resolveForLaunch: variant ${variantId} not found`);
    // The lookup goes by id alone and so finds variants of any workflow; this check ties the
    // request to the one being launched.
    if (variant.workflow_id !== workflowId) {
      const owner = `variant ${variantId} belongs to workflow ${variant.workflow_id}, not ${workflowId}`;
      throw new Error(`VariantResolver.resolveForLaunch: ${owner}`);
    }
    return variant;
  }

  private candidates(workflowId: string, level: TuningLevel | null): Candidate[] {
    // An empty list makes resolveForLaunch answer none, even if this workflow has variants or a
    // baseline in rotation.
    if (selectWorkflow(this.db, workflowId)?.name === QUICK_WORKFLOW_NAME) return [];
    // The level must be equal, null included: a launch without a level draws only among variants
    // without one.
    const candidates: Candidate[] = selectVariants(this.db, workflowId, false)
      .filter(({ status, tuning_level }) => status === 'active' && tuning_level === level)
      .map((variant) => ({ weight: variant.weight, variant }));
    const baseline = selectBaselineRotation(this.db, workflowId);
    // Added last, so the workflow itself holds the top end of the range in weightedPick.
    if (baseline?.inRotation) candidates.push({ weight: baseline.weight, variant: null });
    // Weights of 0 go out here, for variants and baseline alike.
    return candidates.filter(({ weight }) => weight > 0);
  }
}

/**
 * Only renames columns; the two JSON columns are passed on as text, unparsed, so a malformed one
 * does not show up here.
 */
export function toResolved(row: WorkflowVariantRow): ResolvedVariant {
  return {
    variantId: row.id,
    variantLabel: row.label,
    specJson: row.spec_json,
    model: row.model,
    executionModel: row.execution_model,
    agentOverridesJson: row.agent_overrides_json,
    agentProvider: row.agent_provider,
    agentRuntime: row.agent_runtime,
  };
}
