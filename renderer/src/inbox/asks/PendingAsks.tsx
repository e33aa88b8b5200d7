import { useMemo } from 'react';
import {
  ASK_USER_QUESTION_RECOVERY_SOURCE,
  QUESTION_SOURCE,
  type ReviewItem,
} from '../../../../shared/types/reviews';
import type { Ask } from '../../asks/ask';
import { useAskSource } from '../../asks/useAsks';
import { useProjects } from '../../projects/projects';
import { RUN_TAB } from '../../runs/place';
import { useInboxItems, usePendingQuestions } from '../inboxData';
import { placeOfItem } from '../place';
import { answerQuestion, askLess, decideToolCall, settleItem } from './answering';
import { gateAsk } from './gateAsk';
import type { AskOrigin } from './origin';
import { permissionAsk, waitingToolCall } from './permissionAsk';
import { questionAsks } from './questionAsks';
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
  const asks = useMemo(
    () =>
      (data ?? []).flatMap((question) =>
        questionAsks(question, originOf(question.runId, { view: 'inbox' }), answerQuestion),
      ),
    [data, originOf],
  );
  useAskSource('questions', asks);
  return null;
}

function ItemSource({ projectId }: { projectId: number }) {
  const { data } = useInboxItems(projectId, 'pending');
  const originOf = useOrigins();
  const asks = useMemo(
    () => (data ?? []).flatMap((item) => askOf(item, originOf(item.run_id, placeOfItem(item))) ?? []),
    [data, originOf],
  );
  useAskSource(`items:${projectId}`, asks);
  return null;
}

function askOf(item: ReviewItem, origin: AskOrigin): Ask | undefined {
  const call = waitingToolCall(item);
  if (call) return permissionAsk(item, call, origin, { decide: decideToolCall, askLess });
  const isAskedElsewhere =
    item.source === QUESTION_SOURCE || item.source === ASK_USER_QUESTION_RECOVERY_SOURCE;
  if (!item.blocking || isAskedElsewhere) return undefined;
  // What has to be read first can only be read where it is shown whole.
  const isShownInRun = origin.tab === RUN_TAB;
  return gateAsk(
    item,
    isShownInRun ? origin : { ...origin, place: placeOfItem(item), tab: undefined },
    settleItem,
  );
}
