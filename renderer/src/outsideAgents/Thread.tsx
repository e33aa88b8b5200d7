/*
 * Shows the messages exchanged with one agent and, below, the place to write. Messages draws them,
 * marks where the unread ones began, holds the reading place when earlier ones are loaded and
 * reports what was seen. WritingPlace decides by the agent's state whether there is a composer,
 * and AgentComposer sends the draft with its links to the main process. Writing does not depend on
 * the messages having loaded.
 */
import { Link } from 'lucide-react';
import {
  Fragment,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  isConnectorCallable,
  isValidLink,
  type PersistentAgentView,
  type ThreadMessage,
} from '../../../shared/types/persistentAgents';
import { useEnd } from '../chat/holdInPlace';
import { useReadyToType } from '../chat/useReadyToType';
import { Button } from '../components/basics/Button';
import { Chip } from '../components/basics/Chip';
import { EntryError } from '../components/basics/EntryError';
import { EntryLine } from '../components/basics/EntryLine';
import { Composer } from '../components/chat/Composer';
import { Placeholder } from '../components/states/Placeholder';
import { dayOrTime } from '../components/time';
import { counted } from '../components/words';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { PaceContext } from '../data/store';
import { putBack, useDraft } from '../data/useDraft';
import { attempt } from '../overlays/toastMessages';
import { useHasFocus } from '../sessions/useSeen';
import { readEarlier, useThread } from './agentsData';
import { CloudObstacle } from './CloudObstacle';
import { connecting } from './deeds';
import { MessageRow } from './MessageRow';

/** What the person and the agent have written to each other, and where the person writes. */
export function Thread({ agent }: { agent: PersistentAgentView }) {
  const query = useThread(agent.id);
  return (
    <section className="thread" aria-label={`Messages with ${agent.displayName}`}>
      {query.data ? (
        <Messages agent={agent} {...query.data} />
      ) : (
        <Placeholder of="chat" what="The messages" query={query} />
      )}
      <div className="dock">
        <div>
          <WritingPlace agent={agent} />
        </div>
      </div>
    </section>
  );
}

interface MessagesProps {
  agent: PersistentAgentView;
  messages: readonly ThreadMessage[];
  hasMore: boolean;
}

function Messages({ agent, messages, hasMore }: MessagesProps) {
  const scroller = useRef<HTMLDivElement>(null);
  useEnd(scroller);
  const holdPlace = useHeldPlace(scroller, messages[0]?.id);
  const stop = useStoppedAt(agent.id, messages);
  // A later entry of a Map replaces an earlier one with the same key, so each text leads to the
  // last message that has it. If messages a and b both say 'Hello', the map holds b, and a counts
  // as repeated.
  const lastOf = new Map(messages.map(({ body, id }) => [body, id]));
  // The place has to be noted before the loading begins, because it is measured on the height
  // without the earlier messages.
  const showEarlier = () => {
    holdPlace();
    void attempt(() => readEarlier(agent.id));
  };
  return (
    <div className="chat" role="log" aria-label="Messages" aria-live="off" tabIndex={0} ref={scroller}>
      {hasMore && (
        <div className="work">
          <span className="mg" />
          <div>
            <Button look="bare" isSmall onClick={showEarlier}>
              Earlier messages
            </Button>
          </div>
        </div>
      )}
      {messages.map((message) => (
        <Fragment key={message.id}>
          {message.id === stop?.id && <NewFromHere since={message.createdAt} count={stop.count} />}
          <MessageRow message={message} agent={agent} isRepeated={lastOf.get(message.body) !== message.id} />
        </Fragment>
      ))}
    </div>
  );
}

/** What one reads stays where it is when earlier messages come in above it. */
function useHeldPlace(scroller: RefObject<HTMLElement | null>, firstId: string | undefined): () => void {
  // The distance from the upper edge of the view to the end of the content, which stays the same
  // when something is added above. At a height of 1000 and a scrollTop of 200 it is 800; if
  // earlier messages raise the height to 1600, scrolling to 800 shows the same lines again.
  const fromEnd = useRef<number>(undefined);
  // A layout effect runs before the browser paints, so the jump is not seen. It hangs on the first
  // id because that changes when earlier messages come in.
  useLayoutEffect(() => {
    const element = scroller.current;
    if (element && fromEnd.current !== undefined) {
      element.scrollTo({ top: element.scrollHeight - fromEnd.current });
    }
    // Used once only: a later change of the first message would otherwise scroll to a place noted
    // long before.
    fromEnd.current = undefined;
  }, [scroller, firstId]);
  return () => {
    const element = scroller.current;
    if (element) fromEnd.current = element.scrollHeight - element.scrollTop;
  };
}

/** Where the person stopped reading. Whatever they look at counts as read. */
function useStoppedAt(agentId: string, messages: readonly ThreadMessage[]) {
  const isVisible = useContext(PaceContext) === 'frame';
  const isSeen = useHasFocus() && isVisible;
  // Outlives the unread messages. Once they are marked as read there is no `first` any more, and
  // the old stop remains, so the line does not vanish under the reader's eyes.
  const [stop, setStop] = useState<{ id: string; count: number }>();
  // Begins as false even if the thread is in view at once, so that the first render can still set
  // the stop for what was unread on opening.
  const [wasSeen, setWasSeen] = useState(false);
  const unread = messages.filter(({ direction, readAt }) => direction === 'in' && readAt === null);
  const first = unread[0]?.id;
  // What comes in while they read along is no news.
  if (!wasSeen && first && (stop?.id !== first || stop.count !== unread.length)) {
    // Setting state while rendering makes React render again at once. The comparison of id and
    // count above ends this: in the next round both are equal, and nothing is set.
    setStop({ id: first, count: unread.length });
  }
  if (wasSeen !== isSeen) setWasSeen(isSeen);
  const newest = unread.at(-1)?.id;
  // Hangs on the id of the newest unread message and not on the list, which is a new array on each
  // render. So it reports again only when a newer one arrives, or when the thread comes back into
  // view with something unread.
  useEffect(() => {
    if (!isSeen || !newest) return;
    // Refused while the feature is off, which nobody has to know.
    mainProcess.persistentAgents.markRead.mutate({ agentId, messageId: newest }).catch(() => {});
  }, [isSeen, newest, agentId]);
  return stop;
}

function NewFromHere({ since, count }: { since: string; count: number }) {
  return (
    <div className="back">
      <time className="mg">{dayOrTime(Date.parse(since))}</time>
      <div>
        <p>
          <strong>{counted(count, 'new message')}</strong>
        </p>
      </div>
    </div>
  );
}

/**
 * Being put away is tested first, so such an agent gets no offer to connect, whatever its
 * connection is. For a disconnected one the offer is left out while a move is pending.
 */
function WritingPlace({ agent }: { agent: PersistentAgentView }): ReactNode {
  const { connection, pendingSwitch, displayName, archivedAt } = agent;
  if (archivedAt !== null)
    return <p className="way-on">{displayName} was put away. Its messages stay here.</p>;
  if (!connection || connection.state === 'revoked') {
    return (
      <p className="way-on">
        <span className="grow">{displayName} is disconnected.</span>
        {!pendingSwitch && (
          <Button isSmall onClick={() => connecting.set({ agent })}>
            Connect it another way
          </Button>
        )}
      </p>
    );
  }
  // An obstacle does not take the composer away. The notice also appears for a connector that can
  // be called but has a message to tell.
  const { availability } = connection;
  return (
    <>
      {(!isConnectorCallable(availability) || availability.message) && (
        <CloudObstacle availability={availability} />
      )}
      <AgentComposer agentId={agent.id} name={displayName} />
    </>
  );
}

function AgentComposer({ agentId, name }: { agentId: string; name: string }) {
  const field = useRef<HTMLTextAreaElement>(null);
  useReadyToType(field, false);
  // One draft for each agent, so that a text meant for one does not turn up at another.
  const draftKey = `outside:${agentId}`;
  const [draft, write] = useDraft(draftKey);
  const [links, setLinks] = useState<readonly string[]>([]);
  const [isLinking, setLinking] = useState(false);
  const [refusal, setRefusal] = useState<string>();
  // The text is held in a constant because the draft is emptied before the answer is there. If the
  // sending fails, it is put back under the same key and the reason is shown. The links are
  // cleared only after success, so a failed message keeps them.
  const send = async () => {
    const text = draft;
    write(''); // at once, so that a second Enter sends nothing twice
    setRefusal(undefined);
    try {
      await mainProcess.persistentAgents.send.mutate({ agentId, text, links: [...links] });
      setLinks([]);
    } catch (error) {
      putBack(draftKey, text);
      setRefusal(reasonOf(error));
    }
  };
  const addLink = async (text: string) => {
    const link = /^https?:/.test(text) ? text : `https://${text}`;
    if (!isValidLink(link)) throw new Error('That is no web address.');
    // The Set drops an address that is already there. This also keeps the links distinct, as they
    // serve as keys below and are removed by their text.
    setLinks((all) => [...new Set([...all, link])]);
    setLinking(false);
    field.current?.focus();
  };
  return (
    <>
      {refusal && <EntryError>{refusal}</EntryError>}
      {isLinking && (
        <EntryLine
          label="A web address"
          draftKey={`outside-link:${agentId}`}
          hasFocus
          onAdd={addLink}
          onClose={() => setLinking(false)}
        />
      )}
      <Composer
        placeholder={`Write to ${name}`}
        draft={draft}
        onWrite={write}
        onSend={() => void send()}
        textRef={field}
        choices={
          <>
            <Button look="bare" isSmall icon={Link} onClick={() => setLinking(true)}>
              Add a link
            </Button>
            {links.map((link) => (
              <button
                key={link}
                type="button"
                aria-label={`Remove ${link}`}
                onClick={() => setLinks((all) => all.filter((one) => one !== link))}
              >
                <Chip ink="blue">{new URL(link).host} ×</Chip>
              </button>
            ))}
          </>
        }
      />
    </>
  );
}
