/*
 * Turns the choices for a new session and its first prompt into a running session, and resolves to
 * the session's id. The prompt gives the title, the title gives the branch name, and the session
 * is made before anything is sent. Then come the rename, the effort and the message, in that
 * order. If one of these three steps fails, the new session is deleted and the error goes on to
 * the caller.
 */
import { type AgentRuntime, providerForRuntime, RUNTIME_CAPABILITIES } from '../../../shared/agents/runtimes';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { QuickSession } from '../../../shared/types/quickSession';
import { fileNameOf, splitMessage } from '../chat/attachments';
import { firstChat, sendTyped } from '../chat/sending';
import { keepUntilSent } from '../chat/wordsUnderWay';
import { capitalised } from '../components/words';
import { requests } from '../data/requests';
import { beingStarted, START_DRAFT } from '../frame/startDraft';
import { attempt } from '../overlays/toastMessages';
import { AUTO, type StartEffort, ULTRACODE } from '../sessions/agentChoices';
import { renameSession } from '../sessions/sessionChanges';
import { branchNameOf, titleOf } from './sessionName';

/** How a new session begins. */
export interface SessionStart {
  projectId: number;
  runtime: AgentRuntime;
  model: string;
  effort: StartEffort;
  permissionMode: PermissionMode;
  place: Workplace;
}

/** A worktree of its own, from the project's current branch or from the one named behind the colon. */
export type Workplace = 'worktree' | `worktree:${string}` | 'in-place';

/** Makes the session and hands the agent its first message. Without one the session waits for it. */
export const startSession = (start: SessionStart, prompt: string): Promise<string> =>
  keepUntilSent(START_DRAFT, prompt, (onSend) => begin(start, prompt, onSend));

async function begin(start: SessionStart, prompt: string, onSend: () => void): Promise<string> {
  const { text, paths } = splitMessage(prompt);
  // A prompt that is only an attached file still gets a title, from that file's name. The title is
  // empty only when there is neither text nor a path.
  const title = titleOf(text) || (paths[0] ? capitalised(fileNameOf(paths[0])) : '');
  const stopTelling = tellOfStart(title ? `“${title}”` : 'a session');
  const session = await createSession(start, title).finally(stopTelling);
  const { sessionId } = session;
  // With no title there is nothing to send, so the session is left as it was made and `onSend` is
  // not called.
  if (!title) return sessionId;
  try {
    await renameSession({ id: sessionId }, title);
    const panelId = session.claudePanelId ?? (await firstChat(sessionId));
    if (start.effort !== AUTO && start.effort !== ULTRACODE) {
      await requests.claudePanels.setEffort(panelId, start.effort);
    }
    // The promise is held so that `onSend` runs once sending is under way and not after it has
    // ended. A failure still reaches the catch through the await.
    const sending = sendTyped(panelId, prompt);
    onSend();
    await sending;
  } catch (error) {
    await attempt(() => requests.sessions.delete(sessionId)); // or every try would leave one behind
    throw error;
  }
  return sessionId;
}

function tellOfStart(name: string): () => void {
  beingStarted.update((names) => [...names, name]);
  // Takes out one entry only, so two starts with the same title each keep their own. The returned
  // function is meant to run once.
  return () => beingStarted.update((names) => names.toSpliced(names.indexOf(name), 1));
}

async function createSession(start: SessionStart, title: string): Promise<QuickSession> {
  const { projectId, runtime, model, effort, permissionMode, place } = start;
  const [worktreeMode, baseBranch] = splitPlace(place);
  // The effort takes one of three ways: ULTRACODE goes in as `effort`, AUTO is left out, and any
  // other goes into `claudeConfig` as `reasoningEffort`. A title without Latin letters or digits
  // gives an empty branch name, which is sent as undefined.
  return requests.sessions.createQuick({
    projectId,
    branchName: branchNameOf(title) || undefined,
    baseBranch,
    worktreeMode,
    agentProvider: providerForRuntime(runtime),
    agentRuntime: runtime,
    substrate: RUNTIME_CAPABILITIES[runtime].isTerminal ? 'interactive' : 'sdk',
    agentModel: model === AUTO ? undefined : model,
    agentPermissionMode: permissionMode,
    ...(effort === ULTRACODE && { effort }),
    claudeConfig: {
      ...(model !== AUTO && { model }),
      ...(effort !== AUTO && effort !== ULTRACODE && { reasoningEffort: effort }),
    },
  });
}

function splitPlace(place: Workplace): ['worktree' | 'in-place', string | undefined] {
  if (place === 'in-place' || place === 'worktree') return [place, undefined];
  // What follows the first colon is the branch: 'worktree:feature/tea' gives 'worktree' and
  // 'feature/tea'.
  return ['worktree', place.slice('worktree:'.length)];
}
