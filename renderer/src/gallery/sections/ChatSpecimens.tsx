/*
 * Shows the pieces of a conversation side by side: turns, lines of work, composers, the meter for
 * the context and messages in the narrow pane. Nearly everything is a literal with empty handlers,
 * so each piece stands still in the state its label names. One composer is live and keeps its
 * draft in state. The longer samples are constants further down, which works because they are read
 * only when a component renders, after the module has been evaluated.
 */
import { useState } from 'react';
import { Counts } from '../../components/basics/Counts';
import { AgentTurn } from '../../components/chat/AgentTurn';
import { AwayLine } from '../../components/chat/AwayLine';
import { Composer } from '../../components/chat/Composer';
import { ContextMeter } from '../../components/chat/ContextMeter';
import { Message } from '../../components/chat/Message';
import { PersonTurn } from '../../components/chat/PersonTurn';
import { QueuedMessage } from '../../components/chat/QueuedMessage';
import { WorkLine } from '../../components/chat/WorkLine';
import { Specimen } from '../Specimen';
import { minutesAgo } from '../samples';

/**
 * The failed turn is the one that gets a handler for sending again, and the streaming text breaks
 * off in mid-sentence on purpose of its state. The tail of the running line is passed as a string
 * expression, since plain JSX text would lose the line break and the leading spaces. The two
 * meters lie on either side of the 80 % in their label: 118k of 200k is 59 %, and 174k of 200k is
 * 87 %. Percent and text are separate props, so change them together.
 */
export function ChatSpecimens() {
  return (
    <>
      <Specimen label="Turns: sent, queued, failed; written, streaming, stopped" isWide>
        <div className="chat">
          <PersonTurn sentAt={minutesAgo(40)} text="Can a group get part of its money back?" />
          <AgentTurn text={ANSWER} />
          <PersonTurn sentAt={minutesAgo(30)} text="Update the webhook page in the docs." isQueued />
          <PersonTurn
            sentAt={minutesAgo(20)}
            text="Round half up, like the till does."
            failure="Claude could not be reached."
            onSendAgain={() => {}}
          />
          <AgentTurn text="I will round once, at the end, and let the person choose the" isStreaming />
          <AgentTurn text="The mail and the receipt read the same total." isStopped />
        </div>
      </Specimen>
      <Specimen
        label="Work lines: done with its calls, failed, running with a live tail; while you were away"
        isWide
      >
        <div className="chat">
          <WorkLine state="done" took="2 min" calls={CALLS}>
            Edited <b>sender.ts</b>, <b>sign.ts</b> and <b>clock.ts</b> <Counts added={59} removed={27} />
          </WorkLine>
          <WorkLine state="failed" took="9 s">
            Ran <b>pnpm test refunds</b>, 1 of 22 fails: a refund of nothing
          </WorkLine>
          <AwayLine since={minutesAgo(18)} awayFor="18 min">
            fixed the clock in two tests; all 31 pass.
          </AwayLine>
          <WorkLine
            state="running"
            took="6 s"
            tail={' ✓ receipt.test.ts (8 tests) 61ms\n ✓ group.test.ts (13 tests) 94ms'}
          >
            Running <b>pnpm test refunds</b>
          </WorkLine>
        </div>
      </Specimen>
      <Composers />
      <Specimen label="Context: normal, from 80 %">
        <ContextMeter percent={59} exactly="118k of 200k tokens" onStartFresh={() => {}} />
        <br />
        <ContextMeter percent={87} exactly="174k of 200k tokens" onStartFresh={() => {}} />
      </Specimen>
      <Specimen label="In the narrow pane">
        <Message at={minutesAgo(9)} isMine>
          Why is 664 in its second review?
        </Message>
        <Message at={minutesAgo(8)}>The reviewer found two real faults. Codex repeats one of them.</Message>
      </Specimen>
    </>
  );
}

/**
 * Markdown with a paragraph, a list, inline code, a link and a fenced block, so one turn covers
 * all of these. The backticks are escaped because a bare one would end the template string, and
 * the blank lines count, as they separate the blocks.
 */
const ANSWER = `Not yet. A booking is refunded whole or not at all, so a group of seven loses up to 3 cents.

- \`refunds/group.ts\` works out the total
- [the rules](https://example.com/rules) say nothing about it

\`\`\`
return tickets.reduce((sum, ticket) => sum + round(ticket.price * ticket.share), 0)
\`\`\``;

/**
 * A constant element, created once and handed to the finished work line as its calls. It names the
 * same three files as that line's summary, so the two should be changed together.
 */
const CALLS = (
  <>
    <p>Edited sender.ts</p>
    <p>Edited sign.ts</p>
    <p>Edited clock.ts</p>
  </>
);

function Composers() {
  // Belongs to the third composer alone, the one that shows what happens while somebody types. It
  // starts with text, because the label promises Queue for a draft and Stop for an empty field.
  const [draft, setDraft] = useState('Round half up, like the till does');
  // Spread first into every composer, so that props written after it win. The third one relies on
  // this: its onWrite={setDraft} replaces the empty handler, and with the spread at the end its
  // typing would be lost.
  const common = {
    placeholder: 'Message Claude, @ for a file, / for a command',
    // Composers that keep this handler are given a constant empty draft, so what is typed in them
    // never reaches their `draft` prop.
    onWrite: () => {},
    // Sending is empty too, even for the live composer, so its draft is not cleared by it.
    onSend: () => {},
    onStop: () => {},
    onAttach: () => {},
    onInterruptAndSend: () => {},
  };
  return (
    <>
      <Specimen label="Composer: empty, while the agent works (Stop), while one types (Queue)" isWide>
        <QueuedMessage
          text="Also update the webhook page in the docs."
          onSendNow={() => {}}
          onRemove={() => {}}
        />
        <Composer {...common} draft="" />
        <br />
        <Composer {...common} draft="" isWorking />
        <br />
        <Composer {...common} draft={draft} onWrite={setDraft} isWorking />
      </Specimen>
      <Specimen label="Composer: agent switched off" isWide>
        <Composer {...common} draft="" offBecause="Codex is switched off in Settings." />
      </Specimen>
    </>
  );
}
