/*
 * Builds the stage and the chat of a sample session around the place handed in. The tab in that
 * place decides between conversation and diff, and opening a tab travels through goTo, so the
 * choice lives in the journey and not in the components. The arrangement from the context decides
 * whether the chat is one of the stage's tabs or stands beside it; stage and chat both read it, so
 * their tests must keep agreeing.
 */
import { GitBranch, Plus, Search } from 'lucide-react';
import { useContext, useState } from 'react';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Button } from '../../components/basics/Button';
import { Chip } from '../../components/basics/Chip';
import { Counts } from '../../components/basics/Counts';
import { Field } from '../../components/basics/Field';
import { Segments } from '../../components/basics/Segments';
import { Tabs } from '../../components/basics/Tabs';
import { ArrangementContext } from '../../frame/ArrangementContext';
import { goTo } from '../../frame/journey';
import type { Place } from '../../frame/place';
import { Sheet, SheetHead } from '../../frame/Sheet';
import { ActionMenu } from '../../overlays/ActionMenu';
import { running } from '../samples';
import { SampleDiff, SampleFiles } from '../sections/DiffSpecimens';
import { Conversation, Pane } from './Conversation';

export function SessionStage({ place }: { place: Place }) {
  // With the chat in a sheet of its own, the stage would show the conversation a second time, so
  // it drops that tab and turns to the diff.
  const isChatBeside = useContext(ArrangementContext).chat === 'sheet';
  // Two kinds of content exist here. A place on 'logs' therefore shows the chat as open, or the
  // diff when the chat is beside.
  const openTab = place.tab === 'diff' || isChatBeside ? 'diff' : 'chat';
  const land: Action = {
    id: 'sample.land',
    label: 'Review and land',
    keys: 'mod+shift+l',
    // Spreading the place keeps its view and item, so landing changes the tab of this same session
    // and does not leave it.
    run: () => goTo({ ...place, tab: 'diff' }),
  };
  // One action object serves the keyboard, the small button and the menu, so all of them run the
  // same function. It is handed over here in the stage, so it is passed on with the diff open as
  // well, when ChatFacts is not drawn.
  useActions([land]);
  // Chat has to stay first, because slice(1) below removes it by position.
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
        adder={<ActionMenu label="Add a tab" icon={Plus} actions={[]} />}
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

/**
 * An item that is not among the running sessions, or no item at all, falls back to the fixed
 * title.
 */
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
  // The choice moves the segments and goes no further, since Diff takes no layout. It returns to
  // 'unified' once the chat tab has replaced these controls.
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

/**
 * The 'pane' arrangement gets the narrow pane; any other value gets a sheet under a strip with a
 * single tab, where onOpen has nothing to switch to.
 */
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

/**
 * The file column takes 26% within its bounds: 600px of width would give 156px and is raised to
 * 172px, 800px gives 208px, and 1000px would give 260px and is cut to 228px. The minimum of 0 lets
 * the code column become narrower than its longest line, which would otherwise widen the grid.
 */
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
