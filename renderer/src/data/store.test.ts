/*
 * Checks how the record store and the paint schedule work together, without a browser. In the
 * first two tests, hand-made timers put paints into arrays instead of running them, so the test
 * decides when a frame or a pause has come. The last one paints at once, because it looks only at
 * the list of ids.
 */
import { expect, test } from 'vitest';
import { PaintSchedule } from './paintSchedule';
import { Records } from './store';

test('streamed text is painted once a frame, and only where it is shown', () => {
  const frames: (() => void)[] = [];
  const slow: (() => void)[] = [];
  const schedule = new PaintSchedule({
    requestFrame: (paint) => frames.push(paint),
    after: (_, paint) => slow.push(paint),
  });
  const outputs = new Records<string>(schedule);
  const painted: string[] = [];
  outputs.subscribe('claude', () => painted.push(`open: ${outputs.get('claude')}`));
  outputs.subscribe('claude', () => painted.push('hidden'), 'slow');
  outputs.subscribe('codex', () => painted.push('codex'));

  for (const word of ['I ', 'sign ', 'each ', 'attempt']) {
    outputs.update('claude', (text = '') => text + word);
  }
  // Four updates leave one request at each pace. The listener reads the record only when the paint
  // runs, so it sees all four words joined.
  expect([frames.length, slow.length]).toEqual([1, 1]);
  for (const paint of [...frames, ...slow]) paint();
  expect(painted).toEqual(['open: I sign each attempt', 'hidden']);

  outputs.set('claude', 'again');
  expect(frames).toHaveLength(2);
});

test('while the person writes, text waits for the pause after a letter, and never longer than a moment', () => {
  const later: (() => void)[] = [];
  const schedule = new PaintSchedule({
    requestFrame: () => expect.fail('a letter would have to wait'),
    after: (_, paint) => later.push(paint),
  });
  const painted: string[] = [];
  schedule.isWriting = true;
  schedule.request(() => painted.push('I'));
  // Paints what is waiting at once, so the timer already stored for it finds nothing left to do.
  schedule.catchUp();
  schedule.request(() => painted.push('sign'));
  later[0]?.(); // of what was painted already
  expect(painted).toEqual(['I']);
  later[1]?.();
  expect(painted).toEqual(['I', 'sign']);
});

test('the list of records changes only when one comes or goes', () => {
  const records = new Records<number>(
    new PaintSchedule({ requestFrame: (paint) => paint(), after: () => {} }),
  );
  records.set('a', 1);
  const ids = records.getIds();
  records.set('a', 2);
  // Compares identity: a fresh array here would make useSyncExternalStore draw the list again for
  // a mere change of value.
  expect(records.getIds()).toBe(ids);
  records.delete('a');
  expect(records.getIds()).toEqual([]);
});
