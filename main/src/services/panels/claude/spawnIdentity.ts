import type { CliSpawnOptions } from '../cli/AbstractCliManager';
import type { ClaudeSessionRegistry } from './agentSettings';
import type { ClaudeCollaborators } from './claudeCollaborators';

/** Who a spawn works for. */
export interface SpawnIdentity {
  /** The panel that shows its turns. Several lanes of a run share one. */
  panelId: string;
  sessionId: string;
  runId: string;
  spawnKey: string;
  worktreePath: string;
  /**
   * True for the agents of a workflow run and of the assistant, false for a person's chat, whose run only
   * stands for its session.
   */
  isRunTurn: boolean;
}

export interface SpawnIdentityDeps {
  sessions: Pick<ClaudeSessionRegistry, 'getDbSession'>;
  collaborators: Pick<ClaudeCollaborators, 'resolveChatRun'>;
}

export function identifySpawn(spawn: CliSpawnOptions, deps: SpawnIdentityDeps): SpawnIdentity {
  const { panelId, sessionId, worktreePath, spawnKey = panelId } = spawn;
  const runId = spawn.runId ?? resolveChatRun(sessionId, deps) ?? panelId;
  return { panelId, sessionId, runId, spawnKey, worktreePath, isRunTurn: runId === panelId };
}

/** Undefined for workflow runs and the assistant, which have no session of their own. */
function resolveChatRun(
  sessionId: string,
  { sessions, collaborators }: SpawnIdentityDeps,
): string | undefined {
  const session = sessions.getDbSession(sessionId);
  if (!session) return undefined;
  const { chat_run_id, run_id } = session;
  return collaborators.resolveChatRun(sessionId) ?? chat_run_id ?? run_id ?? undefined;
}
