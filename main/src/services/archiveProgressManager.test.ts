/*
 * Takes one manager through three clean-ups and reads its task list between them, since `track`
 * empties the list only when nothing is running.
 */
import { expect, test } from 'vitest';
import { recordingLogger } from '../../../test/builders';
import { ArchiveProgressManager } from './archiveProgressManager';

test('a clean-up is listed while it runs and until the next one begins', async () => {
  const progress = new ArchiveProgressManager(recordingLogger());
  const statuses = () => progress.getActiveTasks().map(({ sessionName, status }) => [sessionName, status]);
  let finish = () => {};
  const slow = progress.track({ id: 's1', name: 'Login' }, () => new Promise<void>((end) => (finish = end)));
  // Login still runs, so the list is kept. `track` catches the rejection, or this await would
  // throw.
  await progress.track({ id: 's2', name: 'Search' }, () => Promise.reject(new Error('folder in use')));
  expect(statuses()).toEqual([
    ['Login', 'running'],
    ['Search', 'failed'],
  ]);
  expect(progress.getActiveTasks()[1]?.error).toBe('folder in use');

  finish();
  await slow;
  // Nothing runs any more, so both old entries go.
  await progress.track({ id: 's3', name: 'Menu' }, () => {});
  expect(statuses()).toEqual([['Menu', 'completed']]);
});
