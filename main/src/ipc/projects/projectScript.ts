/** The Run button of a project. One script runs in the whole application. */
import type { ToolPanel } from '../../../../shared/types/panels';
import type { RequestEnvelope } from '../../../../shared/types/requestEnvelope';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Project } from '../../database';
import type { PanelManager } from '../../services/panelManager';
import type { LogsManager, ScriptExecutionTracker } from '../../services/panels/logPanel';
import type { SessionManager } from '../../services/sessionManager';
import { answeringWithReason, refuse } from '../requests';
import { openMainRepoSession } from '../sessions/mainRepoSession';

export interface ProjectScriptDeps {
  sessionManager: SessionManager;
  panelManager: PanelManager;
  logsManager: LogsManager;
  scriptExecutionTracker: ScriptExecutionTracker;
  logger: LoggerLike;
}

/** Runs what a session has made or, without one, the project's own checkout. Prints in a tab of the session there. */
export async function startProjectScript(
  { sessionManager, logsManager }: ProjectScriptDeps,
  { id, path, run_script }: Project,
  wantedSessionId?: string,
): Promise<RequestEnvelope<ToolPanel>> {
  const command = run_script?.trim();
  if (!command) return refuse('This project has no run script');
  // An unknown id leaves `wanted` undefined, so its `project_id` cannot equal `id` and the next
  // line refuses it just as it refuses a session of another project.
  const wanted = wantedSessionId === undefined ? undefined : sessionManager.getDbSession(wantedSessionId);
  if (wantedSessionId !== undefined && wanted?.project_id !== id) return refuse('Session not found');
  // Past the check above, `wanted` is missing only when no session was asked for, so the
  // checkout's session is opened only in that case.
  const sessionId = wanted?.id ?? (await openMainRepoSession(sessionManager, id)).id;
  // A session without a worktree path falls back to the project's own folder, though the output
  // still goes to that session.
  const cwd = wanted?.worktree_path ?? path;
  // The owner is the project even when the script runs in a session's worktree. `as const` keeps
  // `type` a literal instead of widening it to string.
  const owner = { type: 'project', id } as const;
  return { success: true, data: await logsManager.startScript({ sessionId, command, cwd, owner }) };
}

/** With a project given, the script of another one goes on. */
export function stopProjectScriptInternal(
  deps: ProjectScriptDeps,
  projectId?: number,
): Promise<RequestEnvelope> {
  const { scriptExecutionTracker, panelManager, logsManager, logger } = deps;
  return answeringWithReason(logger, 'Failed to stop project script', async () => {
    const running = scriptExecutionTracker.getRunningScript();
    // Having nothing to stop counts as success, so stopping twice does no harm. With script owner
    // 3 running and project 5 given, nothing is touched and the answer is still a success.
    if (!running || (projectId !== undefined && running.id !== projectId)) return { success: true };
    const { type, id, sessionId } = running;
    // Marked before the first await, so whoever asks the tracker while the script is ending can
    // already see it closing.
    scriptExecutionTracker.markClosing(type, id);
    // The session may have no logs tab any more. Then there is nothing to stop through it, and the
    // tracker entry is still cleared below.
    const logs = panelManager.getPanelsForSession(sessionId).find((panel) => panel.type === 'logs');
    if (logs) await logsManager.stopScript(logs.id);
    // Reached only after `stopScript` has resolved. If that rejects, this line is skipped and the
    // error's message becomes the refusal.
    scriptExecutionTracker.stop(type, id);
    logger.info(`[Main] Stopped project script for project ${id}`);
    return { success: true };
  });
}
