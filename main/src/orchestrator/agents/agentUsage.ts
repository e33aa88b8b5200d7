import { CANONICAL_AGENT_KEYS, normalizeAgentLabel, resolveStepAgentKey } from '../../../../shared/agents';
import type { AgentUsage } from '../../../../shared/types/agentCatalogue';
import { flattenSteps, isHumanGate, type WorkflowDefinition } from '../../../../shared/types/workflows';

/** Which workflows need which agent, by agent key. Built-in agents that none needs are there too. */
export function computeAgentUsage(
  workflows: readonly { name: string; definition: WorkflowDefinition }[],
): Map<string, AgentUsage> {
  const usage = new Map<string, AgentUsage>(CANONICAL_AGENT_KEYS.map((key) => [key, unusedAgent()]));
  for (const { name, definition } of workflows) {
    for (const { agentKey, stepName } of boundAgents(definition)) {
      const ofAgent = usage.get(agentKey) ?? unusedAgent();
      usage.set(agentKey, ofAgent);
      addOnce(ofAgent.usedBy, name);
      addOnce(ofAgent.dispatchedBy, stepName);
      ofAgent.workflowCount = ofAgent.usedBy.length;
    }
  }
  return usage;
}

export function unusedAgent(): AgentUsage {
  return { workflowCount: 0, usedBy: [], dispatchedBy: [] };
}

function boundAgents(definition: WorkflowDefinition): { agentKey: string; stepName: string }[] {
  return flattenSteps(definition)
    .flatMap((step) => [step, ...(step.fanOut?.inner ?? [])])
    .filter((step) => !isHumanGate(step))
    .map(({ id, name, agent }) => ({
      agentKey: resolveStepAgentKey(id, agent) ?? normalizeAgentLabel(agent),
      stepName: name ?? id,
    }));
}

function addOnce(list: string[], item: string): void {
  if (!list.includes(item)) list.push(item);
}
