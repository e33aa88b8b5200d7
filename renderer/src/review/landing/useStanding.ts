/*
 * Gathers what is known about a session before it lands into one Standing, together with its
 * commit subjects and how far its delivery has come. Each part has its own source, and useStanding
 * joins them at every render, so they may arrive in any order. The changes and the commit count
 * stay undefined until they are known, which obstacleToLanding reads as a branch still being read.
 */
import { keepPreviousData, useQuery } from '@tanstack/react-query';
import type { RunPhaseState } from '../../../../main/src/orchestrator/runs/phaseState';
import type { ReviewItem } from '../../../../shared/types/reviews';
import type { Session } from '../../../../shared/types/session';
import type { DeliveryState } from '../../../../shared/types/sessionGit';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { useAsks } from '../../asks/useAsks';
import { fromSubscription, mainProcess, queries } from '../../data/mainProcess';
import { useLiveQuery } from '../../data/useLiveQuery';
import { isAtEnd } from '../../runs/runInWords';
import { useGitStatus } from '../../sessions/gitStatus';
import { hasAgentAtWork } from '../../sessions/railGroups';
import { CHAT_TAB } from '../../sessions/useChats';
import { branchFactsKey, landingTargetQuery, useChanges } from '../diff/changeQueries';
import { unsentNotes } from '../diff/notes';
import { useReview } from '../diff/reviews';
import { agentOf } from '../session';
import type { Standing } from './readiness';

/** A command ends without a word. */
const BACKGROUND_MS = 5000;

interface BranchFacts {
  delivery: DeliveryState;
  /** Newest first. */
  subjects: readonly string[];
}

/** How a session stands towards the branch on which it lands, read again with every change on either side. */
export function useStanding(
  session: Session,
): Standing & { subjects: readonly string[]; hasLanded: boolean; isSettled: boolean } {
  const { id: sessionId } = session;
  const changes = useChanges(session).data;
  const status = useGitStatus(sessionId);
  const target = useQuery(landingTargetQuery(session)).data ?? 'main';
  // The reading of the changes and the counts of ahead and behind are part of the key, so a change
  // in one of them asks again. The former facts stay in the meantime; without them commitCount
  // would turn undefined and block the landing at each reading.
  const { data: branch } = useQuery({
    queryKey: [...branchFactsKey(sessionId), changes?.reading, status?.ahead, status?.behind],
    queryFn: async (): Promise<BranchFacts> => {
      const { sessionGit } = mainProcess;
      const [delivery, commits] = await Promise.all([
        sessionGit.getDeliveryState.query({ sessionId }),
        sessionGit.getBranchCommitSubjects.query({ sessionId }),
      ]);
      return { delivery, subjects: commits.subjects };
    },
    placeholderData: keepPreviousData,
  });
  const findings = useFindings(session);
  const { data: backgroundCommands = [] } = useQuery({
    ...queries.sessions.getBackgroundCommands.queryOptions({ sessionId }),
    refetchInterval: BACKGROUND_MS,
  });
  const run = useRun(session);
  // A run that starts or runs counts as work even when hasAgentAtWork says no. hasLanded needs
  // changes that are read and hold no uncommitted file: while they are undefined, the comparison
  // with 0 is false.
  return {
    agent: agentOf(session),
    isAtWork: hasAgentAtWork(session) || run?.status === 'starting' || run?.status === 'running',
    isAsking: useAsks().waiting.some(({ place, tab }) => place.item === sessionId && tab === CHAT_TAB),
    waitingStep: run && stepThatWaits(run),
    hasUnstampedWork: branch?.delivery.hasUnstampedWork === true,
    target,
    changes,
    status,
    commitCount: branch?.subjects.length,
    subjects: branch?.subjects ?? [],
    hasLanded: branch?.delivery.landed === true && changes?.uncommitted.length === 0,
    isSettled: branch?.delivery.isSettled === true,
    unsentNoteCount: unsentNotes(useReview(sessionId).notes).length,
    findings,
    backgroundCommands,
  };
}

/** The latest workflow of the session. */
function useRun({ runId }: Session): RunPhaseState | undefined {
  // A session without a run has nothing to ask or subscribe to. Its query answers null, since
  // TanStack Query does not accept undefined as data, and the last line turns that into undefined.
  const { data } = useLiveQuery(
    {
      queryKey: ['run of session', runId],
      queryFn: () => (runId ? mainProcess.runs.getPhaseState.query({ runId }) : null),
    },
    runId ? fromSubscription(mainProcess.runs.onStatusChanged, { runId }) : undefined,
  );
  return data ?? undefined;
}

const WAITING: readonly RunStatus[] = ['awaiting_review', 'awaiting_input', 'paused'];

/** Nothing for a run that only rests. */
function stepThatWaits(run: RunPhaseState): Standing['waitingStep'] {
  const { status, currentStepId, stepStates } = run;
  if (isAtEnd(run) || !WAITING.includes(status)) return undefined;
  // People count steps from 1: index 3 among ten steps becomes "Step 4 of 10".
  const index = stepStates.findIndex(({ stepId }) => stepId === currentStepId);
  return { number: index + 1, count: stepStates.length };
}

/** What reviewers found in the session's work and nobody has settled. */
function useFindings({ projectId, runId, chatRunId }: Session): ReviewItem[] {
  const items = useLiveQuery(
    queries.reviewItems.list.queryOptions({ projectId, status: 'pending' }),
    fromSubscription(mainProcess.reviewItems.onChanged, { projectId }),
  );
  // The list covers the pending items of the whole project, so only findings from the session's
  // own two runs are kept. The null check matters because an item without a run would otherwise
  // match a session id that is null as well.
  const runs = [runId, chatRunId];
  return (items.data ?? []).filter(
    ({ kind, run_id }) => kind === 'finding' && run_id !== null && runs.includes(run_id),
  );
}
