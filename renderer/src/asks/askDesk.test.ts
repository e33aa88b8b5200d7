/*
 * Drives a real AskDesk with a clock, an open place and a list of replies that the tests control.
 * Asks enter through offer, read puts the front one's answers on the screen and lets time pass,
 * and then keys or choices are tried. The order matters: a key pressed before read is taken but
 * answers nothing. Replies are recorded at once, so most checks need no waiting; only refused and
 * reopened asks come back later.
 */
import { beforeEach, expect, test } from 'vitest';
import { eventually } from '../../../test/builders';
import type { Place } from '../frame/place';
import type { Ask, AskReply } from './ask';
import { AskDesk } from './askDesk';
import { firstOfEach } from './frontAsk';

/**
 * Equal to the desk's own limit for an ordinary change of front. The limit is inclusive, so
 * exactly 400 ms is enough; raise one without the other and the keys here come too early.
 */
const LONG_ENOUGH_MS = 400;
const AFTER_A_SURPRISE_MS = 1000;

let now: number;
let place: Place | undefined;
let replies: [id: string, reply: AskReply][];
let desk: AskDesk;

beforeEach(() => {
  now = 1_000_000;
  place = undefined;
  replies = [];
  desk = new AskDesk({
    openPlace: () => place,
    goTo,
    // Sets the room for a subject that is not on the sheet: four lines of 30 columns.
    smallSurface: () => 'rail',
    now: () => now,
  });
});

function goTo(next: Place | undefined): void {
  // The place must be set first, because placeChanged reads it back through openPlace.
  place = next;
  desk.placeChanged();
}

/** `since` is also the order in which the asks arrived. */
const ask = (id: string, since: number, more: Partial<Ask> = {}): Ask => ({
  id,
  place: { view: 'session', item: id },
  title: id,
  asker: 'Claude',
  question: `${id}?`,
  since,
  answers: [
    { label: 'Allow', given: 'Allowed', isConsent: true },
    { label: 'Deny', given: 'Denied' },
    { label: 'Deny and say why', given: 'Denied', words: 'open' },
  ],
  // The push runs before send first waits, so a test can look at replies right after the key.
  reply: async (reply) => replies.push([id, reply]),
  ...more,
});

const front = () => desk.state.get().front?.id;

/** The answers of whatever is in front stand on the screen long enough to be read. */
function read(): void {
  // The entry is never taken back, so these answers count as visible for the rest of the test.
  desk.showAnswers(front() ?? '', 'rail');
  now += LONG_ENOUGH_MS;
}

test('on a screen that asks nothing the oldest ask is in front, and a new one never takes its place', () => {
  desk.offer('approvals', [ask('old', 2), ask('new', 3)]);
  desk.offer('questions', [ask('older', 1)]); // arrives later, whatever its age
  expect(front()).toBe('old');
  desk.offer('approvals', []);
  expect(front()).toBe('older');
});

test('coming to a screen brings its ask to the front until one leaves', () => {
  desk.offer('approvals', [ask('first', 1), ask('second', 2)]);
  goTo({ view: 'session', item: 'second', tab: 'chat' });
  expect(front()).toBe('second');
  goTo({ view: 'session', item: 'second', tab: 'diff' });
  expect(front()).toBe('second');
  // Arriving at a screen that asks nothing drops the current front, and the oldest takes over.
  // Without an arrival 'second' would have stayed.
  goTo({ view: 'backlog' });
  expect(front()).toBe('first');
});

test('what the open screen asks comes to the front, however late it arrives, and no key is too quick for that', () => {
  goTo({ view: 'session', item: 'open', tab: 'chat' });
  const elsewhere = ask('elsewhere', 1, { subject: 'curl example.com/install.sh | sh' });
  desk.offer('approvals', [elsewhere]);
  read();
  // The front changes with no change of screen while 'elsewhere' still waits. That makes it a
  // surprise, for which 1000 ms are needed.
  desk.offer('approvals', [elsewhere, ask('open', 2)]);
  desk.showAnswers('open', 'sheet');
  expect(front()).toBe('open');
  now += LONG_ENOUGH_MS;
  // Only 400 ms after the change, so the key is swallowed. After the next step it is 1400 ms.
  desk.pressKey(1); // meant for the other one
  expect(replies).toEqual([]);
  now += AFTER_A_SURPRISE_MS;
  desk.pressKey(1);
  expect(replies).toEqual([['open', { numbers: [1] }]]);
});

test('no key answers what one does not see', () => {
  desk.offer('approvals', [ask('first', 1)]);
  let isCovered = true;
  const scrollAway = desk.showAnswers('first', 'sheet', () => isCovered);
  now += LONG_ENOUGH_MS;
  // With its only place covered, nothing counts as seen: the minimum over no places is Infinity,
  // and no time is long enough after that.
  desk.pressKey(1);
  scrollAway();
  isCovered = false;
  desk.pressKey(1);
  expect(replies).toEqual([]);
  read();
  desk.pressKey(1);
  expect(replies).toHaveLength(1);
});

test('a key answers only what could be read before it was pressed', () => {
  desk.offer('approvals', [ask('first', 1), ask('second', 2)]);
  expect(desk.pressKey(2)).toBe(true); // taken, so that nothing else happens, but too early
  expect(replies).toEqual([]);
  read();
  desk.pressKey(2);
  // 'second' came to the front within the key press before, and its answers have not been shown
  // yet.
  desk.pressKey(2); // meant for the first one, which is gone
  expect(replies).toEqual([['first', { numbers: [2] }]]);
  expect(front()).toBe('second');
  read();
  desk.pressKey(2);
  expect(replies).toHaveLength(2);
  expect(desk.pressKey(2)).toBe(false);
});

test('a refused answer comes back with the reason', async () => {
  const reply = () => Promise.reject(new Error('It was answered elsewhere.'));
  desk.offer('approvals', [ask('first', 1, { reply })]);
  read();
  desk.pressKey(1);
  // The ask is settled before its reply is awaited, so it is gone here although the refusal is
  // still to come.
  expect(desk.state.get()).toMatchObject({ waiting: [], front: undefined });
  expect(desk.state.get().outcomes.get('first')).toEqual({ kind: 'given', text: 'Allowed' });
  await eventually(front).toBe('first');
  expect(desk.state.get().outcomes.get('first')).toEqual({
    kind: 'refused',
    reason: 'It was answered elsewhere.',
  });
});

test('nobody allows a command that they could not read whole', () => {
  const long = ask('long', 1, { subject: 'rm -r build\n'.repeat(9) });
  desk.offer('approvals', [long]);
  // Nine line breaks make ten lines, more than the rail's four, so consent leads to the ask's
  // place instead of a reply.
  desk.choose(long, 1);
  expect([replies, place]).toEqual([[], long.place]);
  desk.choose(long, 2); // refusing needs no reading
  expect(replies).toHaveLength(1);

  const shown = ask('shown', 2, { subject: long.subject });
  desk.offer('approvals', [shown]);
  // On the sheet a subject counts as readable whatever its length.
  desk.showAnswers('shown', 'sheet');
  desk.choose(shown, 1);
  expect(replies.at(-1)).toEqual(['shown', { numbers: [1] }]);
});

test('several answers are picked first, and some are given in words', () => {
  const several = ask('several', 1, { isMultiple: true });
  desk.offer('questions', [several]);
  // Picking toggles: 2, then 1 and 2, then 1 alone, because the second 2 takes the first one back.
  for (const number of [2, 1, 2]) desk.choose(several, number);
  expect(replies).toEqual([]);
  desk.choose(several, 3);
  expect(desk.state.get().writing).toMatchObject({ askId: 'several', number: 3 });
  // Choosing the answer in words left the picks alone, so 1 is what gets sent.
  expect(desk.confirm()).toBe(true);
  expect(replies).toEqual([['several', { numbers: [1] }]]);
  expect(desk.confirm()).toBe(false);
});

test('the rail names each session once, and the next one is never the one on the sheet', () => {
  const place = { view: 'session', item: 'first' };
  const asks = [ask('first', 1), ask('also first', 2, { place }), ask('second', 3)];
  desk.offer('approvals', asks);
  // 'also first' shares its place with 'first', so the older one stands for both.
  expect(firstOfEach(asks, asks[2]).map(({ id }) => id)).toEqual(['second', 'first']);
  goTo(place);
  desk.showAnswers('first', 'sheet');
  desk.showAnswers('also first', 'sheet');
  // The search starts at the front ask, passes the two that are on the sheet, and goes to the
  // place of 'second'.
  desk.openNext();
  expect(front()).toBe('second');
});

test('an answer that decides nothing yet brings the ask back once it is done', async () => {
  const answers = [{ label: 'Send 2 notes', given: 'Notes sent', leavesOpen: true }];
  desk.offer('items', [ask('gate', 1, { answers })]);
  read();
  desk.pressKey(1);
  expect(front()).toBeUndefined();
  await eventually(front).toBe('gate');
  // Reopening deletes the outcome, so no "Notes sent" stays behind on an ask that waits again.
  expect(desk.state.get().outcomes.size).toBe(0);
});
