/**
 * Which provider's agents do the steps of a built-in workflow: all the same one's, or one's work checked by the
 * other's. Only a run that we drive step by step can mix them.
 */
import { type AgentProvider, HUMAN_GATE_AGENT } from '../agents';
import {
  type HalvoranWorkflowName,
  isHalvoranWorkflowName,
  type WorkflowAgentConfig,
  type WorkflowDefinition,
} from '../types/workflows';
import { codexPinForClaude } from './codexPins';
import { getTuningPreset } from './presets';
import { serializeDefinition } from './serializeDefinition';
import {
  definitionAgentKeys,
  materializeForLevel,
  resolveEffectiveDefinition,
  type TuningLevel,
} from './tuningLevels';

type MixProvider = Extract<AgentProvider, 'claude' | 'codex'>;

const MIXES = {
  claude: { work: 'claude', checks: 'claude' },
  'claude-primary': { work: 'claude', checks: 'codex' },
  'codex-primary': { work: 'codex', checks: 'claude' },
  codex: { work: 'codex', checks: 'codex' },
} as const satisfies Record<string, { work: MixProvider; checks: MixProvider }>;

export type RuntimeMix = keyof typeof MIXES;

export const RUNTIME_MIXES = Object.keys(MIXES) as RuntimeMix[];

/** Writes no pins at all, so such runs keep the text of their level. */
export const DEFAULT_RUNTIME_MIX: RuntimeMix = 'claude';

export function isRuntimeMix(value: unknown): value is RuntimeMix {
  return RUNTIME_MIXES.some((mix) => mix === value);
}

export function primaryProviderForMix(mix: RuntimeMix): MixProvider {
  return MIXES[mix].work;
}

export function isMixedRuntimeMix(mix: RuntimeMix): boolean {
  return MIXES[mix].work !== MIXES[mix].checks;
}

/** The agents that check the work of others. */
export const VERIFICATION_AGENT_KEYS: Record<HalvoranWorkflowName, readonly string[]> = {
  planner: ['adversarial-review'],
  sprint: ['code-review', 'task-verify', 'visual-verify', 'sprint-verify', 'sprint-review'],
  ship: [
    'adversarial-review',
    'code-review',
    'task-verify',
    'visual-verify',
    'sprint-verify',
    'sprint-review',
  ],
  launch: ['adversarial-review'],
  compound: [],
  'verify-setup': [],
};

/** `definition` is what the workflow runs at its level. */
export function applyRuntimeMix(
  definition: WorkflowDefinition,
  flow: HalvoranWorkflowName,
  mix: RuntimeMix,
): WorkflowDefinition {
  if (mix === DEFAULT_RUNTIME_MIX) return definition;
  const standardPins: Record<string, WorkflowAgentConfig> =
    getTuningPreset(flow, 'standard')?.agentConfigs ?? {};
  const mixed = structuredClone(definition);
  mixed.agentConfigs ??= {};
  for (const agentKey of definitionAgentKeys(definition)) {
    if (agentKey === HUMAN_GATE_AGENT) continue;
    const provider = MIXES[mix][VERIFICATION_AGENT_KEYS[flow].includes(agentKey) ? 'checks' : 'work'];
    const config = mixed.agentConfigs[agentKey] ?? {};
    mixed.agentConfigs[agentKey] =
      provider === 'codex' ? routedToCodex(config, standardPins[agentKey]) : routedToClaude(config);
  }
  return mixed;
}

/** Says so even where the run itself is Claude's: the mix does not decide whose the run is. */
function routedToClaude(config: WorkflowAgentConfig): WorkflowAgentConfig {
  const routed: WorkflowAgentConfig = { ...config, runtime: 'claude-sdk' };
  delete routed.providerModel;
  return routed;
}

function routedToCodex(config: WorkflowAgentConfig, standard: WorkflowAgentConfig = {}): WorkflowAgentConfig {
  const isPinned = config.model !== undefined || config.effort !== undefined;
  const { model, effort } = isPinned ? config : standard;
  return {
    ...config,
    ...(model && { model }),
    runtime: 'codex-sdk',
    ...codexPinForClaude(model, effort),
  };
}

/** What a run of the workflow keeps and is driven by. */
export function materializeForLevelAndMix(
  flow: string,
  specJson: string | null | undefined,
  level: TuningLevel,
  mix: RuntimeMix,
): string {
  if (mix === DEFAULT_RUNTIME_MIX) return materializeForLevel(flow, specJson, level);
  const definition = resolveEffectiveDefinitionWithMix(flow, specJson, level, mix);
  return definition ? serializeDefinition(definition) : (specJson ?? '{}');
}

/** Null for a workflow of the user's own that holds no definition; no mix ever changes those. */
export function resolveEffectiveDefinitionWithMix(
  flow: string,
  specJson: string | null | undefined,
  level: TuningLevel,
  mix: RuntimeMix,
): WorkflowDefinition | null {
  const definition = resolveEffectiveDefinition(flow, specJson, level);
  return definition && isHalvoranWorkflowName(flow) ? applyRuntimeMix(definition, flow, mix) : definition;
}
