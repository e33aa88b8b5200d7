/** An agent of a project as the page lists and edits it. */
import type { AgentModelAlias, AgentRuntime, CliTool } from '../agents';

/** Shipped and untouched, shipped and changed by the project, or the project's own. */
export type AgentSource = 'builtin' | 'builtin-override' | 'custom';

export interface AgentUsage {
  workflowCount: number;
  /** The names of the workflows in which a step is the agent's. */
  usedBy: string[];
  /** The names of those steps. */
  dispatchedBy: string[];
}

export interface AgentEntry {
  agentKey: string;
  /** "halvoran-" and the key; agents are called by it. */
  name: string;
  role: string;
  description: string;
  systemPrompt: string;
  tools: CliTool[];
  /** Null leaves the choice to the run, as it does for the three below. */
  model: AgentModelAlias | null;
  runtime: AgentRuntime | null;
  /** The model's name at the provider of `runtime`. `codexModel` is its older name; both are equal. */
  providerModel: string | null;
  codexModel: string | null;
  enabledMcps: string[];
  source: AgentSource;
  isCustom: boolean;
  isOverridden: boolean;
  usage: AgentUsage;
  stats: {
    /** For people. */
    model: string;
    estPromptTokens: number;
    costUsd: null;
    lastEditedAt: string | null;
    toolsEnabled: number;
    toolsTotal: number;
  };
}
