/** What a run can begin with, and why some of it cannot. */
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { ReviewItem } from '../../../../shared/types/reviews';
import type { SeedKind } from '../../../../shared/types/workflows';
import { isDraft, isTaken, workerOf } from '../../backlog/board';

export type SeedGroup = 'ideas' | 'tasks' | 'findings';

/** Undefined for a workflow that begins with nothing. */
export const seedGroupOf = (kind: SeedKind): SeedGroup | undefined =>
  kind === 'none' ? undefined : kind === 'idea' ? 'ideas' : kind;

export interface SeedRow {
  id: string;
  reference?: string;
  title: string;
  /** How urgent it is, or what it comes after. */
  note?: string;
  /** Why no run can begin with it now, and what the person can do about that. */
  obstacle?: { reason: string; wayOut?: 'openSession' | 'makeReady' };
  item?: BacklogTaskItem;
}

/** Those that were asked for stand first, whatever stands in their way. */
export function ideaRows(items: readonly BacklogTaskItem[], asked: readonly string[]): SeedRow[] {
  const open = items.filter(
    ({ id, type, archived_at, decomposed_at, isDone }) =>
      type === 'idea' && (asked.includes(id) || (!archived_at && !decomposed_at && !isDone)),
  );
  return askedFirst(open, asked).map((item) => ({
    ...rowOf(item),
    obstacle: isTaken(item) ? atWork(item) : undefined,
  }));
}

export function taskRows(items: readonly BacklogTaskItem[], asked: readonly string[]): SeedRow[] {
  const tasks = items.filter(({ type }) => type === 'task');
  const rows = askedFirst(tasks, asked).map((item) => ({ ...rowOf(item), obstacle: obstacleOf(item) }));
  // What waits for the person is worth knowing here; everything else can wait on the board.
  return rows.filter(({ id, obstacle, item }) => !obstacle || asked.includes(id) || waitsForPerson(item));
}

export const findingRows = (findings: readonly ReviewItem[], asked: readonly string[]): SeedRow[] =>
  askedFirst(findings, asked).map(({ id, title, priority }) => ({ id, title, note: priority ?? undefined }));

const SPRINT_OF = 5;

/** The most urgent that need nothing else first. */
export const suggestedTasks = (rows: readonly SeedRow[]): string[] =>
  rows
    .filter(({ obstacle, item }) => !obstacle && item?.readyToWork !== false)
    .slice(0, SPRINT_OF)
    .map(({ id }) => id);

export const suggestedIdeas = (rows: readonly SeedRow[]): string[] =>
  rows
    .filter(({ obstacle }) => !obstacle)
    .slice(0, 1)
    .map(({ id }) => id);

const askedFirst = <Item extends { id: string; priority: string | null }>(
  items: readonly Item[],
  asked: readonly string[],
): Item[] =>
  [...items].sort(
    (first, second) =>
      Number(asked.includes(second.id)) - Number(asked.includes(first.id)) ||
      (first.priority ?? '').localeCompare(second.priority ?? ''),
  );

function rowOf(item: BacklogTaskItem): SeedRow {
  const { id, ref, title, priority, blockedBy = [] } = item;
  const note = blockedBy.length > 0 ? `after ${blockedBy.map((other) => other.ref).join(', ')}` : priority;
  return { id, reference: ref, title, note, item };
}

function obstacleOf(item: BacklogTaskItem): SeedRow['obstacle'] {
  if (item.isDone) return { reason: 'is done' };
  if (item.archived_at) return { reason: 'is in the archive' };
  if (item.executor === 'human') return { reason: 'is for you to do' };
  if (item.inFlow.length > 0) return atWork(item);
  if (item.inExperiment) return { reason: 'is being tried in an experiment' };
  if (isDraft(item)) return { reason: 'belongs to a plan that you have not approved' };
  if (waitsForPerson(item)) return { reason: `waits for ${item.waitingOnHuman?.join(', ')}, which you do` };
  if (item.stage_position < STAGE_POSITIONS.readyForDevelopment) {
    return { reason: 'is not ready for development', wayOut: 'makeReady' };
  }
  return undefined;
}

const waitsForPerson = (item: BacklogTaskItem | undefined): boolean =>
  item !== undefined && !item.isDone && !item.archived_at && (item.waitingOnHuman ?? []).length > 0;

const atWork = (item: BacklogTaskItem): SeedRow['obstacle'] => ({
  reason: `is with “${workerOf(item)}”`,
  ...(item.inFlow.some(({ sessionId }) => sessionId) && { wayOut: 'openSession' }),
});
