/*
 * Runs an `OmpSessionManager` against a fake fleet, with fake timers so that a test decides when
 * the next poll is due. `worker` starts one panel and gathers what the manager tells in `events`
 * and the verbs it uses in `calls`, both in order. Tests change `fleet` between polls to play a
 * worker's life. The last table tries `newPartOf` alone.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { OmpCommandAdapter, OmpCommandResult } from '../../../../shared/types/ompCommand';
import { newPartOf, OmpSessionManager } from './ompSessionManager';

beforeEach(() => void vi.useFakeTimers());

async function worker() {
  const fleet = { state: 'w1 backend=pane state=working', output: '(empty)', failing: '' };
  const calls: string[] = [];
  // `detail` is a function, so that each call sees `fleet` as it is at that moment and not as it
  // was when the adapter was built.
  const command =
    (verb: string, detail: () => string) =>
    async ({ operationId }: { operationId: string }): Promise<OmpCommandResult> => {
      calls.push(verb);
      return fleet.failing === verb
        ? { ok: false, operationId, error: 'unavailable', detail: 'gone' }
        : { ok: true, operationId, detail: detail() };
    };
  const adapter = {
    spawn: command('spawn', () => 'worker=w1 pane=p1 model=m [pane]'),
    send: command('send', () => ''),
    kill: command('kill', () => ''),
    state: command('state', () => fleet.state),
    read: command('read', () => fleet.output),
  } as Partial<OmpCommandAdapter> as OmpCommandAdapter;
  const manager = new OmpSessionManager(adapter, undefined, { pollMs: 1000 });
  const events: unknown[] = [];
  manager.on('output', ({ data }) => events.push(data));
  manager.on('exit', ({ exitCode }) => events.push({ exitCode }));
  manager.on('error', ({ error }) => events.push({ error }));
  await manager.spawn('panel', 'session', 'Grow tea', { model: 'm' });
  return { fleet, calls, manager, events };
}

test('a worker is heard until it is done, and its last words come before its end', async () => {
  const { fleet, manager, events, calls } = await worker();
  fleet.output = 'I plant it.';
  await vi.advanceTimersByTimeAsync(1000);
  fleet.output = 'I plant it.\nIt grows.';
  fleet.state = 'w1 state=done';
  await vi.advanceTimersByTimeAsync(1000);
  expect(events).toEqual(['I plant it.', 'It grows.', { exitCode: 0 }]);
  const before = calls.length;
  // Ten more intervals without a call show that the timer is gone.
  await vi.advanceTimersByTimeAsync(10_000);
  expect([calls.length, manager.isPanelRunning('panel'), await manager.sendInput('panel', 'More')]).toEqual([
    before,
    false,
    false,
  ]);
});

// `unknown` is not a terminal state, so the words "not found" decide, and `evicted` gives 2.
// "what?" holds no `state=` at all, which counts as `failed` and gives 1.
test.each([
  ['the fleet no longer knows', 'worker w1 not found state=unknown', 2],
  ['says nothing that can be understood', 'what?', 1],
])('a worker that %s has ended', async (_, state, exitCode) => {
  const { fleet, events, calls } = await worker();
  fleet.state = state;
  await vi.advanceTimersByTimeAsync(1000);
  expect(events).toEqual([{ exitCode }]);
  expect(calls).not.toContain('read');
});

// Failed commands are told as errors but do not close the panel, so the same words get through
// once the fleet answers again.
test('a fleet that does not answer for a while loses nobody', async () => {
  const { fleet, manager, events } = await worker();
  fleet.failing = 'state';
  await vi.advanceTimersByTimeAsync(1000);
  fleet.failing = 'send';
  expect(await manager.sendInput('panel', 'More')).toBe(false);
  fleet.failing = '';
  expect(await manager.sendInput('panel', 'More')).toBe(true);
  expect(events).toEqual([{ error: 'fleet_state failed: gone' }, { error: 'fleet_send failed: gone' }]);
});

test('a stopped worker is killed once and says nothing more', async () => {
  const { fleet, manager, events, calls } = await worker();
  fleet.failing = 'kill';
  // This look is still waiting for its answer when the stop closes the panel, so it must end in
  // silence. The kill fails as well, and still the exit is told, once, with null.
  const looking = manager.tick('panel');
  await Promise.all([manager.stopPanel('panel'), manager.stopPanel('panel'), looking]);
  await manager.stopAll();
  expect(events).toEqual([{ exitCode: null }]);
  expect(calls.filter((verb) => verb === 'kill')).toHaveLength(1);
});

// In the fourth row "b" has grown to "bc", so the rest of that line, "c", comes before the new
// line "d". In the last row nothing overlaps, so the whole window counts as new.
test.each([
  ['', 'a\nb', 'a\nb'],
  ['a\nb', 'a\nb', ''],
  ['a\nb', 'b\nc', 'c'],
  ['a\nb', 'a\nbc\nd', 'c\nd'],
  ['a\nb', 'x\ny', 'x\ny'],
])('after %j, %j adds %j', (before, now, fresh) => {
  expect(newPartOf(before, now)).toBe(fresh);
});
