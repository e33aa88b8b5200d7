import type { AgentProvider } from '../agents/providers';
import type { AgentRuntime } from '../agents/runtimes';
import type { CliSubstrate } from './executionModel';
import type { PermissionMode } from './permissionMode';
import type { QuickSessionWorktreeMode } from './worktreeMode';

/** What a person may say about a new session. Whatever is left out follows the settings. */
export interface QuickSessionRequest {
  projectId: number;
  /** The wanted name of worktree and branch; an invented one when absent or blank. */
  branchName?: string;
  /** Where its branch begins; the project's current branch when absent. */
  baseBranch?: string;
  worktreeMode?: QuickSessionWorktreeMode;
  agentProvider?: AgentProvider;
  agentRuntime?: AgentRuntime;
  substrate?: CliSubstrate;
  agentModel?: string;
  agentPermissionMode?: PermissionMode;
  /** For the chat that a session in a terminal begins with. */
  claudeConfig?: { model?: string; fastMode?: boolean; reasoningEffort?: string };
  /** Claude's terminal at its highest effort. */
  effort?: 'ultracode';
  /** The idea that the session is to design. */
  designIdeaId?: string;
}

export interface QuickSession {
  sessionId: string;
  /** The run that the turns of its chat hang on. */
  runId: string;
  name: string;
  worktreePath: string;
  substrate: CliSubstrate;
  /** The chat whose terminal is already open. Absent for structured agents, whose chat the page opens itself. */
  claudePanelId?: string;
}
