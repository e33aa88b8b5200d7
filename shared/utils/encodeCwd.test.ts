import { expect, test } from 'vitest';
import { encodeCwd } from './encodeCwd';

test('a working directory gives the folder name that Claude Code uses', () => {
  expect(encodeCwd('/home/ada/my project/.halvoran_1')).toBe('-home-ada-my-project--halvoran-1');
});
