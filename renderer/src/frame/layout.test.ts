/*
 * Checks the frame's column rules through the grid template that the page itself would get, with
 * every optional part on offer. The table covers the window widths, and the last test carries one
 * set of wishes from a narrow window to a medium one.
 */
import { expect, test } from 'vitest';
import { arrange, columnsOf, toggleAside, type WindowWidth, type Wishes } from './layout';

const WISHES: Wishes = { isRailOpen: true, isAsideOpen: true, isAsideOverSheet: false, isChatOpen: false };
const EVERYTHING = { hasAside: true, hasChat: true };

test.each<[WindowWidth, Partial<Wishes>, string]>([
  ['narrow', {}, 'rail sheet'],
  ['medium', {}, 'rail sheet aside'],
  ['medium', { isRailOpen: false }, 'sheet aside'],
  ['medium', { isChatOpen: true }, 'rail sheet pane'],
  ['wide', { isChatOpen: true }, 'rail sheet second'],
  ['widest', { isChatOpen: true }, 'rail sheet second aside'],
])('a %s window with %o shows %s', (width, wishes, columns) => {
  // The wrapped second column must be renamed before the pattern runs, which would otherwise turn
  // it into `minmax(0, second)`.
  const names = columnsOf(arrange(width, { ...WISHES, ...wishes }, EVERYTHING))
    .replace('minmax(0, 1fr)', 'sheet')
    .replace('minmax(0, var(--second-w))', 'second')
    .replace(/var\(--(\w+)-w\)/g, '$1');
  expect(names).toBe(columns);
});

test('without room for a column the aside lies on the sheet, and keeps its column for later', () => {
  // Narrow has no room, so only `isAsideOverSheet` flips to true; `isAsideOpen` stays true and
  // medium still gives a column.
  const wishes = toggleAside('narrow', WISHES, undefined);
  expect(arrange('narrow', wishes, EVERYTHING).aside).toBe('over');
  expect(arrange('medium', wishes, EVERYTHING).aside).toBe('column');
});
