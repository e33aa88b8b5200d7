import { rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll } from 'vitest';

/** Settings that real users have, and that change what git prints or does on its own. */
const SETTINGS = `
[color]
  ui = always
  diff = always
  branch = always
[column]
  ui = always
  branch = always
[core]
  editor = false
  quotePath = true
[diff]
  external = false
  mnemonicPrefix = true
  noprefix = true
[status]
  showUntrackedFiles = no
[branch]
  autoSetupMerge = always
[merge]
  autoStash = true
[rebase]
  autoStash = true
  autoSquash = true
  updateRefs = true
[commit]
  cleanup = strip
`;

/** All tests of the file run for a user with these settings. */
export function useAwkwardGitSettings(): void {
  const file = join(homedir(), '.gitconfig');
  beforeAll(() => writeFileSync(file, SETTINGS));
  afterAll(() => rmSync(file));
}
