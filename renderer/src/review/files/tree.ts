import type { RunFileEntry } from '../../../../shared/types/sessionFiles';
import type { WorkspaceFileMatch } from '../../../../shared/types/workspaceFiles';

export interface TreeRow extends Pick<RunFileEntry, 'path' | 'name' | 'isDirectory'> {
  /** How many folders it stands in, as far as the list shows them. */
  depth: number;
  isOpen?: boolean;
  /** Where it lies, for rows that were found and stand outside their folders. */
  folder?: string;
}

/** The worktree's own folder. */
export const ROOT = '';

/** What is in the open folders, as far as they have been read. */
export function treeRows(
  listings: ReadonlyMap<string, readonly RunFileEntry[]>,
  openFolders: ReadonlySet<string>,
  folder = ROOT,
  depth = 0,
): TreeRow[] {
  return (listings.get(folder) ?? []).flatMap(({ path, name, isDirectory }) => {
    const isOpen = isDirectory && openFolders.has(path);
    const row = { path, name, isDirectory, depth, ...(isDirectory && { isOpen }) };
    return isOpen ? [row, ...treeRows(listings, openFolders, path, depth + 1)] : [row];
  });
}

/** A file or folder that was found by its name. */
export function foundRow({ path: ownPath, name, isDirectory }: WorkspaceFileMatch): TreeRow {
  const path = ownPath.replaceAll('\\', '/');
  return { path, name, isDirectory, depth: 0, folder: path.slice(0, -name.length - 1) };
}

/** The folders on the way to a file, which have to be open for it to be seen. */
export function foldersOf(path: string): string[] {
  const names = path.split('/').slice(0, -1);
  return names.map((_, index) => names.slice(0, index + 1).join('/'));
}
