import type { SystemSnapshot } from '../../../../shared/types/systemSnapshot';
import { inBytes, nameInPath } from '../../components/words';
import { inMemory, type KnownProcess, loadOf, programOf } from '../processes';

export interface Leftover {
  key: string;
  name: string;
  /** In memory or on the disk; undefined while it is measured. */
  size: string | undefined;
  pids: number[];
  worktreePath?: string;
  /** Runs on by design, so nobody ends it without meaning to. */
  isStray: boolean;
}

/** What a crash has left behind, worktrees of nobody, and what runs on by itself. */
export function findLeftovers(
  { processes, worktrees, memoryBytes }: SystemSnapshot,
  strays: readonly KnownProcess[],
): Leftover[] {
  const orphans = processes.filter((one) => one.bucket === 'orphan');
  const trees = (among: readonly KnownProcess[], isStray: boolean) =>
    familiesOf(among).map((family): Leftover => {
      const [root] = family;
      const place = root?.worktreePath;
      const name = programOf(root?.command ?? '');
      return {
        key: `process ${root?.pid}`,
        name: place ? `${name}, in “${nameInPath(place)}”` : name,
        size: inMemory(loadOf(family, memoryBytes).memoryBytes, memoryBytes),
        pids: family.map(({ pid }) => pid),
        isStray,
      };
    });
  const folders = worktrees
    .filter(({ tag }) => tag === 'orphaned')
    .map(
      ({ path, usage }): Leftover => ({
        key: `worktree ${path}`,
        name: `Worktree “${nameInPath(path)}”`,
        size: usage.status === 'measured' ? inBytes(usage.bytes) : undefined,
        pids: [],
        worktreePath: path,
        isStray: false,
      }),
    );
  return [...trees(orphans, false), ...folders, ...trees(strays, true)];
}

/** Each with what it has started, itself first. */
function familiesOf(processes: readonly KnownProcess[]): KnownProcess[][] {
  const byPid = new Map(processes.map((one) => [one.pid, one]));
  const rootOf = (one: KnownProcess): KnownProcess => {
    const parent = byPid.get(one.ppid);
    return parent && parent !== one ? rootOf(parent) : one;
  };
  const families = new Map<KnownProcess, KnownProcess[]>();
  for (const one of processes) {
    const root = rootOf(one);
    const family = families.get(root) ?? [root];
    if (one !== root) family.push(one);
    families.set(root, family);
  }
  return [...families.values()];
}
