/*
 * Sends what people do to backlog items to the main process: moving, placing, archiving, deleting,
 * splitting up and adding. Most deeds run inside `attempt` and build their address with `ofItem`;
 * `add` and `addTaskOf` do not, so their callers get the rejection. No deed changes a list of
 * items itself. Toasts are shown after the awaited write, so a refused one is not reported as
 * done.
 */
import type { BacklogEntityType, BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { mainProcess } from '../data/mainProcess';
import { goTo } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';
import { whyNotTo } from './board';
import { placeOfEntity } from './place';

const { tasks } = mainProcess;

const ofItem = ({ id, project_id }: BacklogTaskItem) => ({ projectId: project_id, taskId: id });

export function moveCard(item: BacklogTaskItem, to: BoardStage, stages: readonly BoardStage[]): void {
  // The reason is asked for before anything is sent, so a forbidden move ends in a toast with no
  // request.
  const reason = whyNotTo(to, item);
  if (reason) return showToast({ text: reason });
  void attempt(async () => {
    await tasks.move.mutate({ ...ofItem(item), stageId: to.id, expectedVersion: item.version });
    const from = stages.find(({ id }) => id === item.stage_id);
    // Undo is offered only if the former stage is among `stages` and is not derived.
    const isWayBack = from && from.write_policy !== 'derived';
    showToast({
      text: `${item.ref} is in “${to.label}” now.`,
      ...(isWayBack && {
        // No expected version goes along here: `item` still carries the one from before the move.
        undo: () => attempt(() => tasks.move.mutate({ ...ofItem(item), stageId: from.id })),
      }),
    });
  });
}

export const placeCards = (placed: readonly { item: BacklogTaskItem; sortOrder: number }[]): Promise<void> =>
  attempt(() =>
    Promise.all(placed.map(({ item, sortOrder }) => tasks.update.mutate({ ...ofItem(item), sortOrder }))),
  );

export const archive = (item: BacklogTaskItem): Promise<void> =>
  attempt(async () => {
    await tasks.archive.mutate({ ...ofItem(item), archived: true });
    showToast({ text: `${item.ref} is in the archive.`, undo: () => restore(item) });
  });

export const restore = (item: BacklogTaskItem): Promise<void> =>
  attempt(() => tasks.archive.mutate({ ...ofItem(item), archived: false }));

export const deleteForGood = (item: BacklogTaskItem): Promise<void> =>
  attempt(() => tasks.delete.mutate(ofItem(item)));

export const leaveToEpics = ({ id: ideaId, project_id: projectId }: BacklogTaskItem): Promise<void> =>
  attempt(() => tasks.decompose.mutate({ projectId, ideaId }));

export interface NewEntity {
  projectId: number;
  entityType: BacklogEntityType;
  title: string;
  originatingIdeaId?: string | null;
  parentEpicId?: string | null;
}

/** The epic that holds the tasks of an idea together, where nobody has made others. */
export const isFoldOf = (epic: BacklogTaskItem, idea: BacklogTaskItem): boolean =>
  epic.type === 'epic' && epic.originating_idea_id === idea.id && epic.title === idea.title;

/** One task may hang on its idea alone. With the next one both get an epic, named like the idea. */
export async function addTaskOf(
  idea: BacklogTaskItem,
  children: readonly BacklogTaskItem[],
  title: string,
): Promise<void> {
  const task = { projectId: idea.project_id, originatingIdeaId: idea.id, entityType: 'task', title } as const;
  // The first child needs no epic, so it is created directly under the idea.
  if (children.length === 0) return add(task);
  const parentEpicId =
    children.find((child) => isFoldOf(child, idea))?.id ??
    (await tasks.create.mutate({ ...task, entityType: 'epic', title: idea.title })).taskId;
  // Say an idea has one loose task. An epic with the idea's title is created, that task is put
  // under it, and then the new one is added there. The equal title lets `isFoldOf` find the same
  // epic next time. Tasks that already have an epic stay where they are.
  for (const loose of children.filter((child) => child.type === 'task' && child.parent_epic_id === null)) {
    await tasks.update.mutate({ ...ofItem(loose), parentEpicId });
  }
  await add({ ...task, parentEpicId });
}

/** Resolves once it stands in the backlog, and rejects when it was refused. */
export async function add(entity: NewEntity): Promise<void> {
  const { taskId } = await tasks.create.mutate(entity);
  // Only a new idea is opened at once; epics and tasks leave the person where they are.
  if (entity.entityType === 'idea') goTo(placeOfEntity(taskId));
}
