/*
 * Turns each stopped landing in `landings` into an ask and shows it in two places: handed to
 * useAskSource from a component that draws nothing, and as a card on the session's own sheet. Both
 * build the ask with askAbout, which takes its answers from waysOn. A reply names an answer by
 * number, runs the way at that place, and then removes the record unless a newer landing has taken
 * its place.
 */
import { useMemo } from 'react';
import type { Session } from '../../../../shared/types/session';
import { AskAnswers } from '../../asks/AskAnswers';
import type { Ask, AskAnswer } from '../../asks/ask';
import { useAskSource } from '../../asks/useAsks';
import { sendToSession } from '../../chat/sending';
import { Mark } from '../../components/basics/Mark';
import { useRecord, useRecordIds } from '../../data/store';
import { useSession } from '../../sessions/sessionStore';
import { showChange } from '../diff/openChanges';
import { agentOf } from '../session';
import { showGitCommands } from './GitCommandsDialog';
import { GitWords } from './GitWords';
import { type Landing, land, landings } from './landings';
import { requestToMerge } from './stops';

type Stopped = Extract<Landing, { kind: 'stopped' }>;

/** A landing that stopped waits for the person wherever they are. */
export const StoppedLandings = () =>
  useRecordIds(landings).map((sessionId) => <Source key={sessionId} sessionId={sessionId} />);

/**
 * One component for each record, because hooks cannot be called in a loop over a changing number
 * of ids.
 */
function Source({ sessionId }: { sessionId: string }) {
  const landing = useRecord(landings, sessionId);
  const session = useSession(sessionId);
  // askAbout makes new objects and closures at each call, so the memo keeps one list until the
  // session or the landing changes. A landing that runs or is done gives an empty list.
  const asks = useMemo(
    () => (session && landing?.kind === 'stopped' ? [askAbout(session, landing)] : []),
    [session, landing],
  );
  useAskSource(`landing:${sessionId}`, asks);
  return null;
}

/** On the sheet of the session, with git's own words. */
export function StoppedLanding({ session }: { session: Session }) {
  const landing = useRecord(landings, session.id);
  if (landing?.kind !== 'stopped') return null;
  return <StopCard ask={askAbout(session, landing)} details={landing.stop.details} />;
}

function StopCard({ ask, details }: { ask: Ask; details: string | undefined }) {
  return (
    <article className="stopped" aria-label={ask.question}>
      <h2>
        <Mark kind="fail" label="Stopped" /> {ask.question}
      </h2>
      <p>{ask.about}</p>
      <AskAnswers ask={ask} surface="sheet" />
      {details && <GitWords words={details} />}
    </article>
  );
}

/** What somebody can do about it, and what that is. */
type Way = AskAnswer & { go: () => unknown };

function askAbout(session: Session, { stop, since, plan }: Stopped): Ask {
  const ways = waysOn(session, stop, plan);
  return {
    id: `landing:${session.id}:${since}`,
    place: { view: 'session', item: session.id, tab: 'diff' },
    title: session.name,
    asker: 'Landing',
    question: stop.title,
    about: stop.about,
    since,
    answers: ways.map(({ label, given }) => ({ label, given })),
    // Numbers count from 1: 2 runs ways[1], so `answers` must keep the order of `ways`. If a way
    // rejects, the delete below is not reached and the stop stays.
    reply: async ({ numbers: [number = 0] }) => {
      await ways[number - 1]?.go();
      // A new attempt may have stopped again.
      const landing = landings.get(session.id);
      // "Try again" waits for the whole new landing, which leaves a record of another kind or with
      // a later `since`. The other ways leave the record as it was, so it goes here.
      if (landing?.kind === 'stopped' && landing.since === since) landings.delete(session.id);
    },
  };
}

function waysOn(session: Session, stop: Stopped['stop'], plan: Stopped['plan']): Way[] {
  const agent = agentOf(session);
  const commands: Way = {
    label: 'Show the git commands',
    given: 'Shown',
    go: () => showGitCommands(session.id),
  };
  // Only a stop that names files can offer merging them or showing their lines.
  const [firstFile] = stop.files;
  if (firstFile) {
    return [
      {
        label: `Let ${agent} merge them`,
        given: `${agent} merges them`,
        go: () => sendToSession(session, requestToMerge(plan.target, stop.files)),
      },
      { label: 'Show the lines', given: 'Shown', go: () => showChange(session.id, firstFile) },
      commands,
    ];
  }
  // The stored plan can run again as it is: `land` has already cleared hasUncommittedFiles if the
  // commit went through, so nothing is committed twice.
  return [{ label: 'Try again', given: 'Trying again', go: () => land(session, plan) }, commands];
}
