import {
  type AgentModelAlias,
  type AgentRuntime,
  type CliTool,
  type EffortLevel,
  isAgentModelAlias,
  isAgentRuntime,
  isCliTool,
} from '../../../../shared/agents';
import type { AgentSource } from '../../../../shared/types/agentCatalogue';
import { parseStringArrayColumn } from '../../../../shared/utils/parseStringArrayColumn';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import type { AgentOverrideRow } from './agentOverrideTable';
import type { AgentCatalogue, BuiltInAgent } from './builtInAgents';

/** What an agent is when it starts. An absent field is for the run to decide. */
export interface EffectiveAgent {
  agentKey: string;
  name: string;
  role: string;
  description: string;
  systemPrompt: string;
  tools: CliTool[];
  model: AgentModelAlias | null;
  /** Tool servers that it may use, none unless they are named. */
  enabledMcps: string[];
  source: AgentSource;
  /** The shipped document, as long as nothing that stands in it has been changed. */
  rawContent?: string;
  runtime?: AgentRuntime;
  /** The model's name at the provider of `runtime`. `codexModel` is its older name; both are equal. */
  providerModel?: string;
  codexModel?: string;
  effort?: EffortLevel;
}

/** The agents of a project: the built-in ones, some of them replaced by its own versions, then those it has added. */
export function computeEffectiveAgents(
  builtIns: AgentCatalogue,
  overrides: readonly AgentOverrideRow[],
): EffectiveAgent[] {
  const overrideOf = new Map(overrides.map((row) => [row.agent_key, row]));
  // A release may ship an agent under a key that a project has given away already. The project's own one stays.
  const added = overrides.filter(
    ({ is_custom, agent_key: key }) => is_custom === 1 && !builtIns.has(key) && !LEADS_ELSEWHERE.test(key),
  );
  return [
    ...[...builtIns.values()].map((builtIn) => mergeAgent(builtIn, overrideOf.get(builtIn.agentKey))),
    ...added.map(customAgent),
  ];
}

/** Keys become names of files. Ours hold no such character, a database that came from elsewhere may. */
const LEADS_ELSEWHERE = /[\\/]/;

function mergeAgent(builtIn: BuiltInAgent, override: AgentOverrideRow | undefined): EffectiveAgent {
  if (!override) return { ...builtIn, model: null, enabledMcps: [], source: 'builtin' };
  return { ...fieldsOf(override), role: override.role ?? builtIn.role, source: 'builtin-override' };
}

function customAgent(row: AgentOverrideRow): EffectiveAgent {
  return { ...fieldsOf(row), role: row.role ?? 'custom', source: 'custom' };
}

function fieldsOf(row: AgentOverrideRow): Omit<EffectiveAgent, 'role' | 'source'> {
  const providerModel = row.provider_model ?? row.codex_model ?? undefined;
  return withoutAbsent({
    agentKey: row.agent_key,
    name: `halvoran-${row.agent_key}`,
    description: row.description,
    systemPrompt: row.system_prompt,
    tools: (parseStringArrayColumn(row.tools_json) ?? []).filter(isCliTool),
    model: isAgentModelAlias(row.model) ? row.model : null,
    enabledMcps: parseStringArrayColumn(row.enabled_mcps_json) ?? [],
    runtime: isAgentRuntime(row.runtime) ? row.runtime : undefined,
    providerModel,
    codexModel: providerModel,
  });
}
