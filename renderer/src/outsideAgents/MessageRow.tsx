/*
 * Turns one message of a thread into its row, chosen by direction: a local one becomes a small
 * line, an incoming one the agent's turn with links and any delivery, and an outgoing one either a
 * probe line or the person's own turn. For outgoing ones sentStandingOf tells what has become of
 * them, and StandingText writes it out. The row is memoised, so its parent redraws it only when
 * the message, the agent or `isRepeated` changes.
 */
import { memo, type ReactNode } from 'react';
import type { PersistentAgentView, ThreadMessage } from '../../../shared/types/persistentAgents';
import { Mark } from '../components/basics/Mark';
import { AgentTurn } from '../components/chat/AgentTurn';
import { PersonTurn } from '../components/chat/PersonTurn';
import { dayOrTime } from '../components/time';
import { useNow } from '../components/useNow';
import { sendAgain } from './deeds';
import { type SentStanding, sentStandingOf } from './standing';

interface MessageRowProps {
  message: ThreadMessage;
  agent: PersistentAgentView;
  /** The same was written again later on. */
  isRepeated: boolean;
}

/** One message, with what belongs to it and, below one's own, what has become of it. */
export const MessageRow = memo(function MessageRow({ message, agent, isRepeated }: MessageRowProps) {
  const { direction, isProbe, body, createdAt, delivery } = message;
  const sentAt = Date.parse(createdAt);
  const at = dayOrTime(sentAt);
  if (direction === 'local') return <SmallLine>{body}</SmallLine>;
  // The time appears once: beside the text if there is one, otherwise beside the delivery. A
  // message with neither still gets an empty turn, so that it does not vanish from the thread.
  if (direction === 'in') {
    return (
      <>
        {(body || !delivery) && <AgentTurn text={body} at={at} />}
        <Links message={message} />
        {delivery && (
          <div className="work">
            <span className="mg">{!body && at}</span>
            <div className="pr">
              <span className="grow">
                <b>{delivery.summary ?? 'A change'}</b>
                <br />
                on {delivery.prDomain}
              </span>
              <a className="btn sm" href={delivery.prUrl} target="_blank" rel="noreferrer">
                Open
              </a>
            </div>
          </div>
        )}
      </>
    );
  }
  if (isProbe) {
    return (
      <SmallLine>
        Asked whether it answers · <Standing agent={agent} message={message} />
      </SmallLine>
    );
  }
  return <OwnMessage message={message} agent={agent} isRepeated={isRepeated} at={at} sentAt={sentAt} />;
});

function OwnMessage({
  message,
  agent,
  isRepeated,
  at,
  sentAt,
}: MessageRowProps & { at: string; sentAt: number }) {
  const standing = useSentStanding(message, agent);
  const { label } = standing;
  // A text that was written again later offers no second sending. Its standing then appears as a
  // small line below, just as for a message that needs none.
  const canSendAgain = standing.canSendAgain && !isRepeated;
  // Joins what is there with a full stop: a label 'A' and an error 'B' give 'A. B', and without an
  // error only 'A' is left. The error counts only if the sending has failed, and the whole is
  // handed on only together with the offer to send again.
  const failure = [label, message.sendState === 'failed' && message.lastError].filter(Boolean).join('. ');
  return (
    <>
      <PersonTurn
        text={message.body}
        sentAt={sentAt}
        at={at}
        {...(canSendAgain && { failure, onSendAgain: () => void sendAgain(agent.id, message) })}
      />
      <Links message={message} />
      {!canSendAgain && (
        <SmallLine mark={MARKS[standing.tone]}>
          <StandingText {...standing} />
        </SmallLine>
      )}
    </>
  );
}

/**
 * Success has no mark, so SmallLine leaves its margin empty.
 */
const MARKS = { neutral: 'wait', warning: 'pause', error: 'block', success: undefined } as const;

/**
 * Serves the probe line, which takes the words of the standing but not its mark.
 */
function Standing({ message, agent }: Pick<MessageRowProps, 'message' | 'agent'>) {
  return <StandingText {...useSentStanding(message, agent)} />;
}

function StandingText({ label, at }: SentStanding) {
  return (
    <>
      {label}
      {at && <span className="t">{dayOrTime(Date.parse(at))}</span>}
    </>
  );
}

/**
 * Calls a hook, so it has to run on every render of its caller. MessageRow returns early by
 * direction, which is why OwnMessage and Standing call this and MessageRow does not.
 */
function useSentStanding(message: ThreadMessage, agent: PersistentAgentView): SentStanding {
  return sentStandingOf(message, agent, useNow(message.nextAttemptAt !== null));
}

/**
 * Draws nothing for a message without links. The address is the key, so the links of one message
 * have to differ; AgentComposer sees to that for those it sends.
 */
function Links({ message: { links } }: { message: ThreadMessage }) {
  return (
    links.length > 0 && (
      <SmallLine>
        {links.map(({ url, domain }) => (
          <a key={url} href={url} title={url} target="_blank" rel="noreferrer">
            {domain}
          </a>
        ))}
      </SmallLine>
    )
  );
}

function SmallLine({
  mark,
  children,
}: {
  mark?: 'wait' | 'pause' | 'block' | undefined;
  children: ReactNode;
}) {
  return (
    <div className="work">
      <span className="mg">{mark && <Mark kind={mark} label="On its way" />}</span>
      <div>{children}</div>
    </div>
  );
}
