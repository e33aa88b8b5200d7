import { queryOptions, useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import type { DiffScope } from '../../../../shared/types/gitDiff';
import type { Session } from '../../../../shared/types/session';
import { fromAll, type Subscribe } from '../../data/liveFeed';
import { fromSubscription, mainProcess } from '../../data/mainProcess';
import { queryClient } from '../../data/queryClient';
import { pushes } from '../../data/requests';
import { PaceContext, Records, useRecord } from '../../data/store';
import { useLiveQuery } from '../../data/useLiveQuery';
import { isBusy } from '../../sessions/railGroups';
import { hasOwnBranch } from '../session';
import { inWorker } from '../text/inWorker';
import { arrangeChanges, type Change, type Changes } from './changes';

/** What the person compares a session with, where that is not the branch on which it would land. */
export const comparisons = new Records<string>();

export const landingTargetQuery = (session: Session) =>
  queryOptions({
    queryKey: ['landing target', session.id],
    queryFn: async () => {
      if (!hasOwnBranch(session)) return null;
      const commands = mainProcess.sessionGit.getGitCommands.query({ sessionId: session.id });
      return (await commands.catch(() => null))?.mainBranch ?? null; // without a branch in the project there is none
    },
    staleTime: 10_000,
  });

const changesQuery = (session: Session, chosen: string | undefined) =>
  queryOptions({
    queryKey: ['changes', session.id, chosen],
    queryFn: async () => {
      const comparisonRef =
        chosen ?? (await queryClient.fetchQuery(landingTargetQuery(session))) ?? undefined;
      const request = { sessionId: session.id, comparisonRef, withoutText: true };
      return arrangeChanges(await mainProcess.sessionGit.getCombinedDiff.query(request));
    },
  });

/** News of a worktree wait until its files rest, but whoever is told that an agent is done looks at once. */
const endsOfTurns =
  (sessionId: string): Subscribe<unknown> =>
  ({ onEvent }) => {
    let wasBusy = true;
    return pushes.sessions.onUpdated((session) => {
      if (session.id !== sessionId) return;
      if (wasBusy && !isBusy(session)) onEvent(session);
      wasBusy = isBusy(session);
    });
  };

/** Which files differ and by how much, read again whenever the worktree changes while somebody looks. */
export function useChanges(session: Session) {
  const chosen = useRecord(comparisons, session.id);
  const isVisible = useContext(PaceContext) === 'frame';
  return useLiveQuery(
    changesQuery(session, chosen),
    isVisible
      ? fromAll<unknown>(
          fromSubscription(mainProcess.sessionGit.onWorktreeChanged, { sessionId: session.id }),
          endsOfTurns(session.id),
        )
      : undefined,
  );
}

/** For whoever has just changed the branch: nothing in the worktree tells of a landing. */
export async function readChangesAgain(session: Session): Promise<void> {
  const { queryKey, queryFn } = changesQuery(session, comparisons.get(session.id));
  await queryClient.fetchQuery({ queryKey, queryFn, staleTime: 0 }).catch(() => {}); // its reader shows the failure
  await queryClient.invalidateQueries({ queryKey: branchFactsKey(session.id) });
}

/** What the commits of the branch say, and whether they have landed. */
export const branchFactsKey = (sessionId: string) => ['branch facts', sessionId];

type Compared = Pick<Changes, 'base' | 'reading'>;

export const changedFileQuery = (sessionId: string, change: Change, { base, reading }: Compared) =>
  queryOptions({
    queryKey: ['changed file', sessionId, change.id, base, reading],
    queryFn: async () => {
      const diff = await readDiff(sessionId, change.scope, [change.path], base);
      const [file] = await inWorker('lineUpDiff', diff);
      return file ?? null; // it may be as it was again
    },
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: 60_000,
    structuralSharing: false, // comparing thousands of lines would take longer than drawing what one sees of them
  });

/** The lines of one file. While it is read again, those from before stay. */
export const useChangedFile = (sessionId: string, change: Change, compared: Compared) =>
  useQuery({
    ...changedFileQuery(sessionId, change, compared),
    placeholderData: (before, query) => (query?.queryKey[2] === change.id ? before : undefined),
  });

/** The text of some files in one of the groups. */
export async function readDiff(
  sessionId: string,
  scope: DiffScope,
  paths: string[],
  base: string | null,
): Promise<string> {
  const request = { sessionId, scope, paths, comparisonRef: base ?? undefined };
  return (await mainProcess.sessionGit.getCombinedDiff.query(request)).diff;
}
