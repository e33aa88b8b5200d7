/*
 * Checks how stages, priorities and categories are translated between this side and a tracker,
 * without a database or a connection. Stored choices come in as JSON text and are laid over
 * defaults; the resulting mapping is then read in both directions, towards the tracker for sending
 * and back for what arrives. The last table hands such mappings to the field comparison, where two
 * sides may agree although their raw values differ. The lists of states, stages and words at
 * module level are shared by the tests and left unchanged.
 */
import { expect, test } from 'vitest';
import type { TrackerProvider, TrackerState } from '../../../../shared/types/trackerSync';
import { localCategoryForToken, resolveEffectiveCategoryMapping } from './categoryMapping';
import { agreesWithRemote } from './fieldComparison';
import { localPriorityForToken, resolveEffectivePriorityMapping } from './priorityMapping';
import {
  mappingTargetToStageId,
  pickWriteBackState,
  resolveEffectiveMapping,
  stageIdToWriteBackGroup,
} from './stateMapping';

const state = (id: string, group: TrackerState['group']): TrackerState => ({
  id,
  name: id,
  color: null,
  group,
});
/**
 * Two states share the group "started", which lets a test tell the default pick from a chosen one.
 * The cancelled state has to stay last, because a test cuts it off to get a tracker that cannot
 * cancel.
 */
const STATES = [
  state('inbox', 'triage'),
  state('backlog', 'backlog'),
  state('todo', 'unstarted'),
  state('doing', 'started'),
  state('review', 'started'),
  state('done', 'completed'),
  state('dropped', 'cancelled'),
];
/**
 * What comes out when nothing is stored. Both started states land in "ready", not in development.
 */
const SEED = {
  inbox: 'dont',
  backlog: 'idea',
  todo: 'ready',
  doing: 'ready',
  review: 'ready',
  done: 'done',
  dropped: 'wontdo',
};
const STAGES = { idea: 's1', ready: 's6', inDevelopment: 's7', done: 's9', wontdo: 's10' };

// Text that is no JSON object counts as no choice at all. Inside an object each entry is judged by
// itself: in the last row "in-development" and 42 are dropped, so backlog and done keep their
// defaults, while "gone" stays although no such state is listed.
test.each([
  [null, {}],
  ['', {}],
  ['not json', {}],
  ['["idea"]', {}],
  ['{"backlog":"in-development","done":42,"todo":"done","gone":"idea"}', { todo: 'done', gone: 'idea' }],
])('the stored choice %s changes %o', (stored, changes) => {
  expect(resolveEffectiveMapping(STATES, stored)).toEqual({ ...SEED, ...changes });
});

test('nothing that comes from a tracker lands in development', () => {
  const targets = ['dont', 'idea', 'ready', 'indev', 'done', 'wontdo'] as const;
  // Null means that no stage is set. "indev" gives null just like "dont", although a stage for
  // development exists.
  expect(targets.map((target) => mappingTargetToStageId(target, STAGES))).toEqual([
    null,
    's1',
    's6',
    null,
    's9',
    's10',
  ]);
  // The way back is narrower: s1 and s6 have no group, so a move to an idea or ready stage asks
  // for no state in the tracker, and neither does an unknown stage.
  const groups = ['s1', 's6', 's7', 's9', 's10', 'else'].map((id) => stageIdToWriteBackGroup(id, STAGES));
  expect(groups).toEqual([null, null, 'started', 'completed', 'cancelled', null]);
});

test('a stage chooses its state in the tracker', () => {
  const pick = (states: TrackerState[], group: 'started' | 'cancelled', mapping = {}) =>
    pickWriteBackState(states, mapping, group)?.id;
  // Without a choice the earlier of the two started states wins; a state mapped to "indev" goes
  // before it.
  expect(pick(STATES, 'started')).toBe('doing');
  expect(pick(STATES, 'started', { review: 'indev' })).toBe('review');
  expect(pick(STATES, 'cancelled')).toBe('dropped');
  expect(pick(STATES.slice(0, -1), 'cancelled')).toBe('done'); // a tracker that cannot cancel
});

/**
 * The spelling is mixed on purpose, and "Blocker" is a word that no level has by default.
 */
const DART = ['Critical', 'high', 'medium', 'low', 'Blocker'];

// A round trip may lose detail, as several levels can share one word: P3 goes to Linear as "3" and
// comes back as P2. For Dart, P6 has no word, so null is sent, and null is read as P6 again.
test.each<[TrackerProvider, string[] | null, string, string | null, string | null]>([
  // provider, its words, our level, what is sent, as what that comes back
  ['linear', null, 'P3', '3', 'P2'],
  ['linear', null, 'P6', '0', 'P6'],
  ['plane', null, 'P0', 'urgent', 'P0'],
  ['dart', DART, 'P0', 'Critical', 'P0'],
  ['dart', DART, 'P6', null, 'P6'],
  ['beads', null, 'P5', '4', 'P4'],
])('%s: priority %#', (provider, words, level, sent, back) => {
  const mapping = resolveEffectivePriorityMapping(provider, words, '{}');
  // The cast only satisfies the type; the key looked up is the level of the row.
  expect(mapping.toProvider[level as 'P0']).toBe(sent);
  expect(localPriorityForToken(mapping, sent)).toBe(back);
  expect(localPriorityForToken(mapping, 'Blocker')).toBeNull();
});

test('a chosen word is sent and comes back as the same level', () => {
  // P9 is no level here, so that entry is dropped while the valid one beside it is kept.
  const mapping = resolveEffectivePriorityMapping('dart', DART, '{"toProvider":{"P0":"Blocker","P9":"x"}}');
  expect(mapping.toProvider.P0).toBe('Blocker');
  expect(localPriorityForToken(mapping, 'blocker')).toBe('P0');
  expect(mapping.toProvider).not.toHaveProperty('P9');
});

test('categories exist where issues have a type', () => {
  const dart = resolveEffectiveCategoryMapping('dart', ['Task', 'Bug', 'Milestone'], null);
  // "feature" finds no word among these types and is left out, so there is nothing to send for it.
  expect(dart.toProvider).toEqual({ bug: 'Bug' });
  expect(['BUG', 'Milestone', null].map((type) => localCategoryForToken(dart, type))).toEqual([
    'bug',
    null,
    null,
  ]);
  // Without types to choose from, even a stored choice is ignored and both directions stay empty.
  const linear = resolveEffectiveCategoryMapping('linear', null, '{"toProvider":{"bug":"Bug"}}');
  expect(linear).toEqual({ toProvider: {}, toLocal: {} });
  const beads = resolveEffectiveCategoryMapping('beads', ['bug', 'feature', 'task', 'epic', 'chore'], null);
  // Several types may mean the same category here, so an epic is read as a feature.
  expect(localCategoryForToken(beads, 'epic')).toBe('feature');
});

// P3 and "medium" agree because P3 would be sent as that very word. A missing type agrees with
// "feature", which has no word in Dart here, but not with "bug", which would have been sent as
// "Bug".
test.each([
  ['two levels with one word', { priority: 'P3' }, { priority: 'medium' }, true],
  ['a real change', { priority: 'P0' }, { priority: 'medium' }, false],
  ['a word without a meaning here', { priority: 'P2' }, { priority: 'Blocker' }, true],
  ['a word that was never recorded', { priority: 'P0' }, {}, true],
  ['no priority', { priority: 'P6' }, { priority: null }, true],
  ['a type without a meaning here', { category: 'feature' }, { category: 'Milestone' }, true],
  ['no type, where nobody chose one', { category: 'feature' }, { category: null }, true],
  ['no type, where somebody did', { category: 'bug' }, { category: null }, false],
  ['line ends of another kind', { body: 'a\n\nb' }, { description: 'a \r\n\r\nb\r\n' }, true],
  [
    'a body with our footer',
    { body: 'a\n\n---\n<!-- halvoran:tracker dart:x -->\nImported from Dart' },
    { description: 'a' },
    true,
  ],
])('both sides say the same: %s', (_, local, remote, isSame) => {
  const mappings = {
    priority: resolveEffectivePriorityMapping('dart', DART, null),
    category: resolveEffectiveCategoryMapping('dart', ['Task', 'Bug', 'Milestone'], null),
  };
  const item = { title: 't', body: null, priority: 'P2', category: 'feature', ...local } as const;
  // Priority and category are absent unless the row names them, and absent is not the same as
  // null: P0 agrees with a priority that was never recorded.
  const issue = { title: 't', description: null, ...remote };
  const fields = ['title', 'description', 'priority', 'category'] as const;
  // All four fields have to agree, so a row that expects false fails through the one field it
  // sets.
  expect(fields.every((field) => agreesWithRemote(field, item as never, issue, mappings))).toBe(isSame);
});
