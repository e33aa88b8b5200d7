/** A session as the page and the rest of the main process see it. */
import type { AgentProvider } from '../agents/providers';
import type { AgentRuntime } from '../agents/runtimes';
import type { CliSubstrate } from './executionModel';

/** "completed_unviewed" rests since the user last looked at it. */
export type ShownSessionStatus =
  'initializing' | 'ready' | 'running' | 'waiting' | 'stopped' | 'completed_unviewed' | 'error';

/** The status message of a session whose turn ended with the program, until its next one. */
export const CUT_OFF = 'Halvoran was closed during this turn.';

/** Times are ISO-8601 texts in UTC. */
export interface Session {
  id: string;
  name: string;
  projectId: number;
  /** Where its agents work. For a session without a worktree of its own, the project's checkout. */
  worktreePath: string;
  worktreeName: string;
  /** The first prompt, or empty. */
  prompt: string;
  status: ShownSessionStatus;
  statusMessage: string | null;
  isMainRepo: boolean;
  inPlace: boolean;
  isQuick: boolean;
  archived: boolean;
  isFavorite: boolean;
  skipContinueNext: boolean;
  displayOrder: number | null;
  toolType: string;
  baseCommit: string | null;
  baseBranch: string | null;
  /** The latest workflow run that the session hosts: what its diff and its landing are about. */
  runId: string | null;
  /** The run under which its chat turns ask for approval. */
  chatRunId: string | null;

  /** "approve" or "ignore", which outranks the mode below. */
  permissionMode: string | null;
  /** Null inherits the global default. */
  agentPermissionMode: string | null;
  agentProvider: AgentProvider;
  agentRuntime: AgentRuntime;
  agentModel: string | null;
  substrate: CliSubstrate | null;
  effort: string | null;
  disabledMcpServers?: string[];
  /** Absent inherits the user's plugins; a list names exactly the ones that are on. */
  enabledPlugins?: string[];

  homeIdeaId: string | null;
  originIdeaId: string | null;
  designIdeaId: string | null;
  hostId: string | null;
  exitCode: number | null;
  createdAt: string;
  lastViewedAt: string | null;
  /** Since when it rests; for a busy session, when it last did something. */
  lastActivity: string;

  /** Why the last turn failed, and when the running one began. Only in the event that tells of it. */
  error?: string;
  runStartedAt?: string;
}

/** One piece of what an agent put out. */
export interface SessionOutputRecord {
  sessionId: string;
  panelId?: string;
  type: SessionOutputType;
  /** Parsed for "json" and "error", text for the others. */
  data: unknown;
  timestamp: Date | string;
}

export type SessionOutputType = 'stdout' | 'stderr' | 'json' | 'error';

export interface SessionLogEntry {
  timestamp: string;
  level: 'info' | 'error';
  message: string;
  /** Who says it, such as "Script". */
  source: string;
}
