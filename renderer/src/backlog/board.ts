import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import type { MarkKind } from '../components/basics/Mark';
import type { IdeaPart } from '../components/board/IdeaParts';
import { matching } from '../overlays/palette/findings';
import { isRunAtWork, runInWords } from '../runs/runInWords';

export interface Column {
  stage: BoardStage;
  cards: BacklogTaskItem[];
}

/** A draft shows on the board once its plan is approved; until then only its idea tells of it. */
export const isDraft = ({ type, approved_at }: BacklogTaskItem): boolean =>
  type !== 'idea' && approved_at === null;

export function arrangeBoard(
  items: readonly BacklogTaskItem[],
  stages: readonly BoardStage[],
  words: string,
): Column[] {
  const shown = items.filter((item) => !item.archived_at && !item.decomposed_at && !isDraft(item));
  const epicsWithTasks = new Set(shown.map(({ parent_epic_id }) => parent_epic_id));
  // An epic is known by its tasks. Only while it has none it needs a card of its own.
  const cards = shown.filter(({ type, id }) => type !== 'epic' || !epicsWithTasks.has(id));
  const found = words ? new Set(matching(cards, words, textOf)) : undefined;
  return stages.map((stage) => ({
    stage,
    cards: cards.filter((card) => card.stage_id === stage.id && (!found || found.has(card))).sort(byUrgency),
  }));
}

/** What somebody has placed by hand stands first. The items themselves come in the order of their age. */
function byUrgency(first: BacklogTaskItem, second: BacklogTaskItem): number {
  const [isPlaced, isOtherPlaced] = [first.sort_order !== null, second.sort_order !== null];
  if (isPlaced && isOtherPlaced) return (first.sort_order ?? 0) - (second.sort_order ?? 0);
  if (isPlaced || isOtherPlaced) return isPlaced ? -1 : 1;
  return first.priority.localeCompare(second.priority);
}

export const textOf = ({ ref, title }: BacklogTaskItem): string => `${ref} ${title}`;

export interface CardFacts {
  mark?: MarkKind;
  markLabel?: string;
  about?: string;
  parts?: readonly IdeaPart[];
}

/** How it stands with a card: who works on it, what it waits for, or else what it belongs to. */
export function factsOf(
  item: BacklogTaskItem,
  find: (id: string | null) => BacklogTaskItem | undefined,
): CardFacts {
  if (item.awaitingReview) return { mark: 'ask', about: `${workerOf(item)} needs you` };
  if (item.inFlow.length > 0) return { ...markOfRuns(item), about: workerOf(item) };
  if (item.inExperiment) return { mark: 'check', markLabel: 'In an experiment', about: 'Tried in two ways' };
  const open = (item.blockedBy ?? []).filter(({ taskId }) => !find(taskId)?.isDone);
  if (open.length > 0 && !item.isDone) {
    const isHeldUp = item.readyToWork === false;
    return {
      ...(isHeldUp && { mark: 'block' }),
      about: `After ${open.map(({ ref }) => ref).join(', ')}`,
    };
  }
  return { about: find(item.parent_epic_id)?.title ?? item.summary ?? undefined };
}

/** How it stands with the runs that carry an item: most live ones rest for a while, or wait for somebody. */
export function markOfRuns({ inFlow }: BacklogTaskItem): Pick<CardFacts, 'mark' | 'markLabel'> {
  const run = inFlow.find(isRunAtWork) ?? inFlow[0];
  if (!run) return {};
  const { mark, words } = runInWords({ status: run.status, outcome: null }, false);
  return { mark, markLabel: words };
}

/** Whether a run still has to do with it. A finished plan leaves its idea free, though it has not landed. */
export const isTaken = ({ type, inFlow }: BacklogTaskItem): boolean =>
  inFlow.some(({ hasFinished }) => type !== 'idea' || !hasFinished);

export const workerOf = ({ inFlow: [run] }: BacklogTaskItem): string => run?.sessionName ?? 'An agent';

/** Why a card cannot be put there by hand. */
export function whyNotTo(stage: BoardStage, item: BacklogTaskItem): string | undefined {
  if (stage.write_policy === 'derived')
    return `Cards come to “${stage.label}” by themselves, once an agent works on them.`;
  if (isTaken(item)) return `${workerOf(item)} works on ${item.ref}. Stop that first.`;
  return undefined;
}

/** The stage that many places further on, past those to which nobody may move a card. */
export function nextStage(
  stages: readonly BoardStage[],
  item: BacklogTaskItem,
  step: 1 | -1,
): BoardStage | undefined {
  const onTheWay = step > 0 ? stages : [...stages].reverse();
  const here = onTheWay.findIndex(({ id }) => id === item.stage_id);
  return onTheWay.slice(here + 1).find(({ write_policy }) => write_policy !== 'derived');
}
