/*
 * Carries out a start in up to three stages: an idea made from the written words, a session, and
 * the run inside that session. Each stage needs the id from the one before, so they run in
 * sequence. Whatever gets created adds its own removal to a list, which is worked through if a
 * later stage throws.
 */
import type { WorkflowLaunchableRuntime } from '../../../../shared/agents/runtimes';
import type { TuningLevel } from '../../../../shared/tuning';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { Workflow } from '../../../../shared/types/workflowRows';
import type { SeedKind } from '../../../../shared/types/workflows';
import { mainProcess } from '../../data/mainProcess';
import { requests } from '../../data/requests';
import { attempt } from '../../overlays/toastMessages';
import { renameSession } from '../../sessions/sessionChanges';
import { branchNameOf, titleOf } from '../../starting/sessionName';
import { nameOf } from '../../workflows/names';
import type { staffedLaunch } from './staffing';

interface RunStart {
  projectId: number;
  workflow: Workflow;
  /** What it begins with, in the order in which it stands there. */
  seedKind: SeedKind;
  seeds: readonly { id: string; title: string }[];
  /** Becomes an idea of its own, or what the run is to talk about. */
  words: string;
  permissionMode: PermissionMode;
  tuningLevel?: TuningLevel;
  /**
   * Kept beside `launch` because `launch` leaves the runtime out when nobody has chosen one, while
   * creating the session needs it in any case.
   */
  agentRuntime: WorkflowLaunchableRuntime;
  launch: ReturnType<typeof staffedLaunch>;
}

/** Starts the run in a session of its own, and answers that. What was made for a run that is refused goes again. */
export async function startRun(start: RunStart): Promise<string> {
  const { projectId, workflow, seedKind, permissionMode, tuningLevel, launch } = start;
  const undo: (() => Promise<unknown>)[] = [];
  try {
    // A copy, since a newly written idea may be put in front and the caller's list must stay as it
    // is.
    const seeds = [...start.seeds];
    const words = start.words.trim();
    if (words && (seedKind === 'ideas' || seedKind === 'idea')) {
      const idea = { title: titleOf(words), body: words };
      const { taskId } = await mainProcess.tasks.create.mutate({ projectId, entityType: 'idea', ...idea });
      undo.push(() => mainProcess.tasks.delete.mutate({ projectId, taskId }));
      // Standing first, the new idea gives the run its title and leads the ids that are sent.
      seeds.unshift({ id: taskId, ...idea });
    }
    const title = titleOfRun(nameOf(workflow), seeds, words);
    const { sessionId } = await requests.sessions.createQuick({
      projectId,
      branchName: branchNameOf(title) || undefined,
      worktreeMode: 'worktree',
      agentRuntime: start.agentRuntime,
      agentPermissionMode: permissionMode,
      substrate: start.agentRuntime === 'claude-interactive' ? 'interactive' : 'sdk',
    });
    // Registered before the renaming, so that a failure there removes the session as well.
    undo.push(() => requests.sessions.delete(sessionId));
    await renameSession({ id: sessionId }, title);
    const ids = seeds.map(({ id }) => id);
    await mainProcess.runs.start.mutate({
      workflowId: workflow.id,
      projectId,
      sessionId,
      permissionMode,
      tuningLevel,
      ...launch,
      ...(seedKind === 'tasks' && { taskIds: ids }),
      ...((seedKind === 'ideas' || seedKind === 'idea') && { ideaIds: ids }),
      ...(seedKind === 'findings' && { findingIds: ids }),
      ...(seedKind === 'none' && words && { seedPrompt: words }),
    });
    return sessionId;
  } catch (error) {
    // The newest goes first: the session, then the idea. Awaiting each removal keeps that order,
    // and the original error is thrown only after the last.
    for (const takeBack of undo.reverse()) await attempt(takeBack);
    throw error;
  }
}

/** "Offline tickets", "Sprint: Offline tickets and 2 more", or the workflow's name alone. */
function titleOfRun(flow: string, [first, ...others]: readonly { title: string }[], words: string): string {
  // Words name the run only when there are no seeds. `||` rather than `??` lets an empty title
  // fall through to the workflow's name.
  if (!first) return titleOf(words) || flow;
  return others.length === 0 ? first.title : `${flow}: ${first.title} and ${others.length} more`;
}
