/*
 * Lists what belongs below an idea or an epic and lets the person add to it. `IdeaFamily` picks
 * the idea's epics and loose tasks out of the flat list of items, and each epic finds its own
 * tasks in `EpicPart`, which also serves as the whole list on an epic's own card. Both draw tasks
 * with `ChildLine`, where a click opens that card, and end in `AddBelow`, whose entity already
 * carries the ids of the parents.
 */
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { Button } from '../../components/basics/Button';
import { Mark } from '../../components/basics/Mark';
import { classes } from '../../components/classes';
import { goTo } from '../../frame/journey';
import { isDraft, markOfRuns } from '../board';
import { addTaskOf, isFoldOf } from '../deeds';
import { NewEntityField, type NewEntityFieldProps } from '../NewEntityField';
import { placeOfEntity } from '../place';

interface FamilyProps {
  item: BacklogTaskItem;
  items: readonly BacklogTaskItem[];
}

/** What has become of an idea: its epics with their tasks, then the tasks that stand alone. */
export function IdeaFamily({ item, items }: FamilyProps) {
  // Archived items are left out here, and `EpicPart` does the same for its tasks, so the number in
  // an epic's head counts only what is listed.
  const ofIdea = items.filter(
    ({ originating_idea_id, archived_at }) => originating_idea_id === item.id && !archived_at,
  );
  const epics = ofIdea.filter(({ type }) => type === 'epic');
  // Tasks with an epic are drawn by `EpicPart`. Without the check for null they would appear
  // twice.
  const loose = ofIdea.filter(({ type, parent_epic_id }) => type === 'task' && parent_epic_id === null);
  const entity = { projectId: item.project_id, originatingIdeaId: item.id };
  // A task can be added straight to the idea only while all its epics are folds of it, which is
  // also true when there are none. Those epics are passed as closed, so there is one entry for a
  // new task and not one in each of them. As soon as one epic is no fold, the entry at the idea
  // goes and that epic offers its own.
  return (
    <>
      {[...epics, ...loose].some(isDraft) && (
        <p className="in-pencil">
          <Pencil aria-hidden /> Drafts are in pencil until you approve the plan.
        </p>
      )}
      {epics.map((epic) => (
        <EpicPart key={epic.id} epic={epic} items={items} isClosed={isFoldOf(epic, item)} />
      ))}
      {loose.map((task) => (
        <ChildLine key={task.id} child={task} />
      ))}
      <AddBelow what="An epic" entity={{ ...entity, entityType: 'epic' }} />
      {epics.every((epic) => isFoldOf(epic, item)) && (
        <AddBelow
          what="A task"
          entity={{ ...entity, entityType: 'task' }}
          onAdd={(title) => addTaskOf(item, ofIdea, title)}
        />
      )}
    </>
  );
}

export function EpicPart({
  epic,
  items,
  isAlone,
  isClosed,
}: {
  epic: BacklogTaskItem;
  items: readonly BacklogTaskItem[];
  /**
   * Set on the epic's own card, where a head that leads to the epic would lead nowhere new.
   */
  isAlone?: boolean;
  /** Further tasks are added elsewhere. */
  isClosed?: boolean;
}) {
  // Searches all items, not just those of one idea, so a task counts by its epic alone.
  const tasks = items.filter(({ parent_epic_id, archived_at }) => parent_epic_id === epic.id && !archived_at);
  // A task added here inherits the epic's idea, which may be null, and so is tied to the idea as
  // well as to the epic.
  const { project_id: projectId, originating_idea_id: originatingIdeaId } = epic;
  return (
    <section className="epic">
      {!isAlone && (
        <button type="button" className="epic-head" onClick={() => goTo(placeOfEntity(epic.id))}>
          <span className="dim">{epic.ref}</span>
          <b className="grow">{epic.title}</b>
          <span className="meta dim">{tasks.length}</span>
        </button>
      )}
      {tasks.map((task) => (
        <ChildLine key={task.id} child={task} />
      ))}
      {!isClosed && (
        <AddBelow
          what="A task"
          entity={{ projectId, originatingIdeaId, entityType: 'task', parentEpicId: epic.id }}
        />
      )}
    </section>
  );
}

/**
 * A draft shows its title only: neither mark nor ref appears until it is no draft any more.
 */
function ChildLine({ child }: { child: BacklogTaskItem }) {
  return (
    <button
      type="button"
      className={classes('child', isDraft(child) && 'draft')}
      onClick={() => goTo(placeOfEntity(child.id))}
    >
      {!isDraft(child) && <Mark {...markOf(child)} />}
      <span className="grow">{child.title}</span>
      {!isDraft(child) && <span className="meta dim">{child.ref}</span>}
    </button>
  );
}

/**
 * The order decides. A finished item is marked done even if it also awaits review, and a review
 * comes before the state of its runs. When the runs yield no mark, it becomes `wait` with "Not
 * begun".
 */
function markOf(item: BacklogTaskItem) {
  if (item.isDone) return { kind: 'done' } as const;
  if (item.awaitingReview) return { kind: 'ask' } as const;
  const { mark = 'wait', markLabel = 'Not begun' } = markOfRuns(item);
  return { kind: mark, label: markLabel };
}

/** A button that becomes the entry for one more. */
function AddBelow({ what, ...added }: { what: string } & Pick<NewEntityFieldProps, 'entity' | 'onAdd'>) {
  // Each entry has its own state, so opening one leaves the others as buttons.
  const [isAdding, setAdding] = useState(false);
  if (isAdding) return <NewEntityField label={what} {...added} hasFocus onClose={() => setAdding(false)} />;
  return (
    <Button look="bare" isSmall onClick={() => setAdding(true)}>
      + {what}
    </Button>
  );
}
