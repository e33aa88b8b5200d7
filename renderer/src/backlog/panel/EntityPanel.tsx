/*
 * Lays out the open card of one idea, epic or task: its text or editor, its facts, its relatives
 * and what can be done with it. The actions are built first, then shared between the keyboard, the
 * menu at the top and the buttons at the foot. Unsaved text comes from `useEdits` and decides,
 * with `hasBegun`, whether the editor or the plain text is shown. Steps that cannot be undone only
 * set `lastStep`, which brings up `LastQuestion`; the deed itself happens there.
 */
import { Archive, ArchiveRestore, Palette, Split, Trash2, X } from 'lucide-react';
import { useState } from 'react';
import type { BacklogTaskItem, BoardStage } from '../../../../shared/types/backlog';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Button } from '../../components/basics/Button';
import { Line } from '../../components/basics/Line';
import { APPROVED_VIEW } from '../../design/place';
import { designAction } from '../../design/startDesign';
import { goTo } from '../../frame/journey';
import { ActionMenu } from '../../overlays/ActionMenu';
import { openRunStart } from '../../runs/starting/runRequest';
import { OpenConflict } from '../../settings/cloud/OpenConflict';
import { startWith } from '../../starting/startWith';
import { IssueLinks } from '../../trackers/IssueLinks';
import { archiveWithIssue, useIssueLinks } from '../../trackers/linkedIssues';
import { isTaken } from '../board';
import { useWholeItem } from '../boardData';
import { archive, restore } from '../deeds';
import { fileTarget, IdeaFiles } from '../idea/IdeaFiles';
import { openAction } from '../idea/openIdea';
import { PartsOfIdea } from '../idea/PartsOfIdea';
import { placeOfEntity } from '../place';
import { EntityEditor } from './EntityEditor';
import { EntityFacts } from './EntityFacts';
import { EntityText } from './EntityText';
import { EpicPart, IdeaFamily } from './Family';
import { LastQuestion, type LastStep } from './LastQuestion';
import { useEdits } from './useEdits';
import { WaitsFor } from './WaitsFor';

interface EntityPanelProps {
  item: BacklogTaskItem;
  items: readonly BacklogTaskItem[];
  stages: readonly BoardStage[];
}

/**
 * Without an id the place has no tab, so the board stays and no card is open.
 */
const close = () => goTo(placeOfEntity());

/** All there is to one idea, epic or task. */
export function EntityPanel({ item, items, stages }: EntityPanelProps) {
  // May still be absent on a render. The editor waits for it, whereas the text and the agent's
  // prompt make do with `item` until then.
  const whole = useWholeItem(item);
  const links = useIssueLinks(item);
  const { edits, change: changeEdits, settle } = useEdits(item);
  // Covers the time between opening the editor and the first change, when `edits` is still empty.
  // Closing the editor resets it, but edits that remain keep `isEditing` true: with a changed
  // title left over, the editor stays until that edit is saved or taken back.
  const [hasBegun, setBegun] = useState(false);
  // What was left unsaved is still being written.
  const isEditing = hasBegun || Object.keys(edits).length > 0;
  // Undefined while no question is open. Only one question can be open at a time.
  const [lastStep, setLastStep] = useState<LastStep>();
  const edit: Action = {
    id: 'backlog.edit',
    label: `Edit the ${item.type}`,
    keys: 'enter',
    run: () => setBegun(true),
  };
  // Archiving and restoring share one key and one place in the menu, as an item can only ever need
  // one of them. `archived_at` picks which.
  const putAway: Action = item.archived_at
    ? {
        id: 'backlog.restore',
        label: 'Put it back',
        icon: ArchiveRestore,
        keys: 'e',
        run: () => restore(item),
      }
    : {
        id: 'backlog.archive',
        label: 'Put it into the archive',
        icon: Archive,
        keys: 'e',
        run: () => archive(item),
      };
  // An item already in the archive gets no such entries, since it can only be put back.
  const putAwayWithIssue = item.archived_at ? [] : archiveWithIssue(item, links);
  const remove: Action = {
    id: 'backlog.delete',
    label: 'Delete it for good',
    icon: Trash2,
    // Opens the question and deletes nothing yet.
    run: () => setLastStep('delete'),
  };
  const seeDesign: Action = {
    id: 'backlog.seeDesign',
    label: 'See the approved design',
    icon: Palette,
    run: () => goTo({ view: APPROVED_VIEW, item: item.id }),
  };
  const leave: Action = {
    id: 'backlog.leave',
    label: 'Leave it to its epics',
    icon: Split,
    // Undefined means that the action can be used. One item that originates from this idea is
    // enough; without any, taking the idea off the board would leave nothing to carry it on.
    disabledBecause: () =>
      items.some(({ originating_idea_id }) => originating_idea_id === item.id)
        ? undefined
        : 'Nothing has come of it yet.',
    run: () => setLastStep('leaveToEpics'),
  };
  // Epics and tasks are never on the board in this sense, nor is an idea that has been decomposed
  // or archived. Designing, planning and leaving it to its epics all depend on this.
  const isOnBoard = item.type === 'idea' && !item.decomposed_at && !item.archived_at;
  const open = item.type === 'idea' ? [openAction(item)] : [];
  // The edit action is left out while the editor is open, so this panel does not claim the enter
  // key during typing. The foot with its buttons disappears under the same condition.
  useActions([
    ...(isEditing ? [] : [edit]),
    ...open,
    ...(isOnBoard ? [designAction(item)] : []),
    putAway,
    { id: 'backlog.close', label: 'Close the card', keys: 'dismissOverlay', isOnlyKey: true, run: close },
  ]);

  const find = (id: string | null) => items.find((one) => one.id === id);
  // The epic comes before the idea, so a task that has both is shown as part of its epic. The idea
  // is tried only when the epic's id is null, not when that epic is missing from `items`. With
  // neither, nothing is found and the button is left out.
  const parent = find(item.parent_epic_id ?? item.originating_idea_id);
  // Only a task meant for an agent, not done and with nothing in flow can be started from here,
  // which keeps a second agent from being offered for work that is already under way.
  const mayBegin =
    item.type === 'task' && item.executor === 'agent' && !item.isDone && item.inFlow.length === 0;
  // With several runs in flow, the button leads to the session of the first; with none, it is not
  // shown.
  const sessionId = item.inFlow[0]?.sessionId;
  // While `whole` is absent the plain text is shown even if `isEditing` is true, and the foot
  // stays hidden. `EntityEditor` reports what it saved through `settle`, which drops only those
  // edits and keeps what was typed since.
  return (
    <article className="entity" aria-label={item.title} {...(item.type === 'idea' && fileTarget(item))}>
      <div className="row-x">
        <span className="dim">{item.ref}</span>
        {parent && (
          <Button look="bare" isSmall className="parent" onClick={() => goTo(placeOfEntity(parent.id))}>
            <span className="cut">in {parent.title}</span>
          </Button>
        )}
        <span className="grow" />
        {sessionId && (
          <Button look="bare" isSmall onClick={() => goTo({ view: 'session', item: sessionId })}>
            Open the session
          </Button>
        )}
        <ActionMenu
          label="More"
          actions={[seeDesign, putAway, ...putAwayWithIssue, ...(isOnBoard ? [leave] : []), remove]}
        />
        <Button look="bare" isSmall icon={X} aria-label="Close" onClick={close} />
      </div>
      {lastStep && (
        <LastQuestion
          step={lastStep}
          item={item}
          items={items}
          links={links}
          onClose={() => setLastStep(undefined)}
        />
      )}
      {isEditing && whole ? (
        <EntityEditor
          item={whole}
          edits={edits}
          onChange={changeEdits}
          onSaved={settle}
          onClose={() => setBegun(false)}
        />
      ) : (
        <EntityText item={whole ?? item} />
      )}
      <IssueLinks links={links} />
      <EntityFacts item={item} stages={stages} epics={items.filter(({ type }) => type === 'epic')} />
      {item.type === 'idea' && <PartsOfIdea idea={item} />}
      <OpenConflict projectId={item.project_id} entityId={item.id} />
      {item.memberships.map(({ id, kind, label }) => (
        <Line key={id} mark={kind === 'sprint' ? 'run' : 'check'} label={`In a ${kind}`}>
          {label}
        </Line>
      ))}
      {item.type === 'idea' && <IdeaFamily item={item} items={items} />}
      {item.type === 'idea' && <IdeaFiles idea={item} />}
      {item.type === 'epic' && <EpicPart epic={item} items={items} isAlone />}
      {item.type === 'task' && <WaitsFor task={item} items={items} />}
      <span className="grow" />
      {!isEditing && (
        <div className="row-x entity-foot">
          <ActionButton action={edit} />
          <span className="grow" />
          {open.map((action) => (
            <ActionButton key={action.id} action={action} />
          ))}
          {isOnBoard && !isTaken(item) && (
            <Button look="main" onClick={() => openRunStart({ ideaIds: [item.id] })}>
              Plan it
            </Button>
          )}
          {mayBegin && (
            <Button onClick={() => startWith(promptFor(whole ?? item))}>Let an agent do it</Button>
          )}
        </div>
      )}
    </article>
  );
}

/** The whole task, since an agent may read it before it has the board at hand. */
const promptFor = ({ ref, title, summary, body }: BacklogTaskItem): string =>
  [`Do ${ref}: ${title}`, summary, body].filter(Boolean).join('\n\n');
