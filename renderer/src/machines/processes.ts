import type { SystemProcessEntry, SystemSnapshot } from '../../../shared/types/systemSnapshot';
import { inBytes, nameInPath } from '../components/words';

/** A process with a number, by which it can be ended. */
export type KnownProcess = Exclude<SystemProcessEntry, { bucket: 'foreign' }>;

export interface Load {
  /** Percent of one processor, over the whole life of each process. */
  cpu: number;
  memoryBytes: number;
}

export function loadOf(processes: readonly KnownProcess[], machineBytes: number): Load {
  const sum = (figureOf: (one: KnownProcess) => number | null) =>
    processes.reduce((total, one) => total + (figureOf(one) ?? 0), 0);
  return { cpu: sum(({ pcpu }) => pcpu), memoryBytes: (sum(({ pmem }) => pmem) / 100) * machineBytes };
}

/** Memory is known in thousandths of what the machine has. */
export const inMemory = (bytes: number, machineBytes: number): string =>
  bytes > 0 ? inBytes(Math.round(bytes)) : `under ${inBytes(machineBytes / 1000)}`;

export const inProcesses = (count: number): string => (count === 1 ? '1 process' : `${count} processes`);

const INTERPRETERS = /^(node|nodejs|bun|deno|python[\d.]*|ruby|perl|sh|bash|zsh|dash)$/;

/** What a person calls it: "vite" for "/usr/bin/node /repo/node_modules/.bin/vite --port 5173". */
export function programOf(command: string): string {
  const title = /^\S+ \((\S+)[^)]*\)\s*$/.exec(command)?.[1]; // "node (vitest 3)" has named itself
  if (title) return title;
  const [program = '', ...rest] = command.trim().split(/\s+/);
  const name = withoutEnding(nameInPath(program)).replace(/^-/, ''); // a login shell
  const script = INTERPRETERS.test(name) ? rest.find((word) => !word.startsWith('-')) : undefined;
  return script ? withoutEnding(nameInPath(script)) : name;
}

const withoutEnding = (name: string): string => name.replace(/\.(exe|[cm]?[jt]s|py|rb|sh)$/, '');

/** Each with how many there are: "vitest, 9 times". */
export function countPrograms(
  processes: readonly KnownProcess[],
): { name: string; processes: KnownProcess[] }[] {
  const programs = new Map<string, KnownProcess[]>();
  for (const one of processes) {
    const name = programOf(one.command);
    programs.set(name, [...(programs.get(name) ?? []), one]);
  }
  return [...programs].map(([name, same]) => ({ name, processes: same }));
}

type Worktree = SystemSnapshot['worktrees'][number];

/** The worktree of this project that a path lies in, if it does not belong to somebody else. */
export function worktreeAround(path: string | null, worktrees: readonly Worktree[]): Worktree | undefined {
  if (path === null) return undefined;
  const around = worktrees
    .filter((tree) => isInside(path, tree.path))
    .reduce<Worktree | undefined>(
      (inner, tree) => (inner && inner.path.length > tree.path.length ? inner : tree),
      undefined,
    );
  return around?.tag === 'other-project' || around?.tag === 'sibling-owned' ? undefined : around;
}

function isInside(path: string, folder: string): boolean {
  const [place, around] = [path, folder].map((one) => `${one.replaceAll('\\', '/')}/`);
  return place!.startsWith(around!);
}
