/*
 * Checks the rules of the board without drawing it: which cards show and in what order, where they
 * may go, what they tell, how one walks among them and how they are placed by hand. The small
 * builders fill in only the fields that these rules read, and each test overrides those it is
 * about. Orders and marks are compared as plain ids and words, so a failure shows the whole
 * arrangement.
 */
import { expect, test } from 'vitest';
import type { BacklogTaskItem, BoardStage } from '../../../shared/types/backlog';
import { arrangeBoard, factsOf, nextStage, whyNotTo } from './board';
import { placeByHand } from './ordering';
import { cardBeside } from './walk';

const stage = (id: string, more: Partial<BoardStage> = {}) =>
  ({ id, label: id, write_policy: 'asserted', ...more }) as BoardStage;
/**
 * “working” is the one stage that refuses cards put there by hand, and it lies between two that
 * take them, so the tests can step over it.
 */
const stages = [stage('idea'), stage('ready'), stage('working', { write_policy: 'derived' }), stage('done')];

/**
 * By default an approved task in “ready” that nobody has placed and no run carries, so it shows on
 * the board as it is.
 */
const item = (id: string, more: Partial<BacklogTaskItem> = {}): BacklogTaskItem =>
  ({
    id,
    ref: id.toUpperCase(),
    title: id,
    type: 'task',
    stage_id: 'ready',
    priority: 'P2',
    approved_at: 'then',
    archived_at: null,
    decomposed_at: null,
    parent_epic_id: null,
    sort_order: null,
    inFlow: [],
    ...more,
  }) as BacklogTaskItem;

const shown = (items: BacklogTaskItem[], words = '') =>
  arrangeBoard(items, stages, words).map(({ cards }) => cards.map(({ id }) => id));

test('the board shows what is to be worked on, the most urgent first', () => {
  const items = [
    item('tea', { priority: 'P1', parent_epic_id: 'drinks' }),
    item('cake', { priority: 'P0' }),
    item('placed', { sort_order: 2, priority: 'P6' }),
    item('drinks', { type: 'epic' }),
    item('lonely', { type: 'epic' }),
    item('draft', { approved_at: null }),
    item('old', { archived_at: 'then' }),
    item('carried on', { type: 'idea', stage_id: 'idea', decomposed_at: 'then' }),
    item('new', { type: 'idea', stage_id: 'idea', approved_at: null }),
  ];
  // “placed” leads in spite of P6 because it has an order by hand; P0, P1 and P2 follow. “drinks”
  // is missing since its task “tea” shows, and “new” needs no approval because it is an idea.
  expect(shown(items)).toEqual([['new'], ['placed', 'cake', 'tea', 'lonely'], [], []]);
  // The text searched is “TEA tea”, which holds “ea t” across the gap between reference and title
  // once case is disregarded.
  expect(shown(items, 'ea t')).toEqual([[], ['tea'], [], []]);
});

test('cards are put where a person may put them', () => {
  const worked = item('tea', { inFlow: [{ sessionName: 'Sell tea' } as BacklogTaskItem['inFlow'][number]] });
  expect(nextStage(stages, item('tea'), 1)?.id).toBe('done');
  expect(nextStage(stages, item('tea', { stage_id: 'idea' }), -1)).toBeUndefined();
  expect(stages.map((to) => whyNotTo(to, item('tea')) !== undefined)).toEqual([false, false, true, false]);
  // “done” takes cards by hand, so the refusal comes from the run that carries the task.
  expect(whyNotTo(stages[3]!, worked)).toBe('Sell tea works on TEA. Stop that first.');
});

test('a card tells what it waits for until that is done', () => {
  const first = item('first');
  const later = item('later', {
    blockedBy: [{ taskId: 'first', ref: 'FIRST', title: '' }],
    readyToWork: false,
  });
  expect(factsOf(later, () => first)).toEqual({ mark: 'block', about: 'After FIRST' });
  // `find` answers with the same card for every id, even as the parent, so `about` would be
  // “first” here. Only the mark tells that the waiting is over.
  expect(factsOf(later, () => ({ ...first, isDone: true })).mark).toBeUndefined();
});

test('a card shows an agent at work only while one is', () => {
  const carried = (...statuses: string[]) =>
    factsOf(
      item('tea', { inFlow: statuses.map((status) => ({ status })) as BacklogTaskItem['inFlow'] }),
      () => undefined,
    ).mark;
  expect(carried('awaiting_review')).toBe('idle');
  // The run at work decides though it comes second; the first in the list counts only when none is
  // at work.
  expect(carried('awaiting_review', 'running')).toBe('run');
});

test('one walks from card to card, past columns without any', () => {
  const columns = arrangeBoard(
    [item('a'), item('b'), item('c', { stage_id: 'done' }), item('i', { type: 'idea', stage_id: 'idea' })],
    stages,
    '',
  );
  const from = (id: string | undefined) =>
    (['up', 'down', 'left', 'right'] as const).map((direction) => cardBeside(columns, id, direction));
  // “b” is the last in its column, so nothing lies below. To the right, the empty “working” is
  // passed over on the way to “c”.
  expect(from('b')).toEqual(['a', undefined, 'i', 'c']);
  expect(from(undefined)).toEqual(['i', 'i', 'i', 'i']);
});

test('cards stand where they are put, and only those above them have to follow', () => {
  // `moved` is an index and `nextId` an id, which is that same index as text. The answer lists
  // just the cards whose order has to be written.
  const place = (orders: (number | null)[], moved: number, nextId: string | undefined) => {
    const cards = orders.map((sort_order, index) => item(`${index}`, { sort_order }));
    return placeByHand(cards, cards[moved]!, nextId).map((one) => [one.item.id, one.sortOrder]);
  };
  // Between the orders 1 and 2 there is room at 1.5, so no other card changes.
  expect(place([1, 2, null, null], 3, '1')).toEqual([['3', 1.5]]);
  expect(place([1, 2, null], 2, '0')).toEqual([['2', 0]]);
  // A placed card sorts before those without an order, so “0” and “1” need orders of their own to
  // stay above “3”. “2” stays below without one.
  expect(place([null, null, null, null], 3, '2')).toEqual([
    ['0', 1],
    ['1', 2],
    ['3', 3],
  ]);
  // At the end everything lies above the moved card. Both others get an order, and its former 4
  // gives way to 3.
  expect(place([4, null, null], 0, undefined)).toEqual([
    ['1', 1],
    ['2', 2],
    ['0', 3],
  ]);
});
