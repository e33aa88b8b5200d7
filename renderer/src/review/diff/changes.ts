import type { DiffScope, LineCounts } from '../../../../shared/types/gitDiff';
import type { CombinedDiff } from '../../../../shared/types/sessionGit';

/** A changed file in one of the groups. The same file may stand in several, with other lines in each. */
export interface Change extends LineCounts {
  id: string;
  scope: DiffScope;
  path: string;
  /** As short as it can be without meaning another file of the group, too. */
  name: string;
  isConflicted: boolean;
  /** Why nobody reads it unless they ask for it. */
  setAside?: string;
}

export interface ChangeGroup extends LineCounts {
  scope: DiffScope;
  changes: readonly Change[];
}

export interface Changes {
  /** Another one after every reading, also when the same files differ by as much as before. */
  reading: number;
  /** The commit with which everything was compared. */
  base: string | null;
  groups: readonly ChangeGroup[];
  /** By path, each once. */
  uncommitted: readonly string[];
  conflicted: readonly string[];
}

let readings = 0;

export function arrangeChanges({ resolvedBase: base, worktree }: CombinedDiff): Changes {
  const entries = worktree?.entries ?? [];
  const conflicted = new Set(entries.filter((entry) => entry.conflicted).map(({ path }) => path));
  const groups = (worktree?.groups ?? []).map(({ scope, files, fileStats, deletions }) => {
    const nameOf = shortNames(files);
    const changes = files.map((path): Change => {
      const counts = fileStats[path];
      return {
        id: `${scope}:${path}`,
        scope,
        path,
        name: nameOf(path),
        isConflicted: conflicted.has(path) && scope === 'unstaged',
        additions: (counts?.additions ?? 0) - (counts?.hasEmptyLastRow ? 1 : 0),
        deletions: counts?.deletions ?? 0,
        setAside: whySetAside(path, counts),
      };
    });
    const additions = changes.reduce((sum, change) => sum + change.additions, 0);
    return { scope, additions, deletions, changes };
  });
  const uncommitted = entries.map(({ path }) => path);
  return { reading: ++readings, base, groups, uncommitted, conflicted: [...conflicted] };
}

const LONG_LINES = 3000;

const GENERATED =
  /(?:^|\/)(?:package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|go\.sum|dist|vendor|node_modules)(?:\/|$)|\.(?:lock|map|snap|min\.\w+)$/;

function whySetAside(path: string, counts: LineCounts | undefined): string | undefined {
  if (!counts) return undefined; // it has no lines to read anyway
  const lines = counts.additions + counts.deletions;
  if (lines > LONG_LINES) return `It has ${lines.toLocaleString('en')} changed lines.`;
  return GENERATED.test(path) ? 'A program wrote it.' : undefined;
}

/** The file's name, with its folder where another file has the same name. */
function shortNames(paths: readonly string[]): (path: string) => string {
  const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1);
  const seen = new Set<string>();
  const twice = new Set<string>();
  for (const name of paths.map(fileName)) (seen.has(name) ? twice : seen).add(name);
  return (path) => (twice.has(fileName(path)) ? path.split('/').slice(-2).join('/') : fileName(path));
}

/** The groups with only those files whose path holds every word. */
export function filterChanges(groups: readonly ChangeGroup[], words: string): readonly ChangeGroup[] {
  const wanted = words.toLowerCase().split(/\s+/).filter(Boolean);
  if (wanted.length === 0) return groups;
  return groups.map((group) => ({
    ...group,
    changes: group.changes.filter(({ path }) => wanted.every((word) => path.toLowerCase().includes(word))),
  }));
}

export const allChanges = (groups: readonly ChangeGroup[]): Change[] =>
  groups.flatMap(({ changes }) => changes);

export const totalOf = (groups: readonly ChangeGroup[]): LineCounts => ({
  additions: groups.reduce((sum, { additions }) => sum + additions, 0),
  deletions: groups.reduce((sum, { deletions }) => sum + deletions, 0),
});
