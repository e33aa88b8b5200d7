import { FileText, GitBranch, Image, Search } from 'lucide-react';
import { useContext, useState } from 'react';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { AskCard } from '../../asks/AskCard';
import { useAsks } from '../../asks/useAsks';
import { Button } from '../../components/basics/Button';
import { Chip } from '../../components/basics/Chip';
import { Counts } from '../../components/basics/Counts';
import { Field } from '../../components/basics/Field';
import { Line } from '../../components/basics/Line';
import { Segments } from '../../components/basics/Segments';
import { Tabs } from '../../components/basics/Tabs';
import { AgentTurn } from '../../components/chat/AgentTurn';
import { AwayLine } from '../../components/chat/AwayLine';
import { Composer } from '../../components/chat/Composer';
import { ContextMeter } from '../../components/chat/ContextMeter';
import { Message } from '../../components/chat/Message';
import { PersonTurn } from '../../components/chat/PersonTurn';
import { QueuedMessage } from '../../components/chat/QueuedMessage';
import { WorkLine } from '../../components/chat/WorkLine';
import { useDraft } from '../../data/useDraft';
import { ArrangementContext } from '../../frame/ArrangementContext';
import { goTo } from '../../frame/journey';
import type { Place } from '../../frame/place';
import { screenOf } from '../../frame/place';
import { Sheet, SheetHead } from '../../frame/Sheet';
import { ActionMenu } from '../../overlays/ActionMenu';
import { ChoiceMenu } from '../../overlays/ChoiceMenu';
import { efforts, minutesAgo, models, permissions, running } from '../samples';
import { SampleDiff, SampleFiles, SampleLanding } from '../sections/DiffSpecimens';

export function SessionStage({ place }: { place: Place }) {
  const isChatBeside = useContext(ArrangementContext).chat === 'sheet';
  const openTab = place.tab === 'diff' || isChatBeside ? 'diff' : 'chat';
  const land: Action = {
    id: 'sample.land',
    label: 'Review and land',
    keys: 'mod+shift+l',
    run: () => goTo({ ...place, tab: 'diff' }),
  };
  useActions([land]);
  const tabs = [
    { id: 'chat', name: 'Chat' },
    { id: 'diff', name: 'Diff', note: <Counts added={155} removed={27} /> },
    { id: 'terminal', name: 'Terminal' },
    { id: 'logs', name: 'Logs' },
    { id: 'page', name: 'localhost:5173' },
  ];
  return (
    <>
      <Tabs
        label="Session"
        tabs={isChatBeside ? tabs.slice(1) : tabs}
        openId={openTab}
        onOpen={(tab) => goTo({ ...place, tab })}
        onAdd={() => {}}
      />
      <Sheet
        head={
          <SheetHead
            title={titleOf(place)}
            facts={
              <Chip icon={GitBranch} isCode className="wide-only">
                {place.item}
              </Chip>
            }
          >
            {openTab === 'chat' ? <ChatFacts land={land} /> : <DiffChoices />}
          </SheetHead>
        }
      >
        {openTab === 'chat' ? <Conversation place={place} /> : <Diff />}
      </Sheet>
    </>
  );
}

const titleOf = ({ item }: Place) => running.find(({ id }) => id === item)?.title ?? 'Sign webhook retries';

function ChatFacts({ land }: { land: Action }) {
  return (
    <>
      <span className="dim wide-only">2 commits, 1 behind main</span>
      <ActionButton action={land} isSmall />
      <ActionMenu label="More" actions={[land]} />
    </>
  );
}

function DiffChoices() {
  const [layout, setLayout] = useState('unified');
  return (
    <>
      <Segments
        label="Layout"
        className="wide-only"
        options={[
          { id: 'unified', label: 'Unified' },
          { id: 'sides', label: 'Side by side' },
        ]}
        value={layout}
        onChange={setLayout}
      />
      <Button isSmall>Compare with main</Button>
    </>
  );
}

export function SessionChat({ place }: { place: Place }) {
  if (useContext(ArrangementContext).chat === 'pane') return <Pane />;
  return (
    <>
      <Tabs
        label="Chat"
        tabs={[{ id: 'chat', name: 'Chat', note: 'Claude' }]}
        openId="chat"
        onOpen={() => {}}
      />
      <Sheet>
        <Conversation place={place} />
      </Sheet>
    </>
  );
}

function Pane() {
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

function Conversation({ place }: { place: Place }) {
  const here = useAsks().asks.filter((ask) => screenOf(ask.place) === screenOf(place));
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

function SampleDock({ place }: { place: Place }) {
  const [draft, setDraft] = useDraft(`sample:${place.item}`);
  const [model, setModel] = useState<(typeof models)[number]['id']>('opus');
  const [effort, setEffort] = useState<(typeof efforts)[number]['id']>('high');
  const [permission, setPermission] = useState<(typeof permissions)[number]['id']>('ask');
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

function Diff() {
  return (
    <div className="split" style={{ gridTemplateColumns: 'clamp(172px, 26%, 228px) minmax(0, 1fr)' }}>
      <div className="files">
        <Field label="Filter files" placeholder="Filter files" icon={Search} keys="f" />
        <SampleFiles />
      </div>
      <SampleDiff />
    </div>
  );
}

export function SessionAside({ place }: { place: Place }) {
  return place.tab === 'diff' ? <SampleLanding state={{ kind: 'ready' }} /> : <SessionFacts />;
}

function SessionFacts() {
  return (
    <>
      <section>
        <h2 className="h4">
          Plan <span className="grow">3 of 5</span>
        </h2>
        <Line mark="done" isOver>
          Sign in the sender
        </Line>
        <Line mark="done" isOver>
          Keep the first time in the payload
        </Line>
        <Line mark="done" isOver>
          Fix the clock in the tests
        </Line>
        <Line mark="run" isCurrent>
          Store the time of each retry
        </Line>
        <Line mark="wait">Cover five attempts in a test</Line>
      </section>
      <section>
        <h2 className="h4">
          Changes <span className="grow">4 files</span>
          <span>
            <Counts added={155} removed={27} />
          </span>
        </h2>
        <Line meta={<Counts added={38} removed={21} />}>sender.ts</Line>
        <Line meta={<Counts added={96} removed={0} />}>sender.retry.test.ts</Line>
        <Line meta={<Counts added={12} removed={4} />}>sign.ts</Line>
        <Line meta={<Counts added={9} removed={2} />}>clock.ts</Line>
      </section>
      <section>
        <h2 className="h4">Documents</h2>
        <Line icon={FileText} meta="TASK-642">
          Idea spec
        </Line>
        <Line icon={Image} meta="4">
          Screenshots
        </Line>
      </section>
      <section>
        <h2 className="h4">Cost</h2>
        <dl className="kv">
          <dt>This session</dt>
          <dd>$1.84</dd>
          <dt>Tokens</dt>
          <dd>412k, 88% cached</dd>
          <dt>Working time</dt>
          <dd>26 min</dd>
        </dl>
      </section>
    </>
  );
}
