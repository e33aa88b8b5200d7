/*
 * Draws the backlog of the current project as a board or as its archive, under a head with the
 * search field and the main actions. The items come from one query, and the open item, the
 * archived ones and the choice of view are derived from it on each render. The typed words are
 * kept here and filter both views: the board does so itself, while the archive receives a list
 * already filtered. Asking for a new idea changes state that the board, or the empty screen, turns
 * into an entry field with the focus.
 */
import { Plus, Search, Workflow } from 'lucide-react';
import { type KeyboardEvent, useContext, useRef, useState } from 'react';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { Field } from '../components/basics/Field';
import { Segments } from '../components/basics/Segments';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { PaceContext } from '../data/store';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { matching } from '../overlays/palette/findings';
import { NoProject } from '../projects/NoProject';
import { useCurrentProject } from '../projects/projects';
import { SyncedWith } from '../trackers/SyncedWith';
import { ArchiveList } from './ArchiveList';
import { Board } from './Board';
import { textOf } from './board';
import { useBacklogItems, useStages } from './boardData';
import { NewEntityField } from './NewEntityField';
import { EntityPanel } from './panel/EntityPanel';
import { startRunWith } from './picking';
import './backlog.css';

/**
 * The key ties the state of the backlog to one project: after a change of project, the typed
 * words, the chosen view and an open entry field start afresh. The tab of the place is the id of
 * the open item.
 */
export function BacklogStage({ place }: { place: Place }) {
  const project = useCurrentProject();
  if (project) return <Backlog key={project.id} projectId={project.id} openId={place.tab} />;
  return (
    <Sheet head={<SheetHead title="Backlog" />}>
      <NoProject about="Ideas and tasks belong to a project." />
    </Sheet>
  );
}

function Backlog({ projectId, openId }: { projectId: number; openId: string | undefined }) {
  const query = useBacklogItems(projectId);
  const stages = useStages(projectId);
  const [shown, show] = useState<'board' | 'archive'>('board');
  const [words, setWords] = useState('');
  const [isAdding, setAdding] = useState(false);
  // Counts the requests instead of noting that there was one, because the number becomes the key
  // of the entry field. Asking again while the field is open mounts it anew, and so it takes the
  // focus again.
  const [timesAsked, setTimesAsked] = useState(0);
  const pace = useContext(PaceContext);
  const finder = useRef<HTMLInputElement>(null);
  // Also empty while nothing has loaded, so the screen below asks `query.data` itself before it
  // says that there are no ideas.
  const items = query.data ?? [];
  const archived = items.filter(({ archived_at }) => archived_at !== null);
  // Once the last archived item is put back, the switch disappears from the head. Without the
  // second condition the person would be left in an empty archive with no way back to the board.
  const showsArchive = shown === 'archive' && archived.length > 0;
  // Sought among all items, so an archived one is found as well. An id that belongs to none leaves
  // the panel closed.
  const openItem = items.find(({ id }) => id === openId);

  const addIdea: Action = {
    id: 'backlog.addIdea',
    label: 'Idea',
    icon: Plus,
    keys: 'i',
    // The board has to be showing, since the archive has no entry field. With `isAdding` set, the
    // raised count reaches the board; otherwise the board is given 0.
    run: () => {
      show('board');
      setWords(''); // the new one might not be among what they show
      setAdding(true);
      setTimesAsked(timesAsked + 1);
    },
  };
  const startRun: Action = {
    id: 'backlog.startRun',
    label: 'Start a sprint',
    icon: Workflow,
    keys: 's',
    run: () => startRunWith(items, openItem),
  };
  useActions([
    addIdea,
    startRun,
    { id: 'backlog.find', label: 'Find in the backlog', keys: 'f', run: () => finder.current?.focus() },
  ]);

  // Enter leaves the field and keeps the filter, while Escape empties it too. Other keys go on as
  // typing.
  const leaveWithKeys = ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key !== 'Enter' && key !== 'Escape') return;
    if (key === 'Escape') setWords('');
    currentTarget.blur();
  };

  return (
    <Sheet
      head={
        <SheetHead
          title="Backlog"
          facts={
            <Field
              ref={finder}
              label="Find or filter"
              placeholder="Find or filter"
              icon={Search}
              keys="f"
              className="finder"
              value={words}
              onChange={({ currentTarget }) => setWords(currentTarget.value)}
              data-keeps-escape
              onKeyDown={leaveWithKeys}
            />
          }
        >
          <SyncedWith projectId={projectId} />
          {archived.length > 0 && (
            <Segments
              label="Which"
              options={[
                { id: 'board', label: 'Board' },
                { id: 'archive', label: `Archive ${archived.length}` },
              ]}
              value={shown}
              onChange={show}
            />
          )}
          <ActionButton action={addIdea} isSmall />
          <ActionButton action={startRun} isSmall look="main" />
        </SheetHead>
      }
    >
      {!query.data && <Placeholder what="The backlog" query={query} />}
      {query.data && items.length === 0 && (
        <Quiet title="No ideas yet" about="Write one line. The rest can come later.">
          {/* Its key brings the focus back, also to whoever returns to this screen. */}
          <NewEntityField
            key={`${timesAsked} ${pace}`}
            label="An idea"
            entity={{ projectId, entityType: 'idea' }}
            hasFocus={pace === 'frame'}
          />
        </Quiet>
      )}
      {items.length > 0 && !showsArchive && (
        <Board
          projectId={projectId}
          items={items}
          stages={stages}
          words={words}
          openItem={openItem}
          timesAsked={isAdding ? timesAsked : 0}
          onAdded={() => setAdding(false)}
        />
      )}
      {showsArchive && (
        <div className="split archive-split">
          <ArchiveList items={words ? matching(archived, words, textOf) : archived} openId={openId} />
          {openItem && <EntityPanel key={openItem.id} item={openItem} items={items} stages={stages} />}
        </div>
      )}
    </Sheet>
  );
}
