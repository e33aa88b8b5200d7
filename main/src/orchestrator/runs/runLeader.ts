/** Who leads a new run through its steps: one agent, or we ourselves, starting an agent for each. */
import {
  type AgentProvider,
  HUMAN_GATE_AGENT,
  isAgentRuntime,
  providerForRuntime,
} from '../../../../shared/agents';
import { DEFAULT_RUNTIME_MIX, definitionAgentKeys, type RuntimeMix } from '../../../../shared/tuning';
import {
  type ExecutionModel,
  MixedProviderOrchestratedError,
  mixedProviderMessage,
  ProviderOrchestratedUnsupportedError,
  providerLabel,
  providerSupportsOrchestrated,
  RuntimeMixOrchestratedError,
} from '../../../../shared/types/executionModel';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';
import type { ResolvedLaunch } from '../launchResolution';

/** Steps that a mix has put on two providers need somebody above both, and that is not one of their agents. */
export function executionModelUnder(
  mix: RuntimeMix | null,
  launch: ResolvedLaunch,
  requested: string | null | undefined,
): ExecutionModel {
  if (mix === null || mix === DEFAULT_RUNTIME_MIX) return launch.executionModel;
  if (requested === 'orchestrated' || launch.substrate === 'interactive') {
    throw new RuntimeMixOrchestratedError(mix);
  }
  return 'programmatic';
}

/** Throws unless an agent of `leader` can lead the run, with no step pinned to another provider. */
export function assertLeadable(
  leader: AgentProvider,
  db: DatabaseLike,
  run: { projectId: number; workflowName: string; specJson: string },
): void {
  if (!providerSupportsOrchestrated(leader)) {
    throw new ProviderOrchestratedUnsupportedError(providerLabel(leader));
  }
  const foreign = pinnedProviders(db, run).find((provider) => provider !== leader);
  if (foreign) throw new MixedProviderOrchestratedError(mixedProviderMessage(foreign));
}

const runtimePins = statement<[projectId: number], { agent_key: string; runtime: string }>(
  'SELECT agent_key, runtime FROM agent_overrides WHERE project_id = ? AND runtime IS NOT NULL',
);

/** Of the agents that the run needs. What the definition says of an agent counts before what the project says. */
function pinnedProviders(
  db: DatabaseLike,
  { projectId, workflowName, specJson }: { projectId: number; workflowName: string; specJson: string },
): AgentProvider[] {
  const definition = resolveWorkflowDefinition(workflowName, specJson);
  if (!definition) return [];
  const pins = readIfThere(() => runtimePins(db).all(projectId)) ?? [];
  const runtimeInProject = new Map(pins.map(({ agent_key, runtime }) => [agent_key, runtime]));
  return definitionAgentKeys(definition)
    .filter((agentKey) => agentKey !== HUMAN_GATE_AGENT)
    .map((agentKey) => definition.agentConfigs?.[agentKey]?.runtime ?? runtimeInProject.get(agentKey))
    .filter(isAgentRuntime)
    .map(providerForRuntime);
}
