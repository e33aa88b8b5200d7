/**
 * OMP edits files with patches that name lines by their numbers: a section for each file, with what becomes of which
 * lines, and the new text in rows that begin with "+".
 */
export interface PatchedFile {
  path: string;
  added: number;
  removed: number;
}

const SECTION = /^\[(.+)#[0-9A-F]{4}\]$/i;
/** `CUT 4.=9` and `PUT 4.=9:` take six lines away. */
const TAKEN = /^(?:PUT|CUT) (\d+)\.=(\d+)/;

export function filesOfLinePatch(patch: string): PatchedFile[] {
  const files: PatchedFile[] = [];
  for (const line of patch.split('\n')) {
    const path = SECTION.exec(line.trimEnd())?.[1];
    if (path) files.push({ path, added: 0, removed: 0 });
    const file = files.at(-1);
    if (!file) continue;
    const [, first, last] = TAKEN.exec(line) ?? [];
    if (line.startsWith('+')) file.added += 1;
    else if (first && last) file.removed += Number(last) - Number(first) + 1;
  }
  return files;
}
