/**
 * What the agents of a project are: 22 that ship with the built-in workflows, changed by the project, joined by its
 * own, and changed again by the run that they work in.
 *
 * Start with effectiveAgents.ts, the agents of a project, then runAgents.ts, those of a run.
 *   builtInAgents.ts       the shipped documents
 *   agentOverrideTable.ts  what a project has changed or added
 *   agentChanges.ts        how it does; agentDraft.ts says what an agent may be
 *   agentLayers.ts         what a run changes
 *   agentMarkdown.ts       an agent as a document for Claude Code
 *   agentEntry.ts          an agent as the page shows it, with agentUsage.ts
 *
 * Only `AgentOverrideRouter`, beside this folder, writes. Nothing here starts an agent or writes a file.
 */
export { buildEffectiveEntry } from './agentEntry';
export { renderAgentMarkdown } from './agentMarkdown';
export { computeAgentUsage, unusedAgent } from './agentUsage';
export { loadBuiltInAgents } from './builtInAgents';
export { computeEffectiveAgents, type EffectiveAgent } from './effectiveAgents';
export {
  createRunEffectiveAgentsResolver,
  listRunAgentTargets,
  type RunAgentTargetEntry,
  readRunAgentTargetOverrides,
  resolveRunDeployableAgents,
  resolveRunEffectiveAgents,
} from './runAgents';
