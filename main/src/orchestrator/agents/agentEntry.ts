import { agentModelLabel, CLI_TOOLS } from '../../../../shared/agents';
import type { AgentEntry, AgentUsage } from '../../../../shared/types/agentCatalogue';
import type { AgentOverrideRow } from './agentOverrideTable';
import type { EffectiveAgent } from './effectiveAgents';

const CHARACTERS_PER_TOKEN = 4;

/** What the page is told about an agent. `override` is the row behind it, null for an untouched built-in one. */
export function buildEffectiveEntry(
  agent: EffectiveAgent,
  override: AgentOverrideRow | null,
  usage: AgentUsage,
): AgentEntry {
  const { agentKey, name, role, description, systemPrompt, tools, model, enabledMcps, source } = agent;
  const providerModel = agent.providerModel ?? agent.codexModel ?? null;
  return {
    agentKey,
    name,
    role,
    description,
    systemPrompt,
    tools,
    model,
    runtime: agent.runtime ?? null,
    providerModel,
    codexModel: agent.codexModel ?? providerModel,
    enabledMcps,
    source,
    isCustom: source === 'custom',
    isOverridden: source === 'builtin-override',
    usage,
    stats: {
      model: agentModelLabel(model),
      estPromptTokens: Math.ceil(systemPrompt.length / CHARACTERS_PER_TOKEN),
      costUsd: null,
      lastEditedAt: override?.updated_at ?? null,
      toolsEnabled: tools.length,
      toolsTotal: CLI_TOOLS.length,
    },
  };
}
