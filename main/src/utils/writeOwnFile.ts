import { rmSync, writeFileSync } from 'node:fs';

/** For a file of ours among those of a repository, which may hold a link in its place: that goes, not what it leads to. */
export function writeOwnFile(path: string, content: string): void {
  rmSync(path, { force: true });
  writeFileSync(path, content);
}
