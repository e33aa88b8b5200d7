/*
 * Shows the talk between a person and the monitor of a run, in a pane or on a sheet. The
 * transcript supplies the messages, while the composer and the buttons of a proposal send answers
 * back through one shared helper. That helper counts the answers still under way, and the count
 * drives the waiting line, the scrolling and whether a proposal can be decided. Before they are
 * shown, the agent's words are stripped of marks and its step ids are turned into names.
 */
import { useQuery } from '@tanstack/react-query';
import { X } from 'lucide-react';
import { useContext, useEffect, useRef, useState } from 'react';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { flattenSteps, type WorkflowDefinition } from '../../../shared/types/workflows';
import { performShortcut } from '../actions/keyboard';
import { keyInWords } from '../agents/groups';
import type { ChatItem } from '../chat/foldTurn';
import { useTranscript } from '../chat/useTranscript';
import { Proposal } from '../components/asks/Proposal';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { Tabs } from '../components/basics/Tabs';
import { Composer } from '../components/chat/Composer';
import { Message } from '../components/chat/Message';
import { Markdown } from '../components/documents/Markdown';
import { mainProcess } from '../data/mainProcess';
import { useDraft } from '../data/useDraft';
import { ArrangementContext } from '../frame/ArrangementContext';
import { Sheet } from '../frame/Sheet';
import { attempt, showToast } from '../overlays/toastMessages';
import { openSettings } from '../settings/sought';
import { useRunDefinition } from './runsData';
import { runTalk } from './runTalk';

const { monitor } = mainProcess;

const toggleChat = () => performShortcut('toggleChat');

/** The monitor where a session has its agent: in a pane, or on a sheet of its own beside the open tab. */
export function MonitorChat({ run }: { run: WorkflowRunRow }) {
  // In a pane the monitor draws its own close button. On a sheet the tab bar above has one, so
  // none is passed there.
  if (useContext(ArrangementContext).chat === 'pane') return <Monitor run={run} onClose={toggleChat} />;
  return (
    <>
      <Tabs label="Chat" tabs={[{ id: run.id, name: 'Monitor' }]} openId={run.id} onOpen={() => {}}>
        <Button look="bare" isSmall keys="toggleChat" onClick={toggleChat}>
          Close
        </Button>
      </Tabs>
      <Sheet>
        <div className="monitor-sheet">
          <Monitor run={run} />
        </div>
      </Sheet>
    </>
  );
}

/**
 * Without onClose the heading has no close button.
 */
interface MonitorProps {
  run: WorkflowRunRow;
  onClose?: () => void;
}

/** What the one who watches over the steps has to say, and what the person says to it. */
export function Monitor({ run: { id: runId, status }, onClose }: MonitorProps) {
  const { items } = useTranscript(runTalk({ runId }));
  // Whether anybody listens can change with the status of the run. With the status in the key, a
  // change of it asks again. The composer shows only once the answer is yes.
  const { data: presence } = useQuery({
    queryKey: ['monitor', runId, status],
    queryFn: () => monitor.isActive.query({ runId }),
  });
  const definition = useRunDefinition(runId);
  const [draft, write] = useDraft(`monitor:${runId}`);
  // A count and not a flag: with two answers under way, the first to return must not end the
  // waiting for the second.
  const [asked, setAsked] = useState(0);
  const end = useRef<HTMLDivElement>(null);
  const last = items.at(-1);
  // Runs when the last message is another one or the count changes, so new messages and the
  // waiting line come into view. Text that grows within the same message does not scroll.
  useEffect(() => {
    void end.current?.scrollIntoView({ block: 'nearest' });
  }, [last?.id, asked]);

  // Runs one request to the monitor. The text is what the person wrote, to be put back into the
  // draft if it does not arrive; a decision on a proposal has none.
  const waitFor = (answer: () => Promise<{ delivered: boolean }>, text = '') =>
    attempt(async () => {
      setAsked((count) => count + 1);
      try {
        const { delivered } = await answer();
        // Not delivered is a regular answer and not an error, so it has its own message below.
        if (delivered) return;
        write(text);
        showToast({ text: 'Nobody watches this run any more.' });
      } catch (error) {
        write(text);
        // Thrown on so that the surrounding attempt learns of the failure; swallowed here, it
        // would pass for a success.
        throw error;
      } finally {
        // Stands in finally so that the early return and the error also count down. Otherwise the
        // waiting line would stay and proposals could no longer be decided.
        setAsked((count) => count - 1);
      }
    });
  // Takes the text before the draft is emptied. The field clears at once, and the helper still
  // holds the words in case they have to come back.
  const send = () => {
    const text = draft.trim();
    write('');
    void waitFor(() => monitor.send.mutate({ runId, text }), text);
  };
  return (
    <>
      <section className="grow monitor" tabIndex={0}>
        <h2 className="h4">
          Monitor <span className="grow">watches this run</span>
          {onClose && <Button look="bare" isSmall icon={X} aria-label="Close the chat" onClick={onClose} />}
        </h2>
        {items.map((item) => (
          <Turn
            key={item.id}
            item={item}
            definition={definition}
            onDecide={
              // It waits only until somebody says something else.
              item === last && asked === 0
                ? (proposalId, answer) =>
                    void waitFor(() => monitor.decide.mutate({ runId, proposalId, answer }))
                : undefined
            }
          />
        ))}
        {items.length === 0 && asked === 0 && (
          <p className="dim">It tells here when something needs more than the next step.</p>
        )}
        {asked > 0 && <Line mark="run">It thinks about it</Line>}
        <div ref={end} />
      </section>
      {presence?.active && (
        <Composer placeholder="Ask or tell the monitor" draft={draft} onWrite={write} onSend={send} />
      )}
    </>
  );
}

interface TurnProps {
  item: ChatItem;
  definition: WorkflowDefinition | undefined;
  onDecide?: (proposalId: string, answer: 'confirm' | 'cancel') => void;
}

/**
 * Work items are left out, and the person's words are shown as they were typed. Only what remains
 * is cleaned, given names and rendered as Markdown.
 */
function Turn({ item, definition, onDecide }: TurnProps) {
  if (item.kind === 'work') return null;
  if (item.kind === 'person') {
    return (
      <Message at={item.sentAt} isMine>
        {item.text}
      </Message>
    );
  }
  // “• Skip step build? Reply to confirm, or say cancel.” first loses its bullet and its last
  // sentence. Then build becomes the name of that step, which gives “Skip step “Build”?” if it is
  // called Build.
  const text = inNames(plainWords(item.text), definition);
  const { proposalId, needsSignIn } = item.kind === 'agent' ? item : {};
  // A proposal has buttons only while it can be decided. An older one, or one with an answer under
  // way, falls through to a plain message. Answers are numbered from 1, so 1 is “Do it”.
  if (proposalId && onDecide) {
    return (
      <Proposal
        question={text.replace(/[*`]/g, '')}
        state={{ kind: 'open' }}
        answers={[{ label: 'Do it' }, { label: 'Leave it' }]}
        onAnswer={(number) => onDecide(proposalId, number === 1 ? 'confirm' : 'cancel')}
      />
    );
  }
  return (
    <Message at={item.at}>
      <Markdown text={text} />
      {needsSignIn && (
        <Button isSmall onClick={() => openSettings('integrations', 'agent.claude')}>
          Sign in
        </Button>
      )}
    </Message>
  );
}

/** The marks in front say nothing that the words do not, and a proposal has buttons. */
const plainWords = (text: string): string =>
  text.replace(/^[\p{S}•\s]+/u, '').replace(/ Reply to confirm, or say cancel\.$/, '');

/** Steps by their names, not by the ids that agents know them by. */
function inNames(text: string, definition: WorkflowDefinition | undefined): string {
  // Steps inside a fan-out are added after their outer step, since agents may speak of those too.
  const steps = flattenSteps(definition ?? null).flatMap((step) => [step, ...(step.fanOut?.inner ?? [])]);
  // An id that no step has gives undefined, and the caller then leaves the words as they were,
  // quotes included.
  const nameOf = (id: string) => {
    const step = steps.find((one) => one.id === id);
    return step && `“${step.name ?? keyInWords(id)}”`;
  };
  // Finds a word in matching quotes or backticks, or a bare word right after “step ”. The quotes
  // are part of the match, so a known id is replaced together with them.
  return text.replace(
    /(['`])([\w-]+)\1|(?<=\bstep )[\w-]+/g,
    (found) => nameOf(found.replace(/['`]/g, '')) ?? found,
  );
}
