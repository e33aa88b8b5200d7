/** What the person does with a session as a whole. Each tells by itself when it could not be done. */

import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { Session } from '../../../shared/types/session';
import { mainProcess } from '../data/mainProcess';
import { requests } from '../data/requests';
import { Value } from '../data/store';
import { goTo, journey, leave } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';
import { hasOwnBranch } from '../review/session';
import { lookAtCleanUps } from './CleanUps';
import { gitStatusOf } from './gitStatus';
import { currentSessions } from './sessionStore';

const { sessions } = mainProcess;

export const toggleFavourite = ({ id: sessionId }: Session) =>
  attempt(() => sessions.toggleFavorite.mutate({ sessionId }));

export const setPermissionMode = (sessionId: string, mode: PermissionMode) =>
  attempt(() => sessions.updateAgentPermissionMode.mutate({ sessionId, mode }));

export const markViewed = (sessionId: string) => sessions.markViewed.mutate({ sessionId });

export const stopSession = ({ id }: Session) => attempt(() => requests.sessions.stop(id));

/** Rejects instead, so that the name can be mended where it was typed. */
export const renameSession = ({ id: sessionId }: Pick<Session, 'id'>, newName: string) =>
  sessions.rename.mutate({ sessionId, newName });

/** They are still there, and are about to go. */
export const leavingSessions = new Value<ReadonlySet<string>>(new Set());

/** Ends its agents and takes its worktree away, once nobody has called it back. Its branch stays, with all its work. */
export function dismissSession(session: Session): void {
  const { id, projectId } = session;
  const elsewhere = new Set(
    currentSessions().flatMap((other) => (other.projectId === projectId ? [] : other.id)),
  );
  const stay = () =>
    leavingSessions.update((leaving) => new Set([...leaving].filter((leavingId) => leavingId !== id)));
  leavingSessions.update((leaving) => new Set(leaving).add(id));
  const before = journey.get();
  leave(id, ({ item }) => !item || !elsewhere.has(item)); // the person stays in the project
  showToast({
    text: dismissalInWords(session),
    undo: () => {
      stay();
      if (before.current?.item === id) goTo(before.current);
    },
    settle: () =>
      attempt(async () => {
        try {
          await requests.sessions.delete(id);
          void lookAtCleanUps();
        } finally {
          stay();
        }
      }),
  });
}

function dismissalInWords(session: Session): string {
  const { hasUncommittedChanges, hasUntrackedFiles, ahead } = gitStatusOf(session.id) ?? {};
  const hasWork = hasOwnBranch(session) && (hasUncommittedChanges || hasUntrackedFiles || ahead);
  return `“${session.name}” is dismissed.${hasWork ? ` Its work stays on the branch ${session.worktreeName}.` : ''}`;
}
