/*
 * Drives TerminalActivity with keys and drawing on a fake clock, and compares the turn events it
 * tells, in order.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { TerminalActivity } from './terminalActivity';

beforeEach(() => {
  vi.useFakeTimers();
});

/**
 * Draws every 100 ms. After a key at 0, the draw at 1,100 ms is the first past the echo time and
 * begins a turn; 300 ms of drawing stays within it.
 */
const work = (activity: TerminalActivity, ms: number) => {
  for (let drawn = 0; drawn < ms; drawn += 100) {
    activity.noticeOutput();
    vi.advanceTimersByTime(100);
  }
};

test.each<[string, (activity: TerminalActivity) => void, string[]]>([
  [
    'Enter, and the silence after the work',
    (activity) => (activity.noticeInput('\r'), work(activity, 5_000)),
    ['turn-start', 'turn-end'],
  ],
  [
    'a letter that lets the agent go on',
    (activity) => (activity.noticeInput('y'), work(activity, 5_000)),
    ['turn-start', 'turn-end'],
  ],
  ['no word that is typed and shown', (activity) => (activity.noticeInput('t'), work(activity, 300)), []],
  ['nothing that it draws by itself, as after a change of size', (activity) => work(activity, 5_000), []],
  [
    'nothing that a terminal answers by itself',
    (activity) => (activity.noticeInput('\u001b[1;1R'), work(activity, 5_000)),
    [],
  ],
  [
    'a first message, however long the start takes',
    (activity) => (activity.begin(), vi.advanceTimersByTime(9_000)),
    ['turn-start'],
  ],
  [
    'no end of an agent that has gone',
    (activity) => (activity.noticeInput('\r'), activity.stop()),
    ['turn-start'],
  ],
])('turns are told by %s', (_, live, told) => {
  const heard: string[] = [];
  live(new TerminalActivity((name) => heard.push(name)));
  // The last draw of a 5,000 ms run is at 4,900, so its silence ends at 6,900, before this reaches
  // 7,000.
  vi.advanceTimersByTime(2_000);
  expect(heard).toEqual(told);
});
