/*
 * Turns pending questions and inbox items into asks and hands them to useAskSource, while the
 * components themselves draw nothing. One source covers the questions, and one more is mounted for
 * each project, each under its own key. Both find out through useOrigins which session an ask
 * comes from. asksOf then picks the kind of ask for an item and ties it to the functions of
 * answering.ts that send the reply.
 */
import { useMemo } from 'react';
import {
  ASK_USER_QUESTION_RECOVERY_SOURCE,
  QUESTION_SOURCE,
  type ReviewItem,
  SIZE_GUARD_SOURCE,
} from '../../../../shared/types/reviews';
import type { Ask } from '../../asks/ask';
import { useAskSource } from '../../asks/useAsks';
import { useGateNotes } from '../../documents/notes/gateNotes';
import { useLooseGateNotes } from '../../documents/notes/looseNotes';
import { useProjects } from '../../projects/projects';
import { RUN_TAB } from '../../runs/place';
import { useInboxItems, usePendingQuestions } from '../inboxData';
import { placeOfItem } from '../place';
import {
  answerForNextAgent,
  answerQuestion,
  askLess,
  decideToolCall,
  planAlone,
  putIdeaBack,
  settleItem,
} from './answering';
import { type GateNotes, gateAsk } from './gateAsk';
import type { AskOrigin } from './origin';
import { permissionAsk, waitingToolCall } from './permissionAsk';
import { questionAsks, recoveredQuestion } from './questionAsks';
import { sizeGuardAsk } from './sizeGuardAsk';
import { useOrigins } from './useOrigins';

/** Brings everything for which agents wait before the person, whatever project is open. */
export function PendingAsks() {
  const projects = useProjects() ?? [];
  return (
    <>
      <QuestionSource />
      {projects.map(({ id }) => (
        <ItemSource key={id} projectId={id} />
      ))}
    </>
  );
}

function QuestionSource() {
  const { data } = usePendingQuestions();
  const originOf = useOrigins();
  // The memo keeps the same array until the data or the origins change, so a mere render does not
  // hand over a new list.
  const asks = useMemo(
    () =>
      (data ?? []).flatMap((question) =>
        questionAsks(question, originOf(question.runId, { view: 'inbox' }, question.task), answerQuestion),
      ),
    [data, originOf],
  );
  useAskSource('questions', asks);
  return null;
}

function ItemSource({ projectId }: { projectId: number }) {
  const { data } = useInboxItems(projectId, 'pending');
  const originOf = useOrigins();
  const notes = useGateNotes(
    projectId,
    useMemo(() => runsAtGates(data ?? []), [data]),
  );
  const looseNotesOf = useLooseGateNotes();
  const asks = useMemo(
    () =>
      (data ?? []).flatMap((item) => {
        const ofRun = notes?.get(item.run_id ?? '');
        const hearsNotes = !item.payload?.failedTasksAt; // only tasks that have failed are done again
        const loose = item.run_id && hearsNotes ? looseNotesOf(item.run_id) : undefined;
        // Loose notes ride on the notes of the run: where there are none for it, the loose ones
        // are left out too.
        const all = ofRun && loose ? { ...ofRun, loose } : ofRun;
        return asksOf(item, originOf(item.run_id, placeOfItem(item), item.payload?.task), all);
      }),
    [data, originOf, notes, looseNotesOf],
  );
  useAskSource(`items:${projectId}`, asks);
  return null;
}

/** They may have texts with notes on them. */
const runsAtGates = (items: readonly ReviewItem[]): string[] => [
  ...new Set(
    items.flatMap(({ kind, blocking, run_id }) => (kind === 'decision' && blocking && run_id) || []),
  ),
];

/**
 * The order of the checks matters. A waiting tool call goes first, items that hold nothing up drop
 * out next, and whatever no earlier check has claimed becomes a gate.
 */
function asksOf(item: ReviewItem, origin: AskOrigin, notes: GateNotes | undefined): Ask[] {
  const call = waitingToolCall(item);
  if (call) return [permissionAsk(item, call, origin, { decide: decideToolCall, askLess })];
  if (!item.blocking || item.source === QUESTION_SOURCE) return []; // it is asked by itself
  if (item.source === ASK_USER_QUESTION_RECOVERY_SOURCE) {
    return questionAsks(recoveredQuestion(item), origin, answerForNextAgent(item));
  }
  // What has to be read first can only be read where it is shown whole.
  const readable = origin.tab === RUN_TAB ? origin : { ...origin, place: placeOfItem(item), tab: undefined };
  if (item.source === SIZE_GUARD_SOURCE) {
    return [sizeGuardAsk(item, readable, { planAlone, putBack: putIdeaBack })];
  }
  // Notes are held by run, so another item of the same run would get them too. Without this check,
  // withNotes would add a button for sending notes to an item that has no answer asking for
  // changes.
  return [gateAsk(item, readable, settleItem, item.kind === 'decision' ? notes : undefined)];
}
