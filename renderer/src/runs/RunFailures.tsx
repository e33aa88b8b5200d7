/*
 * Turns failed and stuck runs of each project into asks and hands them to the shared ask source;
 * nothing is drawn. FailuresIn goes through the runs of one project, finds the session of each,
 * and lets stuckAsk or failureAsk build the ask with its answers and its reply. What a stuck run
 * last asked about is fetched apart and joined in by run id. Runs that the person leaves alone are
 * remembered and passed over from then on.
 */
import { useQueries } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import { z } from 'zod';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import type { Ask } from '../asks/ask';
import { useAskSource } from '../asks/useAsks';
import { GO_ON } from '../chat/sending';
import { mainProcess } from '../data/mainProcess';
import { remembered } from '../data/remembered';
import { useValue } from '../data/store';
import { useProjects } from '../projects/projects';
import { failureInWords } from '../sessions/failure';
import { useSessions } from '../sessions/sessionStore';
import { RUN_TAB } from './place';
import { orRefuse } from './runActions';
import { whyStuck } from './runInWords';
import { useRuns } from './runsData';

/** Those that the person has seen, and wants to leave as they are. */
const leftAlone = remembered('failedRuns', z.array(z.string()), []);

/** Longer ago, the person has decided about them by doing nothing. */
const WAITS_MS = 7 * 24 * 60 * 60 * 1000;

/** Nobody works on a run that has failed, or gets on with one that is stuck, so they come before the person. */
export const RunFailures = () =>
  (useProjects() ?? []).map(({ id }) => <FailuresIn key={id} projectId={id} />);

function FailuresIn({ projectId }: { projectId: number }) {
  const { data: runs } = useRuns(projectId);
  const sessions = useSessions();
  const left = useValue(leftAlone);
  // Date.now is passed as a function, so the time is read once, on mount. The age of a failure is
  // measured against that moment, and an ask does not drop out while the person looks at it.
  const [openedAt] = useState(Date.now);
  const waitsFor = useStuckCalls(runs);
  const asks = useMemo(
    () =>
      (runs ?? []).flatMap((run) => {
        const session = sessions?.find(({ runId }) => runId === run.id);
        // A stuck run is asked about however old it is, and has no answer that leaves it alone.
        // Without a session no ask arises for either kind, as its place and title come from the
        // session.
        if (run.status === 'stuck' && session) return [stuckAsk(run, session, waitsFor.get(run.id))];
        if (run.status !== 'failed' || left.includes(run.id)) return [];
        const ask = session && failureAsk(run, session);
        // With a limit of seven days, a run that failed six days before the mount is asked about,
        // and one that failed eight days before is not.
        return ask && openedAt - ask.since < WAITS_MS ? [ask] : [];
      }),
    [runs, sessions, left, openedAt, waitsFor],
  );
  useAskSource(`runFailures:${projectId}`, asks);
  return null;
}

/** The tool calls for whose answers runs wait that make no headway, by run. */
function useStuckCalls(runs: readonly WorkflowRunRow[] = []): ReadonlyMap<string, string> {
  // The time of detection is part of the query key, so a run that gets stuck again is inspected
  // anew instead of getting the earlier answer.
  return useQueries({
    queries: runs
      .filter(({ status }) => status === 'stuck')
      .map(({ id: runId, stuck_detected_at }) => ({
        queryKey: ['stuckCall', runId, stuck_detected_at],
        queryFn: async () => {
          const inspection = await mainProcess.runs.getStuckInspection.query({ runId });
          return [runId, inspection?.pendingApproval?.toolName ?? ''] as const;
        },
      })),
    combine: callsOf,
  });
}

/**
 * Kept outside the hook so that its identity stays the same between renders and the map is not
 * built anew without need. Queries without data yet are left out, so the ask can first appear
 * without the sentence about the tool.
 */
const callsOf = (answers: { data?: readonly [runId: string, toolName: string] }[]) =>
  new Map(answers.flatMap(({ data }) => (data ? [data] : [])));

function stuckAsk(run: WorkflowRunRow, session: Session, toolName: string | undefined): Ask {
  const { id: runId, stuck_detected_at, stuck_reason, updated_at } = run;
  // The time also goes into the id of the ask, so a run that is stuck a second time makes a new
  // ask.
  const since = stuck_detected_at ?? parseTimestamp(updated_at).getTime();
  return {
    id: `stuckRun:${runId}:${since}`,
    place: { view: 'session', item: session.id },
    tab: RUN_TAB,
    title: session.name,
    asker: AGENT_PROVIDER_LABELS[run.agent_provider],
    isOfScreen: true,
    question: 'This run makes no headway',
    about: [whyStuck(stuck_reason), toolName && `The last thing it asked about was “${toolName}”.`]
      .filter(Boolean)
      .join(' '),
    since,
    answers: [
      { label: 'Cancel and start again', given: 'Starting again' },
      { label: 'Cancel', given: 'Canceled' },
    ],
    // Answers are numbered from 1 in the order above, so changing that order changes what a number
    // does.
    reply: ({ numbers: [number] }) =>
      number === 1
        ? orRefuse(mainProcess.runs.cancelAndRestart.mutate({ runId }))
        : orRefuse(mainProcess.runs.cancel.mutate({ runId })),
  };
}

function failureAsk(run: WorkflowRunRow, session: Session): Ask {
  const { id: runId, error_message: error, ended_at, updated_at } = run;
  const since = parseTimestamp(ended_at ?? updated_at).getTime();
  const asker = AGENT_PROVIDER_LABELS[run.agent_provider];
  return {
    id: `failedRun:${runId}:${since}`,
    place: { view: 'session', item: session.id },
    tab: RUN_TAB,
    title: session.name,
    asker,
    isOfScreen: true,
    ...failureInWords(asker, error ?? undefined, since),
    since,
    answers: [
      { label: 'Go on', given: 'Goes on' },
      { label: 'Start again', given: 'Starting again' },
      { label: 'Leave it', given: 'Left as it is' },
    ],
    // The first answer reopens the run, the second restarts it, and whatever else comes leaves it
    // alone. The list of those left keeps its latest 200 ids and adds this one, so it holds at
    // most 201 and the oldest drop out first.
    reply: async ({ numbers: [number] }) => {
      if (number === 1) await orRefuse(mainProcess.runs.reopen.mutate({ runId, text: GO_ON }));
      else if (number === 2) await orRefuse(mainProcess.runs.restart.mutate({ runId }));
      else leftAlone.update((others) => [...others.slice(-200), runId]);
    },
  };
}
