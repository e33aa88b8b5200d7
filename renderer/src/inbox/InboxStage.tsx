/*
 * Shows the review sheet of the current project, with the list on the left and the open item
 * beside it. The place decides the project and the item, while the filter between waiting, set
 * aside and answered is local state. InboxStage settles which project counts, Inbox loads its
 * items and registers the keys to move, and NothingWaits fills the sheet when there is no project
 * or nothing pending.
 */
import { useEffect, useState } from 'react';
import type { ReviewItemStatus } from '../../../shared/types/reviews';
import { useActions } from '../actions/keyboard';
import { useAskDesk, useAsks } from '../asks/useAsks';
import { Button } from '../components/basics/Button';
import { Key } from '../components/basics/Key';
import { Segments } from '../components/basics/Segments';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { chooseProject, useCurrentProject } from '../projects/projects';
import { useSessions } from '../sessions/sessionStore';
import { countWaiting } from './groups';
import { InboxList } from './InboxList';
import { useInboxItems } from './inboxData';
import { OpenItem } from './OpenItem';
import { itemAt } from './place';
import { useInbox } from './useInbox';
import './inbox.css';

export function InboxStage({ place }: { place: Place }) {
  const { projectId, itemId } = itemAt(place);
  // A place that names a project makes it the current one. This happens after the render, so the
  // first pass can still show the project that was current before. A place without a project
  // leaves the choice alone.
  useEffect(() => {
    if (projectId) chooseProject(projectId);
  }, [projectId]);
  const project = useCurrentProject();
  // The key makes a new Inbox for each project, so the filter starts at 'pending' again and is not
  // carried from one project to the next.
  if (project) return <Inbox key={project.id} projectId={project.id} itemId={itemId} />;
  return (
    <Sheet head={<SheetHead title="Review" />}>
      <NothingWaits />
    </Sheet>
  );
}

function NothingWaits() {
  const desk = useAskDesk();
  const { waiting } = useAsks();
  const project = useCurrentProject();
  // Sessions that are not there yet count as none, so the text then speaks of no agent at work.
  const sessions = useSessions() ?? [];
  // This sheet is empty, but an ask may still wait in another place, so that comes before the calm
  // message.
  if (waiting.length > 0) {
    return (
      <Quiet title={`Nothing to review in ${project?.name}`} about="Somebody needs you elsewhere.">
        <Button keys="mod+j" onClick={() => desk.openNext()}>
          Go there
        </Button>
      </Quiet>
    );
  }
  // One running session gives “1 agent is at work.”, three give “3 agents are at work.”, and none
  // gives the general text instead.
  const atWork = sessions.filter(({ status }) => status === 'running').length;
  const agents = atWork === 1 ? '1 agent is' : `${atWork} agents are`;
  return (
    <Quiet
      title="Nobody needs you"
      about={
        atWork > 0 ? `${agents} at work.` : 'What agents ask, find or cannot do by themselves comes here.'
      }
    />
  );
}

function Inbox({ projectId, itemId }: { projectId: number; itemId: string | undefined }) {
  const [status, setStatus] = useState<ReviewItemStatus>('pending');
  // The pending items are loaded whatever the filter shows, for the count in its label and for the
  // check below. That check sets state during the render, which React allows because the condition
  // no longer holds once the status is 'pending'.
  const waiting = useInboxItems(projectId, 'pending').data ?? [];
  // Somebody who waits was called for while the list showed the past.
  if (status !== 'pending' && waiting.some(({ id }) => id === itemId)) setStatus('pending');

  const { query, groups, current, move } = useInbox(projectId, status, itemId);
  // Only the two keys for moving belong to this component. The “e” that the head also mentions is
  // registered by OpenItem, because it acts on the item that is open.
  useActions([
    { id: 'inbox.next', label: 'Next in the list', keys: 'j', isOnlyKey: true, run: () => move(1) },
    { id: 'inbox.previous', label: 'The one before', keys: 'k', isOnlyKey: true, run: () => move(-1) },
  ]);

  const filter = (
    <Segments
      label="Which"
      options={[
        { id: 'pending', label: `Waiting ${countWaiting(waiting) || ''}` },
        { id: 'dismissed', label: 'Set aside' },
        { id: 'resolved', label: 'Answered' },
      ]}
      value={status}
      onChange={(chosen) => {
        // The open item has to leave the place before the filter changes. If a pending item stayed
        // in it, the check above would find it among those waiting and set a choice such as
        // “Answered” straight back to 'pending'.
        goTo({ view: 'inbox' });
        setStatus(chosen);
      }}
    />
  );
  // Without data the placeholder stands alone; with data but no item, the words depend on the
  // filter. Otherwise the list and the item are drawn, and the key on OpenItem drops what was half
  // done in it, such as verdicts not yet sent, when another item opens.
  return (
    <Sheet
      head={
        <SheetHead title="Review" facts={filter}>
          <span className="dim wide-only">
            <Key of="j" /> <Key of="k" /> move
          </span>
          <span className="dim wide-only">
            <Key of="e" /> set aside
          </span>
        </SheetHead>
      }
    >
      {!query.data && <Placeholder what="The inbox" query={query} />}
      {query.data && !current && (status === 'pending' ? <NothingWaits /> : <Quiet title="Nothing yet" />)}
      {current && (
        <div className="split inbox-split">
          <InboxList groups={groups} currentId={current.id} />
          <OpenItem key={current.id} item={current} />
        </div>
      )}
    </Sheet>
  );
}
