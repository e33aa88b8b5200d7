/*
 * Shows what one agent of a run has said and done, or a short notice while a working agent has
 * produced nothing yet. runTalk turns the speakers into one talk id, and both useTranscript and
 * Conversation get it, so the test for an empty talk and the talk shown concern the same one. The
 * agent's label comes from the latest turn that fits the task or step, and only without such a
 * turn from the session.
 */
import { type RefObject, useCallback, useRef } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { Ask } from '../asks/ask';
import { Conversation } from '../chat/Conversation';
import { standstillInWords } from '../chat/retry';
import { useTranscript } from '../chat/useTranscript';
import { Quiet } from '../components/states/Quiet';
import { RUN_TAB } from './place';
import { useTurns } from './runsData';
import { type RunSpeakers, runTalk } from './runTalk';

interface RunConversationProps extends RunSpeakers {
  session?: Session;
  isWorking: boolean;
  /** Gets the way to the end. */
  toEnd?: RefObject<() => void>;
}

/** What the agents of a run have said and done, as far as it is wanted. */
export function RunConversation({ session, isWorking, toEnd, ...speakers }: RunConversationProps) {
  // Conversation gets a ref in either case, so this one stands in when the caller gives no toEnd.
  const ownWay = useRef(() => {});
  const sessionId = session?.id;
  const isAskedHere = useCallback(
    // Nothing tells which agent asks, but one that rests does not.
    ({ place, tab, isOfScreen }: Ask) =>
      isWorking && !isOfScreen && place.item === sessionId && tab === RUN_TAB,
    [isWorking, sessionId],
  );
  const talkId = runTalk(speakers);
  const { state, items, retry } = useTranscript(talkId);
  const { runId, stepId, taskId } = speakers;
  // Another maker's agent may check the work.
  const provider =
    useTurns(runId).findLast((turn) => (taskId ? turn.taskId === taskId : turn.stepId === stepId))
      ?.provider ?? session?.agentProvider;
  const agent = provider ? AGENT_PROVIDER_LABELS[provider] : 'The agent';
  // An empty list counts only once the state is ready; until then Conversation is shown. It is
  // also shown for an agent at rest without items, with the notice inside as its child.
  if (isWorking && state === 'ready' && items.length === 0) {
    return retry ? (
      <Quiet title={`${agent} waits`} about={`It ${standstillInWords(retry)}.`} />
    ) : (
      <Quiet title="The agent gets ready" about="What it says and does comes here." />
    );
  }
  return (
    <Conversation
      key={talkId}
      talkId={talkId}
      isWorking={isWorking}
      isAskedHere={isAskedHere}
      toEnd={toEnd ?? ownWay}
      agent={agent}
    >
      <Quiet title="Nothing was said here" about="Words and deeds of its agent stand here." />
    </Conversation>
  );
}
