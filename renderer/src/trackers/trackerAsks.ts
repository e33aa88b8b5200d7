/*
 * Turns the troubles of a connection into questions for the person, and their answers into calls
 * to the main process. One kind comes from a conflict between backlog and tracker, the other from
 * a connection that is paused. Each ask carries its own `reply`, which tells the answers apart by
 * their number or by the words typed with them. The order of `answers` and the code in `reply`
 * therefore belong together.
 */
import type { BoardStage } from '../../../shared/types/backlog';
import {
  type ConflictField,
  type ConflictSummary,
  type ConnectionSummary,
  PAUSED,
  providerNeedsSecret,
  type TrackerCredentials,
} from '../../../shared/types/trackerSync';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import type { Ask } from '../asks/ask';
import { reasonOf } from '../data/answers';
import { mainProcess } from '../data/mainProcess';
import { goTo, journey } from '../frame/journey';
import { withoutOrigin } from './connect/arriving';
import { lastSyncOf, nameOf, placeOfConnection, resume } from './connections';

const { tracker } = mainProcess;

/** What differs, as the board calls it. */
export const PARTS: Record<ConflictField, string> = {
  title: 'title',
  description: 'text',
  stage: 'column',
  priority: 'priority',
  category: 'kind',
};

/** `others` wait behind it. */
export function conflictAsk(
  connection: ConnectionSummary,
  conflict: ConflictSummary,
  projectName: string,
  stages: readonly BoardStage[],
  others = 0,
): Ask {
  const { id, field, entityRef, kind, createdAt } = conflict;
  const item = entityRef ?? 'an item';
  const name = nameOf(connection);
  // Answers are numbered from 1, and the first one means 'local'. Both lists of answers below
  // share this reply, so the one that keeps our side has to stay first in each.
  const reply: Ask['reply'] = ({ numbers: [number] }) =>
    tracker.resolveConflictChoice.mutate({ conflictId: id, choice: number === 1 ? 'local' : 'remote' });
  const more = others > 0 ? `${others} more to decide.` : undefined;
  const shared = {
    id: `tracker:${connection.id}:conflict:${id}`,
    place: placeOfConnection(connection),
    title: `Backlog and ${name} differ`,
    asker: projectName,
    since: parseTimestamp(createdAt).getTime(),
    about: more,
    reply,
  };
  // Without a field there are no two values to set side by side, so such a conflict is put as a
  // question about the whole item.
  if (kind === 'remote_deleted' || field === null)
    return {
      ...shared,
      question: `The issue of ${item} is gone from ${name}.`,
      answers: [
        { label: 'Keep it here', given: 'Kept here' },
        { label: 'Archive it', given: 'Archived' },
      ],
    };
  // Both values go through the same wording, so a column shows its label on either side and not
  // its id.
  const [ours, theirs] = [conflict.localValue, conflict.remoteValue].map((value) =>
    shownValue(field, value, stages),
  );
  return {
    ...shared,
    question: `The ${PARTS[field]} of ${item} was changed here and in ${name}.`,
    subject: `Here: ${ours}\n${name}: ${theirs}`,
    answers: [
      { label: 'Keep ours', given: 'Kept ours' },
      { label: `Take ${name}’s`, given: `Took ${name}’s` },
    ],
  };
}

export function shownValue(
  field: ConflictField,
  value: string | null,
  stages: readonly BoardStage[],
): string {
  // Null and the empty text both read as 'nothing'. A stage that the board does not have falls
  // back to its bare id.
  if (!value) return 'nothing';
  return field === 'stage' ? (stages.find(({ id }) => id === value)?.label ?? value) : value;
}

/** Nothing goes across until the person brings another key. */
export function keyAsk(connection: ConnectionSummary, projectName: string): Ask {
  const name = nameOf(connection);
  const isKeyed = providerNeedsSecret(connection.provider);
  const shared = {
    id: `tracker:${connection.id}:key`,
    place: placeOfConnection(connection),
    title: `${name} is paused`,
    asker: projectName,
    since: lastSyncOf(connection) ?? 0,
  };
  const again = { label: 'Try again', given: 'Trying again', leavesOpen: true };
  // Without a key to replace, the last line of the log says what is wrong, with the PAUSED mark
  // cut out of it. The fixed sentence stands in when the log is empty.
  if (!isKeyed)
    return {
      ...shared,
      question: connection.log.at(-1)?.line.replace(PAUSED, '') ?? 'Its workspace cannot be read.',
      about: 'If a new one took its place, the connection can go on with that.',
      answers: [again, { label: 'Take over the new one', given: 'Took over the new workspace' }],
      reply: ({ numbers: [number] }) => (number === 1 ? resume(connection) : takeOver(connection)),
    };
  return {
    ...shared,
    question: `${name} no longer takes the key. What has changed here is sent once it has a new one.`,
    answers: [{ label: 'New key', given: 'The key works', words: 'secret', leavesOpen: true }, again],
    // Only 'New key' brings words, so their presence tells the two answers apart without looking
    // at the number.
    reply: ({ words }) => (words ? giveKey(connection, words) : resume(connection)),
  };
}

async function takeOver(connection: ConnectionSummary): Promise<void> {
  const { newConnectionId } = await tracker.adoptNewWorkspace.mutate({ connectionId: connection.id });
  // Looked up after the adoption has gone through, so whoever has moved on to another place
  // meanwhile is not pulled back. Whoever still has the old connection open is led to the new id.
  const isShown = journey.get().current?.item === connection.id;
  if (isShown) goTo(placeOfConnection({ ...connection, id: newConnectionId }));
}

export async function giveKey(
  { id: connectionId, provider }: ConnectionSummary,
  apiKey: string,
): Promise<void> {
  const credentials = { provider, apiKey } as TrackerCredentials;
  try {
    await tracker.rotateCredentials.mutate({ connectionId, credentials });
  } catch (error) {
    // The person gets the bare reason as the message, while `cause` keeps the original error.
    // Throwing again matters, for otherwise a refused key would look accepted.
    throw new Error(withoutOrigin(reasonOf(error)), { cause: error });
  }
}
