import { expect, test } from 'vitest';
import { hasCwdString } from './panels';

test.each([
  [{ cwd: '/home/ada' }, true],
  [{ cwd: '' }, false],
  [{ cwd: 1 }, false],
  [null, false],
])('the panel state %j names a folder: %s', (state, names) => {
  expect(hasCwdString(state)).toBe(names);
});
