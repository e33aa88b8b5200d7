/*
 * Shows the open conflicts of the projects and sends the person's decisions to the main process.
 * The sync status tells which projects have any, and each of those queries its own. A conflict of
 * kind 'field' becomes a comparison of two values, any other kind a sentence about what happened.
 * An answer removes nothing here: the conflict reads as decided once the refreshed data carries a
 * pendingResolution, and goes when the query no longer returns it.
 */
import type { ConflictAction, ConflictActionKind, ConflictView } from '../../../../shared/types/remoteSync';
import { useBacklogItems, useStages } from '../../backlog/boardData';
import { Answers } from '../../components/asks/Answers';
import { Conflict } from '../../components/asks/Conflict';
import { Button } from '../../components/basics/Button';
import { timeOfDay } from '../../components/time';
import { mainProcess } from '../../data/mainProcess';
import { ChoiceList } from '../../overlays/ChoiceMenu';
import { attempt } from '../../overlays/toastMessages';
import { markDifference } from '../../trackers/differing';
import { useConflicts, useSync } from './cloudData';

/**
 * Without a sync status this is false, so the section stays hidden until there is one.
 */
export const useHasConflicts = (): boolean =>
  useSync()?.projects.some(({ openConflicts }) => openConflicts > 0) ?? false;

/** What was changed on two computers before they knew of each other. */
export function Conflicts() {
  const projects = useSync()?.projects.filter(({ openConflicts }) => openConflicts > 0) ?? [];
  return projects.map(({ projectId }) => <OfProject key={projectId} projectId={projectId} />);
}

/**
 * A component for each project, because useConflicts is a hook and must not run in a loop whose
 * length changes between renders.
 */
const OfProject = ({ projectId }: { projectId: number }) =>
  useConflicts(projectId).map((conflict) => <OneConflict key={conflict.id} conflict={conflict} />);

const decide = (conflictId: string, action: ConflictAction) =>
  attempt(() => mainProcess.remoteSync.resolveConflict.mutate({ conflictId, action }));

function OneConflict({ conflict }: { conflict: ConflictView }) {
  const { id, entityRef, entityTitle, kind, field, current, other, pendingResolution, projectId } = conflict;
  const { changedSince, currentNow } = conflict;
  const inWords = useValuesInWords(projectId, field);
  // 'move' needs a target epic as well, so it is taken out of the plain answers and gets a menu of
  // its own. The answers must keep the order of kinds, since choose finds the kind by its place.
  const kinds = conflict.actions.filter((action) => action !== 'move');
  const answers = kinds.map((action) => ({ label: answerInWords(action, conflict) }));
  // Answers are counted from 1: with kinds 'keep' and 'use_other', answer 2 reads kinds[1] and
  // sends 'use_other'.
  const choose = (number: number) => void decide(id, { kind: kinds[number - 1]! });
  const decision = pendingResolution ? (
    <p className="given">Decided. Your other computers will hear of it.</p>
  ) : (
    <div className="row-x">
      <Answers answers={answers} onAnswer={choose} />
      {conflict.actions.includes('move') && <MoveThem conflictId={id} projectId={projectId} />}
    </div>
  );
  // If the value was changed again after the conflict arose, the value of now stands, not the one
  // recorded with the conflict.
  const standing = inWords(changedSince ? currentNow : current.value);
  const reference = entityRef ?? '';
  // In a conflict over the title itself the heading is the standing title, so it agrees with the
  // comparison below it.
  const title = field === 'title' ? standing : (entityTitle ?? 'Without a title');
  if (kind === 'field') {
    const [here, there] = markDifference(standing, inWords(other.value));
    const texts = [
      { from: changedSince ? 'Changed since. It stands.' : `${from(current)} It stands.`, text: here },
      { from: `${from(other)} Set aside.`, text: there },
    ] as const;
    // A field without an entry in FIELDS goes by its own name with spaces: 'some_field' reads
    // 'some field'.
    const part = FIELDS[field ?? ''] ?? (field ?? '').replaceAll('_', ' ');
    return <Conflict {...{ reference, title, part, texts }}>{decision}</Conflict>;
  }
  return (
    <article className="clash">
      <header>
        <span className="dim">{reference}</span>
        <b className="cut grow">{title}</b>
      </header>
      <p>{WHAT_HAPPENED[kind] ?? 'It was changed on two computers at once.'}</p>
      {decision}
    </article>
  );
}

const FIELDS: Record<string, string> = {
  body: 'description',
  stage: 'column',
  parent_epic_id: 'epic',
  archived_at: 'archive',
  sort_order: 'place',
  originating_idea_id: 'idea',
  depends_on: 'waits for',
};

const WHAT_HAPPENED: Record<string, string> = {
  delete_vs_edit: 'One computer deleted it while another one still worked on it. It is deleted.',
  orphaned: 'One computer deleted it while another one put something into it.',
  dependency_edge: 'Two tasks were made to wait for each other. One of the two no longer waits.',
};

/**
 * For these fields the answer reads 'Use the text of' the other computer. For others, such as
 * stage, it reads 'Use that of'.
 */
const TEXTS = ['title', 'summary', 'body'];

/**
 * OneConflict filters 'move' out before it calls this, but the case keeps the switch complete for
 * the type.
 */
function answerInWords(action: ConflictActionKind, { field, other }: ConflictView): string {
  switch (action) {
    case 'keep':
      return 'Leave it';
    case 'use_other':
      return `Use ${TEXTS.includes(field ?? '') ? 'the text' : 'that'} of ${other.device}`;
    case 'merge':
      return 'Put both together';
    case 'recreate':
      return 'Make it again';
    case 'delete_children':
      return 'Delete what was put into it';
    case 'swap':
      return 'Let the other one wait';
    case 'move':
      return 'Move what was put into it';
  }
}

function MoveThem({ conflictId, projectId }: { conflictId: string; projectId: number }) {
  // Archived epics are no targets. Until the items are loaded this is undefined, which counts as
  // no choices below, so no menu is drawn.
  const epics = useBacklogItems(projectId).data?.filter(
    ({ type, archived_at }) => type === 'epic' && !archived_at,
  );
  const choices = (epics ?? []).map(({ id, title }) => ({ id, label: title }));
  if (choices.length === 0) return null;
  return (
    <ChoiceList
      label="Into which epic"
      choices={choices}
      value=""
      onChange={(parentId) => void decide(conflictId, { kind: 'move', parentId })}
    >
      <Button isSmall>Move what was put into it…</Button>
    </ChoiceList>
  );
}

/**
 * Gives 'Laptop.' for the device 'laptop' when the time is null, and otherwise 'Laptop, ' followed
 * by the time of day and a full stop.
 */
const from = ({ device, at }: ConflictView['current']): string => {
  const name = device.charAt(0).toUpperCase() + device.slice(1);
  return at === null ? `${name}.` : `${name}, ${timeOfDay(at)}.`;
};

/** Columns and other items by their names, as the board shows them. */
function useValuesInWords(projectId: number, field: string | null): (value: unknown) => string {
  // Both lists are read whatever the field is, since hooks must run in the same order on each
  // render. The function returned below uses no hooks, so it may be called as often as needed.
  const stages = useStages(projectId);
  const items = useBacklogItems(projectId).data ?? [];
  const nameOf = (id: unknown) => items.find((item) => item.id === id)?.title ?? 'something that is gone';
  return (value) => {
    // Has to come before the check for empty values: a null here means 'not archived', not
    // 'nothing'.
    if (field === 'archived_at') return value ? 'archived' : 'not archived';
    if (value === null || value === undefined || value === '') return 'nothing';
    if (field === 'stage') {
      // Positions are compared as strings, so the column at position 2 is found by the value '2'.
      // A value that fits no column gets the fallback.
      return stages.find(({ position }) => String(position) === value)?.label ?? 'where its tasks are';
    }
    if (field === 'parent_epic_id' || field === 'originating_idea_id') return nameOf(value);
    if (field === 'depends_on' && Array.isArray(value)) {
      // An empty list joins to an empty string and so reads 'nothing' as well.
      return value.map(({ id }: { id: unknown }) => nameOf(id)).join(', ') || 'nothing';
    }
    return typeof value === 'string' ? value : JSON.stringify(value);
  };
}
