/** Which definition a new run executes, and which dials made it what it is. */
import {
  DEFAULT_RUNTIME_MIX,
  getTuningPreset,
  isRuntimeMix,
  isTuningLevel,
  materializeForLevelAndMix,
  type RuntimeMix,
  type RuntimeMixOverrideReason,
  runtimeMixOverrideRejection,
  type TuningLevel,
  type TuningOverrideReason,
  tuningOverrideRejection,
} from '../../../../shared/tuning';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { Workflow } from '../../../../shared/types/workflowRows';
import { hasCustomSpecSlot, isHalvoranWorkflowName } from '../../../../shared/types/workflows';
import { effectiveTuningLevel, selectVariant } from '../workflowStore';

export interface RunGraphChoices {
  /** Dials for this run alone. */
  tuningLevel?: TuningLevel;
  runtimeMix?: RuntimeMix;
  variantId?: string | null;
  /** Runs as it stands, whatever the dials of its workflow. */
  variantSpecJson?: string | null;
  /** What an earlier run kept, to do exactly the same again. */
  frozenSpec?: { specJson: string; tuningLevel: TuningLevel | null; runtimeMix: RuntimeMix | null };
}

export interface RunGraph {
  specJson: string;
  /** Null for workflows without levels. */
  level: TuningLevel | null;
  /** Null where no mix decided anything. */
  mix: RuntimeMix | null;
}

export function resolveRunGraph(db: DatabaseLike, workflow: Workflow, choices: RunGraphChoices): RunGraph {
  const { frozenSpec, variantSpecJson, tuningLevel, runtimeMix } = choices;
  if (runtimeMix !== undefined) checkMix(workflow, runtimeMix, choices);
  if (tuningLevel !== undefined) checkLevel(db, workflow, tuningLevel, choices);

  if (frozenSpec) {
    return { specJson: frozenSpec.specJson, level: frozenSpec.tuningLevel, mix: frozenSpec.runtimeMix };
  }
  const level = effectiveTuningLevel(workflow, tuningLevel);
  if (variantSpecJson != null) return { specJson: variantSpecJson, level, mix: null };
  if (level === null) return { specJson: workflow.spec_json, level, mix: null };
  const mix = runtimeMix ?? workflow.runtime_mix ?? DEFAULT_RUNTIME_MIX;
  return { specJson: materializeForLevelAndMix(workflow.name, workflow.spec_json, level, mix), level, mix };
}

/** Whether the run is graded when nobody says so; undefined leaves it to the settings, as variants do. */
export function evalDefault(
  workflow: Workflow,
  { level }: RunGraph,
  choices: RunGraphChoices,
): boolean | undefined {
  if (level === null || isVariantRun(choices)) return undefined;
  return getTuningPreset(workflow.name, level)?.evalDefault;
}

function checkMix(workflow: Workflow, mix: unknown, choices: RunGraphChoices): void {
  const refuse = (reason: RuntimeMixOverrideReason) =>
    runtimeMixOverrideRejection(reason, mix, workflow.name);
  if (!isRuntimeMix(mix)) throw refuse('invalid_mix');
  if (!isHalvoranWorkflowName(workflow.name)) throw refuse('not_built_in');
  if (isVariantRun(choices)) throw refuse('variant_conflict');
}

/** The level picks the variants to choose from, so a variant of the same level may stand beside it. */
function checkLevel(db: DatabaseLike, workflow: Workflow, level: unknown, choices: RunGraphChoices): void {
  const { variantId, variantSpecJson } = choices;
  const refuse = (reason: TuningOverrideReason) => tuningOverrideRejection(reason, level, workflow.name);
  if (!isTuningLevel(level)) throw refuse('invalid_level');
  if (!isHalvoranWorkflowName(workflow.name)) throw refuse('not_built_in');
  const variant = variantId ? selectVariant(db, variantId) : null;
  if (variant && variant.tuning_level !== level) throw refuse('variant_conflict');
  if (!variantId && variantSpecJson != null) throw refuse('variant_conflict');
  if (level === 'custom' && !hasCustomSpecSlot(workflow.spec_json)) throw refuse('empty_custom_slot');
}

function isVariantRun({ variantId, variantSpecJson }: RunGraphChoices): boolean {
  return variantId != null || variantSpecJson != null;
}
