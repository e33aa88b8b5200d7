import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '../builders';

/**
 * What the user and the system do with the keychain:
 *   open        it gives and takes
 *   dismissed   it is locked, and the user closes its prompt
 *   hidden      it is locked and tells nothing of what it holds; storing opens it
 * Any other text is the error with which the program ends.
 */
export type KeychainMood = 'open' | 'dismissed' | 'hidden' | (string & {});

export interface ScriptedKeychain {
  /** For a program of its own: `startApp({ env: { PATH: keychain.path } })`. */
  path: string;
  /** The key of the stored secrets. */
  storedKey(): string | undefined;
  /** How often somebody asked for something in it. */
  timesAsked(): number;
  become(mood: KeychainMood): void;
}

/** A `secret-tool` that keeps its items in a folder of its own, and fails as the real one does. */
export function scriptedKeychain(mood: KeychainMood = 'open'): ScriptedKeychain {
  const folder = temporaryFolder();
  const read = (name: string) =>
    existsSync(join(folder, name)) ? readFileSync(join(folder, name), 'utf8') : undefined;
  const become = (next: KeychainMood) => writeFileSync(join(folder, 'mood'), next);
  become(mood);
  const tool = join(folder, 'secret-tool');
  writeFileSync(
    tool,
    `#!/bin/sh
cd '${folder}'
for item; do :; done # the last word of the attributes
item="item-$item"
[ "$1" = lookup ] && echo >> asked
case "$1 $(cat mood)" in
  *' open') ;;
  'search dismissed') ls "$item" 2> /dev/null; exit 0 ;;
  *' dismissed') exit 1 ;;
  'search hidden') exit 0 ;;
  'store hidden') printf open > mood ;;
  *' hidden') exit 1 ;;
  *) cat mood >&2; exit 1 ;;
esac
case "$1" in
  store) cat > "$item" ;;
  lookup) cat "$item" 2> /dev/null || exit 1 ;;
  search) ls "$item" 2> /dev/null; exit 0 ;;
  clear) rm -f "$item" ;;
esac
`,
  );
  chmodSync(tool, 0o755);
  return {
    path: `${folder}:${process.env.PATH}`,
    storedKey: () => read('item-secrets-key'),
    timesAsked: () => read('asked')?.length ?? 0,
    become,
  };
}
