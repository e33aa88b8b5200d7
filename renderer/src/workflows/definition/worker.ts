import type { EffortLevel } from '../../../../shared/agents/effort';
import { runModelLabel } from '../../../../shared/agents/models';
import { AGENT_PROVIDER_LABELS, type AgentProvider } from '../../../../shared/agents/providers';
import { isAgentRuntime, providerForRuntime } from '../../../../shared/agents/runtimes';
import type { AgentEntry } from '../../../../shared/types/agentCatalogue';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';

/** On what an agent works in a workflow. What is absent is up to the run. */
export interface Worker {
  provider?: AgentProvider;
  model?: string;
  effort?: EffortLevel;
}

/** What the workflow says of an agent counts before what the project says. */
export function workerOf(
  { agentConfigs }: WorkflowDefinition,
  agentKey: string,
  agents: readonly AgentEntry[],
): Worker {
  const agent = agents.find((candidate) => candidate.agentKey === agentKey);
  const config = agentConfigs?.[agentKey];
  const runtime = config?.runtime ?? agent?.runtime;
  const model = config?.model ?? agent?.model ?? undefined;
  const provider = isAgentRuntime(runtime) ? providerForRuntime(runtime) : model && 'claude';
  return { provider: provider || undefined, model, effort: config?.effort };
}

/** "Claude Opus 5.5", "Codex" */
export function workerInWords({ provider, model }: Worker): string {
  if (!provider) return 'as the run';
  const name = AGENT_PROVIDER_LABELS[provider];
  return provider === 'claude' && model ? `${name} ${runModelLabel(model, provider)}` : name;
}
