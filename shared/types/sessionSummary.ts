/** What the summarizer says about a quiet session. Its replies and stored rows are read by the same two functions. */
import type { AgentProvider } from '../agents/providers';
import type { SessionStatus } from '../workflows/sessionStateMachine';
import type { CliSubstrate } from './executionModel';

/** Whether the session waits for an answer, has done what was asked, or stopped with work left. */
export const SESSION_TRIAGE_STATES = ['needs_input', 'done', 'unfinished'] as const;
export type SessionTriageState = (typeof SESSION_TRIAGE_STATES)[number];

export function parseTriageState(value: unknown): SessionTriageState | null {
  return SESSION_TRIAGE_STATES.find((state) => state === value) ?? null;
}

/** The question that the session waits on; null when there is no text to show. */
export function parseWaitingOn(value: unknown): string | null {
  return typeof value === 'string' && value.trim() !== '' ? value : null;
}

/** What is known in words about a session. */
export interface SessionSummaryView {
  /** Whether the user wants summaries. A stored one shows all the same. */
  enabled: boolean;
  summary: string | null;
  updatedAt: string | null;
  /** What happened, oldest first. */
  entries: { id: number; entry: string; createdAt: string }[];
}

/** "blocked" waits for the user's leave or answer. */
export type QuickSessionState = 'blocked' | 'running' | 'idle';

/** A line of the board on which all quick sessions stand. */
export interface QuickSessionRow {
  id: string;
  projectId: number;
  name: string;
  status: SessionStatus;
  state: QuickSessionState;
  chatRunId: string | null;
  exitCode: number | null;
  agentProvider: AgentProvider;
  substrate: CliSubstrate | null;
  worktreeName: string;
  /** ISO-8601. For a busy session, when it last did something. */
  idleSince: string;
  unviewed: boolean;
  summary: string | null;
  summaryState: SessionTriageState | null;
  /** The question that the agent has asked and the user has not waved away. */
  waitingOn: string | null;
}
