import { randomUUID } from 'node:crypto';
import type { AgentProvider, AgentRuntime } from '../../../shared/agents';
import type { DatabaseLike } from '../../../shared/types/seams';
import { readIfThere } from '../database/olderSchema';
import { statement } from '../database/statement';

export interface NewAgentInvocation {
  /** A fresh one when absent. */
  agentInvocationId?: string;
  runId: string;
  /** For the turn of one workflow step. */
  stepId?: string | null;
  provider: AgentProvider;
  runtime: AgentRuntime;
  model?: string | null;
  /** For the turn of a chat. */
  panelId?: string | null;
}

export interface CodexTurnLink {
  agentInvocationId: string;
  runId: string;
  threadId: string;
  codexTurnId: string;
}

/** A conversation that an agent can go on with. */
export interface ResumeTarget {
  provider: AgentProvider;
  runtime: AgentRuntime;
  /** The provider's own handle of it. */
  externalSessionId: string;
}

interface ConversationRow {
  agent_provider: AgentProvider;
  agent_runtime: AgentRuntime;
  external_session_id: string | null;
}

const insert = statement<(string | null)[]>(`
  INSERT INTO agent_invocations (
    agent_invocation_id, run_id, step_id, agent_provider, agent_runtime, model, panel_id
  ) VALUES (?, ?, ?, ?, ?, ?, ?)`);

const capture = statement<[handle: string, runId: string, agentInvocationId: string]>(`
  UPDATE agent_invocations SET external_session_id = ?
  WHERE run_id = ? AND agent_invocation_id = ? AND external_session_id IS NULL`);

const linkCodexTurn = statement<string[]>(`
  INSERT OR IGNORE INTO codex_invocation_turns (agent_invocation_id, run_id, thread_id, codex_turn_id)
  VALUES (?, ?, ?, ?)`);

// A start that was stopped before it had a conversation must not hide the one before it.
const NEWEST_CONVERSATION = `
  AND step_id IS NULL AND TRIM(external_session_id) <> ''
  ORDER BY id DESC LIMIT 1`;

const newestOfRun = statement<[runId: string], ConversationRow>(
  `SELECT * FROM agent_invocations WHERE run_id = ? ${NEWEST_CONVERSATION}`,
);

const newestOfPanel = statement<[runId: string, panelId: string], ConversationRow>(
  `SELECT * FROM agent_invocations WHERE run_id = ? AND panel_id = ? ${NEWEST_CONVERSATION}`,
);

/** Claude keeps the conversation of a run in the run's own row. */
const claudeConversation = statement<[runId: string], ConversationRow>(`
  SELECT 'claude' AS agent_provider, agent_runtime, claude_session_id AS external_session_id
  FROM workflow_runs WHERE id = ? AND agent_runtime IN ('claude-sdk', 'claude-interactive')`);

/**
 * Every turn of an agent, and the conversation it belongs to: what the next turn needs to go on. Nothing else
 * writes these tables. A row changes once, when its conversation becomes known.
 */
export class AgentInvocationStore {
  constructor(
    private readonly db: DatabaseLike,
    private readonly createId: () => string = randomUUID,
  ) {}

  /** Answers the id of the invocation. */
  createInvocation({ agentInvocationId = this.createId(), ...turn }: NewAgentInvocation): string {
    if (!agentInvocationId.trim()) throw new Error('agentInvocationId must not be empty');
    const { runId, stepId = null, provider, runtime, model = null, panelId = null } = turn;
    insert(this.db).run(agentInvocationId, runId, stepId, provider, runtime, model, panelId);
    return agentInvocationId;
  }

  /** True when the invocation had no conversation yet. */
  captureExternalSessionId(runId: string, agentInvocationId: string, externalSessionId: string): boolean {
    if (!externalSessionId.trim()) throw new Error('externalSessionId must not be empty');
    return capture(this.db).run(externalSessionId, runId, agentInvocationId).changes === 1;
  }

  /** Codex names only a thread and a turn in what it reports later. */
  recordCodexTurn({ agentInvocationId, runId, threadId, codexTurnId }: CodexTurnLink): void {
    linkCodexTurn(this.db).run(agentInvocationId, runId, threadId, codexTurnId);
  }

  /** Where a run left off, its steps left aside. */
  getLatestTopLevelResumeTarget(runId: string): ResumeTarget | null {
    const newest = readIfThere(() => newestOfRun(this.db).get(runId));
    return toResumeTarget(newest) ?? toResumeTarget(claudeConversation(this.db).get(runId));
  }

  /** The chats of one session share a run, so each is told by its panel. */
  getLatestPanelResumeTarget(runId: string, panelId: string): ResumeTarget | null {
    return toResumeTarget(newestOfPanel(this.db).get(runId, panelId));
  }
}

function toResumeTarget(row: ConversationRow | undefined): ResumeTarget | null {
  if (!row?.external_session_id?.trim()) return null;
  const { agent_provider: provider, agent_runtime: runtime, external_session_id: externalSessionId } = row;
  return { provider, runtime, externalSessionId };
}
