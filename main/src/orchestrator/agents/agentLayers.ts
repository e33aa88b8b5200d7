/**
 * What a run changes about the agents of its project. Applied in this order, and a later layer wins: the workflow's
 * own settings, those of the variant, what a tuning level adds to prompts, and the targets that a person has chosen
 * for this one run. A layer never adds or removes an agent.
 */
import { isAgentModelAlias, isCliTool } from '../../../../shared/agents';
import type { RunAgentTarget, WorkflowAgentConfig } from '../../../../shared/types/workflows';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { ensureResultSection, extendPrompt } from './agentMarkdown';
import type { EffectiveAgent } from './effectiveAgents';
import { isGrantableMcpServer } from './mcpGrants';

type Layer<Entry> = Readonly<Record<string, Entry>> | null | undefined;

export function applyWorkflowAgentConfigs(
  agents: readonly EffectiveAgent[],
  configs: Layer<WorkflowAgentConfig>,
): EffectiveAgent[] {
  return applyLayer(agents, configs, (_agent, { custom, model, effort, runtime, ...config }) => ({
    ...(custom && {
      description: custom.description,
      systemPrompt: ensureResultSection(custom.systemPrompt),
      tools: custom.tools.filter(isCliTool),
      enabledMcps: custom.enabledMcps.filter(isGrantableMcpServer),
    }),
    ...withoutAbsent({ model, effort, runtime }),
    ...providerModelFields(config.providerModel ?? config.codexModel),
  }));
}

/** As they are stored with a variant; a field of the wrong type changes nothing. */
export interface VariantAgentDelta {
  systemPrompt?: unknown;
  model?: unknown;
}

export function applyVariantAgentDeltas(
  agents: readonly EffectiveAgent[],
  deltas: Layer<VariantAgentDelta>,
): EffectiveAgent[] {
  return applyLayer(agents, deltas, (_agent, { systemPrompt, model }) =>
    withoutAbsent({
      systemPrompt: typeof systemPrompt === 'string' ? systemPrompt : undefined,
      model: isAgentModelAlias(model) ? model : undefined,
    }),
  );
}

/** Each addendum comes as a text, or in the workflow's settings for the agent. */
export function applyPromptAddenda(
  agents: readonly EffectiveAgent[],
  addenda: Layer<Pick<WorkflowAgentConfig, 'promptAddendum'> | string>,
): EffectiveAgent[] {
  return applyLayer(agents, addenda, (agent, entry) => {
    const addendum = typeof entry === 'string' ? entry : entry.promptAddendum;
    return addendum ? { systemPrompt: extendPrompt(agent.systemPrompt, addendum) } : {};
  });
}

export function applyRunAgentTargetOverrides(
  agents: readonly EffectiveAgent[],
  targets: Layer<RunAgentTarget>,
): EffectiveAgent[] {
  return applyLayer(agents, targets, (_agent, { runtime, model, providerModel, effort }) => ({
    ...withoutAbsent({ runtime, model }),
    ...providerModelFields(providerModel),
    ...(effort !== undefined && { effort: effort ?? undefined }),
  }));
}

function applyLayer<Entry>(
  agents: readonly EffectiveAgent[],
  layer: Layer<Entry>,
  changesBy: (agent: EffectiveAgent, entry: Entry) => Partial<EffectiveAgent>,
): EffectiveAgent[] {
  return agents.map((agent) => {
    const entry = layer && Object.hasOwn(layer, agent.agentKey) ? layer[agent.agentKey] : undefined;
    return entry ? changeAgent(agent, changesBy(agent, entry)) : agent;
  });
}

const FIELDS_OF_DOCUMENT = ['description', 'systemPrompt', 'tools', 'enabledMcps', 'model'] as const;

/** An agent whose document would read differently can no longer be given the shipped one. */
function changeAgent(agent: EffectiveAgent, changes: Partial<EffectiveAgent>): EffectiveAgent {
  const { rawContent, ...changed } = withoutAbsent({ ...agent, ...changes });
  const isSameDocument = FIELDS_OF_DOCUMENT.every((field) => changed[field] === agent[field]);
  if (isSameDocument) return withoutAbsent({ ...changed, rawContent });
  return { ...changed, source: agent.source === 'builtin' ? 'builtin-override' : agent.source };
}

function providerModelFields(
  model: string | null | undefined,
): Pick<EffectiveAgent, 'providerModel' | 'codexModel'> {
  return model === undefined ? {} : { providerModel: model ?? undefined, codexModel: model ?? undefined };
}
