/*
 * Checks the search for the shipped executable against an invented file system, so that nothing
 * need be installed.
 */
import { expect, test } from 'vitest';
import { resolveClaudeExecutablePath } from './sdkQuery';

test('a packaged program has its own claude, outside of any archive', () => {
  const shipped = new RegExp(`^/app/node_modules/.*-${process.platform}-${process.arch}/claude$`);
  const exists = (path: string) => shipped.test(path);
  // The search tries /app/resources/node_modules first, then /app/node_modules, where the match
  // lies.
  const resourcesPath = '/app/resources';
  expect(resolveClaudeExecutablePath({ isPackaged: true, resourcesPath, exists })).toMatch(shipped);
  expect(
    resolveClaudeExecutablePath({ isPackaged: true, resourcesPath, exists: () => false }),
  ).toBeUndefined();
  expect(resolveClaudeExecutablePath({ isPackaged: false, resourcesPath, exists })).toBeUndefined();
});
