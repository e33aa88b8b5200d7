/*
 * Draws a sample session in two forms: a small pane with two messages, and a full conversation
 * with a dock under it. The turns are fixed text, but the asks come live from the desk, so
 * answering one works as it does in the application. Whatever is written goes through `useDraft`
 * under a key that starts with `sample:`, and sending only empties the draft; no turn is added to
 * the log.
 */
import { useState } from 'react';
import { AskCard } from '../../asks/AskCard';
import { useAsks } from '../../asks/useAsks';
import { Counts } from '../../components/basics/Counts';
import { AgentTurn } from '../../components/chat/AgentTurn';
import { AwayLine } from '../../components/chat/AwayLine';
import { Composer } from '../../components/chat/Composer';
import { ContextMeter } from '../../components/chat/ContextMeter';
import { Message } from '../../components/chat/Message';
import { PersonTurn } from '../../components/chat/PersonTurn';
import { QueuedMessage } from '../../components/chat/QueuedMessage';
import { WorkLine } from '../../components/chat/WorkLine';
import { useDraft } from '../../data/useDraft';
import type { Place } from '../../frame/place';
import { screenOf } from '../../frame/place';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { efforts, minutesAgo, models, permissions } from '../samples';

/**
 * Needs no place, since its text is fixed. It sets its own heading because it stands beside a
 * sheet and not inside one.
 */
export function Pane() {
  // The key is the same for every pane. A place whose item is `pane` would share it, as the dock
  // builds its key from the item.
  const [draft, setDraft] = useDraft('sample:pane');
  return (
    <>
      <section className="grow">
        <h2 className="h4">
          Claude <span className="grow">Sign webhook retries</span>
        </h2>
        <Message at={minutesAgo(9)} isMine>
          Look at the deliveries page. Does a retry show up?
        </Message>
        <Message at={minutesAgo(8)}>Yes, the fourth try got through with a new signature.</Message>
      </section>
      <Composer placeholder="Message Claude" draft={draft} onWrite={setDraft} onSend={() => setDraft('')} />
    </>
  );
}

/**
 * The order matters to the reader: the asks come last in the log, right above the dock, and the
 * log opens scrolled to its end, so they are in view first.
 */
export function Conversation({ place }: { place: Place }) {
  // Comparing screens and not places leaves the tab out: with the item `sign-webhook-retries`,
  // both the chat and the diff tab find the asks `migrate` and `header`. A place without an item
  // is just its view, and so matches no ask of a particular session.
  const here = useAsks().asks.filter((ask) => screenOf(ask.place) === screenOf(place));
  // `startAtEnd` must remain one function outside the component. React calls a ref again whenever
  // it is handed a new function, so one written inline would pull the log to its end at every
  // render, away from where the person was reading. On removal it is called with null, which it
  // passes over. `tabIndex` lets the keyboard reach the log to scroll it.
  return (
    <>
      <div className="chat" role="log" aria-label="Conversation" tabIndex={0} ref={startAtEnd}>
        <WorkLine state="done" took="22 s">
          Read 4 files, ran <b>pnpm db:seed</b>
        </WorkLine>
        <AgentTurn text="Both fixtures load. Nothing else reads the old table, so I removed it." />
        <WorkLine state="done" took="2 s">
          Committed <b>Remove the unused delivery table</b>
        </WorkLine>
        <PersonTurn
          sentAt={minutesAgo(40)}
          text="Webhook retries fail after the second attempt. Sign every attempt when it is sent, keep the original time in the payload, and add tests."
        />
        <AgentTurn text="The sender signs once, when the event is queued. Receivers refuse a signature older than five minutes, so attempts 3 to 5 can never succeed. I will sign in the sender and carry the first time as `occurred_at`." />
        <WorkLine state="done" took="41 s">
          Read 7 files, searched 3 times
        </WorkLine>
        <WorkLine state="done" took="2 min">
          Edited <b>sender.ts</b>, <b>sign.ts</b> and <b>clock.ts</b> <Counts added={59} removed={27} />
        </WorkLine>
        <WorkLine state="done" took="58 s">
          Ran <b>pnpm test webhooks</b> three times, 31 of 31 pass
        </WorkLine>
        <AwayLine since={minutesAgo(18)} awayFor="18 min">
          fixed the clock in two tests; all 31 pass. Now it needs a column for the retry time.
        </AwayLine>
        <AgentTurn text="The signature now matches on every attempt. To show retries in the delivery log, their time needs a column of its own." />
        <WorkLine state="running" took="1 min">
          Test writer is writing <b>sender.retry.test.ts</b> <Counts added={96} removed={0} />
        </WorkLine>
        {here.map((ask) => (
          <AskCard key={ask.id} ask={ask} />
        ))}
      </div>
      <SampleDock place={place} />
    </>
  );
}

/** Only when the conversation is opened: afterwards it keeps its place. */
const startAtEnd = (chat: HTMLElement | null) => chat?.scrollTo(0, chat.scrollHeight);

/**
 * Shows the composer in its busiest state: an agent at work, a message in the queue, a meter and
 * three menus. The buttons of the queued message, attaching and starting fresh do nothing here.
 */
function SampleDock({ place }: { place: Place }) {
  // Each item has a draft key of its own, such as `sample:sign-webhook-retries`. Places without an
  // item all come out as `sample:undefined` and share one.
  const [draft, setDraft] = useDraft(`sample:${place.item}`);
  // The type is the union of the ids in `models`, so the menu can only hand back one that exists.
  // These three choices live in this component: they outlast a change of `place` while it stays
  // mounted, unlike the draft, whose key follows the item.
  const [model, setModel] = useState<(typeof models)[number]['id']>('opus');
  const [effort, setEffort] = useState<(typeof efforts)[number]['id']>('high');
  const [permission, setPermission] = useState<(typeof permissions)[number]['id']>('ask');
  // The meter gets its share and its wording separately, and nothing computes one from the other:
  // 118k of 200k is 59 percent, so both must be changed together.
  return (
    <div className="dock">
      <div>
        <QueuedMessage
          text="Also update the webhook page in the docs."
          onSendNow={() => {}}
          onRemove={() => {}}
        />
        <Composer
          placeholder="Message Claude, @ for a file, / for a command"
          draft={draft}
          onWrite={setDraft}
          isWorking
          onSend={() => setDraft('')}
          onAttach={() => {}}
          meter={<ContextMeter percent={59} exactly="118k of 200k tokens" onStartFresh={() => {}} />}
          choices={
            <>
              <ChoiceMenu look="bare" label="Model" choices={models} value={model} onChange={setModel} />
              <ChoiceMenu look="bare" label="Effort" choices={efforts} value={effort} onChange={setEffort} />
              <ChoiceMenu
                look="bare"
                label="Permission"
                choices={permissions}
                value={permission}
                onChange={setPermission}
              />
            </>
          }
        />
      </div>
    </div>
  );
}
