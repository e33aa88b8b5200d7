/*
 * Puts the open item together with everything that can be done to it, by key and by button. It
 * finds the ask that belongs to the item, derives the actions from the item's kind and status, and
 * gives both to ItemDetail and to one foot at most. An ask is answered in the text if it is a
 * question and in the foot otherwise; without an ask in the foot, the plain actions stand there.
 */
import type { ReviewItem } from '../../../shared/types/reviews';
import { FINDING_PRIORITIES } from '../../../shared/types/reviews';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { type Ask, placeToRead } from '../asks/ask';
import { useAsks } from '../asks/useAsks';
import { Segments } from '../components/basics/Segments';
import { mainProcess } from '../data/mainProcess';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { refsToJudge } from './asks/gateAsk';
import { useOrigins } from './asks/useOrigins';
import { dismiss, markDone } from './dismissals';
import { findingActions } from './findingActions';
import { ItemDetail, isQuestion } from './ItemDetail';
import { ActionFoot, AnswerFoot, AnswersInPlace } from './ItemFoot';
import { JudgeEach } from './JudgeEach';
import { OtherCalls } from './OtherCalls';
import { placeOfItem } from './place';

/** The item that is read right now, with what one can say to it. */
export function OpenItem({ item }: { item: ReviewItem }) {
  const origin = useOrigins()(item.run_id, placeOfItem(item), item.payload?.task);
  const ask = useAskOf(item);
  const isWaiting = item.status === 'pending';
  // A finding that blocks is left out, because somebody waits for an answer to it and the usual
  // finding actions do not give one.
  const isFinding = isWaiting && item.kind === 'finding' && !item.blocking;

  const openSession: Action = {
    id: 'inbox.openSession',
    label: 'Open the session',
    keys: 'o',
    run: () => goTo(placeToRead(origin)),
  };
  const setAside: Action = {
    id: 'inbox.setAside',
    label: 'Set aside',
    keys: 'e',
    // A blocking item cannot be set aside, since the agent behind it would be left without its
    // answer.
    disabledBecause: () => (item.blocking ? 'An agent waits for an answer to this.' : undefined),
    run: () => dismiss([item]),
  };
  const done: Action = { id: 'inbox.done', label: 'It is done', keys: 'd', run: () => markDone(item) };
  const isTask = isWaiting && item.kind === 'human_task' && !item.blocking;
  const actions = isFinding ? findingActions(item) : isTask ? [done] : [];
  const belongsToSession = origin.place.view === 'session';
  // Setting aside is registered for every pending item, a blocking one included, where it carries
  // its reason for being disabled. The foot shows its button only for items that do not block.
  useActions([...actions, ...(belongsToSession ? [openSession] : []), ...(isWaiting ? [setAside] : [])]);

  // A question is answered where it is read.
  const footAsk = isQuestion(item) ? undefined : ask;
  // Stays empty for settled and for blocking items. Then the foot appears only if there is an ask
  // or a session to open.
  const shown = isWaiting && !item.blocking ? [...actions, setAside] : [];
  // This is false when the item's origin is not a session, and the condition for the foot below
  // counts on that.
  const aside = belongsToSession && <ActionButton action={openSession} look="bare" />;
  return (
    <article className="read">
      <ItemDetail item={item} origin={origin} ask={ask}>
        {ask && isQuestion(item) && <AnswersInPlace ask={ask} />}
        {isWaiting && refsToJudge(item).length > 0 && <JudgeEach item={item} />}
        {isWaiting && item.kind === 'permission' && <OtherCalls item={item} />}
      </ItemDetail>
      {footAsk && <AnswerFoot ask={footAsk}>{aside}</AnswerFoot>}
      {!footAsk && (shown.length > 0 || aside) && (
        <ActionFoot actions={shown}>
          {isFinding && <Priority item={item} />}
          {aside}
        </ActionFoot>
      )}
    </article>
  );
}

/** A call that asks several things is answered one by one; the last answer stays until all of it is gone. */
function useAskOf({ id: itemId, payload }: ReviewItem): Ask | undefined {
  const { asks, waiting } = useAsks();
  // For an item “a1” the asks “a1”, “a1:0” and “a1:1” belong to it. The colon keeps “a10:0” out.
  // Asks may also be numbered after the question id in the payload, and those match only with the
  // colon.
  const belongs = ({ id }: Ask) =>
    id === itemId ||
    id.startsWith(`${itemId}:`) ||
    (typeof payload?.questionId === 'string' && id.startsWith(`${payload.questionId}:`));
  // The first ask still waiting wins, so answering “a1:0” brings up “a1:1”. Once none waits, the
  // last one that belongs is kept, so the view does not go blank while the item is still there.
  return waiting.find(belongs) ?? asks.findLast(belongs);
}

/**
 * The value comes from the item and no copy is kept here, so a new priority shows only when the
 * item arrives with it.
 */
function Priority({ item: { id: reviewItemId, project_id: projectId, priority } }: { item: ReviewItem }) {
  return (
    <Segments
      label="Priority"
      options={FINDING_PRIORITIES.map((id) => ({ id, label: id }))}
      value={priority}
      onChange={(chosen) =>
        void attempt(() =>
          mainProcess.reviewItems.setPriority.mutate({ projectId, reviewItemId, priority: chosen }),
        )
      }
    />
  );
}
