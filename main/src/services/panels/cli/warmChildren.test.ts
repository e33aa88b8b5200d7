/*
 * Checks when a resting process is handed to the next turn and when it is ended instead. `lane`
 * pairs a fresh `WarmChildren` with fake processes whose `end` is a spy, so the tests read the
 * outcome from its calls and from what `take`, `list` and `of` return.
 */
import { expect, test, vi } from 'vitest';
import { recordingLogger } from '../../../../../test/builders';
import { type WarmChild, WarmChildren } from './warmChildren';

function lane() {
  const children = new WarmChildren<WarmChild>({ name: 'Lane', logger: recordingLogger() });
  return {
    children,
    /** A process of the panel that has ended a turn of its conversation. */
    rested(panelId: string, conversationId = `talk of ${panelId}`) {
      const identity = { panelId, sessionId: 's', runId: 'run', spawnKey: panelId, worktreePath: '/w' };
      const child = {
        identity,
        conversationId,
        isAtWork: false,
        fingerprint: 'same',
        end: vi.fn(async () => {}),
      };
      children.add(child);
      // Needs warm processes to be switched on: with HALVORAN_DISABLE_WARM_SDK at '1', `rest`
      // would end the child at once.
      children.rest(child);
      return child;
    },
  };
}
const spawn = { panelId: 'a', sessionId: 's', worktreePath: '/w', prompt: 'Go on' };

test('a resting process takes the next turn of its conversation', async () => {
  const { children, rested } = lane();
  const child = rested('a');
  expect(await children.take('a', { ...spawn, resumeSessionId: 'talk of a' }, 'same')).toBe(child);
  expect(child.end).not.toHaveBeenCalled();
});

// The first two rows fail on the conversation, the third only on the fingerprint.
test.each([
  ['begins a conversation', {}, 'same'],
  ['goes on with another one', { resumeSessionId: 'talk of b' }, 'same'],
  ['wants another model', { resumeSessionId: 'talk of a' }, 'other'],
])('a turn that %s ends the process that rests in its place', async (_, resume, fingerprint) => {
  const { children, rested } = lane();
  const child = rested('a');
  expect(await children.take('a', { ...spawn, ...resume }, fingerprint)).toBeUndefined();
  expect(child.end).toHaveBeenCalledOnce();
  // `take` waits for the end, so the child has already left the list.
  expect(children.list()).toEqual([]);
});

test('at most two rest, and none for ever', () => {
  // Comes before anything rests, or the rest timers would run on the real clock.
  vi.useFakeTimers();
  const { rested } = lane();
  const all = ['a', 'b', 'c'].map((panel) => rested(panel));
  const ended = () =>
    all.filter(({ end }) => end.mock.calls.length > 0).map(({ identity }) => identity.panelId);
  // Needs no await: `endSoon` reaches the child's `end` synchronously.
  expect(ended()).toEqual(['a']);
  vi.advanceTimersByTime(10 * 60_000);
  vi.useRealTimers();
  expect(ended()).toEqual(['a', 'b', 'c']);
});

test('everybody who ends a process waits for the same end, and it is found under each of its names', async () => {
  const { children, rested } = lane();
  const child = rested('a');
  expect(['a', 'run', 'b'].map((id) => children.of(id).length)).toEqual([1, 1, 0]);
  await Promise.all([children.end(child), children.end(child)]);
  // Comes after the child is gone; the remembered promise still answers.
  await children.end(child);
  expect(child.end).toHaveBeenCalledOnce();
});
